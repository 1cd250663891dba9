import { join } from "node:path";
import { installPackages, root, run, tool } from "./install.mjs";

/** Builds the processing library, the pages, and the library for scripts into build/. */
export function build() {
  installPackages();
  run(process.execPath, join(root, "dovozavadi/build.mjs"));
  tool("vite/bin/vite.js", "build", "--logLevel", "warn");
  tool("vite/bin/vite.js", "build", "--config", "vite.node.config.ts", "--logLevel", "warn");
}

if (process.argv[1] === import.meta.filename) build();
