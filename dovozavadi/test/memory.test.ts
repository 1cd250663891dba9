/*
 * Puts load on the library's allocator with random requests and releases, blocks near the limits
 * of 32-bit addresses, and failing calls. Two tests do the same work twice and want the memory to
 * keep its size the second time, since WebAssembly memory can grow but not shrink. Each test has
 * to release what it allocates, because all share one library and count its blocks or bytes.
 */
import { beforeAll, expect, test } from "vitest";
import type { LoadedLibrary } from "../loader.js";
import { call, callForNumber, startLibrary } from "./library.js";

let library: LoadedLibrary;
beforeAll(async () => void (library = await startLibrary()));

const allocate = (bytes: number) => library.call("allocate_js_array", bytes);
const release = (address: number) => library.call("jsdel_array", address);

test("hands out memory without overlaps, and takes all of it back", () => {
  let state: number;
  const random = (below: number) => (state = (state * 48271) % 2147483647) % below;
  const held: { address: number; bytes: number; mark: number }[] = [];
  const run = () => {
    // Starting again from 7 repeats the same requests, so the second run has to fit into the
    // memory of the first.
    state = 7;
    for (let step = 0; step < 4000; step++) {
      if (held.length > 0 && random(5) < 2) {
        const [{ address, bytes, mark }] = held.splice(random(held.length), 1);
        // A new view is made each time, because growing the memory detaches the earlier buffer.
        const block = new Uint8Array(library.memory.buffer, address, bytes);
        expect([block.at(0), block.at(-1)]).toEqual([mark, mark]);
        release(address);
      } else {
        const bytes = 1 + random(step % 50 === 0 ? 1e6 : 3000);
        const address = allocate(bytes);
        expect(address % 8).toBe(0);
        new Uint8Array(library.memory.buffer, address, bytes).fill(step);
        held.push({ address, bytes, mark: step & 255 });
      }
    }
    for (const { address } of held.splice(0)) release(address);
    expect(library.call("countBlocks")).toBe(0);
  };
  run();
  const size = library.memory.buffer.byteLength;
  run();
  expect(library.memory.buffer.byteLength).toBe(size);
});

test("works with blocks beyond 1 GiB and addresses beyond 2 GiB", () => {
  // Together these take 2.4e9 bytes, so the next block lies above 2^31, where an address read as
  // signed would be negative.
  const large = [allocate(1.2e9), allocate(1.2e9)];
  const image = { data: Int16Array.of(1, 2, 3, 400), dimensions: [2, 2, 1] };
  const parameters = { scale: 2, datatype: "uchar" };
  const address = callForNumber(library, "shiftScaleImageWASM", image, parameters, 0);
  expect(address).toBeGreaterThan(2 ** 31);
  release(address);
  expect([...call(library, "shiftScaleImageWASM", image, parameters, 0).data]).toEqual([
    2, 4, 6, 255,
  ]);
  expect(allocate(2 ** 31)).toBe(0);
  // This is so near 2^32 that adding a few bytes to the size would wrap round to a small number.
  expect(allocate(2 ** 32 - 8)).toBe(0);
  for (const block of large) release(block);
  expect(library.call("countBytes")).toBe(0);
});

test("stays usable after failures, and leaves nothing behind", () => {
  const image = { data: new Float32Array(4096).fill(3), dimensions: [16, 16, 16] };
  const matrix = { data: new Float32Array(4), dimensions: [2, 2] };
  const short = callForNumber(library, "shiftScaleImageWASM", image, {}, 0);
  // Changes one number near the start of the block so that the library has to refuse it. The block
  // lives through both runs and is the one counted at the end.
  new DataView(library.memory.buffer).setInt32(short + 16, 4096, true);
  const run = () => {
    for (let n = 0; n < 500; n++) {
      call(library, "gaussianSmoothImageWASM", image, {}, 0);
      for (const failing of [
        callForNumber(library, "gaussianSmoothImageWASM", matrix, {}, 0),
        callForNumber(library, "gaussianSmoothImageWASM", image, { sigmas: [-1, 1, 1] }, 0),
        callForNumber(library, "gaussianSmoothImageWASM", image, "{", 0),
        callForNumber(library, "thresholdImageWASM", short, {}, 0),
        callForNumber(library, "thresholdImageWASM", 12345, {}, 0),
        callForNumber(library, "thresholdImageWASM", image, { datatype: "complex" }, 0),
        callForNumber(library, "noSuchEntry", image, 0),
      ]) {
        expect(failing).toBe(0);
      }
    }
  };
  run();
  const size = library.memory.buffer.byteLength;
  run();
  expect(library.memory.buffer.byteLength).toBe(size);
  expect(library.call("countBlocks")).toBe(1);
  release(short);
  release(short);
  expect(library.call("countBlocks")).toBe(0);

  const old = [allocate(100), allocate(100)];
  library.call("delete_all_memory");
  const block = allocate(1000);
  // The new block may stand at an old address, which then mustn't be released; releasing the other
  // old addresses must have no effect.
  for (const address of old) if (address !== block) release(address);
  expect(library.call("countBytes")).toBe(1000);
  release(block);
});
