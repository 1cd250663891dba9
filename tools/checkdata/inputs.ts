/** Makes the images, tables and transformations with which the checks of modules begin. */
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { gzipSync } from "node:zlib";
import type { Vec3, VoxelTypeName } from "../../src/core/types.js";
import * as transformationutil from "../../src/dataobjects/qiv_transformationutil.js";
import { QivWebDataObjectCollection } from "../../src/dataobjects/qivweb_dataobjectcollection.js";
import { QivWebGridTransformation } from "../../src/dataobjects/qivweb_gridtransformation.js";
import { QivWebImage } from "../../src/dataobjects/qivweb_image.js";
import { QivWebMatrix } from "../../src/dataobjects/qivweb_matrix.js";

export type Save = (name: string, content: string | Uint8Array) => void;

/** Makes a function that saves files in a folder. */
export function saverIn(folder: string): Save {
  return (name, content) => {
    const path = join(folder, name);
    // Names may contain folders, as "new/striped.nii.gz" does, and writeFileSync doesn't make
    // them.
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, content);
  };
}

/**
 * Empties the comments of the image that it is given, not of a copy, and then compresses its NIfTI
 * bytes.
 */
export function packImage(image: QivWebImage): Uint8Array {
  image.setCommentList([]);
  return gzipSync(image.serializeToNII(), { level: 9 });
}

/** Makes a generator of pseudo-random numbers from 0 to 1, which are the same in each run. */
function makeNoise(seed: number): () => number {
  let state = seed;
  return () => {
    // Math.imul keeps the low 32 bits of the product, and >>> 0 makes the sum unsigned. The state
    // thus stays below 2 ** 32, and the result below 1.
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return state / 2 ** 32;
  };
}

interface Grid {
  dimensions: Vec3;
  spacing: Vec3;
  type?: VoxelTypeName;
  numframes?: number;
  orientation?: "RAS" | "LPS";
}

/** Gives the value of the voxel (i, j, k) of a frame. */
type ValueAt = (i: number, j: number, k: number, frame: number) => number;

export function fillImage(grid: Grid, valueAt: ValueAt): QivWebImage {
  const image = new QivWebImage();
  // The grid comes last, so that its fields replace these defaults. A field that is present but
  // undefined would replace them too.
  image.createImage({ type: "short", numframes: 1, orientation: "RAS", ...grid });
  const [x, y, z] = grid.dimensions;
  // Voxels are stored with x running fastest, then y, z and frame. In a grid of 23 × 27 × 23, n =
  // 14283 gives row 621 and slice 23, which is voxel (0, 0, 0) of frame 1.
  image.voxels.forEach((_, n, voxels) => {
    const row = Math.floor(n / x);
    const slice = Math.floor(row / y);
    voxels[n] = valueAt(n % x, row % y, slice % z, Math.floor(slice / z));
  });
  return image;
}

/** Makes a function that gives the mean of a template around a place, which is given in voxels. */
function sampler(template: QivWebImage, width: number): (place: number[]) => number {
  const { voxels } = template;
  const [x, y, z] = template.getDimensions();
  // Offsets centred on zero: a width of 3 gives -1, 0, 1, and a width of 8 gives -3.5 to 3.5. An
  // even width therefore expects places halfway between voxels if it is to hit voxels exactly.
  const steps = Array.from({ length: width }, (_, n) => n - (width - 1) / 2);
  return ([i, j, k]) => {
    let sum = 0;
    for (const c of steps)
      for (const b of steps)
        for (const a of steps) {
          const [p, q, r] = [Math.round(i + a), Math.round(j + b), Math.round(k + c)];
          const isInside = p >= 0 && q >= 0 && r >= 0 && p < x && q < y && r < z;
          if (isInside) sum += voxels[p + x * (q + y * r)];
        }
    // Divides by the full count even if some steps fell outside the template, so that the outside
    // counts as zero and means fade towards the edges.
    return sum / steps.length ** 3;
  };
}

/**
 * Rotates a place by an angle in degrees about the axis from front to back, and then moves it by
 * millimetres.
 */
