/*
 * Tests the modules that sample, invert or set transformations without searching for them. The
 * inputs are small made-up images and known movements, so the expected places can be worked out by
 * hand. `move` makes a linear transformation, `bend` is a shared grid of displacements, and
 * `transform` applies either of them to a place. The modules are run by name through `run`, after
 * the processing library has started.
 */
import { beforeAll, beforeEach, expect, it, vi } from "vitest";
import { startLibrary } from "../../../dovozavadi/test/library.js";
import { sampleImage } from "../../../test/sampleimage.js";
import * as transformationutil from "../../dataobjects/qiv_transformationutil.js";
import type { QivWebBaseTransformation } from "../../dataobjects/qivweb_basetransformation.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { QivWebLinearTransformation } from "../../dataobjects/qivweb_lineartransformation.js";
import { QivWebTransformationCollection } from "../../dataobjects/qivweb_transformationcollection.js";
import type { NamedObjects, ParameterValues } from "../framework/basemodule.js";
import * as moduleindex from "../moduleindex.js";

async function run(name: string, inputs: NamedObjects, parameters: ParameterValues = {}) {
  const module = moduleindex.getModule(name)!;
  await module.execute(inputs, parameters);
  return module;
}

/**
 * Writes into a new array, so the place that was passed in stays unchanged and can be compared
 * with the result.
 */
const transform = (transformation: QivWebBaseTransformation, place: number[]) => {
  const result = [0, 0, 0];
  transformation.transformPoint(place, result);
  return result;
};

/**
 * Takes shifts along the three axes, then turns about them in degrees. `move(3, -2, 1, 0, 0, 12)`
 * shifts and turns by 12 degrees about the third axis.
 */
const move = (...parameters: number[]) => {
  const result = transformationutil.createLinearTransformation();
  result.setParameterVector(parameters);
  return result;
};

/** A transformation that bends space by up to 4 mm. */
const bend = transformationutil.createGridTransformation([8, 8, 8], [20, 20, 20], [-20, -20, -20]);
// There are 8 * 8 * 8 = 512 values for each axis, one axis after the other. Index 600 is 512 + 88,
// which is i = 0, j = 3, k = 1 of the second axis.
bend.getDisplacementField().forEach((_, n, field) => {
  const [i, j, k] = [n % 8, Math.floor(n / 8) % 8, Math.floor(n / 64) % 8];
  field[n] = 4 * Math.sin(0.8 * i + 0.5 * j + 0.6 * k + Math.floor(n / 512));
});

beforeAll(async () => void (await startLibrary()));
beforeEach(() => {
  vi.spyOn(console, "log").mockImplementation(() => {});
});

/**
 * The voxels reach to 96, 92 and 99 mm. The control points of `bend` run from -20 to 120 mm, so
 * they cover the image with room to spare.
 */
const grid = sampleImage(() => 0, { dimensions: [25, 24, 23, 2], spacing: [4, 4, 4.5] });

it("samples a chain of transformations, and finds the way back from it", async () => {
  // `xform2` is left out on purpose, so the chain has a gap that the module has to step over.
  const chain = { xform: move(3, -2, 1, 0, 0, 12), xform3: bend };
  const module = await run("displacementField", { input: grid, ...chain });
  const field = module.getOutputObject() as QivWebImage;
  // The fourth dimension holds the displacements along x, y and z. It is 3 although the input has
  // two frames, since the input serves as a grid here.
  expect(field.getDimensions()).toEqual([25, 24, 23, 3, 1]);
  const both = (place: number[]) => transform(bend, transform(chain.xform, place));
  const voxel = [7, 11, 13];
  // The same place as `voxel`, in millimetres: 7 * 4, 11 * 4 and 13 * 4.5.
  const place = [28, 44, 58.5];
  both(place).forEach((position, axis) => {
    // The axis is the slowest index. The displacement along x is at 8082, and the one along y
    // follows 25 * 24 * 23 = 13800 values later.
    const at = voxel[0] + 25 * (voxel[1] + 24 * (voxel[2] + 23 * axis));
    expect(field.voxels[at]).toBeCloseTo(position - place[axis], 4);
  });

  // Adds the parts in the order in which they apply, the movement before the bend.
  const combined = new QivWebTransformationCollection();
  for (const transformation of Object.values(chain)) combined.addTransformation(transformation);
  const inputs = { input: combined, ref: grid };
  const inverted = await run("invertTransformation", inputs, { spacing: 12, lambda: 0.001 });
  const back = inverted.getOutputObject() as QivWebBaseTransformation;
  for (const place of [
    [40, 44, 50],
    [60, 30, 65],
    [30, 60, 40],
  ]) {
    const error = transform(back, transform(combined, place)).map((at, axis) => at - place[axis]);
    // The inverse of a bend is fitted on a grid of control points, so it can only come close. The
    // matrices of the next test are held to eight decimals instead.
    expect(Math.hypot(...error)).toBeLessThan(0.1);
  }
  expect(back.getCommentList()).toHaveLength(1);
  await expect(run("invertTransformation", { input: combined })).rejects.toThrow("Must specify ref image"); // prettier-ignore
});

