/**
 * Makes the data of the regression checks: their inputs, and the results that this version gives.
 * Compare these with other programs before you keep them (test/testdata/README.md):
 *
 *     node tools/makecheckdata.mjs [NUMBER OF A CASE ...]
 */
import { join } from "node:path";
import { runnerImport } from "vite";
import { root } from "./install.mjs";

// The file does its work while it loads: some modules are loaded only when they run.
await runnerImport(join(root, "tools/makecheckdata.ts"), { root, configFile: false });
process.exit();
