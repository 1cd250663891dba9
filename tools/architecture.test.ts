/*
 * Checks that the files and folders that ARCHITECTURE.md names in backticks exist, by comparing
 * each name with the ends of the paths on disk.
 */
import { readdirSync, readFileSync } from "node:fs";
import { expect, test } from "vitest";

test("ARCHITECTURE.md names files and folders that are there", () => {
  const places = ["src", "dovozavadi", "test", "tools"].flatMap((folder) =>
    readdirSync(folder, { recursive: true, withFileTypes: true }).map(
      (entry) => `/${entry.parentPath}/${entry.name}${entry.isDirectory() ? "/" : ""}`,
    ),
  );
  places.push("/eslint.config.js", "/src/", "/test/", "/dovozavadi/");
  const text = readFileSync("ARCHITECTURE.md", "utf8");
  const named = [...text.matchAll(/`([\w./-]+(?:\.(?:ts|mjs|js|json|html|md)|\/))`/g)];
  // Without this, a pattern that stopped matching would leave nothing to check, and the test would
  // pass.
  expect(named.length).toBeGreaterThan(50);
  // The slash makes whole segments match: `build.mjs` doesn't match /tools/rebuild.mjs.
  const missing = named.filter(([, name]) => !places.some((place) => place.endsWith(`/${name}`)));
  const names = missing.map(([, name]) => name);
  expect(names, "files and folders that ARCHITECTURE.md names, but that aren't there").toEqual([]);
});
