/*
 * Registers images whose true transformation is known and measures how far the result is from it.
 * Most tests move an image by a truth, worsen it, register it to a reference, and take the mean
 * distance in millimetres between the two mappings over points of the brain. A result maps places
 * in the reference to places in the target, while reslicing looks up, for a place in the new
 * image, where to read in the old one; the direction of each transformation below follows from
 * that. The library and the brain are loaded once and shared, so tests spread the brain into new
 * objects to change its data.
 */
import { beforeAll, describe, expect, test } from "vitest";
import { invertLinear } from "../../src/dataobjects/qiv_transformationutil.js";
import type { QivWebBaseTransformation } from "../../src/dataobjects/qivweb_basetransformation.js";
import { QivWebComboTransformation } from "../../src/dataobjects/qivweb_combotransformation.js";
import { QivWebGridTransformation } from "../../src/dataobjects/qivweb_gridtransformation.js";
import { QivWebLinearTransformation } from "../../src/dataobjects/qivweb_lineartransformation.js";
import { QivWebTransformationCollection } from "../../src/dataobjects/qivweb_transformationcollection.js";
import type { LoadedLibrary } from "../loader.js";
import {
  aboutCentre,
  bend,
  leastVolume,
  mappingOf,
  meanDistance,
  overlaps,
  pointsOf,
  randomNumbers,
  readBrain,
  register,
  resliceBrain,
  withBlocks,
  worsen,
  type Brain,
  type Point,
} from "./brains.js";
import { call, startLibrary, type Input, type Values } from "./library.js";

let library: LoadedLibrary;
let brain: Brain;
beforeAll(async () => {
  library = await startLibrary();
  brain = await readBrain("MNI_T1_2mm_stripped_ras.nii.gz");
});

/**
 * Three shifts come first, then three turns in degrees; longer lists go on with three scales,
 * where 1 leaves the size as it is.
 */
const far = [12, -8, 6, 10, 0, 16];

