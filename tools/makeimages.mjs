/**
 * Makes the images that come with the system from the templates in Debian's package mricron-data:
 *
 *     node tools/makeimages.mjs FOLDER_OF_THE_TEMPLATES
 */
import { join } from "node:path";
import { runnerImport } from "vite";
import { root } from "./install.mjs";

const { module } = await runnerImport(join(root, "tools/makeimages.ts"), {
  root,
  configFile: false,
});
await module.makeImages(process.argv[2], join(root, "src/images"));
