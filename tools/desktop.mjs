import { spawnSync } from "node:child_process";
import { statSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join } from "node:path";
import { build } from "./build.mjs";
import { root, tool } from "./install.mjs";

/** The path of Electron's program, which is downloaded separately from the package. */
function findElectron() {
  try {
    return createRequire(import.meta.url)("electron");
  } catch {
    return null;
  }
}

/**
 * Explains why Chromium aborts. Some systems, such as Ubuntu from 23.10 on, let only programs of
 * root isolate pages from each other. Electron has a helper for this, which must belong to root,
 * but npm can't install it like that.
 */
function explainAbort(electron) {
  const helper = join(dirname(electron), "chrome-sandbox");
  const stats = statSync(helper, { throwIfNoEntry: false });
  if (!stats || (stats.uid === 0 && stats.mode & 0o4000)) return;
  console.error(
    "Electron needs a helper program that belongs to root. Run this once, then start again:",
  );
  console.error(`sudo chown root "${helper}" && sudo chmod 4755 "${helper}"`);
}

build();
tool("vite/bin/vite.js", "build", "--config", "vite.desktop.config.ts", "--logLevel", "warn");
if (!findElectron()) {
  console.log("Installing Electron ...");
  // The variable keeps the packages from downloading these 100 MB, but now they are needed.
  delete process.env.ELECTRON_SKIP_BINARY_DOWNLOAD;
  tool("electron/install.js");
}
process.env.QIVARA_PACKAGES = join(root, "node_modules");
// File names are relative to the folder in which the command was given.
const cwd = process.env.INIT_CWD ?? process.cwd();
const electron = findElectron();
const words = [join(root, "build/desktop"), ...process.argv.slice(2)];
const { error, status, signal } = spawnSync(electron, words, { cwd, stdio: "inherit" });
if (error) console.error(error.message);
if (signal === "SIGTRAP") explainAbort(electron);
process.exit(status ?? 1);
