/*
 * Installs the packages and the Chromium, then runs the style check, the format check, the type
 * check and the tests as child processes that partly overlap. Output of the quiet ones is
 * collected and printed at the end for those that failed. One failure is enough for exit code 1.
 */
import { spawn } from "node:child_process";
import { join } from "node:path";
import { installChromium, installPackages, root } from "./install.mjs";

/** Runs a Node script. Gives its exit code, and its output if that isn't shown directly. */
function start(isShown, script, ...args) {
  const stdio = isShown ? "inherit" : "pipe";
  const child = spawn(process.execPath, [join(root, script), ...args], { cwd: root, stdio });
  let text = "";
  // With "inherit" the child has no streams here, so both are null and `text` stays empty.
  for (const stream of [child.stdout, child.stderr]) {
    stream?.setEncoding("utf8").on("data", (piece) => (text += piece));
  }
  return new Promise((resolve) => child.on("close", (code) => resolve({ script, code, text })));
}

installPackages();
installChromium();
const style = start(false, "node_modules/eslint/bin/eslint.js", ".", "--max-warnings", "0");
const format = start(
  false,
  "node_modules/prettier/bin/prettier.cjs",
  ...["--check", "--log-level", "warn", "."],
);
// Types and tests need the processing library.
const library = await start(true, "dovozavadi/build.mjs");
const types = start(false, "node_modules/typescript/bin/tsc", "--noEmit");
const tests = start(true, "node_modules/vitest/vitest.mjs", "run");

const results = [library, await tests, ...(await Promise.all([types, style, format]))];
/**
 * A child killed by a signal closes with the code null, which counts as failed, too.
 */
const failed = results.filter(({ code }) => code !== 0);
for (const { script, text } of failed) console.error(`\n${script} failed.\n${text}`);
process.exitCode = failed.length > 0 ? 1 : 0;
