/**
 * The addresses that pages have in Electron. Chromium opens none of their scheme, so the pages come
 * from a server, and only their scripts see the other addresses.
 */
interface Origins {
  /** The server's, as Chromium knows it. */
  served: string;
  /** What stands in its place in Electron. */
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
  // Workers start others by the address of their own script.
  const isPage = typeof document !== "undefined";
  return {
    get href() {
      return isPage ? location.href.replace(served, shown) : location.href;
    },
    assign: (address: string) => location.assign(find(address)),
  };
}

/** A script of the program that takes the addresses of Electron for those of its page. */
export function withElectronAddresses(script: string, origins: Origins): string {
  const page = `(${createElectronPage.toString()})(${JSON.stringify(origins)})`;
  const place = /(?<![\w$.])(?:globalThis\.|window\.)?location\.(?=(?:href|assign)\b)/g;
  return `globalThis.electronPage ??= ${page};${script.replace(place, "electronPage.")}`;
}