describe("linear registration", () => {
  const same = (value: number) => value;
  // Shared by the table below and the test of lost slices, which both look for shifts well below
  // the size of a voxel.
  const motion = { metric: 1, optimization: 0, steps: 4, stepsize: 0.125, resolution: 1.01 };

  // Each row gives the true parameters, the contrast of the target, the options, and the largest
  // mean error allowed in millimetres. Reversed and squared intensities can't be matched by plain
  // differences, so those rows depend on the default metric; the last row asks for metric 0 and
  // keeps the contrast.
  test.each([
    ["rigid", far, same, {}, 0.1],
    ["dark for bright", far, (value: number) => 140 - value, {}, 0.1],
    ["another contrast", far, (value: number) => value * value, {}, 0.1],
    ["lying on its side", [30, 20, -25, 40, -35, 45], same, {}, 0.1],
    ["affine", [...far, 1.1, 0.9, 1.08, 10, -15, 20], same, { mode: 3 }, 0.3],
    ["motion between frames", [0.4, 0.2, -0.3, 0.3, -0.2, 0.4], same, motion, 0.1],
    ["squared differences", far, same, { metric: 0 }, 0.1],
  ])("%s", (_name, parameters, contrast, options, limit) => {
    const truth = aboutCentre(brain, parameters);
    // Only voxels above 0 change. Without this condition a reversed contrast would turn the air
    // from 0 to 140 and make it brighter than the brain.
    const data = brain.data.map((value) => (value > 0 ? contrast(value) : 0));
    // Reslicing with the inverse puts what was at p in the brain at truth(p) in the target, so a
    // perfect registration returns the truth itself.
    const target = worsen(resliceBrain(library, { ...brain, data }, invertLinear(truth)));
    const result = new QivWebLinearTransformation();
    register(library, "runLinearRegistrationWASM", result, brain, target, 0, options);
    expect(meanDistance(pointsOf(brain), mappingOf(result), mappingOf(truth))).toBeLessThan(limit);
  });

  test("finds motion between frames whose last slices lost a part when they were moved", () => {
    // The stack is 20 slices of 5 mm and starts 40 mm up in the brain, so the brain goes on beyond
    // both ends and motion brings other parts of it into view.
    const grid = { dimensions: [60, 72, 20], spacing: [3, 3, 5] };
    const still = resliceBrain(library, brain, aboutCentre(brain, [0, 0, 40]), 1, {
      ...brain,
      ...grid,
    });
    const errors = [
      [0.4, 0.2, -0.3, 0.3, -0.2, 0.4],
      [1, -1, 0.5, 2, 0, -1],
    ].map((pose) => {
      const transformation = aboutCentre(still, pose);
      const moved = resliceBrain(library, still, invertLinear(transformation), 1);
      // Leads from a voxel of the moved image back to the place in the still one that it was read
      // from.
      const back = mappingOf(invertLinear(transformation));
      moved.data.forEach((_, n, data) => {
        // Splits the index with x running fastest: n = 4382 gives the voxel [2, 1, 1], which lies
        // at [6, 3, 5] mm.
        const voxel = [n % 60, Math.floor(n / 60) % 72, Math.floor(n / 60 / 72)];
        const [, , height] = back(voxel.map((index, axis) => index * grid.spacing[axis]) as Point);
        // The centres of the first and last slices lie at 0 and 19 * 5 = 95 mm. What comes from
        // beyond them was never in the stack, so it is blanked in place, which leaves slices that
        // are partly empty.
        if (height < 0 || height > 95) data[n] = 0;
      });
      const result = new QivWebLinearTransformation();
      register(library, "runLinearRegistrationWASM", result, still, moved, 0, motion);
      return meanDistance(pointsOf(still), mappingOf(result), mappingOf(transformation));
    });
    // The larger error of the two motions counts, so a good fit of the small one can't hide a bad
    // fit of the other.
    expect(Math.max(...errors)).toBeLessThan(0.2);
  });

  test("finds a brain in its head, also in a coarse scan that is dark for bright", async () => {
    // The truth turns about the centre of the head but is checked at points of the brain. That
    // needs both images to lie in the same space, so that one transformation is right for either
    // as the reference.
    const head = await readBrain("mean_reg2mean.nii.gz");
    const truth = aboutCentre(head, far);
    const target = worsen(resliceBrain(library, head, invertLinear(truth)));
    const errorFrom = (reference: Values) => {
      const result = new QivWebLinearTransformation();
      register(library, "runLinearRegistrationWASM", result, reference, target, 0, {});
      return meanDistance(pointsOf(brain), mappingOf(result), mappingOf(truth));
    };
    expect(errorFrom(brain)).toBeLessThan(0.1);
    const dark = { ...brain, data: brain.data.map((value) => (value > 0 ? 140 - value : 0)) };
    const spacing = [4, 4, 4];
    // The limit of 1 mm is still a quarter of these voxels of 4 mm.
    expect(errorFrom(call(library, "resampleImageWASM", dark, { spacing }, 0))).toBeLessThan(1);
  });

  test("fits a smaller head with its scalp onto a brain alone, and the other way round", async () => {
    const spacing = [3, 3, 3];
    const fine = await readBrain("mean_reg2mean.nii.gz");
    const { data, dimensions } = call(library, "resampleImageWASM", fine, { spacing }, 0);
    // Reverses the contrast of the head but sends everything up to 5 to 0, so that faint
    // background doesn't become the brightest part: 6 turns into 194, and 5 into 0.
    const otherContrast = (value: number) => (value > 5 ? 200 - value : 0);
    const head = { data: Float32Array.from(data, otherContrast), dimensions, spacing };
    // The three values of 0.9 shrink the head to nine tenths along each axis, which the
    // registration can follow because mode 3 is asked for.
    const truth = aboutCentre(head, [0, 0, 20, 15, 10, -10, 0.9, 0.9, 0.9, 0, 0, 0]);
    const target = worsen(resliceBrain(library, head, invertLinear(truth)));
    const errorOf = (
      reference: Brain,
      image: Brain,
      transformation: QivWebLinearTransformation,
    ) => {
      const result = new QivWebLinearTransformation();
      register(library, "runLinearRegistrationWASM", result, reference, image, 0, { mode: 3 });
      return meanDistance(pointsOf(brain), mappingOf(result), mappingOf(transformation));
    };
    expect(errorOf(brain, target, truth)).toBeLessThan(0.5);
    // Reference and target have changed places, so the right answer is the inverse of the truth.
    expect(errorOf(target, brain, invertLinear(truth))).toBeLessThan(0.5);
  });

  describe("another person, in a T2 scan", () => {
    const folder = "../../dovozavadi/test/heads";
    let target: Brain;
    let brainOfTarget: Brain;
    beforeAll(async () => {
      target = await readBrain(`${folder}/t2.nii.gz`);
      brainOfTarget = await readBrain(`${folder}/t2brain.nii.gz`);
    });

    /**
     * The overlap of the brains after the target was registered to a reference that shows `shown`.
     */
    const overlapOn = (reference: Values, shown: Brain) => {
      // There is no known truth between two persons, so the test compares where their brains end
      // up instead. The registration sees the whole target; its separate brain image is used
      // afterwards, carried along by the result.
      const result = new QivWebLinearTransformation();
      register(library, "runLinearRegistrationWASM", result, reference, target, 0, { mode: 3 });
      const where = { ...shown, data: shown.data.map((value) => (value > 0 ? 1 : 0)) };
      // Reslicing onto the grid of `shown` makes the two brains comparable voxel by voxel, even if
      // the reference had coarser voxels. Where this file names an interpolation, it is 0 for
      // labels such as these and 1 or 3 for intensities.
      const found = resliceBrain(library, brainOfTarget, result, 0, shown);
      return overlaps(where, found).get(1)!;
    };

    test.each([3, 5])("is found by a brain with voxels of %i mm", (size) => {
      const grid = { spacing: [size, size, size], interpolation: 1 };
      const coarse = call(library, "resampleImageWASM", brain, grid, 0);
      expect(overlapOn(coarse, brain)).toBeGreaterThan(0.84);
    });

    test.each([
      [3, 0.83],
      [5, 0.8],
    ])("is laid on a head of other proportions, voxels of %i mm", async (size, least) => {
      const head = await readBrain("mean_reg2mean.nii.gz");
      const grid = { spacing: [size, size, size], interpolation: 1 };
      const coarse = call(library, "resampleImageWASM", head, grid, 0);
      // Changing the spacing and not the data squeezes the head to 0.9 along y and stretches it to
      // 1.1 along z. The brain in the next line must get the same factors, 2 * 0.9 = 1.8 and 2 *
      // 1.1 = 2.2, or it would no longer lie inside this head.
      const reference = { ...coarse, spacing: [size, 0.9 * size, 1.1 * size] };
      expect(overlapOn(reference, { ...brain, spacing: [2, 1.8, 2.2] })).toBeGreaterThan(least);
    });
  });

  test("sees in the corners that a CT scanner leaves out no less than in air", () => {
    const size = 24;
    const distances = Array.from({ length: size ** 3 }, (_, n) =>
      Math.hypot((n % size) - 11.5, (Math.floor(n / size) % size) - 11.5),
    );
    // From the outside in, these are the corners, air and the body.
    const valueAt = (distance: number) => (distance > 12 ? -3024 : distance > 7 ? -1000 : 40);
    const scan = {
      data: Float32Array.from(distances, valueAt),
      dimensions: [size, size, size],
      spacing: [8, 8, 8],
    };
    const options = { resolution: 1, sigma: 0 };
    const { data } = call(library, "prepareImageForRegistrationWASM", scan, options, 0);
    // Corners and air must both become 0 and the body the top level of 63. A linear scale that
    // began at -3024 would put air at about 42, closer to the body than to the corners.
    expect(Array.from(data)).toEqual(distances.map((distance) => (distance > 7 ? 0 : 63)));
  });

  test.each([
    [10, "a person", 2],
    [2, "a person", 2],
    [1, "a person", 2],
    [10, "a mouse", 0.15],
  ])("finds where %i slices lie in the brain of %s", (count, _name, voxel) => {
    const { data, dimensions } = brain;
    const [nx, ny] = dimensions;
    const spacing = [voxel, voxel, voxel];
    // Giving the same voxels a spacing of 0.15 mm makes a brain of a mouse's size, so a search
    // with fixed steps in millimetres would fail on it.
    const whole = { data, dimensions, spacing };
    const errors = [20, 38, 62].map((first) => {
      // The z index runs slowest, so consecutive slices are one unbroken piece of the data.
      const slices = data.slice(first * nx * ny, (first + count) * nx * ny);
      const target = worsen({ data: slices, dimensions: [nx, ny, count], spacing });
      const result = new QivWebLinearTransformation();
      register(library, "runLinearRegistrationWASM", result, whole, target, 0, {});
      // The stack has its own origin at its first slice. With voxels of 2 mm and 38 as the first
      // slice, a point of the brain is 76 mm lower in the stack.
      const expected = (point: Point): Point => [point[0], point[1], point[2] - voxel * first];
      return meanDistance(pointsOf(whole), mappingOf(result), expected);
    });
    // The limit scales with the voxel: 1 mm for a person and 0.075 mm for a mouse.
    expect(Math.max(...errors)).toBeLessThan(0.5 * voxel);
  });

  test("finds where slices of another contrast lie in a head", async () => {
    const fine = await readBrain("mean_reg2mean.nii.gz");
    const { data } = call(library, "resampleImageWASM", fine, { spacing: [2, 2, 2] }, 0);
    // The resampled head takes over the dimensions of the brain, which holds only if 2 mm gives it
    // the same grid of voxels.
    const head = { ...brain, data: Float32Array.from(data) };
    const dark = { ...brain, data: brain.data.map((value) => (value > 0 ? 160 - value : 0)) };
    const [width, depth, count, thickness] = [60, 72, 10, 4];
    // The whole grid spans 180 by 216 by 180 mm. Ten of its 45 slices are cut out below, so the
    // target shows 40 mm of a tilted brain.
    const grid = { dimensions: [width, depth, 45], spacing: [3, 3, thickness] };
    const errors = [
      { first: 10, pose: [12, -8, 6, 10, 0, 16] },
      { first: 25, pose: [6, -4, 3, 5, 3, -4] },
    ].map(({ first, pose }) => {
      const truth = aboutCentre(brain, pose);
      const seen = resliceBrain(library, dark, invertLinear(truth), 1, { ...dark, ...grid });
      const slices = seen.data.slice(first * width * depth, (first + count) * width * depth);
      const target = worsen({ ...grid, data: slices, dimensions: [width, depth, count] });
      const result = new QivWebLinearTransformation();
      register(library, "runLinearRegistrationWASM", result, head, target, 0, {});
      const [whole, height] = [mappingOf(truth), thickness * first];
      // A point first moves with the brain and then drops by the height of the first slice, which
      // is 40 mm for slice 10 and 100 mm for slice 25.
      const expected = (point: Point) => {
        const [x, y, z] = whole(point);
        return [x, y, z - height] as Point;
      };
      // The centres of the ten slices lie from 0 to 36 mm, within 18 of the middle at 18. Points
      // outside are left out because the target doesn't show them.
      const isShown = (point: Point) => Math.abs(expected(point)[2] - 18) < 18;
      return meanDistance(pointsOf(brain).filter(isShown), mappingOf(result), expected);
    });
    expect(Math.max(...errors)).toBeLessThan(0.5);
  });

  test("looks for a slice near its known place first, and elsewhere when it doesn't fit there", async () => {
    const head = await readBrain("mean_reg2mean.nii.gz");
    const [nx, ny] = brain.dimensions;
    const errorOf = (contrast: (value: number) => number, shift: number) => {
      // Slice 26 lies at 26 * 2 = 52 mm, which is the height that `expected` gives to its points.
      // Here the slice is the reference and the head the target, the other way round than in the
      // tests above.
      const data = brain.data.slice(26 * nx * ny, 27 * nx * ny).map(contrast);
      const slice = worsen({ data, dimensions: [nx, ny, 1], spacing: [2, 2, 2] });
      const known = new QivWebLinearTransformation();
      // The known place is off by 4 and -3 mm in the plane, and by `shift` along z.
      known.setParameterVector([4, -3, 52 + shift]);
      const result = new QivWebLinearTransformation();
      withBlocks(library, [known], (block) =>
        register(library, "runLinearRegistrationWASM", result, slice, head, block, {
          centeronrefonly: true,
        }),
      );
      const expected = ([x, y]: Point): Point => [x, y, 52];
      // The points are taken from the data before it was worsened, so that noise has no part in
      // choosing them.
      return meanDistance(pointsOf({ ...slice, data }), mappingOf(result), expected);
    };
    // Without the place this one is found 40 mm away.
    expect(errorOf((value) => (value > 0 ? 140 - value : 0), 4)).toBeLessThan(1);
    // Here the known place is 40 mm too high, so staying near it can't meet the limit of 1 mm.
    expect(errorOf((value) => value, 40)).toBeLessThan(1);
  });

  test("stretches nothing that matches better as it is", () => {
    const size = 48;
    // Each row holds a centre and a width in millimetres. The three widths differ, so matching a
    // ball to the wrong one, or changing its size, costs something.
    const balls = [
      [73, 58, 89, 15],
      [47, 96, 61, 20],
      [99, 84, 50, 18],
    ];
    const showBalls = (shift: number): Brain => {
      const data = new Float32Array(size ** 3);
      for (let n = 0; n < data.length; n++) {
        const place = [n % size, Math.floor(n / size) % size, Math.floor(n / size ** 2)];
        for (const [x, y, z, width] of balls) {
          const distance = Math.hypot(3 * place[0] - x - shift, 3 * place[1] - y, 3 * place[2] - z);
          // Adds a smooth bell to the voxel, 100 at its centre and about 61 at one width away.
          // Overlapping balls add up.
          data[n] += 100 * Math.exp(-0.5 * (distance / width) ** 2);
        }
      }
      return { data, dimensions: [size, size, size], spacing: [3, 3, 3] };
    };
    const reference = showBalls(0);
    // The bells fade without an edge, so nearly the whole volume would count as shown. The limit
    // of 20 keeps what lies within about 1.8 widths of a centre.
    const shown = { ...reference, data: reference.data.map((value) => Number(value > 20)) };
    const result = new QivWebLinearTransformation();
    const target = showBalls(4);
    register(library, "runLinearRegistrationWASM", result, reference, target, 0, { mode: 3 });
    // Mode 3 could also stretch, but the target differs by a shift of 4 mm along x and nothing
    // else. Any scale in the result therefore adds to the error.
    const expected = ([x, y, z]: Point): Point => [x + 4, y, z];
    expect(meanDistance(pointsOf(shown), mappingOf(result), expected)).toBeLessThan(1);
  });

  test("looks half a turn away when a side is unknown, and refuses what looks alike there", async () => {
    const fine = await readBrain("mean_reg2mean.nii.gz");
    const spacing = [3, 3, 3];
    const { data, dimensions } = call(library, "resampleImageWASM", fine, { spacing }, 0);
    const head = { data: Float32Array.from(data), dimensions, spacing };
    const options = { anyside: true, mode: 3 };
    // These are the three turns: the first set is nearly half a turn about the third axis, the
    // second exactly half a turn about the first.
    for (const turns of [
      [6, -3, 188],
      [180, 4, 5],
    ]) {
      const transformation = aboutCentre(head, [4, 3, -5, ...turns]);
      const target = worsen(resliceBrain(library, head, invertLinear(transformation), 1));
      const result = new QivWebLinearTransformation();
      register(library, "runLinearRegistrationWASM", result, brain, target, 0, options);
      expect(
        meanDistance(pointsOf(brain), mappingOf(result), mappingOf(transformation)),
      ).toBeLessThan(0.5);
    }
    // Adds to each voxel the one at the opposite end of the data, with -1 - n counting from the
    // end, so the sum is the same when reflected through its centre. As left and right of a head
    // are nearly alike too, half a turn about the first axis then changes little, and the side
    // can't be told.
    const alike = { ...head, data: head.data.map((value, n) => value + head.data.at(-1 - n)!) };
    const run = () => call(library, "runLinearRegistrationWASM", brain, alike, 0, options, 0);
    expect(run).toThrow("turned by half a turn");
  });

  test("trusts few voxels with noise no more than they tell", () => {
    const truth = aboutCentre(brain, far);
    const data = brain.data.map((value) => (value > 0 ? 140 - value : 0));
    const seen = resliceBrain(library, { ...brain, data }, invertLinear(truth));
    const spacing = [6, 6, 6];
    const coarse = call(library, "resampleImageWASM", seen, { spacing }, 0);
    // The noise comes after the resampling, which would otherwise average much of it away.
    const target = worsen({ ...coarse, data: Float32Array.from(coarse.data) }, { noise: 0.1 });
    const result = new QivWebLinearTransformation();
    register(library, "runLinearRegistrationWASM", result, brain, target, 0, {});
    expect(meanDistance(pointsOf(brain), mappingOf(result), mappingOf(truth))).toBeLessThan(0.4);
  });

  test("sees past a few wild voxels, and refuses images that show nothing, or nothing in common", () => {
    const truth = aboutCentre(brain, far);
    const target = worsen(resliceBrain(library, brain, invertLinear(truth)));
    // Spreads 20 voxels of 1e9 through the target. If the intensity range reached up to them, the
    // whole brain would fall into its lowest level.
    for (let n = 0; n < 20; n++) target.data[300001 + 10007 * n] = 1e9;
    const result = new QivWebLinearTransformation();
    register(library, "runLinearRegistrationWASM", result, brain, target, 0, {});
    expect(meanDistance(pointsOf(brain), mappingOf(result), mappingOf(truth))).toBeLessThan(0.2);
    const random = randomNumbers();
    const refused: [Brain, string][] = [
      [
        { ...brain, data: brain.data.map(() => 7) },
        "An image to register has the same intensity everywhere.",
      ],
      [
        { ...brain, data: brain.data.map(random) },
        "The images have nothing in common by which they could be registered.",
      ],
    ];
    for (const [image, reason] of refused) {
      const run = () => call(library, "runLinearRegistrationWASM", brain, image, 0, {}, 0);
      expect(run).toThrow(reason);
    }
  });

  test.each([0, 1, 2, 3, 4, 5, 6])("tells the parameters of its matrix in mode %i", (mode) => {
    const truth = aboutCentre(brain, [...far, 1.1, 0.9, 1.08, 10, -15, 20]);
    const target = resliceBrain(library, brain, invertLinear(truth));
    // The vector is asked for with the text "true" here and with a boolean in the test of single
    // slices.
    const options = { mode, resolution: 4, return_vector: "true" };
    const { data } = call(library, "runLinearRegistrationWASM", brain, target, 0, options, 0);
    // The result holds the 16 values of the matrix, then 12 parameters, then the mode at index 28.
    const parameters = { data: data.slice(16, 28), dimensions: [12] };
    const rebuilt = call(library, "test_create_4x4matrix", brain, target, parameters, { mode }, 0);
    expect(data[28]).toBe(mode);
    // Building the matrix again from the parameters must give the same values to within 0.0005.
    // How well the images fit plays no part, so modes that can't reach the truth are tested in the
    // same way.
    data.forEach((value, n) => expect(rebuilt.data[n]).toBeCloseTo(value, 3));
  });

  test("goes on from an initial transformation", () => {
    // The target lies upside down and has another size, which no search would find.
    const initial = new QivWebLinearTransformation();
    // Maps [x, y, z] to [180 - x, y + 10, 180 - z], which is half a turn about y with a shift:
    // [20, 30, 40] goes to [160, 40, 140].
    initial.setMatrix([
      [-1, 0, 0, 180],
      [0, 1, 0, 10],
      [0, 0, -1, 180],
      [0, 0, 0, 1],
    ]);
    // The mappings apply from left to right: first the small motion that is to be found, then the
    // initial transformation.
    const truth = mappingOf(aboutCentre(brain, [3, 2, -4, 5, 0, 8]), initial);
    const back = [initial, aboutCentre(brain, [3, 2, -4, 5, 0, 8])].map(invertLinear);
    // Undoes the two in the matching order: the brain is first moved by the small motion and then
    // turned over, so a point p ends at initial(motion(p)).
    const target = resliceBrain(library, resliceBrain(library, brain, back[1]), back[0]);
    const result = new QivWebLinearTransformation();
    withBlocks(library, [initial], (block) =>
      register(library, "runLinearRegistrationWASM", result, brain, target, block, {
        centeronrefonly: true,
      }),
    );
    expect(meanDistance(pointsOf(brain), mappingOf(result), truth)).toBeLessThan(0.2);
  });

  test.each([20, -90, 120, 180])("registers single slices in their plane, %i° apart", (angle) => {
    const slice = call(library, "extractImageSliceWASM", brain, { plane: 2 }, 0);
    const flat = { ...slice, data: Float32Array.from(slice.data), spacing: [2, 2, 2] };
    const truth = aboutCentre(flat, [8, -5, 0, 0, 0, angle]);
    const target = worsen(resliceBrain(library, flat, invertLinear(truth)), {
      noise: 0,
      shading: 0.4,
    });
    const result = new QivWebLinearTransformation();
    const options = { return_vector: true };
    register(library, "runLinearRegistrationWASM", result, flat, target, 0, options);
    // No mode was asked for, so 4 shows what the library chose for flat images. The result can
    // tell it because the vector was returned along with the matrix.
    expect(result.mode).toBe(4);
    expect(meanDistance(pointsOf(flat), mappingOf(result), mappingOf(truth))).toBeLessThan(0.3);
  });
});

