import { expect, test } from "vitest";
import type * as QivDate from "../src/wasm/qivdate.js";
import { launchBrowser, moduleUrl, openPage } from "./browser.js";

test("a page knows its build, and learns which one the server has", async () => {
  const browser = await launchBrowser();
  try {
    const { page } = await openPage(browser, "index.html");
    const [compiled, served] = await page.evaluate(async (url) => {
      const module: typeof QivDate = await import(url);
      return [module.qivdate, await (await fetch("qivdate.json")).json()];
    }, moduleUrl("src/wasm/qivdate.ts"));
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
