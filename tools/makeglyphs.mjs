/**
 * Writes src/coreweb/glyphs.css. Of the icon font's thousands of glyphs, it contains only those
 * that the sources use.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { root } from "./install.mjs";

const icons = join(root, "node_modules/bootstrap-icons/icons");
const target = join(root, "src/coreweb/glyphs.css");

/**
 * This text calls addressOf while the module loads, so the constant icons has to stand above it.
 */
const head = `/* Made by tools/makeglyphs.mjs out of bootstrap-icons, whose whole font would take longer to load
 * than all of these. */
.bi::before {
  display: inline-block;
  width: 1em;
  height: 1em;
  background: currentcolor;
  vertical-align: -0.125em;
  content: "";
  mask: var(--qiv-glyph) center / contain no-repeat;
}

:root {
  --qiv-chevron: ${addressOf("chevron-down")};
}
`;

/** Finds the names of glyphs in the sources: in quotes, or after "bi-". */
function findNames() {
  const sources = readdirSync(join(root, "src"), { recursive: true, encoding: "utf8" })
    .filter((name) => name.endsWith(".ts") && !name.endsWith(".test.ts"))
    .map((name) => readFileSync(join(root, "src", name), "utf8"));
  // Both "gear" in quotes and bi-gear give gear. Many quoted words are no glyphs at all, so the
  // next step keeps only those that have an SVG file.
  const words = sources.flatMap((text) =>
    [...text.matchAll(/"([a-z\d]+(?:-[a-z\d]+)*)"|\bbi-([a-z\d-]+)/g)].map((m) => m[1] ?? m[2]),
  );
  // Sorting makes the result independent of the order of the files, as the test compares the whole
  // text.
  return [...new Set(words)].filter((word) => existsSync(join(icons, `${word}.svg`))).sort();
}

/**
 * The SVG stands inside double quotes in the CSS, so its own become single ones. Of its
 * characters, only #, %, < and > are encoded: "<svg" becomes "%3Csvg".
 */
function addressOf(name) {
  const svg = readFileSync(join(icons, `${name}.svg`), "utf8")
    .replace(/ (class|fill|width|height)="[^"]*"/g, "")
    .replace(/\n\s*/g, "")
    .replaceAll('"', "'");
  const data = svg.replace(/[#%<>]/g, (character) => encodeURIComponent(character));
  return `url("data:image/svg+xml,${data}")`;
}

export function makeGlyphs() {
  const rules = findNames().map((name) => `.bi-${name} {\n  --qiv-glyph: ${addressOf(name)};\n}\n`);
  return [head, ...rules].join("\n");
}

// Writes only when run as a script, not when the test imports it.
if (process.argv[1] === import.meta.filename) writeFileSync(target, makeGlyphs());
