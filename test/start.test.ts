import { afterAll, beforeAll, expect, test } from "vitest";
import type { Browser } from "playwright-core";
import { launchBrowser, openPage } from "./browser.js";

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());

test("the first page opens without an error", async () => {
  const { page, errors } = await openPage(browser, "index.html");
  expect(await page.title()).toBe("Qivara Web");
  expect(errors).toEqual([]);
});
