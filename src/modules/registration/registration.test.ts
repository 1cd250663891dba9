/*
 * Tests the registration, reslicing and preparation modules from input to output with the
 * processing library running. Most tests make a second image from a brain by a known movement or
 * bend, let a module find it, and measure in millimetres how far the found places are from the
 * known ones. The brain is loaded once and shared, so a test has to derive its own images instead
 * of changing it. Modules are run by name through `run`, which returns the module so that its
 * outputs can be read.
 */
import { platform } from "#platform";
import { beforeAll, beforeEach, expect, it, vi } from "vitest";
import { startLibrary } from "../../../dovozavadi/test/library.js";
import { sampleImage } from "../../../test/sampleimage.js";
import * as util from "../../core/qiv_util.js";
import type { Dimensions } from "../../core/types.js";
import { deriveImage } from "../../dataobjects/derivedimage.js";
import * as transformationutil from "../../dataobjects/qiv_transformationutil.js";
import type { QivWebBaseTransformation } from "../../dataobjects/qivweb_basetransformation.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { resliceImage } from "../../algorithms/filters/imageresampling.js";
import { dovozavadi_wrapper } from "../../wasm/dovozavadi_wrapper.js";
import type { NamedObjects, ParameterValues } from "../framework/basemodule.js";
import * as moduleindex from "../moduleindex.js";

/**
 * Empty until `beforeAll` has loaded it, so nothing outside the tests may read its size or voxels.
 */
const brain = new QivWebImage();

async function run(name: string, inputs: NamedObjects, parameters: ParameterValues = {}) {
  const module = moduleindex.getModule(name)!;
  await module.execute(inputs, parameters);
  return module;
}

// The library has to run before the wrapper can be initialized. The wrapper is needed directly as
// well, because `scanAgain` passes it to `addQuaternionCode`.
beforeAll(async () => {
  await startLibrary();
  await dovozavadi_wrapper.initialize();
  await brain.load(`${platform.imagepath()}/MNI_T1_2mm_stripped_ras.nii.gz`);
});
beforeEach(() => {
  vi.spyOn(console, "log").mockImplementation(() => {});
});

/** The brain as another scan may show it: moved, on other voxels, on axes that run the other way. */
async function scanAgain(): Promise<[QivWebImage, (positionInMm: number[]) => number[]]> {
  // Neither the size nor the spacing matches the brain's, so a registration can't succeed by
  // comparing voxels with the same index.
  const dimensions: Dimensions = [80, 100, 70, 1, 1];
  const spacing = [2.2, 2.1, 2.6];
  const transformation = transformationutil.createLinearTransformation();
  transformation.setShifts(dimensions, spacing, brain.getDimensions(), brain.getSpacing());
  // The first three numbers are shifts in millimetres, the others turns in degrees.
  transformation.setParameterVector([4, -3, 5, 6, -4, 8]);
  const moved = deriveImage(brain, { dimensions, spacing });
  // Each voxel of `moved` shows the brain at the place where `transformation` takes it. The
  // transformation therefore leads from the scan to the brain, which `toBrain` relies on.
  resliceImage(brain, moved, transformation, 3);
  const reoriented = await run("reorientImage", { input: moved }, { orient: "LPS" });
  const scan = reoriented.getOutputObject() as QivWebImage;
  // Scanners often write a quaternion only.
  scan.addQuaternionCode(dovozavadi_wrapper);
  // With `sform_code` 0, a NIfTI reader has to take the orientation from the quaternion that was
  // added just before.
  const header = scan.getHeader().struct;
  Object.assign(header, { sform_code: 0, srow_x: [0, 0, 0, 0], srow_y: [0, 0, 0, 0] });
  const toBrain = ([x, y, z]: number[]) => {
    // First undoes the reorientation, which reversed x and y. The last of 80 voxels lies at 79 *
    // 2.2 = 173.8, so x = 0 in the scan was x = 173.8 in `moved`. After that the known movement
    // leads to the brain.
    const position = [79 * 2.2 - x, 99 * 2.1 - y, z];
    transformation.transformPoint(position, position);
    return position;
  };
  return [scan, toBrain];
}