function turn([x, y, z]: number[], degrees: number, shift: number[], centre: number[]): number[] {
  // Only x and z turn, and the shift is added afterwards, so it isn't rotated itself. Turning by
  // 90 degrees takes a place 1 to the right of the centre in x to 1 above it in z.
  const angle = (degrees * Math.PI) / 180;
  const [a, c] = [x - centre[0], z - centre[2]];
  return [
    centre[0] + a * Math.cos(angle) - c * Math.sin(angle) + shift[0],
    y + shift[1],
    centre[2] + a * Math.sin(angle) + c * Math.cos(angle) + shift[2],
  ];
}

/**
 * Makes a brain with 8 mm voxels, the same brain moved and bent, and a series in which it moves.
 */
function makeBrains(template: QivWebImage, save: Save): void {
  const size = 8;
  const grid: Grid = { dimensions: [23, 27, 23], spacing: [size, size, size], type: "uchar" };
  const sample = sampler(template, size);
  const centre = [90, 108, 90];
  // The middle of the 8 template voxels that one voxel covers along each axis. For n = 2 it is
  // 19.5, and the sampler then reads voxels 16 to 23.
  const placeOf = (i: number, j: number, k: number) => [i, j, k].map((n) => size * n + 3.5);
  const still = fillImage(grid, (...voxel) => sample(placeOf(...(voxel as unknown as Vec3))));
  save("brain.nii.gz", packImage(still));

  // The turn is applied to the place that is read, not to the brain, so the brain in the image
  // moves the opposite way.
  const moved = fillImage(grid, (i, j, k) => sample(turn(placeOf(i, j, k), 8, [6, -9, 5], centre)));
  save("brainmoved.nii.gz", packImage(moved));

  // Each axis is displaced by a smooth wave of another axis, by at most 7, 6 and 5 template
  // voxels.
  const bent = fillImage(grid, (i, j, k) => {
    const [x, y, z] = placeOf(i, j, k);
    return sample([x + 7 * Math.sin(y / 30), y + 6 * Math.cos(x / 35), z - 5 * Math.sin(x / 28)]);
  });
  save("brainbent.nii.gz", packImage(bent));

  // Every other slice is brighter, across one axis or across all of them.
  const gain = (...slices: number[]) =>
    slices.reduce((product, slice) => product * (slice % 2 === 0 ? 1.25 : 0.8), 1);
  // The factor of 10 below takes values past 255, the most that uchar holds.
  const shaded: Grid = { ...grid, type: "sshort" };
  const striped = fillImage(shaded, (i, j, k) => 10 * gain(k) * sample(placeOf(i, j, k)));
  save("new/striped.nii.gz", packImage(striped));
  // The gains of the three axes multiply: voxel (0, 1, 2) gets 1.25 × 0.8 × 1.25 = 1.25, and voxel
  // (1, 1, 1) gets 0.8 ** 3 = 0.512.
  const checked = fillImage(shaded, (i, j, k) => 10 * gain(i, j, k) * sample(placeOf(i, j, k)));
  save("new/checked.nii.gz", packImage(checked));

  // Background, fluid, grey and white matter, each of one brightness, in a clear and a noisy scan.
  const levels = [15, 62, 98];
  // The class is the number of levels that the mean exceeds: 70 exceeds 15 and 62, which gives 2.
  // A mean equal to a level stays in the lower class.
  const tissueAt = (...voxel: number[]) => {
    const value = sample(placeOf(voxel[0], voxel[1], voxel[2]));
    return levels.filter((level) => value > level).length;
  };
  save("new/tissue.nii.gz", packImage(fillImage(grid, tissueAt)));
  const scan = (strength: number) => {
    // Begins again from the same seed for each scan, so the clear and the noisy one have the same
    // pattern of noise and differ only in its strength.
    const noise = makeNoise(5);
    return fillImage(grid, (...voxel) => {
      // The sum of three even distributions is roughly bell-shaped, here from -1.5 to 1.5 around
      // 0.
      const scatter = noise() + noise() + noise() - 1.5;
      // The classes lie at 10, 70, 130 and 190. With a strength of 30 the scatter stays within 45,
      // so the top is 235, which fits in uchar, and only the background needs the clipping at 0.
      return Math.max(0, 10 + 60 * tissueAt(...voxel) + strength * scatter);
    });
  };
  save("new/clear.nii.gz", packImage(scan(10)));
  save("new/noisy.nii.gz", packImage(scan(30)));

  /** The motion of each frame: degrees to one side, and as many millimetres. */
  const frames = [0, 7, -6];
  const series = { ...grid, numframes: frames.length };
  const moving = fillImage(series, (i, j, k, frame) => {
    const motion = frames[frame];
    return sample(turn(placeOf(i, j, k), motion, [motion, -motion, 0], centre));
  });
  save("motion/moving.nii.gz", packImage(moving));
  const calm = fillImage(series, (i, j, k) => sample(placeOf(i, j, k)));
  save("motion/still.nii.gz", packImage(calm));

  const transformations = new QivWebDataObjectCollection();
  for (const motion of frames) {
    // The inverse transformation: finds where a place of the still brain is now.
    const find = (place: number[]) => {
      // Undoes the motion of the series in reverse order: first the shift of [motion, -motion, 0],
      // then the turn. The 3.5 converts between millimetres from the image's first voxel and
      // template voxels, as in placeOf; a change to either must be made in both.
      const [x, y, z] = place.map((value) => value + 3.5);
      const found = turn([x - motion, y + motion, z], -motion, [0, 0, 0], centre);
      return found.map((value) => value - 3.5);
    };
    // The mapping is affine, so four points determine its matrix: the origin gives the offset, and
    // each unit point less that offset gives a column. A motion of 0 gives the identity.
    const start = find([0, 0, 0]);
    const columns = [find([1, 0, 0]), find([0, 1, 0]), find([0, 0, 1])];
    const rows = start.map((offset, row) => [
      ...columns.map((column) => column[row] - offset),
      offset,
    ]);
    const transformation = transformationutil.createLinearTransformation();
    transformation.setMatrix([...rows, [0, 0, 0, 1]]);
    // The count is read before the item is added, so the transformations are numbered 0, 1, 2 like
    // the frames.
    transformations.addItem(transformation, { frame: transformations.getNumberOfItems() });
  }
  save("motion/motion.json", transformations.serializeToJSON());
}