it("inverts matrices exactly, and refuses one that has no inverse", async () => {
  const transformation = move(5, 6, 7, 30, -20, 10);
  const back = (await run("invertTransformation", { input: transformation })).getOutputObject();
  const place = transform(
    back as QivWebLinearTransformation,
    transform(transformation, [10, 20, 30]),
  );
  place.forEach((position, axis) => expect(position).toBeCloseTo([10, 20, 30][axis], 8));
  const flat = transformationutil.createLinearTransformation();
  // The third column is zero, so z is lost and the determinant is 0. Different places end up at
  // the same one, and no matrix can tell them apart again.
  flat.setMatrix([[1, 0, 0, 0], [0, 1, 0, 0], [1, 1, 0, 0], [0, 0, 0, 1]]); // prettier-ignore
  await expect(run("invertTransformation", { input: flat })).rejects.toThrow("has no inverse");
});

/**
 * With indices up to 8, the sum differs for each voxel, so a voxel in the wrong place changes the
 * comparison.
 */
const reference = sampleImage((i, j, k) => i + 10 * j + 100 * k, { dimensions: [9, 9, 9], spacing: [2, 2, 2] }); // prettier-ignore

it.each([
  { parameters: {}, from: [8, 8, 8], to: [15, 8, 8] },
  { parameters: { shifti: "1" }, from: [8, 8, 8], to: [17, 8, 8] },
  { parameters: { rotatek: 90 }, from: [10, 8, 8], to: [15, 6, 8] },
  { parameters: { scale: 66 }, from: [8, 8, 18], to: [15, 8, 14.6] },
])(
  "moves by hand about the centres of both images: $parameters",
  async ({ parameters, from, to }) => {
    // The centre of this image is at (15, 8, 8) and that of the reference at (8, 8, 8), so the
    // first case takes centre to centre. In the last case a point 10 mm from the centre comes to
    // lie 6.6 mm from it, hence 8 + 6.6 = 14.6.
    const target = sampleImage(() => 1, { dimensions: [31, 17, 17] });
    const module = await run("manualRegistration", { reference, target }, parameters);
    transform(module.getOutputObject() as QivWebLinearTransformation, from).forEach(
      (position, axis) => {
        expect(position).toBeCloseTo(to[axis], 5);
      },
    );
    expect((module.getOutputObject("resliced") as QivWebImage).hasSameSizeAndOrientation(reference)).toBe(true); // prettier-ignore
  },
);

it("keeps left and right apart by hand, when the header says that voxels run the other way", async () => {
  const turned = (await run("reorientImage", { input: reference }, { orient: "LPS" })).getOutputObject() as QivWebImage; // prettier-ignore
  const module = await run("manualRegistration", { reference, target: turned });
  // The header says that two axes are reversed, so the reslicing undoes the turn and gives the
  // reference's own voxels.
  const resliced = module.getOutputObject("resliced") as QivWebImage;
  expect([...resliced.voxels]).toEqual([...reference.voxels]);
  // Without the header the two grids are laid on each other as stored, so the voxels come out in
  // the turned order.
  const ignoring = await run("manualRegistration", { reference, target: turned }, { useheader: false }); // prettier-ignore
  expect([...(ignoring.getOutputObject("resliced") as QivWebImage).voxels]).toEqual([...turned.voxels]); // prettier-ignore
});
