/*
 * Runs the project's own check pages in a browser and reads their summaries, to make sure that
 * they report both success and failure correctly. The address or the fields of a page choose the
 * cases, a button starts them, and the summary tells how many passed, failed or were skipped.
 * Several tests break something on purpose, by swapping or withholding files or by losing a
 * message to a worker, and expect just the cases concerned to fail. Errors that this causes in the
 * page must be announced with expectErrors first.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { expectErrors, openPage, startBrowser } from "./browser.js";
import { startFileServer } from "./fileserver.js";

const browser = await startBrowser();

/** Runs the tests, and returns the last line of the page when they have ended. */
async function runModules(page: Page): Promise<string> {
  await page.getByRole("button", { name: "Run Tests" }).click();
  expect(await page.getByRole("button", { name: "Run Memory Test" }).isDisabled()).toBe(true);
  await page.getByRole("heading", { name: "All Tests Finished" }).waitFor();
  // The heading alone isn't enough: the button has to be enabled again before another run can be
  // started.
  await page.getByRole("button", { name: "Run Tests", disabled: false }).waitFor();
  return (await page.locator("#summary").textContent())!;
}

test("module checks pass on the page and in the background", async () => {
  // The models contain their lists of weights, so the page finds no files with them.
  expectErrors(/404.*weights_manifest/);
  const page = await openPage(browser, "qivwebtest.html?first=79&last=90&testname=All");
  // The page fills in this field itself, so its value shows that the range from the address has
  // been taken over.
  await expect.poll(() => page.getByLabel("Last").inputValue()).toBe("90");
  expect(await runModules(page)).toContain("passed=12/12, failed=0/12, skipped=0/12");

  await page.getByLabel("WebWorker").check();
  expect(await runModules(page)).toContain("passed=9/12, failed=3/12");
  // Some cases need the page itself.
  const refused = page.getByText("Test Failed ---- Cannot invoke this test via thread manager");
  expect(await refused.count()).toBe(3);
  await page.locator("#report summary").last().click();
  await page.locator("#report pre").last().getByText("wwww Received output").waitFor();
  await page.close();
});

test("a result that differs and one that is missing stand out", async () => {
  expectErrors(/404.*flipk/);
  const page = await openPage(browser, "qivwebtest.html?first=40&last=60&testname=flipImage");
  // The stored result is flipped along another axis, as if the module were broken.
  await page.route("**/testdata/flipi.nii.gz", (route) =>
    route.continue({ url: route.request().url().replace("flipi", "flipj") }),
  );
  await page.route("**/testdata/flipk.nii.gz", (route) => route.fulfill({ status: 404 }));
  await expect.poll(() => page.getByLabel("Last").inputValue()).toBe("60");
  // The range 40 to 60 has 21 cases. Four of them belong to flipImage, so 17 are skipped, and the
  // two with altered files fail.
  expect(await runModules(page)).toContain("completed=4/21, passed=2/21, failed=2/21, skipped=17");
  await page.getByText("T E S T").waitFor();
  await page.getByText(/^Test Failed .*flipk/).waitFor();
  expect(await page.locator('a[href="#Test_47"], a[href="#Test_49"]').count()).toBe(2);
  await page.close();
});

test("a worker that never answers costs its case, and not the run", async () => {
  // The test starts on an empty page because init scripts take effect at the next navigation. The
  // changed Worker and the clock are then in place before the check page runs any code.
  const page = await openPage(browser);
  await page.addInitScript(() => {
    const { postMessage } = Worker.prototype;
    Worker.prototype.postMessage = function (this: Worker, message, options) {
      const isLost = (message as { modulename?: string }).modulename === "smoothImage";
      // Messages for other modules pass through unchanged, so the second case can still succeed.
      if (!isLost) postMessage.call(this, message, options as StructuredSerializeOptions);
    } as typeof postMessage;
  });
  await page.clock.install();
  await page.goto(page.url().replace("blank", "qivwebtest.html?first=2&last=3&webworker=1"));
  await expect.poll(() => page.getByLabel("Last").inputValue()).toBe("3");
  await page.getByLabel("Testname").selectOption("All");
  await page.getByRole("button", { name: "Run Tests" }).click();
  await page.getByText("Running in WebWorker").waitFor();
  const failure = page.getByText("The worker did not answer");
  await expect
    .poll(async () => {
      // Each poll moves the page's clock on by a minute, until its time limit has passed. The test
      // itself needn't wait that long.
      await page.clock.fastForward(60_000);
      return failure.count();
    })
    .toBe(1);
  await page.locator("#summary").filter({ hasText: "passed=1/2, failed=1/2" }).waitFor();
  await page.close();
});