/**
 * Makes small pieces of a brain. Their voxels have three different sizes, so that mixed-up axes are
 * noticed.
 */
function makePieces(template: QivWebImage, save: Save): void {
  const spacing: Vec3 = [2, 2.5, 3];
  const dimensions: Vec3 = [12, 11, 10];
  const sample = sampler(template, 3);
  // One generator serves all the images below, in the order in which they are filled. Adding,
  // removing or moving a fill that draws noise changes the files after it.
  const noise = makeNoise(7);
  const piece = (corner: Vec3) => (i: number, j: number, k: number) =>
    Math.round(
      4 * sample([corner[0] + 2 * i, corner[1] + 2.5 * j, corner[2] + 3 * k]) + 20 * noise(),
    );
  const first = piece([96, 120, 70]);
  save("part.nii.gz", packImage(fillImage({ dimensions, spacing }, first)));
  const second = piece([40, 60, 80]);
  save("combine/second.nii.gz", packImage(fillImage({ dimensions, spacing }, second)));
  // Filled by the same function of the voxel indices as part.nii.gz, but with fresh noise, so the
  // two aren't equal voxel by voxel.
  const turned = fillImage({ dimensions, spacing, orientation: "LPS" }, first);
  save("reorient/lps.nii.gz", packImage(turned));
  const mirrored = fillImage({ dimensions, spacing }, first);
  // Reverses the x direction in the header alone; the voxels stay in their order. A qform_code of
  // 0 marks the quaternion as unused in NIfTI, so that it can't contradict the changed matrix.
  mirrored.getHeader().struct.srow_x[0] *= -1;
  mirrored.getHeader().struct.qform_code = 0;
  save("reorient/las.nii.gz", packImage(mirrored));

  const ball = (i: number, j: number, k: number, [x, y, z]: Vec3, radius: number) =>
    Math.hypot(i - x, j - y, k - z) < radius;
  const mask = fillImage({ dimensions, spacing, type: "uchar" }, (i, j, k) => {
    const isIn = ball(i, j, k, [4, 4, 4], 3.2) || ball(i, j, k, [9, 8, 7], 1.8);
    // The comparison with 0.04 is evaluated first, so about 4% of the voxels are flipped, inside
    // the balls as well as outside.
    return Number(isIn !== noise() < 0.04);
  });
  save("morphology/mask.nii.gz", packImage(mask));
  const labels = fillImage({ dimensions, spacing }, (i, j, k) => {
    // Gives 20, 40 or 60: voxel (7, 6, 5) passes both tests and gets 60. About 8% of the voxels
    // then get one of these labels at random instead.
    const label = 20 * (1 + Number(i > 5) + Number(j + k > 9));
    return noise() < 0.08 ? 20 * Math.ceil(3 * noise()) : label;
  });
  save("labels.nii.gz", packImage(labels));

  const single: Grid = { dimensions: [12, 10, 1], spacing: [2, 3, 1], type: "float" };
  const slice = fillImage(single, (i, j) => Math.round(100 * Math.sin(i / 3) * Math.cos(j / 4)));
  save("projection/slice.nii.gz", packImage(slice));
}