describe("non-linear registration", () => {
  /**
   * The brain and its areas as they look in a body that leans and is bent, and the way back to the
   * brain.
   */
  function bentBody(areas: Brain) {
    const bending = bend(brain);
    const leaning = aboutCentre(brain, [3, -2, 2, 4, 0, 5, 1.04, 0.96, 1.03]);
    // The inner call makes the leaning body and the outer one bends it. A place in the final image
    // therefore leads through the bending and then the leaning to the brain, the order in which
    // `back` chains them.
    const seen = (image: Brain, interpolation: number) =>
      resliceBrain(
        library,
        resliceBrain(library, image, leaning, interpolation),
        bending,
        interpolation,
      );
    return {
      back: mappingOf(bending, leaning),
      target: worsen(seen(brain, 3)),
      areas: seen(areas, 0),
    };
  }

  test("finds what a linear one leaves, without folds", async () => {
    const areas = await readBrain("velmor_broadmann_2mm_ras.nii.gz");
    const { back, target, areas: targetAreas } = bentBody(areas);
    const linear = new QivWebLinearTransformation();
    register(library, "runLinearRegistrationWASM", linear, brain, target, 0, { mode: 3 });
    const result = new QivWebComboTransformation();
    // The linear result is the starting point, so the grids have only the bending left to find.
    withBlocks(library, [linear], (block) =>
      register(library, "runNonLinearRegistrationWASM", result, brain, target, block, {}),
    );

    const points = pointsOf(brain, back);
    // How far the bending alone moves the points. The leaning is left out, as the linear
    // registration accounts for it, so the limit below is a share of what is really left to the
    // grids.
    const displaced = meanDistance(points, mappingOf(bend(brain)), stay);
    // A point of the target goes back to the brain by the truth and forward again by the result.
    // If the two agree it ends where it began, so the distance to `stay` is the error.
    const left = meanDistance(points, (point) => mappingOf(result)(back(point)), stay);
    expect(left).toBeLessThan(0.2 * displaced);
    // Where a mapping folds over itself, the volume around a point turns negative; a least value
    // above 0 means that none of the tested points lies in a fold.
    expect(leastVolume(pointsOf(brain), mappingOf(result))).toBeGreaterThan(0);

    const before = overlaps(areas, resliceBrain(library, targetAreas, linear, 0));
    const after = overlaps(areas, resliceBrain(library, targetAreas, result, 0));
    // Compares area by area with what the linear registration reached. An area going from 0.60 to
    // 0.57 passes the first limit below, but the mean over the areas has to rise by more than
    // 0.05.
    const gains = [...before].map(([area, overlap]) => after.get(area)! - overlap);
    expect(Math.min(...gains)).toBeGreaterThan(-0.04);
    expect(gains.reduce((sum, gain) => sum + gain, 0) / gains.length).toBeGreaterThan(0.05);
  });

  /**
   * How many millimetres a registration leaves between a bent image and the original, where `shown`
   * is above 0.
   */
  function leftAfter(
    bending: QivWebBaseTransformation,
    reference: Brain,
    target: Brain,
    shown = reference,
  ) {
    const result = new QivWebComboTransformation();
    register(library, "runNonLinearRegistrationWASM", result, reference, target, 0, {});
    // The points lie in the target. The bending leads them to the reference and the result should
    // lead them back, so the distance from where they started is what the registration left.
    return meanDistance(pointsOf(shown, mappingOf(bending)), mappingOf(bending, result), stay);
  }

  test("fits a bent head onto the brain alone, and the other way round", async () => {
    const spacing = [2, 2, 2];
    const fine = await readBrain("mean_reg2mean.nii.gz");
    const { data } = call(library, "resampleImageWASM", fine, { spacing }, 0);
    const otherContrast = (value: number) => (value > 5 ? 200 - value : 0);
    const head = { ...brain, data: Float32Array.from(data, otherContrast) };
    const bending = bend(brain);
    const bent = (image: Brain) => worsen(resliceBrain(library, image, bending));
    expect(leftAfter(bending, brain, bent(head))).toBeLessThan(0.4);
    // The reference is now the whole head, so the brain is passed as `shown` to measure the error
    // in the same part as above; the scalp has no counterpart in this target.
    expect(leftAfter(bending, head, bent(brain), brain)).toBeLessThan(0.8);
  });

  test("tells the few shades of a brain apart between the air and the bone of a CT scan", () => {
    const target = resliceBrain(library, brain, bend(brain));
    const [nx, ny] = brain.dimensions;
    const boneUpTo = 2 * nx * ny;
    const data = target.data.map((value, n) => {
      // The two lowest slices become solid bone at 2500, which stretches the range far beyond the
      // brain.
      if (n < boneUpTo) return 2500;
      // Brain values 100 apart are only 50 apart here. Were the range from 0 to 2500 cut into 64
      // even levels, each would be 39 wide and the brain would get hardly more than one or two.
      return value > 0 ? 1000 + 0.5 * value : 0;
    });
    const scan = worsen({ ...target, data }, { noise: 0.002, shading: 0 });
    expect(leftAfter(bend(brain), brain, scan)).toBeLessThan(0.7);
  });

  test("leaves a brain nearly in place when the head around it is smaller", async () => {
    const spacing = [2, 2, 2];
    const fine = await readBrain("mean_reg2mean.nii.gz");
    const { data } = call(library, "resampleImageWASM", fine, { spacing }, 0);
    const head = { ...brain, data: Float32Array.from(data) };
    const smaller = aboutCentre(head, [0, 0, 0, 0, 0, 0, 0.94, 0.94, 0.94, 0, 0, 0]);
    // Writes the same brain, 1.3 times as bright, into the same voxels of either image. The heads
    // differ in size around it, but the brain doesn't move, so the right mapping within it is to
    // leave each point in place.
    const withBrain = (image: Brain) => {
      const voxels = image.data.map((value, n) =>
        brain.data[n] > 0 ? 1.3 * brain.data[n] : value,
      );
      return worsen({ ...image, data: voxels });
    };
    const target = withBrain(resliceBrain(library, head, smaller));
    const unmoved = new QivWebLinearTransformation();
    expect(leftAfter(unmoved, withBrain(head), target, brain)).toBeLessThan(0.95);
  });

  test("moves spots in the dark to where they belong, and leaves them there", () => {
    const random = randomNumbers();
    const spots = { ...brain, data: new Float32Array(brain.data.length) };
    const [nx, ny] = brain.dimensions;
    for (let spot = 0; spot < 12; spot++) {
      // Centres stay in the middle half of each axis, so the cube of 7 voxels around them doesn't
      // reach over the edge and write into a neighbouring row.
      const [x, y, z] = brain.dimensions.map((size) => Math.floor(size * (0.25 + 0.5 * random())));
      for (let n = 0; n < 7 ** 3; n++) {
        // Turns n into offsets from -3 to 3, with n = 171 at the centre.
        const [i, j, k] = [(n % 7) - 3, (Math.floor(n / 7) % 7) - 3, Math.floor(n / 49) - 3];
        // The limit of 3.2 makes the cube a ball: [3, 1, 0] at 3.16 is in, [2, 2, 2] at 3.46 is
        // out.
        if (Math.hypot(i, j, k) < 3.2) spots.data[x + i + nx * (y + j + ny * (z + k))] = 100;
      }
    }
    const noisy = (image: Brain) => worsen(image, { shading: 0 });
    const target = noisy(resliceBrain(library, spots, bend(brain)));
    expect(leftAfter(bend(brain), noisy(spots), target, spots)).toBeLessThan(0.5);
    const unmoved = new QivWebLinearTransformation();
    // The spots are in the same place in both images, and only the target is worsened without
    // turning the shading off. Noise and shading in the dark between the spots must not pull them
    // away.
    expect(leftAfter(unmoved, noisy(spots), worsen(spots), spots)).toBeLessThan(0.1);
  });

  test("bends as finely and as freely as it is told", () => {
    const bending = bend(brain);
    const target = worsen(resliceBrain(library, brain, bending));
    const points = pointsOf(brain, mappingOf(bending));
    const fit = (options: Record<string, unknown>) => {
      const result = new QivWebComboTransformation();
      register(library, "runNonLinearRegistrationWASM", result, brain, target, 0, options);
      const left = meanDistance(points, mappingOf(bending, result), stay);
      return { left, volume: leastVolume(pointsOf(brain), mappingOf(result)) };
    };
    const displaced = meanDistance(points, mappingOf(bending), stay);
    const fine = fit({ cps: 8, iterations: 20, steps: 2, appendmode: false });
    expect(fine.left).toBeLessThan(0.2 * displaced);
    expect(fine.volume).toBeGreaterThan(0);
    // This is a lower limit: a `lambda` of 1 has to hold the bending back so much that over half
    // of it remains. If the option were ignored, the fit would be too good and the test would
    // fail.
    expect(fit({ lambda: 1 }).left).toBeGreaterThan(0.5 * displaced);
  });

  test("never folds, however far it has to go with nothing to hold it back", () => {
    const target = resliceBrain(library, brain, invertLinear(aboutCentre(brain, [25])));
    const result = new QivWebComboTransformation();
    const options = { lambda: 0, cps: 8 };
    register(library, "runNonLinearRegistrationWASM", result, brain, target, 0, options);
    // Nothing is said of how close the result comes to the shift of 25 mm; the test asks only that
    // the mapping stays without folds when `lambda` no longer restrains it.
    expect(leastVolume(pointsOf(brain), mappingOf(result))).toBeGreaterThan(0);
  });

  // One grid is given and two levels are run. With `appendmode` each level adds a grid of its own,
  // 1 + 2 = 3; without it they share one, 1 + 1 = 2.
  test.each([
    { appendmode: true, grids: 3 },
    { appendmode: false, grids: 2 },
  ])("keeps the grids that it is given, appendmode $appendmode", ({ appendmode, grids }) => {
    const first = new QivWebComboTransformation(aboutCentre(brain, [1, -1, 0, 1, 0, 2]));
    const dictionary = first.serializeToDictionary();
    // Keeps the linear part of the dictionary and puts one grid beside it, so `first` starts with
    // both kinds.
    first.parseFromDictionary({
      ...dictionary,
      numgrids: 1,
      grids: [bend(brain).serializeToDictionary()],
    });
    // The target is the brain in its own place, so `first` is wrong on purpose: the new grids have
    // to undo it.
    const target = worsen(brain);
    const result = new QivWebComboTransformation();
    const options = { appendmode, levels: 2 };
    withBlocks(library, [first], (block) =>
      register(library, "runNonLinearRegistrationWASM", result, brain, target, block, options),
    );
    expect(result.getNumberOfGridTransformations()).toBe(grids);
    // The given grid stays first and unchanged, as does the matrix below; the correction must be
    // in the added grids.
    expect(result.getGridTransformation(0)!.compareWithOther(bend(brain)).value).toBeLessThan(1e-5);
    const linear = result.getLinearTransformation();
    expect(linear.compareWithOther(first.getLinearTransformation()).value).toBeLessThan(1e-4);
    const points = pointsOf(brain);
    const before = meanDistance(points, mappingOf(first), stay);
    // Together with the new grids the mapping must come close to leaving points in place, with
    // less than 0.3 of the displacement that `first` causes.
    expect(meanDistance(points, mappingOf(result), stay)).toBeLessThan(0.3 * before);
  });
});

