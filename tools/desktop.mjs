import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { createRequire } from "node:module";
import { join } from "node:path";
import { build } from "./build.mjs";
import { root, tool } from "./install.mjs";

build();
tool("vite/bin/vite.js", "build", "--config", "vite.desktop.config.ts", "--logLevel", "warn");
if (!existsSync(join(root, "node_modules/electron/path.txt"))) {
  console.log("Installing Electron ...");
  tool("electron/install.js");
}
const electron = createRequire(import.meta.url)("electron");
// Names of files are meant from where the command was given.
const cwd = process.env.INIT_CWD ?? process.cwd();
const words = [join(root, "build/desktop"), ...process.argv.slice(2)];
const { error, status } = spawnSync(electron, words, { cwd, stdio: "inherit" });
if (error) console.error(error.message);
process.exit(status ?? 1);