test("the data can lie on a file server, whose folder is asked for once", async () => {
  const server = await startFileServer(import.meta.dirname, { password: "secret" });
  const page = await openPage(browser, "qivwebtest.html?testname=smoothImage&fileserver=1");
  // With the web server's copies blocked, the data can come only from the file server.
  await page.route("**/testdata/**", (route) => route.abort());
  const run = page.getByRole("button", { name: "Run Tests" });
  await expect.poll(() => page.getByLabel("Last").inputValue()).toBe("90");
  await run.click();
  await page.getByLabel("Host:").fill(`localhost:${server.port}`);
  await page.getByLabel("Password:").fill("secret");
  await page.keyboard.press("Enter");
  // Closing the dialog leaves the page as it was.
  const choose = page.getByRole("button", { name: "Select Directory" });
  await choose.waitFor();
  await page.keyboard.press("Escape");
  // The sign-in has been kept, so this click leads straight to the question for the folder.
  await run.click();
  await choose.click();
  // Cases 0 to 90 make 91, of which three belong to smoothImage.
  const summary = page.locator("#summary").filter({ hasText: "passed=3/91, failed=0/91" });
  await summary.waitFor();
  const { length } = server.received;
  await run.click();
  // The summary of the first run still shows the expected text. New requests at the file server
  // prove that the second run has really begun.
  await expect.poll(() => server.received.length).toBeGreaterThan(length + 5);
  await page.getByRole("button", { name: "Run Tests", disabled: false }).waitFor();
  await summary.waitFor();
  await page.close();
  await server.stop();
});

test.each([
  ["qivwebdisplaytest.html", "completed=11/11, passed=11/11, failed=0/11", "[1]"],
  ["qivwebdisplaytest2.html", "completed=6/6, passed=6/6, failed=0/6", "[5]"],
])("all viewers of %s draw the same pictures as before", async (name, end, intended) => {
  const page = await openPage(browser, name);
  await expect.poll(() => page.getByLabel("Last").inputValue()).not.toBe("");
  await page.getByRole("button", { name: "Run Multiple Tests" }).click();
  const summary = page.locator("#summary");
  await summary.filter({ hasText: end }).waitFor();
  // A case that is meant to fail counts as passed when it does, so the totals alone wouldn't show
  // which one it was.
  expect(await summary.innerText()).toContain(`Intentionally Failed=${intended}`);
  await page.close();
});

test("displays can be checked one at a time, and a missing picture ends the run", async () => {
  expectErrors(/404.*mosaic/);
  const page = await openPage(browser, "qivwebdisplaytest.html");
  const first = page.getByLabel("First:");
  await expect.poll(() => first.inputValue()).toBe("0");
  await page.route("**/slices.png*", (route) =>
    route.continue({ url: route.request().url().replace("slices", "activity") }),
  );
  await page.route("**/mosaic.png*", (route) => route.fulfill({ status: 404 }));
  const summary = page.locator("#summary");
  await first.press("Enter");
  await summary.filter({ hasText: "passed=0/1, failed=1/1" }).waitFor();
  // The number moves on after a completed case, even after one that failed.
  await expect.poll(() => first.inputValue()).toBe("1");
  await page.getByRole("button", { name: "Run Single Test", disabled: false }).waitFor();
  await first.press("Enter");
  await summary.filter({ hasText: "Test 1 could not be completed" }).waitFor();
  await page.getByRole("button", { name: "Run Single Test", disabled: false }).waitFor();
  // A case that couldn't be completed keeps its number, so the same one can be started again.
  expect(await first.inputValue()).toBe("1");
  await page.close();
});