it("finds where another scan shows each place of a brain, and lays it onto the first", async () => {
  const [scan, toBrain] = await scanAgain();
  const registration = await run("linearRegistration", { reference: brain, target: scan });
  const xform = registration.getOutputObject() as QivWebBaseTransformation;
  // In node the target is resliced on request only, and no parameters are given here.
  expect(registration.getOutputObject("resliced")).toBeNull();
  expect(registration.getOutputFilename("output")).toMatch(/_ras__.*__lrg\.qivxform$/);
  for (const place of [
    [90, 120, 80],
    [40, 60, 50],
    [130, 150, 110],
  ]) {
    // prettier-ignore
    const found = [0, 0, 0];
    // `xform` leads from the reference to the target, so `found` is a place in the scan. Taking it
    // back with the known `toBrain` has to end where it began.
    xform.transformPoint(place, found);
    const error = toBrain(found).map((position, axis) => position - place[axis]);
    expect(Math.hypot(...error)).toBeLessThan(0.1);
  }

  // The scan is sampled on the brain's grid. This fits the direction of `xform`, which takes
  // places of the reference to the target.
  const inputs = { input: scan, reference: brain, xform };
  const resliced = await run("resliceImage", inputs, { interpolation: 3 });
  const image = resliced.getOutputObject() as QivWebImage;
  expect(image.hasSameSizeAndOrientation(brain)).toBe(true);
  // The voxels have been interpolated twice on their way, so they can be close to the brain's but
  // not equal.
  expect(util.computeCC(image.voxels, brain.voxels)).toBeGreaterThan(0.995);
});

it.each([0, 1, 2])("finds where a slice across axis %i lies in its volume", async (plane) => {
  const { [plane]: size } = brain.getDimensions();
  // Lies well off the middle, so that laying centre on centre would give a wrong answer. Across
  // the first axis with its 91 voxels this is slice 59, while the middle one is 45.
  const index = Math.round(0.65 * size);
  const extracted = await run("extractSlice", { input: brain }, { plane, slice: index });
  const slice = extracted.getOutputObject() as QivWebImage;
  // Voxels are 2 mm wide, so slice 59 lies at 118 mm. For plane 0 the place is (118, 110, 90), and
  // within the slice it is (110, 90, 0): the axis across drops out and the slice's own third
  // coordinate is 0.
  const place = [80, 110, 90].with(plane, 2 * index);
  const inSlice = [...place.filter((_, axis) => axis !== plane), 0];
  // The slice serves once as target and once as reference, as the start has to work in both
  // directions.
  for (const [inputs, from, to] of [
    [{ reference: brain, target: slice }, place, inSlice],
    [{ reference: slice, target: brain }, inSlice, place],
  ] as const) {
    const module = await run("linearRegistration", inputs, { mode: "Affine" });
    const found = [0, 0, 0];
    (module.getOutputObject() as QivWebBaseTransformation).transformPoint([...from], found);
    expect(Math.hypot(...found.map((at, axis) => at - to[axis]))).toBeLessThan(0.5);
  }
});

it("finds a head that is stored turned by half a turn, also without the headers", async () => {
  const turned = await run("reorientImage", { input: brain }, { orient: "LPS" });
  const inputs = { reference: brain, target: turned.getOutputObject() as QivWebImage };
  // Without the header `chooseStart` sets `anyside`, which lets the search try half turns.
  const module = await run("linearRegistration", inputs, { useheader: false });
  const found = [0, 0, 0];
  (module.getOutputObject() as QivWebBaseTransformation).transformPoint([40, 60, 50], found);
  // A half turn reverses x and y. The brain ends at 180 mm and 216 mm along them, so 40 becomes
  // 140 and 60 becomes 156, while z stays 50.
  expect(Math.hypot(found[0] - 140, found[1] - 156, found[2] - 50)).toBeLessThan(0.1);
});

it("always reslices in pages, where people want to see the result", async () => {
  const inputs = { reference: brain, target: brain };
  // `doreslice: false` has to be overruled in a page. The coarse resolution and the single
  // iteration keep the run short, since the quality of the fit doesn't matter here.
  const parameters = { doreslice: false, resolution: 5, levels: 1, iterations: 1 };
  platform.environment = "browser";
  try {
    const module = await run("linearRegistration", inputs, parameters);
    expect(module.getOutputObject("resliced")).toBeInstanceOf(QivWebImage);
  } finally {
    // The platform object is shared, so it is set back even if the test fails. Otherwise later
    // tests would run as if in a page.
    platform.environment = "node";
  }
});

