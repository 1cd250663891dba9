import type { Browser, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { launchBrowser, openPage } from "./browser.js";

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());

/** The last line of the page, once the run has ended. */
async function runModules(page: Page): Promise<string> {
  const end = page.getByRole("heading", { name: "All Tests Finished" });
  await end.waitFor({ timeout: 110_000 });
  return (await page.locator("#summary").textContent())!;
}

test.concurrent("all module checks pass on their page", async () => {
  const { page } = await openPage(browser, "qivwebtest.html?testname=All&run=1");
  expect(await runModules(page)).toContain("passed=91/91, failed=0/91, skipped=0/91");
});

test.concurrent("they pass in the background too, but for those that need the page", async () => {
  const { page } = await openPage(browser, "qivwebtest.html?testname=All&webworker=1&run=1");
  expect(await runModules(page)).toContain("passed=88/91, failed=3/91");
  const refused = page.getByText("Test Failed ---- Cannot invoke this test via thread manager");
  expect(await refused.count()).toBe(3);
  // What the worker was asked for is in the log of each case.
  await page.locator("#report summary").first().click();
  await page.locator("#report pre").first().getByText("wwww Received output").waitFor();
});

test.concurrent("a result that differs and one that is missing stand out", async () => {
  const { page } = await openPage(browser);
  // Left and right are the wrong way round, as a broken module would leave them.
  await page.route("**/testdata/flipi.nii.gz", async (route) =>
    route.fulfill({
      response: await route.fetch({ url: route.request().url().replace("flipi", "flipj") }),
    }),
  );
  await page.route("**/testdata/flipk.nii.gz", (route) => route.fulfill({ status: 404 }));
  await page.goto(page.url().replace("blank", "qivwebtest.html?first=40&last=60"));
  await page.getByRole("button", { name: "Run Tests" }).waitFor();
  await page.getByLabel("Testname").selectOption("flipImage");
  await page.getByRole("button", { name: "Run Tests" }).click();
  expect(await page.getByRole("button", { name: "Run Memory Test" }).isDisabled()).toBe(true);
  expect(await runModules(page)).toContain("completed=4/21, passed=2/21, failed=2/21, skipped=17");
  await page.getByText("T E S T").waitFor();
  await page.getByText(/^Test Failed .*flipk/).waitFor();
  await page.getByRole("heading", { name: "Actual Failed" }).waitFor();
  expect(await page.locator('a[href="#Test_47"], a[href="#Test_49"]').count()).toBe(2);
  expect(await page.getByRole("button", { name: "Run Tests" }).isEnabled()).toBe(true);
});
