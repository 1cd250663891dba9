/*
 * Checks two JSON lists against the files on the disk: the page of each tool, and the real size of
 * each icon. Paths are relative, so the tests must run from the folder that holds src.
 */
import { existsSync, readFileSync } from "node:fs";
import { expect, test } from "vitest";
import type { ApplicationEntry } from "./applicationlist.js";

const read = (name: string) => JSON.parse(readFileSync(`src/${name}`, "utf8"));

test("each application that users can open has its page", () => {
  const { tools } = read("images/tools.json") as { tools: Record<string, ApplicationEntry> };
  for (const [key, { url }] of Object.entries(tools)) {
    expect(url).toBe(key);
    expect([url, existsSync(`src/web/${url}.html`)]).toEqual([url, true]);
  }
});

test("the installed application has an icon of each size that it promises", () => {
  for (const { src, sizes } of read("web/public/manifest.json").icons) {
    // The width and the height stand in the first chunk of a PNG.
    const picture = readFileSync(`src/${src}`);
    // A PNG has 8 bytes of signature, then 4 for the chunk's length and 4 for its type, so the
    // width is at byte 16 and the height at byte 20.
    expect([src, `${picture.readUInt32BE(16)}x${picture.readUInt32BE(20)}`]).toEqual([src, sizes]);
  }
});