test("a chain that is no grids and then a matrix is taken over nearly as it is", () => {
  const chain = new QivWebTransformationCollection();
  // The matrix before the bending doesn't fit the form of the result, which is grids and one
  // matrix, so the library has to express this chain anew. The distance at the end mostly shows
  // what that costs.
  const parts = [aboutCentre(brain, [2, -3, 1, 5, 4, -6]), bend(brain), aboutCentre(brain, far)];
  for (const part of parts) chain.addTransformation(part);
  // With this reference there is nothing left to find.
  const seen = resliceBrain(library, brain, chain);
  const result = new QivWebComboTransformation();
  withBlocks(library, [chain], (block) =>
    register(library, "runNonLinearRegistrationWASM", result, seen, brain, block, { levels: 1 }),
  );
  expect(meanDistance(pointsOf(seen), mappingOf(result), mappingOf(chain))).toBeLessThan(0.1);
});

test("a grid takes over displacements, also on the way back", () => {
  const bending = bend(brain);
  const grid = { dimensions: brain.dimensions, spacing: brain.spacing };
  const field = withBlocks(library, [bending], (block) =>
    call(library, "computeDisplacementFieldWASM", block, grid, 0),
  );
  const points = pointsOf(brain);
  // The first input is the name of the function and the rest are its arguments, so that both
  // functions below can be fitted into a new grid and used as a mapping.
  const fit = (...inputs: Input[]) =>
    mappingOf(
      register(library, inputs[0] as string, new QivWebGridTransformation(), ...inputs.slice(1)),
    );
  const there = fit("approximateDisplacementFieldWASM2", field, { spacing: 20 });
  const back = fit("approximateDisplacementFieldWASM2", field, { spacing: 20, inverse: true });
  expect(meanDistance(points, there, mappingOf(bending))).toBeLessThan(0.05);
  // Going there and back passes through two fitted grids, so their errors add up and the limit is
  // twice the one above.
  expect(meanDistance(points, (point) => back(there(point)), stay)).toBeLessThan(0.1);

  // Here the caller sets the layout of the grid and the library fills in displacements. Its points
  // are 25 mm apart and not 20, which follows the bending less closely, hence the wider limit of
  // 0.2 mm.
  const given = new QivWebGridTransformation([9, 10, 9], [25, 25, 25], [-25, -25, -25]);
  const fitted = withBlocks(library, [given], (block) =>
    fit("approximateDisplacementFieldWASM", field, block, {}),
  );
  expect(meanDistance(points, fitted, mappingOf(bending))).toBeLessThan(0.2);
});

/**
 * Stands for the mapping that moves nothing. Comparing with it gives the distance of points from
 * where they started.
 */
function stay(point: Point): Point {
  return point;
}
