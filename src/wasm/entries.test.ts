/*
 * Calls the library's entries with sample inputs, both faulty and acceptable, and checks after
 * them that no block is left in its memory. The tests share one started library, so a block leaked
 * in one also fails later checks.
 */
import { readFileSync } from "node:fs";
import { beforeAll, describe, expect, it } from "vitest";
import { startLibrary } from "../../dovozavadi/test/library.js";
import { entryNames, findAccepted, findFault } from "../../test/entrysamples.js";
import type { LibraryModule } from "../core/types.js";
import { dovozavadi_wrapper as wrapper } from "./dovozavadi_wrapper.js";

describe("the entries of the processing library", () => {
  let library: LibraryModule;
  beforeAll(async () => {
    await startLibrary(); // compiles what has changed
    library = await wrapper.initialize();
  });

  it.each(entryNames)("%s does its work, and fails without harm", (name) => {
    expect(findFault(name)).toBe("");
    expect(findAccepted(name)).toBe("");
    expect(library.call("countBlocks")).toBe(0);
    expect(wrapper.test_wasm()).toBe(1701);
  });

  it("are all described", () => {
    const text = readFileSync("dovozavadi/ENTRIES.md", "utf8");
    // The backticks matter: approximateDisplacementFieldWASM is also the start of
    // approximateDisplacementFieldWASM2, whose description alone would otherwise satisfy both.
    const missing = entryNames.filter((name) => !text.includes(`\`${name}\``));
    expect(missing, "entries that dovozavadi/ENTRIES.md doesn't describe").toEqual([]);
  });

  it("neither keep blocks nor need more and more memory", () => {
    // The pattern also leaves out prepareImageForRegistrationWASM.
    const quick = entryNames.filter((name) => !/Registration|approximate/.test(name));
    function callThousand(): number {
      for (let n = 0; n < 1000; n++) {
        const name = quick[n % quick.length];
        if (n % 3 === 0) findAccepted(name);
        else findFault(name);
      }
      expect(library.call("countBlocks")).toBe(0);
      return library.memory.buffer.byteLength;
    }
    // The first thousand calls may still enlarge the memory. WebAssembly memory never shrinks, so
    // equal sizes mean that the second thousand needed no more.
    expect(callThousand()).toBe(callThousand());
  });
});
