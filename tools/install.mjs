import "./nodeversion.mjs";
import { execFileSync, spawnSync } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { describeMachine, isAnyMissing } from "./packages.mjs";

export const root = join(import.meta.dirname, "..");

/** Runs a program in the project's folder. If it fails, this process ends as well. */
export function run(program, ...args) {
  // On Windows npm is a script, which only a shell can start.
  const shell = program === "npm" && process.platform === "win32";
  const result = spawnSync(program, args, { cwd: root, stdio: "inherit", shell });
  if (result.error) console.error(result.error.message);
  if (result.status !== 0) process.exit(result.status ?? 1);
}

/** Runs a tool from node_modules. */
export function tool(name, ...args) {
  run(process.execPath, join(root, "node_modules", name), ...args);
}

/** Installs the packages when they are missing or older than the lock file. */
export function installPackages() {
  const read = (path) => readFileSync(join(root, path), "utf8");
  const installed = join(root, "node_modules/.package-lock.json");
  if (existsSync(installed)) {
    const wanted = JSON.parse(read("package-lock.json")).packages;
    const present = JSON.parse(read("node_modules/.package-lock.json")).packages;
    if (!isAnyMissing(wanted, present, describeMachine())) return;
  }
  console.log("Installing the packages ...");
  // Only the desktop program needs Electron's 100 MB; it downloads them when it starts.
  process.env.ELECTRON_SKIP_BINARY_DOWNLOAD = "1";
  run("npm", "ci", "--no-audit", "--no-fund", "--loglevel=error");
  delete process.env.ELECTRON_SKIP_BINARY_DOWNLOAD;
}

/** The path of a program that is on the PATH. */
function placeOf(name) {
  return spawnSync("which", [name], { encoding: "utf8" }).stdout?.trim();
}

/** The path of a Chromium. The one without windows is preferred, as it starts and draws faster. */
export function findChromium() {
  const names = ["chromium-headless-shell", "chromium", "chromium-browser", "google-chrome"];
  return process.env.CHROMIUM || names.map(placeOf).find(Boolean);
}

/**
 * Makes sure that the tests find a Chromium. If necessary, installs it with the system's package
 * manager.
 */
export function installChromium() {
  if (findChromium()) return;
  const managers = [
    // Not every release has the Chromium without windows.
    [
      "apt-get",
      "apt-get update -qq && (apt-get install -y -qq chromium-headless-shell || apt-get install -y -qq chromium)",
    ],
    ["dnf", "dnf install -y chromium"],
    ["pacman", "pacman -S --noconfirm chromium"],
    ["apk", "apk add chromium"],
    ["brew", "brew install --cask chromium"],
  ];
  const found = managers.find(([manager]) => placeOf(manager));
  if (!found) {
    console.error("The page tests need Chromium. Install it, or set CHROMIUM to its path.");
    process.exit(1);
  }
  const [manager, command] = found;
  const mayInstall = manager === "brew" || process.getuid?.() === 0;
  if (!mayInstall) {
    console.error(`The page tests need Chromium. Install it with: sudo sh -c "${command}"`);
    process.exit(1);
  }
  console.log("Installing Chromium ...");
  execFileSync("sh", ["-c", command], { stdio: "inherit" });
}
