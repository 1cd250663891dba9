import { existsSync } from "node:fs";
import { join } from "node:path";
import { installPackages, root, run, tool } from "./install.mjs";

/** Builds the processing library, then the pages; everything lands in build/. */
export function build() {
  installPackages();
  const library = join(root, "dovozavadi/build.mjs");
  if (existsSync(library)) run(process.execPath, library);
  tool("vite/bin/vite.js", "build", "--logLevel", "warn");
}

if (process.argv[1] === import.meta.filename) build();
