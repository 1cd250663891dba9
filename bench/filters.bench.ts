/*
 * Times three filters of the WebAssembly library on one volume, as multiples of the time to copy
 * it. The volume is packed into the library's memory once, before the timing, and all filters read
 * that same copy.
 */
import { test } from "vitest";
import { callForNumber, startLibrary } from "../dovozavadi/test/library.js";
import { packStructure, release_memory } from "../src/core/qiv_wasmutils.js";
import { measureInTurns, tellIfSlow } from "./measure.js";

const size = 256;
const bytes = 4 * size ** 3;

test("filters of a 256³ float volume", async () => {
  const library = await startLibrary();
  const voxels = Float32Array.from({ length: size ** 3 }, (_, n) => (n * 7919) % 1000);
  const image = packStructure(library, voxels, [size, size, size]);
  // Gives a function that can run many times. It releases each result at once, as otherwise every
  // run would leave another volume in the library's memory.
  const filter = (entry: string, parameters: Record<string, unknown>) => () =>
    release_memory(library, callForNumber(library, entry, image, parameters, 0));

  const figures = await measureInTurns(bytes, {
    smoothing: filter("gaussianSmoothImageWASM", { sigmas: [2, 2, 2], inmm: false }),
    threshold: filter("thresholdImageWASM", { low: 200, high: 600, replaceout: true }),
    median: filter("morphologyOperationWASM", { operation: "median", radius: 1 }),
  });
  tellIfSlow("copies for smoothing", figures.smoothing.copies, 15);
  tellIfSlow("copies for a threshold", figures.threshold.copies, 4);
  tellIfSlow("copies for a median", figures.median.copies, 60);
});
