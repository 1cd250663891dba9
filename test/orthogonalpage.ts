import type { Browser, BrowserContext, Page } from "playwright-core";
import { openPage } from "./browser.js";

/** A page with an orthogonal viewer; see test/pages/orthogonal.ts for the options. */
export async function openViewer(
  browser: Browser | BrowserContext,
  options = "",
  size?: { width: number; height: number },
): Promise<Page> {
  const address = `test/pages/orthogonal.html?${options}`;
  const page = await openPage(browser, address, size);
  await page.waitForFunction(() => "viewerPage" in globalThis);
  return page;
}
