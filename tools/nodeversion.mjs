/**
 * Ends at once with a message if Node.js is too old for the packages. Other scripts import this
 * file first.
 */
import { readFileSync } from "node:fs";

const settings = JSON.parse(readFileSync(new URL("../package.json", import.meta.url), "utf8"));

/** Whether a version is in a range such as "^20.19.0 || >=22.13.0". */
export function isVersionIn(range, version) {
  const [major, minor] = version.split(".").map(Number);
  return range.split("||").some((part) => {
    const [, sign, first, second] = /(\^|>=)(\d+)\.(\d+)/.exec(part);
    if (major === Number(first)) return minor >= Number(second);
    return sign === ">=" && major > Number(first);
  });
}

const { node } = process.versions;
if (!isVersionIn(settings.engines.node, node)) {
  console.error(
    `Please update Node.js: this is ${node}, but the packages need 20.19, or 22.13 or later.`,
  );
  process.exit(1);
}
