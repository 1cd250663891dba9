import type { Browser, BrowserContext, Page } from "playwright-core";
import { openPage, startBrowser } from "./browser.js";
import { choose } from "./gallery.js";

export { dropFiles } from "./dropfiles.js";

/** Makes a change to the user's preferences, and waits until pages that open later know it. */
export async function changePreferences(page: Page, change: () => Promise<void>): Promise<void> {
  const saved = page.waitForEvent("console", (message) => /prefs saved/.test(message.text()));
  await change();
  await saved;
}

/** A browser for someone who has read the greeting. Its pages share what they store. */
export async function returningUser(browser: Browser): Promise<BrowserContext> {
  const context = await browser.newContext();
  const page = await openPage(context, "viewer.html");
  const button = page.getByRole("button", { name: "Do not show this next time" });
  await changePreferences(page, () => button.click());
  await page.close();
  return context;
}

/** Starts a browser with a returning user for the tests of one file, and closes it after them. */
export async function startReturningUser(): Promise<{ browser: Browser; user: BrowserContext }> {
  const browser = await startBrowser();
  return { browser, user: await returningUser(browser) };
}

/** Picks a menu entry that asks for a file, and gives it this one. */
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

/** The last alert of a kind: "info" for a success, "danger" for a failure. */
export function alertOf(page: Page, kind: "info" | "danger") {
  return page.locator(`.alert-${kind}`).last();
}

/** Whether the page would ask before it closes, since something on it isn't saved. */
export function asksBeforeClosing(page: Page): Promise<boolean> {
  return page.evaluate(
    () => !window.dispatchEvent(new Event("beforeunload", { cancelable: true })),
  );
}

/** Expects that the page asks before it loses this work, and keeps the work. */
export async function declineLoss(page: Page, lost: string): Promise<void> {
  const question = page.locator(".modal.show", {
    hasText: new RegExp(`${lost} ha(s|ve) not been`),
  });
  await question.getByRole("button", { name: "Cancel" }).click();
  await question.waitFor({ state: "detached" });
}