/** The response of the blood flow to a task that starts and stops. */
const task = (frame: number) => Math.sin((2 * Math.PI * frame) / 12) ** 3;

/** Makes a series in which half of the voxels follow a task, and tables of time courses. */
function makeSeries(save: Save): void {
  const noise = makeNoise(11);
  const grid: Grid = { dimensions: [6, 7, 5], spacing: [3, 3, 4], numframes: 24 };
  // The voxels with i from 3 to 5 follow the task, which adds 60 at its peak in frame 3 and takes
  // 60 away in frame 9.
  const series = fillImage(grid, (i, j, k, frame) =>
    Math.round(800 + 30 * i + 20 * j + 10 * k + (i > 2 ? 60 * task(frame) : 0) + 30 * noise()),
  );
  save("GLM/series.nii.gz", packImage(series));
  // Labels run from 1 to 3. Label 2 mixes voxels that follow the task (i > 2, j ≤ 4) with others
  // that don't (i ≤ 2, j > 4).
  const regions = fillImage({ ...grid, numframes: 1 }, (i, j) => 1 + Number(i > 2) + Number(j > 4));
  save("GLM/regions.nii.gz", packImage(regions));
  const half = fillImage({ ...grid, numframes: 1, type: "uchar" }, (_, j) => Number(j > 1));
  save("GLM/mask.nii.gz", packImage(half));

  const thousandths = (value: number) => Math.round(1000 * value) / 1000;
  // Uses ValueAt with the row and the column in place of i and j.
  const saveTable = (name: string, rows: number, columns: number, valueAt: ValueAt) => {
    const values = Array.from({ length: rows }, (_, row) =>
      Array.from({ length: columns }, (_, column) => thousandths(valueAt(row, column, 0, 0))),
    );
    save(name, new QivWebMatrix("matrix", values).serializeToText(name));
  };
  // One row for each of the 24 frames of the series: the task, a drift from 0 to 23/24, and a
  // constant.
  saveTable("GLM/regressors.csv", 24, 3, (frame, column) => [task(frame), frame / 24, 1][column]);
  saveTable("signals.csv", 60, 5, (frame, column) => {
    const slow = Math.sin((frame * (column + 1)) / 9);
    return 10 + column + slow + 0.7 * Math.cos(frame / 1.7) + noise();
  });
  // Both columns occur in signals.csv: the fast cosine is in all of its columns, and the slow sine
  // is that of its first column, here with noise added.
  saveTable("regressors.matr", 60, 2, (frame, column) =>
    column === 0 ? Math.cos(frame / 1.7) : Math.sin(frame / 9) + noise(),
  );
  // Frames 3, 10, 17 and so on weigh nothing; the others weigh from 0.5 to 1.
  saveTable("weights.csv", 60, 1, (frame) => (frame % 7 === 3 ? 0 : 0.5 + noise() / 2));
}

