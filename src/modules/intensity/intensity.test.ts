/*
 * Runs the intensity modules by name on tiny images whose results can be worked out by hand. Two
 * tables check the voxels with their data type, and what becomes of the header's scale; the other
 * tests cover cluster numbers, series with components, and the parameter ranges that follow an
 * input. The library has to be started before the first module runs. The images ramp, series and
 * equal are shared by the rows, so no test may change them.
 */
import { beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { startLibrary } from "../../../dovozavadi/test/library.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { ParameterValues } from "../framework/basemodule.js";
import * as moduleindex from "../moduleindex.js";

/** A line of voxels, or of several frames. */
function line(type: string, ...frames: number[][]): QivWebImage {
  const image = new QivWebImage();
  image.createImage({ type, dimensions: [frames[0].length, 1, 1], numframes: frames.length });
  // Voxels are stored frame after frame, so the flattened lists fit as they are. Each frame needs
  // the length of the first one, which sets the dimensions.
  image.voxels.set(frames.flat());
  return image;
}

/**
 * Goes through `execute`, as a script does, so a row only names the parameters that it cares
 * about.
 */
async function run(name: string, parameters: ParameterValues, input: QivWebImage) {
  const module = moduleindex.getModule(name)!;
  await module.execute({ input }, parameters);
  return module.getOutputObject() as QivWebImage;
}

// Vitest takes a function returned from beforeAll for a teardown, so `void` drops whatever
// startLibrary gives.
beforeAll(async () => void (await startLibrary()));
beforeEach(() => {
  vi.spyOn(console, "log").mockImplementation(() => {});
});

/**
 * The ends lie outside of what a uchar can hold: as UChar, -10 becomes 0 and 300 becomes 255.
 */
const ramp = line("short", [-10, 0, 10, 20, 300]);
/**
 * Read it by voxel: 1, 2, 3, 4 has the mean 2.5 and, divided by n - 1, the sigma sqrt(5 / 3) =
 * 1.29099. The constant 7 has sigma 0, and the alternating 3 has mean 0 and sigma sqrt(36 / 3) =
 * 3.4641.
 */
const series = line("float", [1, 7, -3], [2, 7, 3], [3, 7, -3], [4, 7, 3]);
/** Equal values. Their rounded sums could make the variance slightly negative. */
const equal = line("double", [0.1], [0.1], [0.1]);

// Each row ends with the expected type, followed by the voxels. Integer outputs cut off fractions
// and stay within their type: the shorts 990, 1010, 991, 1011 have mean 1000.5 and sigma 11.56,
// stored as 1000 and 11, while the schars -128 and 127 have sigma 180.3, stored as 127. In the
// clusterThreshold rows 10, 20 and 300 form one cluster of 3 voxels, which passes size 3 but not
// size 4.
it.each<[string, ParameterValues, QivWebImage, (string | number)[]]>([
  ["thresholdImage", { low: 0, high: "20" }, ramp, ["sshort", 0, 0, 10, 20, 0]],
  [
    "thresholdImage",
    { low: 0, high: 20, replacein: "true", inval: 100, replaceout: false },
    ramp,
    ["sshort", -10, 100, 100, 100, 300],
  ],
  ["thresholdImage", { low: 0, high: 10, outval: -5 }, ramp, ["sshort", -5, 0, 10, -5, -5]],
  ["thresholdImage", { low: 2, high: Infinity }, line("int", [1, 2, 1e9]), ["sint", 0, 2, 1e9]],
  ["thresholdImage", { low: 0, high: 300, outtype: "UChar" }, ramp, ["uchar", 0, 0, 10, 20, 255]],
  [
    "binaryThresholdImage",
    { low: 0, high: 20, replacein: false, inval: 100, outtype: "Short" },
    ramp,
    ["uchar", 0, 1, 1, 1, 0],
  ],
  [
    "shiftScaleImage",
    { shift: 2, scale: "1.5", outtype: "Float" },
    ramp,
    ["float", -12, 3, 18, 33, 453],
  ],
  ["shiftScaleImage", { outtype: "UChar" }, ramp, ["uchar", 0, 0, 10, 20, 255]],
  ["shiftScaleImage", { outtype: "float" }, ramp, ["float", -10, 0, 10, 20, 300]],
  ["normalizeImage", { perlow: 0, perhigh: 1, maxval: 31 }, ramp, ["sshort", 0, 1, 2, 3, 31]],
  ["clusterThreshold", { threshold: 5, size: 3 }, ramp, ["sshort", 0, 0, 10, 20, 300]],
  ["clusterThreshold", { threshold: 5, size: 4 }, ramp, ["sshort", 0, 0, 0, 0, 0]],
  ["process4DImage", {}, series, ["float", 2.5, 7, 0]],
  ["process4DImage", { operation: "meansigma" }, series, ["float", 2.5, 7, 0, 1.29099, 0, 3.4641]],
  ["process4DImage", { operation: "rms" }, series, ["float", 2.73861, 7, 3]],
  ["process4DImage", { operation: "max" }, series, ["float", 4, 7, 3]],
  ["process4DImage", { operation: "min" }, series, ["float", 1, 7, -3]],
  ["process4DImage", { operation: "Mean" }, series, ["float", 2.5, 7, 0]],
  [
    "process4DImage",
    { operation: "meansigma" },
    line("short", [990], [1010], [991], [1011]),
    ["sshort", 1000, 11],
  ],
  ["process4DImage", { operation: "meansigma" }, line("schar", [-128], [127]), ["schar", 0, 127]],
  ["process4DImage", { operation: "meansigma" }, equal, ["double", 0.1, 0]],
])("%s with %j", async (name, parameters, input, [type, ...values]) => {
  const output = await run(name, parameters, input);
  expect(output.getDataType()).toBe(type);
  // Five decimals are enough for the expected numbers, and hide the noise of float voxels.
  expect([...output.voxels].map((voxel) => Math.round(voxel * 1e5) / 1e5)).toEqual(values);
});

// The last entry tells whether stored values still mean the same. With slope 0.5 and intercept
// -1024 a stored -10 stands for -1029. Its rms over one frame is stored as 10, which the old scale
// would read as -1019 instead of 1029, so rms must drop the scale. The maximum is one of the
// stored values, and keeps it.
it.each<[string, ParameterValues, boolean]>([
  ["thresholdImage", {}, true],
  ["thresholdImage", { replacein: true }, false],
  ["binaryThresholdImage", {}, false],
  ["clusterThreshold", {}, true],
  ["clusterThreshold", { outclustno: true }, false],
  ["morphologyFilter", { radius: 1 }, false],
  ["normalizeImage", {}, false],
  ["segmentImage", {}, false],
  ["sliceBiasCorrect", {}, true],
  ["sliceBiasCorrect", { returnbiasfield: true }, false],
  ["smoothImage", {}, true],
  ["gradientImage", {}, false],
  ["shiftScaleImage", { scale: 2 }, false],
  ["shiftScaleImage", {}, true],
  ["process4DImage", { operation: "max" }, true],
  ["process4DImage", { operation: "rms" }, false],
])(
  "%s with %j keeps the header's scale of intensities only where it still holds",
  async (name, parameters, isScaled) => {
    // A new image for each row, because its header is changed next and the shared ramp has to keep
    // its own.
    const scan = line("short", [-10, 0, 10, 20, 300]);
    Object.assign(scan.getHeader().struct, { scl_slope: 0.5, scl_inter: -1024, cal_max: 900 });
    const { struct } = (await run(name, parameters, scan)).getHeader();
    const { scl_slope, scl_inter, cal_max } = struct;
    // Slope 1 and intercept 0 let the stored values stand for themselves.
    expect([scl_slope, scl_inter, cal_max]).toEqual(isScaled ? [0.5, -1024, 900] : [1, 0, 0]);
  },
);

// Every other voxel is 9, so 600 voxels hold 300 clusters of one voxel each, more than the 255
// that a uchar can count.
it("numbers more clusters than the type of the input can count", async () => {
  const dots = line(
    "uchar",
    Array.from({ length: 600 }, (_, i) => (i % 2) * 9),
  );
  const output = await run("clusterThreshold", { size: 1, outclustno: true }, dots);
  expect(Math.max(...output.voxels)).toBe(300);
});

it("takes all volumes of a series with components together", async () => {
  const image = new QivWebImage();
  image.createImage({ type: "short", dimensions: [200, 100, 1], numframes: 3, numcomponents: 2 });
  // Three frames of two components make 6 volumes of 20,000 voxels, each 6 lower than the one
  // before. Their mean lies 15 below the first volume, so the last two voxels, 19,998 and 19,999,
  // become 19,983 and 19,984.
  image.voxels.forEach((_, i, voxels) => (voxels[i] = (i % 20_000) - 6 * Math.floor(i / 20_000)));
  const output = await run("process4DImage", { operation: "mean" }, image);
  expect(output.getDimensions()).toEqual([200, 100, 1, 1, 1]);
  expect([...output.voxels.slice(-2)]).toEqual([19_983, 19_984]);
});

describe("ranges that follow the input", () => {
  // An object passed as `values` receives the new defaults. With null there is none to fill.
  function adapt(name: string, input: QivWebImage, values: ParameterValues | null = {}) {
    const module = moduleindex.getModule(name)!;
    const { params } = module.updateOnChangedInput({ input }, values, null);
    const ranges = params.map(({ varname, low, high, default: value }) => [
      varname,
      [low, high, value],
    ]);
    return { module, values, ranges: Object.fromEntries(ranges), rebuild: module.recreateGUI };
  }

  it("takes them from the intensities, and gives a panel the new defaults", () => {
    const threshold = adapt("thresholdImage", line("short", [-100, 100]));
    // The lower threshold starts a tenth into the range: -100 + 0.1 * 200 = -80.
    expect(threshold.ranges).toMatchObject({ low: [-100, 100, -80], high: [-100, 100, 100] });
    expect(threshold.values).toEqual({ low: -80, high: 100 });
    expect(threshold.rebuild).toBe(true);
    // Small ranges count as well, such as those of probabilities.
    const mask = adapt("binaryThresholdImage", line("float", [0, 0.5]));
    expect(mask.ranges).toMatchObject({ low: [0, 0.5, 0.05], high: [0, 0.5, 0.5] });

    const shift = adapt("shiftScaleImage", line("short", [-300, 1200]));
    // The shift reaches twice the largest magnitude, 1200, to both sides. The limits of the scale
    // are fixed.
    expect(shift.ranges).toMatchObject({ shift: [-2400, 2400, 0], scale: [0.001, 1000, 1] });

    const brain = new QivWebImage();
    brain.createImage({ dimensions: [91, 109, 91] });
    brain.voxels.set([-5, 8]);
    // The threshold runs from a hundredth of the maximum 8 to the maximum, and starts at half. The
    // size goes up to about a thousandth of the 902,629 voxels.
    expect(adapt("clusterThreshold", brain).ranges).toMatchObject({
      threshold: [0.08, 8, 4],
      size: [5, 903, 100],
      frame: [0, 0, 0],
    });
  });

  // Both images span 0 to 9, so a check of the intensities alone would miss that the number of
  // frames has changed.
  it("offers each frame of a series to clusterThreshold, also after a single image of the same range", () => {
    const module = moduleindex.getModule("clusterThreshold")!;
    const rangesFor = (numframes: number) => {
      const input = new QivWebImage();
      input.createImage({ type: "short", dimensions: [64, 64, 1], numframes });
      input.voxels[0] = 9;
      const { params } = module.updateOnChangedInput({ input }, {}, null);
      return Object.fromEntries(params.map(({ varname, low, high }) => [varname, [low, high]]));
    };
    // A thousandth of 4096 voxels would be only 4, but the size still goes up to 100.
    expect(rangesFor(1)).toMatchObject({ size: [5, 100], frame: [0, 0] });
    expect(rangesFor(20)).toMatchObject({ frame: [0, 19] });
  });

  it("leaves them alone while the intensities stay about the same", async () => {
    const { module } = adapt("thresholdImage", line("float", [0, 50]), null);
    // Both moves count from the adopted range, 0 to 50. If the range seen last were the reference,
    // the step from 0.4 to 0.6 would be smaller than the first one and couldn't count as new.
    for (const [moved, isNew] of [
      [0.4, false],
      [0.6, true],
    ] as const) {
      // Cleared by hand, so that a flag left by an earlier call can't pass for the result of this
      // one.
      module.recreateGUI = false;
      module.updateOnChangedInput({ input: line("float", [moved, 50 + moved]) });
      expect(module.recreateGUI).toBe(isNew);
    }
    // A script gets the ranges of its own image, even if they are close to the last ones.
    await module.execute({ input: line("float", [0.375, 6, 50.875]) });
    // The image's own range gives the thresholds 5.425 and 50.875, so the last voxel stays. The
    // range before ended at 50.6 and would have set it to 0.
    expect([...(module.getOutputObject() as QivWebImage).voxels]).toEqual([0, 6, 50.875]);
  });
});
