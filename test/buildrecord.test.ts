/*
 * Opens pages in one shared browser and compares what they show with the project's records: the
 * licence notices with the package list, and the compiled build data with the qivdate.json on the
 * server. Each test opens a page of its own and closes it at the end.
 */
import { expect, test } from "vitest";
import packageFile from "../package.json" with { type: "json" };
import { openPage, startBrowser } from "./browser.js";
import { choose } from "./gallery.js";

const browser = await startBrowser();

test.each([
  ["index.html", "About Application"],
  ["viewer.html", "About this application"],
])("%s leads to the licences of all that it is built of", async (name, about) => {
  const page = await openPage(browser, name);
  if (name === "viewer.html") await page.getByRole("button", { name: "Close" }).click();
  await choose(page, "Help", about);
  await page.getByRole("link", { name: "their licences" }).click();
  const notices = await page.locator(".qivlicences", { hasText: "Permission is" }).innerText();
  const packages = [...Object.keys(packageFile.dependencies), "assemblyscript", "bootstrap-icons"];
  const missing = packages.filter((name) => !notices.includes(`## ${name}`));
  expect(missing, "packages without a notice (see tools/licences.ts)").toEqual([]);
  await page.close();
});

test("a page knows its build, and learns which one the server has", async () => {
  const page = await openPage(browser, "viewer.html");
  const [compiled, served] = await page.evaluate(async () => {
    return [qivaraweb.qivdate, await (await fetch("qivdate.json")).json()];
  });
  expect(served).toEqual(compiled);
  expect(Object.keys(served)).toEqual(["date", "time", "absolutetime", "hash", "version"]);
  expect(served.hash).toMatch(/^[0-9a-f]{40}$/);
  // The date and time texts stop at whole seconds, so the milliseconds are cut off first: 5678
  // becomes 5000.
  const seconds = Math.floor(served.absolutetime / 1000) * 1000;
  expect(new Date(`${served.date} ${served.time}`).getTime()).toBe(seconds);
  // The limit is one hour in milliseconds, so the pages must be built shortly before the tests
  // run.
  expect(Date.now() - served.absolutetime).toBeLessThan(3_600_000);
});
