interface PageOrigin {
  /** The address of the page's folder, with a "/" at its end. */
  scope: string;
  /** Whether it is a page of the desktop program. */
  isDesktop: boolean;
}

interface Choice {
  /** Takes the public data, even where there are others. */
  isPublic: boolean;
  /** Takes the data for displays rather than for modules. */
  isDisplay: boolean;
}

/** Whether the page comes from this machine or the local network. */
export function isNearby({ scope, isDesktop }: PageOrigin): boolean {
  return !isDesktop && ["localhost", "127.0.0.1", "192.168"].some((place) => scope.includes(place));
}

/**
 * Ends of addresses under which a working copy serves its pages. Its folder "test" lies beside
 * these folders.
 */
const pageFolders = ["/build/web/", "/web/"];

/** The folder with the data of the checks; only that for modules ends with a "/". */
export function findTestData(page: PageOrigin, site: string, choice: Choice): string {
  const suffix = choice.isDisplay ? "/webtestdata" : "/";
  const folder = pageFolders.find((end) => page.scope.endsWith(end));
  if (isNearby(page) && folder && !choice.isPublic)
    return `${page.scope.slice(0, -folder.length)}/test${suffix}`;
  if (site) return `${site}/test${suffix}`;
  // The desktop program has the data in its own folder, where relative names start.
  return page.isDesktop ? `test${suffix}` : `${new URL(page.scope).origin}/test${suffix}`;
}
