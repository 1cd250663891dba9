/**
 * Uses the pages at random, and checks after each act that what they show is true:
 *
 *     node tools/walk.mjs --page viewer --seed 7 --acts 200
 *
 * The same numbers lead along the same way. Without a page it walks through one after the other.
 * `--from 150` checks only from that act on, and `--pictures FOLDER` keeps what a page showed when
 * something was wrong. A page is left at the first finding, which becomes a case of the tests.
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
