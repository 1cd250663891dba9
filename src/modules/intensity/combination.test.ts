/*
 * Runs image modules by name on tiny synthetic images and compares voxels, headers and messages
 * with values worked out by hand. The helper run picks a module's inputs and returns its output
 * image, and line builds images that are a single row of voxels. The library has to be started
 * before any module runs, and console.log is replaced for each test, which also lets a test
 * inspect the messages. Some images are shared between tests, so modules must leave their inputs
 * unchanged.
 */
import { beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { startLibrary } from "../../../dovozavadi/test/library.js";
import { sampleImage } from "../../../test/sampleimage.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { NamedObjects, ParameterValues } from "../framework/basemodule.js";
import * as moduleindex from "../moduleindex.js";

/**
 * Passes on only the inputs that the module declares, so one set of images can serve modules with
 * different inputs.
 */
async function run(name: string, given: NamedObjects, parameters: ParameterValues) {
  const module = moduleindex.getModule(name)!;
  const taken = module.getDescription().inputs.map(({ varname }) => [varname, given[varname]]);
  await module.execute(Object.fromEntries(taken), parameters);
  return module.getOutputObject() as QivWebImage;
}

/**
 * The values are listed volume after volume. Eight values in two volumes make a row of four
 * voxels, and voxel 1 of the second volume gets values[1 + 4 * 1], the sixth value.
 */
function line(type: "sshort" | "float" | "uchar", values: number[], volumes = 1): QivWebImage {
  const x = values.length / volumes;
  const dimensions = [x, 1, 1, volumes];
  return sampleImage((i, _j, _k, volume) => values[i + x * volume], { dimensions, type });
}

// Vitest calls a function that a hook returns as its clean-up, so void drops whatever the
// library's start returns.
beforeAll(async () => void (await startLibrary()));
// The braces keep the mock from being returned, since Vitest would take it for a clean-up
// function.
beforeEach(() => {
  vi.spyOn(console, "log").mockImplementation(() => {});
});

describe("two images", () => {
  const input = line("sshort", [10, -20, 30, 40, 5, 6, 7, 8], 2);
  const second = line("float", [2, 0.0005, -4, 0.5, 1, 1, 1, 2], 2);
  const mask = line("float", [1, 0.7, -3, 2, 9, 9, 9, 9], 2);

  // Only the first volume of the mask counts: the third voxel is cleared in both volumes although
  // the mask's second volume holds 9 there. A mask value equal to the threshold is inside, even
  // 0.7, which is slightly smaller once stored as a 32-bit float. Weighted sums give 2 * 10 + 3 *
  // 2 = 26. Division yields 0 where the divisor is as small as 0.0005, and plain appending ignores
  // the weights.
  it.each<[string, ParameterValues, string, number[]]>([
    ["maskImage", {}, "sshort", [10, -20, 0, 40, 5, 6, 0, 8]],
    ["maskImage", { threshold: 1 }, "sshort", [10, 0, 0, 40, 5, 0, 0, 8]],
    ["maskImage", { inverse: true, threshold: "0.7" }, "sshort", [0, 0, 30, 0, 0, 0, 7, 0]],
    ["combineImages", { weight1: "2", weight2: 3 }, "float", [26, -39.9985, 48, 81.5, 13, 15, 17, 22]], // prettier-ignore
    ["combineImages", { mode: "subtract" }, "float", [8, -20.0005, 34, 39.5, 4, 5, 6, 6]],
    ["combineImages", { mode: "multiply" }, "float", [20, -0.01, -120, 20, 5, 6, 7, 16]],
    ["combineImages", { mode: "divide" }, "float", [5, 0, -7.5, 80, 5, 6, 7, 4]],
    ["combineImages", { mode: "append", weight1: 9 }, "float", [...input.voxels, ...second.voxels]],
    ["combineImages", { mode: "scaledappend", weight2: -1 }, "float", [...input.voxels, ...second.voxels.map((v) => -v)]], // prettier-ignore
  ])("%s with %o", async (name, parameters, type, voxels) => {
    input.setCommentList(["made here"]);
    const output = await run(name, { input, second, mask }, parameters);
    expect(output.getImageType()).toBe(type);
    expect(output.voxels.length).toBe(voxels.length);
    // Values such as -39.9985 have no exact 32-bit form, so a difference below 0.00005 is
    // accepted.
    voxels.forEach((value, i) => expect(output.voxels[i]).toBeCloseTo(value, 4));
    // A volume has four voxels, so 8 values mean two volumes and the 16 of an appended result mean
    // four.
    expect(output.getDimensions()[3]).toBe(voxels.length / 4);
    expect(output.getCommentList()[0]).toBe("made here");
  });

  it("must have the same voxels when no header places them, and fit into one image together", async () => {
    // With sform_code 0 the header's matrix is not in use, which leaves the spacing to tell
    // whether voxels match. A difference of 0.005 has to pass and one of 0.02 has to fail.
    const shifted = (size: number) => {
      const image = sampleImage(() => 1, { spacing: [1, 1, size] });
      image.getHeader().struct.sform_code = 0;
      return image;
    };
    const near = { input: shifted(1), second: shifted(1.005), mask: shifted(1.005) };
    const far = { input: shifted(1), second: shifted(1.02), mask: shifted(1.02) };
    const long = sampleImage(() => 1, { dimensions: [1, 1, 1, 5000] });
    const different = "Images have different sizes";
    for (const [name, mode] of [
      ["maskImage", ""],
      ["combineImages", "add"],
      ["combineImages", "append"],
    ]) {
      // prettier-ignore
      await run(name, near, { mode });
      await expect(run(name, far, { mode })).rejects.toThrow(different);
    }
    // Both rows have four voxels, but the first image has two volumes and the second has one.
    await expect(run("combineImages", { input, second: line("float", [1, 2, 3, 4]) }, {})).rejects.toThrow(different); // prettier-ignore
    for (const mode of ["append", "scaledappend"])
      await expect(run("combineImages", { input: long, second: long }, { mode })).rejects.toThrow("10000 volumes"); // prettier-ignore
  });

  it("keep the meaning of their values when one is appended to the other", async () => {
    // In NIfTI, a stored value stands for scl_slope * value + scl_inter. A stored 10 therefore
    // means 120 in the first image and -2 in the second.
    const scaled = (scl_slope: number, scl_inter: number) => {
      const image = line("sshort", [10, -20, 30, 40]);
      Object.assign(image.getHeader().struct, { scl_slope, scl_inter });
      return image;
    };
    const inputs = { input: scaled(2, 100), second: scaled(0.5, -7) };
    const output = await run("combineImages", inputs, { mode: "append" });
    const { scl_slope, scl_inter } = output.getHeader().struct;
    // Decodes with the output's own scaling, so the test holds for whatever slope and intercept
    // the module picks, as long as the meanings survive.
    const meant = Array.from(output.voxels, (value) => scl_slope * value + scl_inter);
    expect(meant).toEqual([120, 60, 160, 180, -2, -17, 8, 13]);
    const told = expect.stringContaining("scale their values differently");
    await run("combineImages", { ...inputs, second: scaled(2, 100) }, { mode: "subtract" });
    // This check must come before the next run, because the mock keeps all calls and that run does
    // log the message.
    expect(console.log).not.toHaveBeenCalledWith(told);
    await run("combineImages", inputs, { mode: "subtract" });
    expect(console.log).toHaveBeenCalledWith(told);
  });
});

it("spacings change in the header only, on axes of any direction", async () => {
  const input = sampleImage((i) => i, { spacing: [2, 3, 4] });
  const { struct } = input.getHeader();
  // Each column is the step along one voxel axis: i runs backwards along y by 2, j along z by 3
  // and k along x by 4. The last column is the offset.
  Object.assign(struct, { srow_x: [0, 0, 4, 1], srow_y: [-2, 0, 0, 2], srow_z: [0, 3, 0, 3] });
  const output = await run("changeImageSpacing", { input }, { xsp: "0.5", ysp: 0 });
  expect(output.getSpacing().slice(0, 3)).toEqual([0.5, 3, 4]);
  // Empty text, a word and null leave a spacing as it was, just like 0 above. Text such as "2,5"
  // is refused instead of being read as 2.
  const kept = await run("changeImageSpacing", { input }, { xsp: "", ysp: "wide", zsp: null });
  expect(kept.getSpacing().slice(0, 3)).toEqual([2, 3, 4]);
  const unclear = run("changeImageSpacing", { input }, { xsp: "2,5" });
  await expect(unclear).rejects.toThrow('must be a number, not "2,5"');
  expect(output.voxels).toEqual(input.voxels);
  const { srow_x, srow_y, srow_z } = output.getHeader().struct;
  // Only the column of i changes: its length goes from 2 to 0.5, so -2 becomes -0.5. The offsets
  // stay.
  expect([srow_x, srow_y, srow_z]).toEqual([[0, 0, 4, 1], [-0.5, 0, 0, 2], [0, 3, 0, 3]]); // prettier-ignore
});

describe("masks", () => {
  /** A bar with a hole, and a speck beside it. */
  const labels = line("sshort", [0, -1, 3, 2, 1, 0, 2, 5, 0, 0, 0, 4]);

  // Values above 0 count as set, so -1 is background. Dilating and then eroding fills the hole at
  // index 5; a radius of 2 would fill the whole row, so "1.9" has to act as 1. The speck at the
  // end survives because the image's border does not erode it. Eroding first leaves only index 3,
  // which grows back to 2 to 4. The seed "6.7" selects just the pair at 6 and 7.
  it.each<[ParameterValues, number[]]>([
    [{ mode: "dilate" }, [0, 1, 1, 1, 1, 1, 1, 1, 1, 0, 1, 1]],
    [{ mode: "dilateerode", radius: "1.9" }, [0, 0, 1, 1, 1, 1, 1, 1, 0, 0, 0, 1]],
    [{ mode: "erodedilate" }, [0, 0, 1, 1, 1, 0, 0, 0, 0, 0, 0, 0]],
    [{ mode: "connect", seedi: "6.7", seedj: 0, seedk: 0 }, [0, 0, 0, 0, 0, 0, 1, 1, 0, 0, 0, 0]],
  ])("filtered with %o", async (parameters, expected) => {
    const output = await run("morphologyFilter", { input: labels }, parameters);
    expect([...output.voxels]).toEqual(expected);
    expect(output.getImageType()).toBe("uchar");
  });

  it("take their seed from the cross-hairs, when these are inside", () => {
    const module = moduleindex.getModule("morphologyFilter")!;
    const values: ParameterValues = {};
    module.updateOnChangedInput({ input: labels }, values);
    const control = { min: vi.fn(), max: vi.fn(), step: vi.fn(), onFinishChange: vi.fn(), updateDisplay: vi.fn() }; // prettier-ignore
    const controls = { seedi: control, seedj: control, seedk: control };
    module.setViewerCoordinates(controls, values, [3, 0, 0, 0]);
    expect(values).toMatchObject({ seedi: 3, seedj: 0, seedk: 0 });
    // The row ends at index 11, so 12 is outside and the seed goes to the middle, 6. Without
    // coordinates it stays there.
    module.setViewerCoordinates(controls, values, [12, 0, 0, 0]);
    expect(values.seedi).toBe(6);
    module.setViewerCoordinates(controls, values, null);
    expect(values.seedi).toBe(6);
  });
});

describe("labels", () => {
  /** Three layers in noise that repeats after 101 voxels; the brightest comes first. */
  const layers = (i: number) => 2 - Math.floor(i / 6);
  // The noise spans 0 to 100, so the layers fill 100 to 200, 300 to 400 and 500 to 600 without
  // overlap. The second frame is 7 throughout and must not influence the classes.
  const scan = sampleImage(
    (i, j, k, frame) =>
      frame ? 7 : 100 + 200 * layers(i) + (((i + 18 * (j + 12 * k)) * 37) % 101),
    { dimensions: [18, 12, 10, 2] },
  );
  const wanted = sampleImage(layers, { dimensions: [18, 12, 10] }).voxels;

  it("number the classes of an image from the darkest on", async () => {
    // "3.7" has to give three classes, 0 to 2. Smoothing must not move the borders between the
    // layers.
    for (const smoothness of [0, "10"]) {
      const output = await run("segmentImage", { input: scan }, { numclasses: "3.7", smoothness });
      expect(output.getDimensions()).toEqual([18, 12, 10, 1, 1]);
      expect([...output.voxels]).toEqual([...wanted]);
    }
  });

  it("lose their specks when they are smoothed", async () => {
    const painted = sampleImage(layers, { dimensions: [18, 12, 10], type: "uchar" });
    // Gives each speck a label that differs from its surroundings: 2 becomes 1, and 1 becomes 2.
    // Voxel 400 lies at i = 4 in layer 2, while 1000 and 1700 lie in layer 1.
    for (const speck of [400, 1000, 1700]) painted.voxels[speck] = 1 + (painted.voxels[speck] % 2);
    const output = await run("regularizeObjectmap", { input: painted }, {});
    expect(output.getImageType()).toBe("sshort");
    expect([...output.voxels]).toEqual([...wanted]);
  });
});

describe("stacks of optical slices", () => {
  // The values run from 200 to 1124, so a range of 0 to 255 can only come from rescaling.
  const stack = sampleImage((i, j, k) => 200 + i + 5 * j + 300 * (k % 2), {
    dimensions: [600, 6, 5],
    spacing: [0.5, 2, 3],
  });

  it("become small images of bytes with cubic voxels", async () => {
    const output = await run("preprocessOptical", { input: stack }, {});
    expect(output.getImageType()).toBe("uchar");
    // 600 voxels of 0.5 mm become 512 of 0.5859 mm, and then 100 of 3 mm.
    expect(output.getDimensions()).toEqual([100, 4, 5, 1, 1]);
    // The coarsest spacing, 3 mm, becomes the size of the cubes: 6 voxels of 2 mm shrink to 4, and
    // the 5 slices remain.
    expect(output.getSpacing().slice(0, 3)).toEqual([3, 3, 3]);
    expect(output.getIntensityRange()).toEqual([0, 255]);
    expect(output.getCommentList()).toHaveLength(1);
  });

  it("are only cast when all steps are off", async () => {
    // Switches may arrive as text, and "false" and "0" must count as off although both are truthy
    // in JavaScript. A sigma of 0.1 must not blur anything.
    const flags = { ras: "false", biascorrect: "0", resample: false, normalize: false, sigma: 0.1 };
    const input = sampleImage((i, j, k) => 90 * i - 50 + j + k);
    const output = await run("preprocessOptical", { input }, flags);
    // Values outside the range of a byte are clamped, not wrapped: -50 becomes 0, and 310 would
    // become 255.
    expect([...output.voxels]).toEqual([...input.voxels].map((v) => Math.min(Math.max(v, 0), 255)));
  });
});
