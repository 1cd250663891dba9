/**
 * Makes the data of the regression checks: their inputs, and the results of this version. Compare
 * these with other programs before you keep them (test/testdata/README.md):
 *
 *     node tools/makecheckdata.mjs [NUMBER OF A CASE ...]
 */
import { join } from "node:path";
import { runnerImport } from "vite";
import { root } from "./install.mjs";

// The work is done while this file loads, as some modules are loaded only when they run.
await runnerImport(join(root, "tools/makecheckdata.ts"), { root, configFile: false });
process.exit();
