const secretName =
  /token|key|secret|signature|^sig$|pass|auth|credential|session|^code$|^x-amz-|^x-goog-/i;

/**
 * A page's address without anything that gives others access: user and password before the host,
 * secret parameters, and signatures in the addresses of files.
 */
export function publicAddress(address: string): string {
  const url = new URL(address);
  url.username = "";
  url.password = "";
  url.hash = "";
  for (const [name, value] of [...url.searchParams]) {
    if (secretName.test(name)) {
      url.searchParams.delete(name);
    } else if (URL.canParse(value, address)) {
      const file = new URL(value, address);
      const isSigned = file.username || file.password || file.search || file.hash;
      const isOnServer = /^https?:$/.test(file.protocol);
      if (isSigned && isOnServer) url.searchParams.set(name, file.origin + file.pathname);
    }
  }
  return url.href;
}
