/*
 * Runs each built script in the global scope, where it leaves its pack, then unzips the binary in
 * that pack and starts the library from the bytes.
 */
import { runInThisContext } from "node:vm";
import { gunzipSync } from "node:zlib";
import { expect, it } from "vitest";
import type { LibraryPack } from "../../src/wasm/qiv_wrapperutils.js";
import type { LibraryModule } from "../../src/core/types.js";
import { readBuiltFile } from "./library.js";

it.each([
  ["dovozavadi_wasm.js", 1],
  ["dovozavadi_nongpl_wasm.js", 0],
])("%s starts the library and tells of the plug-in", async (name, plugin) => {
  runInThisContext(readBuiltFile(name).toString());
  const { binary, date, filename, initialize } = globalThis.qivarawasmpack as LibraryPack;
  expect(date).toMatch(/^\d{4}\/\d\d\/\d\d, \d\d:\d\d:\d\d$/);
  const bytes = gunzipSync(Buffer.from(binary as string, "base64"));
  const library = await new Promise<LibraryModule>(
    (done) => void initialize(done, filename, bytes),
  );
  expect(library.call("uses_gpl")).toBe(plugin);
  expect(library.call("test_wasm")).toBe(1701);
  // A WebAssembly module opens with eight bytes of magic number and version, so without its first
  // nine bytes the start must end in a rejected promise.
  await expect(initialize(() => {}, filename, bytes.subarray(9))).rejects.toThrow();
});
