/**
 * Uses the pages at random, and checks after each action that they show the data correctly:
 *
 *     node tools/walk.mjs --page viewer --seed 7 --acts 200
 *
 * The same numbers give the same actions. Without `--page` all pages are checked in turn. With
 * `--from 150` the checks begin at that action. `--pictures FOLDER` saves what a page showed when
 * something was wrong. The walk through a page ends at the first fault, for which you then add a
 * test.
 */
import { join } from "node:path";
import { parseArgs } from "node:util";
import { preview, runnerImport } from "vite";
import { build } from "./build.mjs";
import { root } from "./install.mjs";
import { launchChromium } from "./runningpages.mjs";

const { values } = parseArgs({
  options: {
    page: { type: "string" },
    seed: { type: "string", default: "1" },
    acts: { type: "string", default: "100" },
    from: { type: "string", default: "1" },
    pictures: { type: "string" },
  },
});
build();
const { module } = await runnerImport(join(root, "tools/walk/walk.ts"), {
  root,
  configFile: false,
});
const server = await preview({
  configFile: join(root, "vite.config.ts"),
  logLevel: "error",
  preview: { port: 0 },
});
const browser = await launchChromium();
const inspector = await module.bundleInspection();
const [seed, acts, from] = [values.seed, values.acts, values.from].map(Number);
let isSound = true;
for (const name of values.page ? [values.page] : module.pageNames) {
  const options = { name, seed, acts, from, pictures: values.pictures };
  isSound =
    (await module.walk(browser, server.resolvedUrls.local[0], inspector, options)) && isSound;
}
await browser.close();
process.exit(isSound ? 0 : 1);
