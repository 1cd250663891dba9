/*
 * Checks in a real browser what the finished pages do when they open: that they open with their
 * messages in turn, take or refuse dropped files, and stop injected code. One browser serves all
 * the tests; each test opens its pages through openPage, mostly in a browser context of its own.
 * The loops close each page before they open the next.
 */
import { readdirSync, readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { alertOf, dropFiles } from "./applications.js";
import { expectErrors, openPage, startBrowser } from "./browser.js";

const browser = await startBrowser();

test("the first page opens without an error", async () => {
  const page = await openPage(browser, "index.html");
  expect(await page.title()).toBe("Qivara Web");
});

test("a newcomer gets one message after the other, and can drop a scan at once", async () => {
  const page = await openPage(await browser.newContext(), "paravision.html");
  const dialog = page.locator(".modal.show");
  await dialog.waitFor();
  // One dialog is there already, so the pause gives a second one the time to appear before they
  // are counted.
  await page.waitForTimeout(1500);
  expect(await dialog.count()).toBe(1);
  // Which of them comes first depends on how fast the page loads.
  const welcome = dialog.filter({ hasText: "Welcome to Qivara Web" }).getByText("Close");
  const notice = dialog.filter({ hasText: "For your information" }).getByText("OK");
  const isWelcomed = (await welcome.count()) > 0;
  for (const button of isWelcomed ? [welcome, notice] : [notice, welcome]) {
    await button.click();
    // The second message can only be clicked once the first has made way, hence the wait until its
    // button has left the page.
    await button.waitFor({ state: "detached" });
  }
  const buffer = readFileSync("src/images/MNI_T1_2mm_stripped_ras.nii.gz");
  await dropFiles(page, [{ name: "scan.nii.gz", buffer }]);
  await alertOf(page, "info").filter({ hasText: "Image loaded from scan.nii.gz" }).waitFor();
  await page.close();
});

test("a dropped file never replaces a page that takes none", async () => {
  const context = await browser.newContext();
  for (const name of ["index", "console", "binaries", "exportexample", "nnexample", "qivwebtest"]) {
    const page = await openPage(context, `${name}.html`);
    // Drop the file beside everything on the page.
    const drop = () =>
      page.evaluate(() => {
        const dataTransfer = new DataTransfer();
        dataTransfer.items.add(new File(["<p>"], "report.html"));
        const events = ["dragover", "drop"].map(
          (type) => new DragEvent(type, { dataTransfer, bubbles: true, cancelable: true }),
        );
        // dispatchEvent returns false once a listener has cancelled the event, so [false, false]
        // means that the page stopped both events and the browser will not open the file.
        return events.map((event) => document.documentElement.dispatchEvent(event));
      });
    await expect.poll(drop, { message: name }).toEqual([false, false]);
    await page.close();
  }
});

test("a script or style that gets into a page does nothing there", async () => {
  expectErrors(/ERR_FAILED.*assets/, /violates the following Content Security Policy/);
  const context = await browser.newContext();
  await context.route("**/assets/*", (route) => route.abort());
  for (const name of readdirSync("src/web").filter((name) => name.endsWith(".html"))) {
    const page = await openPage(context, name);
    const injected = await page.evaluate(() => {
      const script = document.createElement("script");
      script.textContent = "document.title = 'injected'";
      document.body.append(script);
      document.body.setAttribute("style", "color: red");
      // The browser reports the colour red as rgb(255, 0, 0), so either a changed title or that
      // colour would show that the injection worked.
      return [document.title, getComputedStyle(document.body).color];
    });
    expect(injected).not.toContain("injected");
    expect(injected).not.toContain("rgb(255, 0, 0)");
    await page.close();
  }
});
