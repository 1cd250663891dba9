/**
 * Makes the icons of windows and of the installed program from the logo: node tools/makeicons.mjs
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { root } from "./install.mjs";
import { launchChromium } from "./runningpages.mjs";

const logo = readFileSync(join(root, "tools/images/logo.svg"), "utf8");
const images = join(root, "src/images");

/** Makes an icon file from a PNG, which only needs 22 bytes of description before it. */
function asIconFile(png, size) {
  const head = Buffer.alloc(22);
  head.writeUInt16LE(1, 2);
  head.writeUInt16LE(1, 4);
  // A size of 256 is written as 0.
  head.writeUInt8(size % 256, 6);
  head.writeUInt8(size % 256, 7);
  head.writeUInt16LE(1, 10);
  head.writeUInt16LE(32, 12);
  head.writeUInt32LE(png.length, 14);
  head.writeUInt32LE(head.length, 18);
  return Buffer.concat([head, png]);
}

const browser = await launchChromium();
const page = await browser.newPage();
await page.setContent(`<style>body { margin: 0 } svg { display: block }</style>${logo}`);
for (const size of [32, 72, 128, 192, 256, 512, 1024]) {
  await page.setViewportSize({ width: size, height: size });
  const png = await page.screenshot({ omitBackground: true });
  writeFileSync(join(images, `qivweb-${size}.png`), png);
  if (size === 256) writeFileSync(join(images, "favicon.ico"), asIconFile(png, size));
}
await browser.close();
