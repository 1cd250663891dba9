import { spawnSync } from "node:child_process";
import { createRequire } from "node:module";
import { join } from "node:path";
import { build } from "./build.mjs";
import { root, tool } from "./install.mjs";

/** The place of Electron's own program, which is fetched apart from the package. */
function findElectron() {
  try {
    return createRequire(import.meta.url)("electron");
  } catch {
    return null;
  }
}

build();
tool("vite/bin/vite.js", "build", "--config", "vite.desktop.config.ts", "--logLevel", "warn");
if (!findElectron()) {
  console.log("Installing Electron ...");
  // Whoever keeps its 100 MB from coming with the packages wants them now.
  delete process.env.ELECTRON_SKIP_BINARY_DOWNLOAD;
  tool("electron/install.js");
}
// Names of files are meant from where the command was given.
const cwd = process.env.INIT_CWD ?? process.cwd();
const words = [join(root, "build/desktop"), ...process.argv.slice(2)];
const { error, status } = spawnSync(findElectron(), words, { cwd, stdio: "inherit" });
if (error) console.error(error.message);
process.exit(status ?? 1);
