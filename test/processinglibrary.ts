import { readBuiltFile } from "../dovozavadi/test/library.js";

/**
 * Compiles the processing library before the tests, so that this doesn't count for their time
 * limits.
 */
export function setup(): void {
  readBuiltFile("dovozavadi.wasm");
}
