/*
 * Checks with fixed examples how page addresses are taken apart and times are written.
 */
import { expect, test } from "vitest";
import { pageFolder, pageName, plainAddress, timestamp } from "./pageaddress.js";

// In `tests#a/b` the `#` makes `tests` count as a file: the folder stops before it, yet the name
// is empty without ".html".
test.each([
  ["http://x.org/web/viewer.html?image=a/b.nii.gz#top", "viewer", "http://x.org/web/"],
  ["http://x.org/web/index.html", "index", "http://x.org/web/"],
  ["http://x.org/web/", "", "http://x.org/web/"],
  ["http://x.org/web/tests#a/b", "", "http://x.org/web/"],
  ["http://x.org/web/?load=a/b.html", "", "http://x.org/web/"],
])("%s is the page %j in %s", (address, name, folder) => {
  expect(pageName(address)).toBe(name);
  expect(pageFolder(address)).toBe(folder);
  expect(address.startsWith(plainAddress(address))).toBe(true);
  expect(plainAddress(address)).not.toMatch(/[?#]/);
});

test("a time stamp pads minutes and seconds only", () => {
  // `Date` counts months from 0, so 2 is March; 2007 % 100 gives 7.
  expect(timestamp(new Date(2007, 2, 9, 8, 5, 3))).toBe("3/9/7 8:05:03");
  expect(timestamp(new Date(2019, 10, 21, 18, 45, 0))).toBe("11/21/19 18:45:00");
});