it("bends an image to fit, with and without a linear registration before", async () => {
  const bend = transformationutil.createGridTransformation([9, 11, 9], [25, 25, 25]);
  // The field holds 9 * 11 * 9 = 891 values for each axis, with `i` running fastest. Index 1000 is
  // 891 + 99 + 9 + 1, which is i = 1, j = 1, k = 1 of the second axis.
  bend.getDisplacementField().forEach((_, n, field) => {
    const [i, j, k, axis] = [n % 9, Math.floor(n / 9) % 11, Math.floor(n / 99) % 9, n / 891];
    field[n] = 6 * Math.sin(0.7 * i + 0.6 * j + 0.8 * k + 2 * Math.floor(axis));
  });
  const bent = deriveImage(brain);
  // The bent image shows at a place what the brain has at `bend` of that place. A good
  // registration followed by `bend` therefore leads back to where it started.
  resliceImage(brain, bent, bend, 3);

  /**
   * Mean distance in millimetres between places of the brain and where both transformations bring
   * them.
   */
  const errorOf = (registration: QivWebBaseTransformation) => {
    const [x, y] = brain.getDimensions();
    const distances: number[] = [];
    // A sample of the voxels is enough for a mean. Dark ones are skipped, because a registration
    // has nothing to go by outside the brain.
    for (let voxel = 0; voxel < brain.voxels.length; voxel += 1009) {
      if (brain.voxels[voxel] < 50) continue;
      const place = [voxel % x, Math.floor(voxel / x) % y, Math.floor(voxel / x / y)];
      const position = place.map((index) => 2 * index);
      registration.transformPoint(position, position);
      bend.transformPoint(position, position);
      distances.push(Math.hypot(...position.map((back, axis) => back - 2 * place[axis])));
    }
    // `reduce` has no starting value, so it would throw if no voxel were bright enough.
    return distances.reduce((sum, distance) => sum + distance) / distances.length;
  };
  // The identity gives the error without any registration, against which the results are measured.
  // It must be large enough for a quarter of it to mean something.
  const before = errorOf(transformationutil.createLinearTransformation());
  expect(before).toBeGreaterThan(3);
  for (const linearmode of ["Affine", "None"]) {
    const inputs = { reference: brain, target: bent };
    const module = await run("nonLinearRegistration", inputs, { linearmode, debug: false });
    const after = errorOf(module.getOutputObject() as QivWebBaseTransformation);
    expect(after).toBeLessThan(before / 4);
  }
});

it("reslices through a chain of transformations, every frame, in the wanted type", async () => {
  const move = (...parameters: number[]) => {
    const result = transformationutil.createLinearTransformation();
    result.setParameterVector(parameters);
    return result;
  };
  // The largest value is 1 + 4 + 40 + 100 = 145, which fits into a byte. The second frame is 100
  // above the first, so a mixed-up frame would show.
  const input = sampleImage((i, j, _k, frame) => 1 + i + 10 * j + 100 * frame, {
    dimensions: [5, 5, 1, 2],
    type: "uchar",
  });
  // A quarter turn takes (x, y) to (y, -x), and the shifts before and after it differ.
  const chain = { xform: move(-1), xform2: move(0, 0, 0, 0, 0, 90), xform3: move(0, 4) };
  // Returns the type and the same voxel of both frames. A frame has 5 * 5 = 25 voxels, so the two
  // lie at 13 and 38.
  const value = async (inputs: NamedObjects, parameters: ParameterValues) => {
    const module = await run("resliceImage", { input, ...inputs }, parameters);
    const image = module.getOutputObject() as QivWebImage;
    const [x, y] = [3, 2];
    return [image.getImageType(), image.voxels[x + 5 * y], image.voxels[x + 5 * y + 25]];
  };
  // Follows the chain in order: (3, 2) moves to (2, 2), turns to (2, -2) and moves to (2, 2). The
  // expected values are thus 1 + 2 + 20 = 23 and, in the second frame, 123.
  const place = [3, 2, 0];
  for (const transformation of Object.values(chain)) transformation.transformPoint(place, place);
  const expected = Math.round(1 + place[0] + 10 * place[1]);
  expect(await value(chain, { interpolation: "0" })).toEqual(["uchar", expected, expected + 100]);
  // Half a voxel along x gives 1 + 3.5 + 20 = 24.5, which a float image can keep and a byte image
  // can't.
  expect(await value({ xform: move(0.5) }, { forcefloat: "true" })).toEqual(["float", 24.5, 124.5]);
  // The sampled x is 3 + 9 = 12, outside the five columns, so the background value appears in both
  // frames.
  expect(await value({ xform: move(9) }, { backgroundvalue: 7 })).toEqual(["uchar", 7, 7]);
  expect(await value({ xform: move() }, { addgrid: true, gridgap: 4, gridvalue: 2 })).toEqual(["uchar", 255, 255]); // prettier-ignore
  const module = moduleindex.getModule("resliceImage")!;
  await expect(module.directInvokeAlgorithm({})).rejects.toThrow("Either no image or no transformation specified"); // prettier-ignore
});

it("prepares the frame that is asked for, and no other", async () => {
  const series = deriveImage(brain, { numframes: 2 });
  const volume = brain.voxels.length;
  // Copies the brain behind the first volume, so it becomes frame 1. Preparing that frame has to
  // give the same voxels as preparing the brain alone.
  series.voxels.set(brain.voxels, volume);
  const prepare = async (input: QivWebImage, frame: unknown) =>
    (await run("prepareRegistration", { input }, { frame })).getOutputObject() as QivWebImage;
  const prepared = await prepare(series, "1");
  // The default factor of 2 halves the 91 by 109 by 91 voxels, rounded up.
  expect(prepared.getDimensions()).toEqual([46, 55, 46, 1, 1]);
  expect(prepared.voxels).toEqual((await prepare(brain, 0)).voxels);
  await expect(prepare(series, 2)).rejects.toThrow("no frame 2, only 0 to 1");
});
