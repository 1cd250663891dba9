/*
 * Checks the geometry modules against the real processing library, mostly with images whose voxel
 * values encode their own index, so that an output value tells where it came from. The groups look
 * at positions in world space, exact voxel values, projections and back-projections, and the
 * parameter ranges that follow an input. The last test feeds a label atlas and a scan from disk to
 * the resampling modules. The library has to be started before any module runs.
 */
import { readFileSync } from "node:fs";
import { gunzipSync } from "node:zlib";
import { beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { startLibrary } from "../../../dovozavadi/test/library.js";
import { sampleImage } from "../../../test/sampleimage.js";
import { createLinearTransformation } from "../../dataobjects/qiv_transformationutil.js";
import { joinGrids } from "../../dataobjects/qivweb_basetransformation.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { QivWebLinearTransformation } from "../../dataobjects/qivweb_lineartransformation.js";
import type { QivWebTextObject } from "../../dataobjects/qivweb_textobject.js";
import type { ParameterValues } from "../framework/basemodule.js";
import * as moduleindex from "../moduleindex.js";

/**
 * Runs a module by its registered name and returns its main output. An unknown name fails at
 * execute, as the lookup is not checked. Reslicing is the one case here that needs a
 * transformation, and it gets one with its initial parameters, which should move nothing.
 */
async function run(name: string, input: QivWebImage, parameters: ParameterValues = {}) {
  const module = moduleindex.getModule(name)!;
  const xform = name === "resliceImage" ? createLinearTransformation() : null;
  await module.execute({ input, xform }, parameters);
  return module.getOutputObject() as QivWebImage;
}

// The library is started once for all tests. The void drops its result, because Vitest would run a
// function returned from this hook as a teardown.
beforeAll(async () => void (await startLibrary()));
// Modules such as reorientImage log on every run, which would bury the test report.
beforeEach(() => {
  vi.spyOn(console, "log").mockImplementation(() => {});
});

describe("in world space", () => {
  /** An image whose voxels are numbered from 1. */
  const tilted = sampleImage((i, j, k) => 1 + i + 12 * (j + 10 * k), {
    dimensions: [12, 10, 8],
    spacing: [1.9375, 1.5, 3],
  });
  const { struct } = tilted.getHeader();
  // The header stores three of the four parts of a unit quaternion. The first follows from the
  // others as the root of 1 - 0.01 - 0.36 - 0.09 = 0.54, about 0.73, so the squares of b, c and d
  // must not add up to more than 1.
  Object.assign(struct, { qform_code: 1, quatern_b: 0.1, quatern_c: 0.6, quatern_d: -0.3 });
  Object.assign(struct, { qoffset_x: 10, qoffset_y: -20, qoffset_z: 30 });
  // In NIfTI the sign of pixdim[0] belongs to the quaternion: -1 reverses the third axis, so this
  // image also covers left-handed voxel axes.
  struct.pixdim[0] = -1;
  // The orientation is computed from the header, so this has to come after the fields are set.
  // placeOf reads the result through IJKToRAS.
  QivWebImage.parseHeaderAndComputeOrientation(tilted.internal);

  // Undoes the storage order, in which x runs fastest. With 12 x 10 x 8 voxels, number 134 gives
  // 134 % 12 = 2, then 11 % 10 = 1, then 1, so [2, 1, 1]. The last index is not wrapped, so this
  // holds for the first volume only.
  function indexOf(image: QivWebImage, voxel: number): number[] {
    const [x, y] = image.getDimensions();
    return [voxel % x, Math.floor(voxel / x) % y, Math.floor(voxel / x / y)];
  }

  // Position of a voxel in millimetres. The matrix is stored column by column, so row r and column
  // c lie at r + 4 * c, and the 1 appended to the index picks up the translation. A caller may
  // pass an index of its own, even a fractional one, and the voxel number then has no effect.
  function placeOf(image: QivWebImage, voxel: number, index = indexOf(image, voxel)): number[] {
    const matrix = image.getOrientation().IJKToRAS!;
    return [0, 1, 2].map((r) =>
      [...index, 1].reduce((sum, n, c) => sum + n * matrix[r + 4 * c], 0),
    );
  }

  /**
   * The image as other programs read it from a file, by the quaternion in its header or by the
   * matrix.
   */
  function asOthersSeeIt(image: QivWebImage, useQuaternion: boolean): QivWebImage {
    // Writing the image out and parsing it again leaves only what reached the file, so a position
    // that the module kept merely in memory would show up as an error.
    const read = new QivWebImage();
    read.parseNII(image.serializeToNII(), "None");
    // A qform_code of 0 means that the header has no valid quaternion, which leaves the matrix in
    // the srow fields. It must be set before the orientation is computed again.
    if (!useQuaternion) read.getHeader().struct.qform_code = 0;
    QivWebImage.parseHeaderAndComputeOrientation(read.internal);
    return read;
  }

  // The parameters include the awkward cases: crops that begin outside the image or skip voxels, a
  // slice number beyond the last one, and numbers given as text.
  it.each<[string, ParameterValues]>([
    ["cropImage", { i0: 3, i1: 10, di: 2, j0: -2, j1: 12, dj: 1, k0: 1, k1: 5, dk: 3 }],
    ["resampleImage", { xsp: 3.875, ysp: 4.5, zsp: 3, interpolation: 0 }],
    ["reorientImage", { orient: "LPS" }],
    ["blankImage", { i0: 5, k1: 3 }],
    ["extractFrame", {}],
    ["extractSlice", {}],
    ["extractSlice", { plane: 0, slice: 50 }],
    ["extractSlice", { plane: "1", slice: "3" }],
    ["resliceImage", {}],
  ])("%s leaves the voxels at their places", async (name, parameters) => {
    // The matrix may lead to another space, such as a template's, which lies `apart` millimetres
    // away.
    for (const [useQuaternion, apart] of [
      [true, 0],
      [false, 0],
      [true, 7],
      [false, 7],
    ] as const) {
      // Each round needs an input of its own, since its header is overwritten below while tilted
      // stays the reference for the true positions.
      const input = asOthersSeeIt(tilted, true);
      const matrix = input.getOrientation().IJKToRAS!;
      // In most files quaternion and matrix agree.
      const header = input.getHeader().struct;
      // IJKToRAS lies column by column, whereas the srow fields want rows: row r consists of the
      // entries r, r + 4, r + 8 and r + 12.
      const rows = [0, 1, 2].map((r) => [0, 4, 8, 12].map((c) => matrix[r + c]));
      // Only the x translation of the matrix moves. With 7 the quaternion and the matrix then
      // describe two spaces 7 mm apart, and a module has to carry both of them over to its output.
      rows[0][3] += apart;
      Object.assign(header, { sform_code: 2, srow_x: rows[0], srow_y: rows[1], srow_z: rows[2] });
      const output = asOthersSeeIt(await run(name, input, parameters), useQuaternion);
      const distances: number[] = [];
      output.voxels.forEach((value, voxel) => {
        const place = placeOf(output, voxel);
        // A value is the voxel's number in tilted plus 1. For example 135 = 1 + 2 + 12 * (1 + 10 *
        // 1) comes from voxel 134 at [2, 1, 1].
        const before = placeOf(tilted, value - 1);
        // The original position comes from the quaternion, so the shift is added when the output
        // was read by its matrix.
        if (!useQuaternion) before[0] += apart;
        // Zeros are voxels that a module blanked or added outside the image, and they have no
        // original position.
        if (value > 0) distances.push(Math.hypot(...place.map((p, axis) => p - before[axis])));
      });
      // Without this an output of nothing but zeros would pass, because Math.max of an empty list
      // is -Infinity.
      expect(distances.length).toBeGreaterThan(50);
      expect(Math.max(...distances)).toBeLessThan(0.001);
    }
  });

  // The second entry is the axis that the rays follow. For "auto" it is y, the thinnest side of
  // the image: 12 * 1.9375 = 23.25 mm, 10 * 1.5 = 15 mm and 8 * 3 = 24 mm.
  it.each([
    ["x", 0],
    ["y", 1],
    ["auto", 1],
    ["z", 2],
  ])("a projection along %s lies in the middle of what it shows", async (axis, across) => {
    const output = await run("projectImage", tilted, { axis });
    output.voxels.forEach((value, voxel) => {
      // The mode stays at its default, maximum intensity, so an output value is an unchanged input
      // value and still names the voxel it was taken from.
      const shown = indexOf(tilted, value - 1);
      // A flat image lies halfway along the rays, wherever the brightest voxel was. For the 10
      // slices along y that is index 4.5, between two slices.
      shown[across] = (tilted.getDimensions()[across] - 1) / 2;
      const middle = placeOf(tilted, 0, shown);
      placeOf(output, voxel).forEach((p, n) => expect(p).toBeCloseTo(middle[n], 3));
    });
  });
});

describe("voxels", () => {
  /**
   * Each value tells the voxel's place: i + 10 j + 100 k, and 1000 more for each further volume.
   */
  const numbered = sampleImage((i, j, k, n) => i + 10 * j + 100 * k + 1000 * n, {
    dimensions: [4, 3, 3, 2, 2],
  });
  // Builds an expected voxel list in the same storage order as the input. The index n runs on
  // through frames and components, so with two frames, frame 1 of component 1 is n = 3 and begins
  // at voxel 3 * 36 = 108.
  const all = (value: (i: number, j: number, k: number, n: number) => number) => [
    ...sampleImage(value, { dimensions: [4, 3, 3, 2, 2] }).voxels,
  ];

  // Rows hold the module, its parameters, then the expected dimensions and voxels. In the crop, i
  // takes the values -1, 2 and 5, of which only 2 is inside, so each row of three is zero, value,
  // zero. With j = 2, k = 1 and frames from 1 on, the value is 2 + 20 + 100 + 1000 = 1122, and
  // 3122 in the second component.
  it.each<[string, ParameterValues, number[], number[]]>([
    ["blankImage", {}, [4, 3, 3, 2, 2], [...numbered.voxels]],
    [
      "blankImage",
      { i0: "1", j1: 1 },
      [4, 3, 3, 2, 2],
      all((i, j, k, n) => (i >= 1 && j <= 1 ? i + 10 * j + 100 * k + 1000 * n : 0)),
    ],
    [
      "flipImage",
      { flipi: "1", flipk: "On", flipj: 0, debug: 2 },
      [4, 3, 3, 2, 2],
      all((i, j, k, n) => 3 - i + 10 * j + 100 * (2 - k) + 1000 * n),
    ],
    [
      "cropImage",
      { i0: "-1", i1: "5", di: "3", j0: 2, j1: 2, k0: 1, k1: 1, t0: 1 },
      [3, 1, 1, 1, 2],
      [0, 1122, 0, 0, 3122, 0],
    ],
    [
      "extractFrame",
      { frame: 1, component: "1" },
      [4, 3, 3, 1, 1],
      [...numbered.voxels.subarray(108)],
    ],
    [
      "extractFrame",
      { frame: "1", component: 1, usewasm: "false" },
      [4, 3, 3, 1, 1],
      [...numbered.voxels.subarray(108)],
    ],
    [
      "extractSlice",
      { plane: "0", slice: 3, frame: 1 },
      [3, 3, 1, 1, 1],
      [1003, 1013, 1023, 1103, 1113, 1123, 1203, 1213, 1223],
    ],
    ["extractSlice", { plane: 1 }, [4, 3, 1, 1, 1], [10, 11, 12, 13, 110, 111, 112, 113, 210, 211, 212, 213]], // prettier-ignore
    ["resampleImage", {}, [4, 3, 3, 2, 2], [...numbered.voxels]],
    ["reorientImage", { orient: "LPS" }, [4, 3, 3, 2, 2], all((i, j, k, n) => 3 - i + 10 * (2 - j) + 100 * k + 1000 * n)], // prettier-ignore
  ])("%s with %o", async (name, parameters, dimensions, voxels) => {
    const output = await run(name, numbered, parameters);
    expect(output.getDimensions()).toEqual(dimensions);
    expect([...output.voxels]).toEqual(voxels);
  });

  it("of every third frame keep their times", async () => {
    const series = sampleImage((_i, _j, _k, frame) => frame, { dimensions: [3, 3, 3, 8] });
    series.getHeader().struct.pixdim[4] = 1.5;
    // Frames 1, 4 and 7 remain, which makes 3. They lie 3 * 1.5 = 4.5 apart, so the spacing in
    // time has to grow with the step.
    const output = await run("cropImage", series, { t0: 1, t1: 7, dt: "3" });
    expect(output.getDimensions()[3]).toBe(3);
    expect(output.getSpacing()[3]).toBe(4.5);
  });

  it("reach the same order from any other, and NaN becomes 0", async () => {
    const stored = sampleImage((i, j, k) => (i === 1 ? NaN : i + 10 * j + 100 * k), {
      type: "float",
    });
    const ras = await run("reorientImage", stored);
    const other = await run("reorientImage", stored, { orient: "LAS" });
    // The name contains markup on purpose: the report must show it with escaped angle brackets, as
    // the expected text below has it.
    other.setFilename("<img src=x onerror=alert(1)>.nii");
    const module = moduleindex.getModule("reorientImage")!;
    // Without parameters the orientation falls back to RAS, so this leads from LAS back to the
    // order of the first result.
    await module.execute({ input: other });
    const back = module.getOutputObject() as QivWebImage;
    expect(back.voxels).toEqual(ras.voxels);
    // The first row starts with 0, NaN and 2, and the NaN at i = 1 has to come out as 0.
    expect(back.voxels.slice(0, 3)).toEqual(Float32Array.of(0, 0, 2));
    expect((module.getOutputObject("logoutput") as QivWebTextObject).data).toBe(
      "Reoriented\n---\n\t input:&lt;img src=x onerror=alert(1)&gt;.nii dim=6,5,4,1,1, sp=1,1,1,1,1" +
        " orient=LAS type=float\n---\n\t output: dim=6,5,4,1,1, sp=1,1,1,1,1 orient=RAS type=float",
    );
  });
});

describe("projections", () => {
  /** A ball whose voxels all differ. */
  const ball = sampleImage(
    (i, j, k) => (Math.hypot(i - 5, j - 6, k - 4) < 4 ? 100 + i + 12 * j + 130 * k : 0),
    { dimensions: [12, 13, 9] },
  );

  it.each(["x", "y", "z"])(
    "along %s show the same side of the patient in any storage order",
    async (axis) => {
      // The same ball with its x and y axes stored in reverse.
      const lps = await run("reorientImage", ball, { orient: "LPS" });
      for (const flip of [false, true]) {
        // Averaging over a window of 1 takes a single voxel, so a projected value can be traced to
        // one voxel of the ball.
        const parameters = { axis, flip, mode: "average", window: 1 };
        const expected = await run("projectImage", ball, parameters);
        const shown = await run("projectImage", lps, parameters);
        // Reversed storage also reverses the pixels within the projection, so the values are
        // compared without regard to their order.
        const values = (image: QivWebImage) => [...image.voxels].sort((a, b) => a - b);
        expect(values(shown)).toEqual(values(expected));
        // The opposite viewing side must give other values, otherwise the comparison above would
        // prove nothing about the direction.
        const other = await run("projectImage", ball, { ...parameters, flip: !flip });
        expect(values(other)).not.toEqual(values(expected));
      }
    },
  );

  it.each(["x", "y", "z"])("along %s go back to the side that they show", async (axis) => {
    const target = await run("reorientImage", ball, { orient: "LPS" });
    const input = await run("projectImage", target, { axis, mode: "average", window: 1 });
    const module = moduleindex.getModule("backProjectImage")!;
    await module.execute({ input, target }, { axis, window: 1, reduce: 1 });
    const { voxels } = module.getOutputObject() as QivWebImage;
    // The next check skips zeros, so an empty result has to be ruled out first.
    expect(voxels.some((value) => value > 0)).toBe(true);
    voxels.forEach((value, n) => value > 0 && expect(value).toBe(target.voxels[n]));
  });

  it("go back to where they came from, at another resolution and through a transformation", async () => {
    const parameters = { axis: "y", mode: "average", window: 1 };
    const shown = await run("projectImage", ball, parameters);
    const module = moduleindex.getModule("backProjectImage")!;
    // Sends the flat image back into the ball with the axis and window of the projection. The
    // reduction factor is passed as text, as a panel may do.
    const back = async (xform: QivWebLinearTransformation | null, reduce: string) => {
      await module.execute({ input: shown, target: ball, xform }, { axis: "y", window: 1, reduce });
      return module.getOutputObject() as QivWebImage;
    };
    const surface = await back(null, "1");
    // Pairs every filled voxel with the ball's value at the same place. There must be as many
    // pairs as filled pixels in the projection, so each pixel lands on exactly one voxel, and the
    // two values must agree.
    const found = [...surface.voxels].flatMap((value, n) => (value > 0 ? [[value, ball.voxels[n]]] : [])); // prettier-ignore
    expect(found).toHaveLength(shown.voxels.filter((value) => value > 0).length);
    for (const [value, original] of found) expect(value).toBe(original);
    // This transformation moves nothing either, but also carries joined grids. Both it and the
    // plain one have to give the same surface as no transformation at all.
    const registered = createLinearTransformation();
    registered.joinedGrids = joinGrids(shown, shown);
    for (const xform of [createLinearTransformation(), registered])
      expect((await back(xform, "1")).voxels).toEqual(Float32Array.from(surface.voxels));
    // Halving 12 x 13 x 9 rounds up, to 6 x 7 x 5.
    expect((await back(null, "2")).getDimensions()).toEqual([6, 7, 5, 1, 1]);
    // Here the volume is given as the projection and the flat image as the target, which the
    // module must refuse.
    const swapped = module.execute({ input: ball, target: shown }, { axis: "y" });
    await expect(swapped).rejects.toThrow("wrong way round");
    // The header's scaling stays, by which other programs show the same intensities as before.
    shown.getHeader().struct.scl_slope = 0.5;
    expect((await back(null, "2")).getHeader().struct.scl_slope).toBe(0.5);
  });
});

describe("parameters", () => {
  const head = { dimensions: [91, 109, 91], spacing: [2, 2, 2] };
  const slice = { dimensions: [64, 48, 1], spacing: [1, 1, 1] };
  const mouse = { dimensions: [100, 100, 80], spacing: [0.1, 0.1, 0.1] };
  const stack = { spacing: [0.002, 0.002, 0.005] };

  // Each range reads low, high, default. For extractSlice the longest axis of 109 voxels gives 0,
  // 108 and 54, and the flat image of 64 x 48 gives 0, 63 and 32, since 31.5 is rounded up.
  // Parameters not listed are not compared.
  it.each([
    ["blankImage", slice, { i1: [0, 63, 63], j0: [0, 47, 0], k0: [0, 0, 0], k1: [0, 0, 0] }],
    [
      "cropImage",
      head,
      { i0: [-18, 90, 0], i1: [0, 108, 90], dj: [1, 22, 1], t1: [0, 0, 0], dt: [1, 1, 1] },
    ],
    ["cropImage", slice, { di: [1, 13, 1], dk: [1, 1, 1] }],
    ["extractFrame", head, { frame: [0, 1, 0], component: [0, 1, 0] }],
    ["extractFrame", { dimensions: [3, 3, 3, 20] }, { frame: [0, 19, 0], component: [0, 1, 0] }],
    ["extractSlice", head, { slice: [0, 108, 54], frame: [0, 0, 0] }],
    ["extractSlice", slice, { slice: [0, 63, 32] }],
    ["resampleImage", head, { xsp: [0.66, 6, 2], zsp: [0.66, 6, 2] }],
    ["resampleImage", slice, { xsp: [undefined, undefined, -1] }],
    ["changeImageSpacing", { spacing: [1, 1, 2] }, { xsp: [0.2, 5, 1], zsp: [0.4, 10, 2] }],
    ["changeImageSpacing", slice, { xsp: [0.1, 10, 1] }],
    ["changeImageSpacing", stack, { xsp: [0.0004, 0.01, 0.002], zsp: [0.001, 0.025, 0.005] }],
    ["nonlinearRegistration", head, { cps: [1, 60, 20] }],
    ["nonlinearRegistration", mouse, { cps: [0.05, 3, 1] }],
    ["invertTransformation", mouse, { spacing: [0.1, 2.5, 1.25] }],
    ["approximateField", head, { spacing: [2, 50, 25] }],
    ["morphologyFilter", slice, { seedi: [0, 63, 32], seedj: [0, 47, 24], seedk: [0, 0, 0] }],
  ])("of %s follow an input of %o", (name, shape, expected) => {
    const module = moduleindex.getModule(name)!;
    const input = sampleImage(() => 0, shape);
    const values: ParameterValues = { debug: true };
    // Modules name their main image differently, so the same one is offered under three names.
    const inputs = { input, reference: input, ref: input };
    const { params } = module.updateOnChangedInput(inputs, values);
    const ranges = Object.fromEntries(
      params.map((item) => [item.varname, [item.low, item.high, item.default]]),
    );
    expect(ranges).toMatchObject(expected);
    // The flag tells that the panel must be rebuilt. In that case the values passed in must also
    // have been set to the new defaults.
    const isAdapted = module.recreateGUI;
    if (isAdapted)
      for (const [key, range] of Object.entries(expected)) expect(values[key]).toBe(range[2]);
    // The flag is cleared by hand, because a second update with the same image must not raise it
    // again.
    module.recreateGUI = false;
    module.updateOnChangedInput(inputs, values);
    expect(module.recreateGUI).toBe(false);
  });

  it("of extractSlice begin with a slice that a flat image has", async () => {
    const module = moduleindex.getModule("extractSlice")!;
    // The longest axis has 40 voxels, so the slider starts at Math.round(39 / 2) = 20, although
    // the axial plane ends at slice 4. The run has to use 4, which is also the value of every
    // voxel in that slice.
    const input = sampleImage((_i, _j, k) => k, { dimensions: [40, 40, 5] });
    module.updateOnChangedInput({ input });
    await module.execute({ input });
    expect((module.getOutputObject() as QivWebImage).voxels[0]).toBe(4);
  });
});

/** A transformation that turns and shrinks the image. */
const turn = createLinearTransformation(1);
turn.setParameterVector([0.7, 0.7, 0.7, 20, 0, 0, 93], { scale: true });
it.each([
  { name: "resampleImage", others: {}, parameters: { xsp: 3, ysp: 3, zsp: 3 } },
  { name: "resliceImage", others: { xform: turn }, parameters: {} },
])("$name makes no labels that an atlas lacks", async ({ name, others, parameters }) => {
  const module = moduleindex.getModule(name)!;
  const load = (file: string) => {
    const input = new QivWebImage();
    input.parseNII(gunzipSync(readFileSync(`src/images/${file}_ras.nii.gz`)), "None");
    return input;
  };
  // The scan is dark and has as few grey values as an atlas has labels.
  const [atlas, scan] = [load("velmor_broadmann_2mm"), load("MNI_T1_2mm_stripped")];
  await module.execute({ input: atlas, ...others }, parameters);
  // Interpolating between labels would invent new ones, such as 3 between 2 and 4. No
  // interpolation is passed above, so the module has to find out by itself that this image holds
  // labels.
  const labels = new Set<number>(atlas.voxels);
  const found = (module.getOutputObject() as QivWebImage).voxels;
  expect(found.every((label) => labels.has(label))).toBe(true);

  const values: ParameterValues = { interpolation: 1 };
  // Going from scan to atlas must switch interpolation off, and going back must restore the former
  // choice.
  for (const input of [scan, atlas, scan]) {
    module.updateOnChangedInput({ input }, values);
    expect(values.interpolation).toBe(input === atlas ? 0 : 1);
  }
  // A value set in the meantime has to survive an update with the same scan.
  values.interpolation = 3;
  module.updateOnChangedInput({ input: scan }, values);
  expect(values.interpolation).toBe(3);
});
