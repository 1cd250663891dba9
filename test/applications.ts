import type { Browser, BrowserContext, Page } from "playwright-core";
import { afterAll } from "vitest";
import { launchBrowser, openPage } from "./browser.js";
import { choose } from "./gallery.js";

export { dropFiles } from "./dropfiles.js";

/** Does what changes the user's preferences, and waits until the next pages know of it. */
export async function changePreferences(page: Page, change: () => Promise<void>): Promise<void> {
  const saved = page.waitForEvent("console", (message) => /prefs saved/.test(message.text()));
  await change();
  await saved;
}

/** The pages of someone who has read the greeting; they share what they store. */
export async function returningUser(browser: Browser): Promise<BrowserContext> {
  const context = await browser.newContext();
  const page = await openPage(context, "viewer.html");
  const button = page.getByRole("button", { name: "Do not show this next time" });
  await changePreferences(page, () => button.click());
  await page.close();
  return context;
}

/** A browser for the tests of one file, which ends with them, and a returning user in it. */
export async function startReturningUser(): Promise<{ browser: Browser; user: BrowserContext }> {
  const browser = await launchBrowser();
  afterAll(() => browser.close());
  return { browser, user: await returningUser(browser) };
}

/** Picks an entry that asks for a file, and answers with this one. */
export async function chooseFile(
  page: Page,
  menu: string,
  item: string,
  file: string | { name: string; mimeType: string; buffer: Buffer },
): Promise<void> {
  const chooser = page.waitForEvent("filechooser");
  await choose(page, menu, item);
  await (await chooser).setFiles(file);
}

/** The last alert that tells of a success, or of a failure. */
export function alertOf(page: Page, kind: "info" | "danger") {
  return page.locator(`.alert-${kind}`).last();
}