function makeTransformations(save: Save): void {
  const transformation = transformationutil.createLinearTransformation();
  // These are the dimensions and voxel sizes of the images from makePieces, so a change there
  // concerns this line too.
  transformation.setShifts([12, 11, 10], [2, 2.5, 3], [12, 11, 10], [2, 2.5, 3]);
  transformation.setParameterVector([1.5, -2, 1, 6, -4, 9]);
  save("turn.matr", transformation.legacySerialize());
  // The same object is set anew, so turn.matr must be written before this.
  transformation.setParameterVector([-2, 1, 0.5, 0, 5, 0]);
  save("shift.matr", transformation.legacySerialize());

  const grid = new QivWebGridTransformation([5, 5, 5], [8, 9, 10], [-4, -4, -5]);
  const count = 125;
  for (let n = 0; n < count; n++) {
    // Splits n with i running fastest: 37 gives (2, 2, 1).
    const [i, j, k] = [n % 5, Math.floor(n / 5) % 5, Math.floor(n / 25)];
    const bend = [2 * Math.sin(j + 0.5 * k), 1.5 * Math.cos(i), 1.8 * Math.sin(i - j)];
    // The field holds all 125 displacements in x, then those in y, then those in z, so node 37
    // fills places 37, 162 and 287.
    bend.forEach((value, axis) => (grid.dispfield[n + axis * count] = Math.fround(value)));
  }
  save("bend.grd", grid.legacySerialize());
}

/** Makes an image of bright boxes: 0.9 MB of voxels that pack very well. */
export function makeBoxes(): QivWebImage {
  // The lower bound belongs to the box and the upper one doesn't. Where the two boxes overlap
  // their values add up to 250, which still fits in uchar.
  const isIn = (value: number, from: number, to: number) => value >= from && value < to;
  return fillImage(
    { dimensions: [91, 109, 91], spacing: [2, 2, 2], type: "uchar" },
    (i, j, k) =>
      200 * Number(isIn(i, 20, 50) && isIn(j, 30, 80) && isIn(k, 25, 60)) +
      50 * Number(isIn(i, 40, 75) && isIn(j, 15, 60) && isIn(k, 50, 70)),
  );
}

const parameterFiles = {
  "smooth.param": { module: "smoothImage", params: { sigma: 1.2, inmm: false, radiusfactor: 3 } },
  "new/threshold.json": { params: { low: 200, high: 350, replacein: true, inval: 100 } },
};

/**
 * The makers share the template but each has its own generators of noise, so their order doesn't
 * affect the files.
 */
export async function makeInputs(images: string, save: Save): Promise<void> {
  const template = new QivWebImage();
  await template.load(join(images, "MNI_T1_1mm_stripped_ras.nii.gz"), "None");
  makeBrains(template, save);
  makePieces(template, save);
  makeSeries(save);
  makeTransformations(save);
  for (const [name, content] of Object.entries(parameterFiles))
    save(name, JSON.stringify(content, null, 2) + "\n");

  // A rotated head, and the same head without its face.
  const grid: Grid = { dimensions: [38, 45, 38], spacing: [5, 5, 5], type: "uchar" };
  // The head and its mask go through the same turn and sampling, so they still fit each other. The
  // conversion acts on the mean, after sampling.
  const turnHead = async (name: string, convert = (value: number) => value) => {
    const head = new QivWebImage();
    await head.load(join(images, name), "None");
    const sample = sampler(head, 4);
    return fillImage(grid, (i, j, k) =>
      convert(sample(turn([5 * i, 5 * j, 5 * k], 5, [0, 3, -4], [90, 108, 90]))),
    );
  };
  save("deface/head.nii.gz", packImage(await turnHead("mean_reg2mean.nii.gz")));
  // Averaging blurs the edge of the mask, and this makes it sharp again: a mean of 50 or more
  // becomes 1, the rest 0.
  const kept = await turnHead("facemask_char.nii.gz", (value) => Number(value >= 50));
  save("deface/mask.nii.gz", packImage(kept));
}
