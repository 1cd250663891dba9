/*
 * Tests the two checks that come before an installation: whether Node.js is new enough, and
 * whether a package is missing, outdated or made for another machine.
 */
import { expect, it } from "vitest";
import { isVersionIn } from "./nodeversion.mjs";
import { isAnyMissing } from "./packages.mjs";

it.each([
  ["18.20.0", false],
  ["20.18.3", false],
  ["20.19.0", true],
  ["21.7.0", false],
  ["22.12.0", false],
  ["22.13.1", true],
  ["24.0.0", true],
])("Node.js %s will do: %s", (version, isFit) => {
  // 21.7.0 fails both parts of the range: the first allows only major version 20, and the second
  // starts at 22.13.
  expect(isVersionIn("^20.19.0 || >=22.13.0", version)).toBe(isFit);
});

const machine = { os: "linux", cpu: "x64", libc: "glibc" };
const version = "1.0.0";
it.each([
  ["an old version", { version: "2.0.0" }, { version }, true],
  ["the wanted version", { version }, { version }, false],
  ["nothing, where it is optional", { version, optional: true }, {}, false],
  ["no program for this machine", { version, optional: true, os: ["linux"], cpu: ["x64"], libc: ["glibc"] }, {}, true], // prettier-ignore
  ["no program for another one", { version, optional: true, os: ["linux"], libc: ["musl"] }, {}, false], // prettier-ignore
  ["no program for all others", { version, optional: true, os: ["!linux"] }, {}, false],
])("packages are installed when there is %s", (_, wanted, present, isMissing) => {
  // An empty present entry has no version, so it counts like a missing package.
  expect(isAnyMissing({ "": {}, a: wanted }, { a: present }, machine)).toBe(isMissing);
});
