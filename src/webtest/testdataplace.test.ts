/*
 * Checks which folder the test data come from for pages of a working copy, of a public server and
 * of the desktop program. The table runs each address twice, for modules and for displays, and the
 * last test covers the choices that override the address.
 */
import { expect, test } from "vitest";
import { findTestData, isNearby } from "./testdataplace.js";

const modules = { isPublic: false, isDisplay: false };
const site = "https://data.example";

// The third row is on this machine but ends with no known page folder, so the site wins. Without a
// site, the last two rows fall back to the origin, which drops "/tools/build/web/".
test.each([
  ["http://localhost:8080/build/web/", site, "http://localhost:8080/test/"],
  ["http://192.168.1.7/lab/web/", site, "http://192.168.1.7/lab/test/"],
  ["http://localhost:8080/", site, "https://data.example/test/"],
  ["http://localhost:8080/", "", "http://localhost:8080/test/"],
  ["https://lab.example/tools/build/web/", "", "https://lab.example/test/"],
])("pages in %s take their data from the right place", (scope, site, folder) => {
  const page = { scope, isDesktop: false };
  expect(findTestData(page, site, modules)).toBe(folder);
  const display = findTestData(page, site, { ...modules, isDisplay: true });
  expect(display).toBe(`${folder}webtestdata`);
});

test("public data can be asked for, and the desktop program has its own", () => {
  const working = { scope: "http://localhost/build/web/", isDesktop: false };
  expect(isNearby(working)).toBe(true);
  expect(findTestData(working, site, { ...modules, isPublic: true })).toBe(`${site}/test/`);
  // The address still names localhost, so this shows that isDesktop alone rules out a nearby copy.
  const desktop = { ...working, isDesktop: true };
  expect(isNearby(desktop)).toBe(false);
  expect(findTestData(desktop, site, modules)).toBe(`${site}/test/`);
  expect(findTestData(desktop, "", modules)).toBe("test/");
});
