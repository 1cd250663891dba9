import { readBuiltFile } from "../dovozavadi/test/library.js";

/** Compiles the processing library before the tests, whose time limits are no measure for that. */
export function setup(): void {
  readBuiltFile("dovozavadi.wasm");
}
