/*
 * Exercises the wrapper and the helpers that split long series against the real processing
 * library, which one start-up serves for the whole run. The tests share the loaded module and its
 * unspied call method. Each begins with the library's memory emptied, and many end by counting the
 * blocks still held there, so a forgotten release shows up as a wrong count. Where only the
 * handing over of inputs or a bad answer matters, a single library entry is replaced and the rest
 * still reach the library. The last test swaps the shared module for a new one.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { startLibrary } from "../../dovozavadi/test/library.js";
import { release_memory } from "../core/qiv_wasmutils.js";
import type { LibraryModule } from "../core/types.js";
import { QivWebImage } from "../dataobjects/qivweb_image.js";
import { QivWebMatrix } from "../dataobjects/qivweb_matrix.js";
import { callForRows, callInGroups, callOnSomeVoxels, cropEachVolume } from "./framegroups.js";
import { dovozavadi_wrapper as wrapper } from "./dovozavadi_wrapper.js";

function image(): QivWebImage {
  const result = new QivWebImage();
  result.createImage({
    type: "short",
    dimensions: [4, 3, 2],
    spacing: [1, 2, 3],
    orientation: "LPS",
  });
  // Each voxel holds its own index, 0 to 23, so a moved or flipped voxel changes the result.
  result.voxels.forEach((_, i, voxels) => (voxels[i] = i));
  return result;
}

describe("the door to the processing library", () => {
  let library: LibraryModule;
  // The library's own method, taken before a spy covers it. Replaced entries pass other calls on
  // through it, since going through library.call would lead back into the spy.
  let call: LibraryModule["call"];

  /** Replaces an entry by one that gives this answer. Returns a list of the inputs of its calls. */
  function replaceEntry(entry: string, answer = 0): (number | string)[][] {
    // The list is returned empty and fills as calls arrive, so read it after the wrapper has run.
    // A second replacement in the same test displaces the first, because both set the
    // implementation of the same spy.
    const calls: (number | string)[][] = [];
    vi.spyOn(library, "call").mockImplementation((name, ...inputs) => {
      if (name !== entry) return call(name, ...inputs);
      calls.push(inputs);
      return answer;
    });
    return calls;
  }

  beforeAll(async () => {
    await startLibrary(); // compiles what has changed
    expect(wrapper.get_module()).toBe(0);
    // Before the start, an entry throws at once instead of waiting for the library.
    expect(() => wrapper.test_PTZConversions()).toThrow("has not started");
    const log = vi.spyOn(console, "log");
    const first = wrapper.initialize();
    // Requests made while the first start is pending share its promise, even one to start anew.
    // The single "++++" line checked below shows that three requests loaded the code once.
    expect(wrapper.initialize()).toBe(first);
    expect(wrapper.reinitialize()).toBe(first);
    library = await first;
    call = library.call;
    expect(wrapper.get_module()).toBe(library);
    const lines = log.mock.calls.map(String).filter((line) => line.startsWith("++++"));
    expect(lines).toEqual([expect.stringMatching(/^\+\+\+\+ WebAssembly code loaded  \(memory size=[\d.]+ MB\), \(has GPL plugin.*\)$/)]); // prettier-ignore
  });
  // Empties the library first, so that the block counts concern the current test alone.
  beforeEach(() => {
    library.call("delete_all_memory");
  });
  // Without this, a replaced entry would keep answering in the tests that follow.
  afterEach(() => {
    vi.restoreAllMocks();
  });

  it("gives new objects in the input's orientation, and the input back unchanged", () => {
    const input = image();
    input.addComment("kept");
    // Shift comes before scale: voxel 5 becomes (5 - 1) * 2.5 = 10.
    const result = wrapper.shiftScaleImageWASM(input, { shift: -1, scale: 2.5, datatype: "float" });
    expect([...result.voxels]).toEqual([...input.voxels].map((voxel) => (voxel - 1) * 2.5));
    expect(result.getDataType()).toBe("float");
    expect(result.getOrientationName()).toBe("LPS");
    expect(result.getSpacing()).toEqual(input.getSpacing());
    expect(result.getCommentList()).toEqual(["kept"]);
    expect(input.voxels[5]).toBe(5);
    expect(library.call("countBlocks")).toBe(0);
  });

  // An input given as an address is neither freed nor used to restore an orientation: the result
  // stays in RAS although the image was LPS. The one remaining block is the caller's input; the
  // result's block is gone.
  it("leaves blocks to the callers who packed them", () => {
    const address = image().serializeWasm(library) as number;
    const result = wrapper.shiftScaleImageWASM(address);
    expect([...result.voxels]).toEqual([...image().voxels]);
    expect(result.getOrientationName()).toBe("RAS");
    expect(library.call("countBlocks")).toBe(1);
  });

  it("frees its blocks when the call, or the packing of a later input, fails, and says why", () => {
    expect(() => wrapper.shiftScaleImageWASM(image(), { datatype: "complex" })).toThrow(
      /^Unknown data type: complex$/,
    );
    // The first image is already packed when the second one fails, so the count of 0 below shows
    // that the wrapper releases it on this path too.
    const empty = new QivWebImage();
    expect(() => wrapper.backProjectImageWASM(image(), empty)).toThrow();
    expect(() => wrapper.backProjectImageWASM(image(), null as never)).toThrow(
      "qivImage is needed",
    );
    expect(library.call("countBlocks")).toBe(0);
    expect(wrapper.test_wasm()).toBe(1701);
  });

  it("works on a long series in groups of volumes", () => {
    const series = new QivWebImage();
    series.createImage({ type: "short", dimensions: [4, 3, 2], numframes: 5, numcomponents: 2 });
    series.voxels.forEach((_, i, voxels) => (voxels[i] = (i * 37) % 101));
    series.addComment("kept");
    const parameters = { sigmas: [1, 1, 1], inmm: false };
    for (const entry of ["gaussianSmoothImageWASM", "gradientImageWASM"] as const) {
      const whole = wrapper[entry](series, parameters);
      const callOnGroup = vi.fn((group: number) => wrapper[entry](group, parameters));
      // The limit has room for 3 volumes of 24 voxels at 4 bytes each. Five frames of two
      // components are 10 volumes, hence 4 calls (3 + 3 + 3 + 1).
      const joined = callInGroups(library, series, callOnGroup, 4 * 24 * 3);
      expect(callOnGroup).toHaveBeenCalledTimes(4);
      expect(joined.voxels).toEqual(whole.voxels);
      expect(joined.getDimensions()).toEqual(whole.getDimensions());
      expect(joined.getCommentList()).toEqual(["kept"]);
    }
    // A series of 17 MB is split automatically. Its volumes have different ranges.
    const long = new QivWebImage();
    long.createImage({ type: "short", dimensions: [128, 128, 64], numframes: 5 });
    // A volume has 2^20 voxels, so i >> 20 is the frame number and frame 4 spans 1200 to 1300.
    // Thresholds taken from one group instead of the whole series would give other voxels.
    long.voxels.forEach((_, i, voxels) => (voxels[i] = (i >> 20) * 300 + ((i * 37) % 101)));
    // Passing an address gives the reference result for the whole series. The caller has to
    // release it.
    const address = long.serializeWasm(library);
    const between = { perlow: 0.1, perhigh: 0.7 };
    const whole = wrapper.normalizeImageWASM(address, between);
    release_memory(library, address);
    const { voxels } = wrapper.normalizeImageWASM(long, between);
    expect(voxels.every((voxel, i) => voxel === whole.voxels[i])).toBe(true);
    expect(() => wrapper.shiftScaleImageWASM(long, { datatype: "complex" })).toThrow(
      /^Unknown data type: complex$/,
    );
    const mask = new QivWebImage();
    mask.createImage({ type: "uchar", dimensions: [128, 128, 64] });
    mask.voxels.fill(1, 5000, 9000);
    // One row of 1 per frame makes the fitted value the mean over the frames. It is at least 600
    // here, so zeros can only lie outside the mask, whose fill ends before voxel 9000.
    const model = new QivWebMatrix("matrix", [[1], [1], [1], [1], [1]]);
    const packed = mask.serializeWasm(library);
    const means = wrapper.computeGLMWASM(long, packed, model);
    release_memory(library, packed);
    expect(means.voxels.findIndex((mean) => mean !== 0)).toBe(5000);
    expect(means.voxels.findLastIndex((mean) => mean !== 0)).toBe(8999);

    // The box may reach past the image: i runs from 1 to 5 in a volume 4 wide and still yields 5
    // columns. Steps of 2 keep rows 0 and 2 and frames 1 and 3.
    const box = { i0: 1, i1: 5, j0: 0, j1: 2, dj: 2, t0: "1", dt: 2 };
    const cropped = cropEachVolume(library, series, box, wrapper.cropImageWASM);
    expect(cropped.getDimensions()).toEqual([5, 2, 2, 2, 2]);
    expect(cropped.voxels).toEqual(wrapper.cropImageWASM(series, box).voxels);
    const calls = vi.spyOn(library, "call");
    // Text and fractions are accepted. This gives frame 3 of component 1, which is volume 3 + 5 *
    // 1 = 8, as frames run faster than components.
    const volume = wrapper.extractImageFrameWASM(series, { frame: "3", component: 1.5 });
    expect([...volume.voxels]).toEqual([...series.voxels.subarray(8 * 24, 9 * 24)]);
    expect(volume.getCommentList()).toEqual(["kept"]);
    // Collects the sizes of the blocks requested. All stay below half the series, so the series
    // was not packed whole to get one volume.
    const bytes = calls.mock.calls.flatMap(([name, size]) => (name === "allocate_js_array" ? [size] : [])); // prettier-ignore
    expect(Math.max(...bytes.map(Number))).toBeLessThan(series.voxels.byteLength / 2);
    // A frame past the end gives the last of all 10 volumes, not the last frame of component 0,
    // which would be volume 4.
    const last = wrapper.extractImageFrameWASM(series, { frame: 99, component: null });
    expect([...last.voxels]).toEqual([...series.voxels.subarray(9 * 24)]);
    expect(library.call("countBlocks")).toBe(0);
  });

  it("fits and averages a long series in parts", () => {
    const series = new QivWebImage();
    series.createImage({ type: "short", dimensions: [4, 3, 2], numframes: 5 });
    series.voxels.forEach((_, i, voxels) => (voxels[i] = (i * 37) % 101));
    const regions = new QivWebImage();
    regions.createImage({ type: "uchar", dimensions: [4, 3, 2] });
    regions.voxels.forEach((_, i, voxels) => (voxels[i] = i % 4));
    const model = new QivWebMatrix(
      "matrix",
      [0, 1, 3, 2, 5].map((value) => [value, 1]),
    );
    const fit = vi.fn((part: number, mask: number) => wrapper.computeGLMWASM(part, mask, model));
    for (const mask of [regions, 0] as const) {
      // The limit holds 7 voxels with 5 frames at 4 bytes each, so 24 voxels take 4 parts. The
      // total of 8 calls shows that a mask does not lower this number; a mask of 0 stands for
      // none.
      const betas = callOnSomeVoxels(library, series, mask, fit, 4 * 5 * 7);
      const whole = wrapper.computeGLMWASM(series, mask, model);
      expect(betas.voxels).toEqual(whole.voxels);
      expect(betas.getDimensions()).toEqual([4, 3, 2, 2, 1]);
    }
    expect(fit).toHaveBeenCalledTimes(2 * 4);
    const average = vi.fn((part: number) => wrapper.computeROIWASM(part, regions));
    // Two volumes fit into a part, so 5 frames take 3 calls, and their rows are joined in frame
    // order.
    const means = callForRows(library, series, average, 4 * 24 * 2);
    expect(means).toEqual(wrapper.computeROIWASM(series, regions));
    expect(average).toHaveBeenCalledTimes(3);
    expect(library.call("countBlocks")).toBe(0);
  });

  it("refuses a result of another kind", () => {
    const vector = new QivWebMatrix("vector", [1, 2, 3]);
    // The replaced entry answers with the address of a real vector. The wrapper must release that
    // block even though it rejects it, as the final count checks.
    replaceEntry("computeDisplacementFieldWASM", vector.serializeWasm(library) as number);
    expect(() => wrapper.computeDisplacementFieldWASM(0)).toThrow("Bad output");
    replaceEntry("runLinearRegistrationWASM", vector.serializeWasm(library) as number);
    expect(() => wrapper.runLinearRegistrationWASM(0, 0, 0)).toThrow("Bad output");
    expect(library.call("countBlocks")).toBe(0);
  });

  it("hands inputs over in order: blocks, numbers, texts, parameters, the debug flag", () => {
    const log = vi.spyOn(console, "log").mockImplementation(() => {});
    const glm = replaceEntry("computeGLMWASM");
    // The addresses 8 and 16 are made up and never reach the library. The replaced entry answers
    // 0, which the wrapper treats as a failure. NaN arrives as null because JSON has no NaN.
    expect(() => wrapper.computeGLMWASM(8, 0, 16, { numtasks: -1, x: NaN }, 2)).toThrow();
    expect(glm).toEqual([[8, 0, 16, '{"numtasks":-1,"x":null}', 2]]);
    expect(log).toHaveBeenCalledWith(
      '++++\n++++ Calling WASM Function:computeGLMWASM with {"numtasks":-1,"x":null}\n++++',
    );
    const metric = replaceEntry("test_compute_histo_metric");
    expect(() => wrapper.test_compute_histo_metric(8, 16, 0, 0, 0, null, 1)).toThrow();
    expect(metric).toEqual([[8, 16, 0, 0, 0, "{}", 1, 0]]);
    const write = replaceEntry("createMatrixTextFileWASM");
    expect(() => wrapper.createMatrixTextFileWASM(8, "näme", 1, "true")).toThrow();
    expect(write).toEqual([[8, "näme", 1, 1]]);
    const optimizer = replaceEntry("test_optimizer", 3);
    // This entry's number is itself the result, and the debug flag is not handed on to it.
    expect(wrapper.test_optimizer(2, true)).toBe(3);
    expect(optimizer).toEqual([[2]]);

    // Only true, "true" and 1 become 1, and only the number 2 stays 2. Other values, even "1" and
    // 3, count as off. The four flags that are on each log once, which is why the log is cleared
    // first.
    const flags = [true, "true", 1, 2, false, "false", 0, undefined, null, "1", "2", 3];
    const conversions = replaceEntry("test_PTZConversions");
    log.mockClear();
    flags.forEach((flag) => wrapper.test_PTZConversions(flag));
    expect(conversions.flat()).toEqual([1, 1, 1, 2, 0, 0, 0, 0, 0, 0, 0, 0]);
    expect(log).toHaveBeenCalledTimes(4);
  });

  it("logs into a file of the current folder, and into no other", () => {
    const folder = mkdtempSync(join(tmpdir(), "log-"));
    // The pretended current folder lies inside the temporary one, so a file written by either
    // refused path would show up beside "current".
    vi.spyOn(process, "cwd").mockReturnValue(join(folder, "current"));
    mkdirSync(process.cwd());
    expect(wrapper.redirect_stdout("../run.log")).toBe(0);
    expect(wrapper.redirect_stdout(join(folder, "run.log"))).toBe(0);
    expect(wrapper.redirect_stdout("run.log")).toBe(1);
    // The call throws, yet its message must still reach the log file.
    expect(() => wrapper.shiftScaleImageWASM(image(), { datatype: "complex" }, true)).toThrow();
    expect(readdirSync(folder)).toEqual(["current"]);
    expect(readFileSync(join(process.cwd(), "run.log"), "utf8")).toContain("complex");
    rmSync(folder, { recursive: true });
  });

  it("starts over with fresh memory", async () => {
    image().serializeWasm(library);
    const restart = wrapper.reinitialize();
    // Once a start has finished, a restart withdraws the old module immediately, and 0 is returned
    // until the new one is ready.
    expect(wrapper.get_module()).toBe(0);
    const old = library;
    library = await restart;
    // Both shared variables must change together, or replaced entries would pass calls on to the
    // old module.
    call = library.call;
    expect(library).not.toBe(old);
    expect(library.call("countBlocks")).toBe(0);
  });
});
