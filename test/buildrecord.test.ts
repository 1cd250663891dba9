import { expect, test } from "vitest";
import { launchBrowser, openPage } from "./browser.js";

test("a page knows its build, and learns which one the server has", async () => {
  const browser = await launchBrowser();
  try {
    const page = await openPage(browser, "viewer.html");
    const [compiled, served] = await page.evaluate(async () => {
      return [qivaraweb.qivdate, await (await fetch("qivdate.json")).json()];
    });
    expect(served).toEqual(compiled);
    expect(Object.keys(served)).toEqual(["date", "time", "absolutetime", "hash", "version"]);
    expect(served.hash).toMatch(/^[0-9a-f]{40}$/);
    const seconds = Math.floor(served.absolutetime / 1000) * 1000;
    expect(new Date(`${served.date} ${served.time}`).getTime()).toBe(seconds);
    expect(Date.now() - served.absolutetime).toBeLessThan(3_600_000);
  } finally {
    await browser.close();
  }
});
