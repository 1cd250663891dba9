import type { Browser, Page } from "playwright-core";
import { openPage } from "./browser.js";

/** A page with every widget, panel, dialog and menu; see test/pages/gallery.ts. */
export async function openGallery(
  browser: Browser,
  size?: { width: number; height: number },
): Promise<Page> {
  const page = await openPage(browser, "test/pages/gallery.html", size);
  await page.waitForFunction(() => "gallery" in globalThis);
  return page;
}

/** Picks an item of the menu bar. */
export async function choose(page: Page, menu: string, item: string): Promise<void> {
  await page.locator(".navbar").getByRole("button", { name: menu, exact: true }).click();
  await page.locator(".navbar").getByRole("menuitem", { name: item, exact: true }).click();
}
