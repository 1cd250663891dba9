/**
 * Gives pages the addresses that they have in Electron. Chromium can't open addresses of this
 * scheme. So the pages come from a server, and only their scripts see the other addresses.
 */
interface Origins {
  /** Origin of the server, as Chromium knows it. */
  served: string;
  /** Origin that scripts see in its place, as in Electron. */
  shown: string;
}

export function toServed({ served, shown }: Origins, address: string): string {
  return address.replace(shown, served);
}

/** Runs in pages and in their workers. */
function createElectronPage({ served, shown }: Origins) {
  const load = globalThis.fetch;
  const find = (address: unknown) => String(address).replace(shown, served);
  globalThis.fetch = (address, options) =>
    load(address instanceof Request ? address : find(address), options);
  // Workers keep the real address of their script, by which they start other workers.
  const isPage = typeof document !== "undefined";
  return {
    get href() {
      return isPage ? location.href.replace(served, shown) : location.href;
    },
    assign: (address: string) => location.assign(find(address)),
  };
}

/**
 * Changes a script of the program, so that it sees the addresses of Electron in place of the page's
 * own.
 */
export function withElectronAddresses(script: string, origins: Origins): string {
  const page = `(${createElectronPage.toString()})(${JSON.stringify(origins)})`;
  const place = /(?<![\w$.])(?:globalThis\.|window\.)?location\.(?=(?:href|assign)\b)/g;
  return `globalThis.electronPage ??= ${page};${script.replace(place, "electronPage.")}`;
}
