/*
 * Checks how the library sorts voxels into intensity classes and how it smooths label maps. For a
 * real brain the reference is made here, by clustering the clean intensities into three tissues,
 * and segmentations of worsened copies are scored against it. The other images are synthetic, with
 * levels chosen so that the right label of each tested voxel is known beforehand. Class numbers
 * rise with intensity, and the expectations depend on that order. For label maps one test
 * recomputes the cost of the candidate labels and demands the cheapest.
 */
import { beforeAll, describe, expect, test } from "vitest";
import type { LoadedLibrary } from "../loader.js";
import { randomNumbers, readBrain, worsen, type Brain } from "./brains.js";
import { call, startLibrary } from "./library.js";

let library: LoadedLibrary;
let brain: Brain;
/** For each voxel the nearest of the three means around which the brain's intensities gather. */
let tissues: number[];
beforeAll(async () => {
  library = await startLibrary();
  brain = await readBrain("MNI_T1_2mm_stripped_ras.nii.gz");
  // Clustering works on a histogram, which needs whole intensities from 0 to 255. Zeros are left
  // out as background, since they would drag the darkest mean down.
  const counts = new Array<number>(256).fill(0);
  for (const value of brain.data) if (value > 0) counts[value]++;
  // The starting means rise, so that index 0 stands for the darkest tissue, as in the library's
  // labels.
  let means = [40, 80, 120];
  // Reads `means` afresh at each call and so follows every round. A tie goes to the darker class:
  // with the starting means 60 belongs to 40, not to 80.
  const nearest = (value: number) => {
    const distances = means.map((mean) => Math.abs(value - mean));
    return distances.indexOf(Math.min(...distances));
  };
  for (let round = 0; round < 100; round++) {
    // For each class the sum of its intensities and the number of its voxels, whose quotient is
    // the next mean.
    const sums = means.map(() => [0, 0]);
    counts.forEach((count, value) => {
      sums[nearest(value)][0] += count * value;
      sums[nearest(value)][1] += count;
    });
    means = sums.map(([sum, count]) => sum / count);
  }
  const tissueOf = counts.map((_, value) => nearest(value));
  tissues = Array.from(brain.data, (value) => tissueOf[value]);
});

/** The share of the brain's voxels that get their tissue's label. */
function agreement(image: Brain, options: object): number {
  const labels = call(library, "segmentImageWASM", image, { ...options }, 0).data;
  // The mask comes from the clean brain and not from the image under test, so scores at different
  // noise levels are shares of the same voxels.
  const inside = [...brain.data.keys()].filter((n) => brain.data[n] > 0);
  return inside.filter((n) => labels[n] === tissues[n]).length / inside.length;
}

test("finds the tissues of a brain, in noise with the neighbours' help", () => {
  const noisy = (noise: number) => {
    const { data, ...grid } = worsen(brain, { noise, shading: 0 });
    // Noise is wiped from around the brain again, which leaves an empty background of exact zeros.
    // The result is a new array, so changing it later does not touch the brain.
    return { data: data.map((value, n) => (brain.data[n] > 0 ? value : 0)), ...grid };
  };
  expect(agreement(noisy(0.01), {})).toBeGreaterThan(0.95);
  expect(agreement(noisy(0.01), { smoothness: 1 })).toBeGreaterThan(0.95);
  const alone = agreement(noisy(0.1), {});
  // Smoothing has to gain at least three percentage points over the same noise without it.
  expect(agreement(noisy(0.1), { smoothness: 4 })).toBeGreaterThan(alone + 0.03);
  // Noise in the empty space around the brain takes little away.
  const all = worsen(brain, { noise: 0.05, shading: 0 });
  expect(agreement(all, {})).toBeGreaterThan(agreement(noisy(0.05), {}) - 0.05);

  // A wild voxel makes its class wide and small, but does not leave it without voxels.
  const wild = noisy(0.05);
  wild.data[500000] = 3000;
  const { data } = call(library, "segmentImageWASM", wild, { robust: false, numbins: 128 }, 0);
  expect(new Set(data)).toEqual(new Set([0, 1, 2]));
});

test("labels an empty background with the darkest of three classes", () => {
  // 600 voxels of 0, 1 or 2 form the background; the other 400 are 50, 150 or 250. The dark 50 is
  // expected to share class 0 with the background, not to be pushed into class 1.
  const data = Float32Array.from({ length: 1000 }, (_, n) =>
    n < 600 ? n % 3 : 100 * (n % 3) + 50,
  );
  const image = { data, dimensions: [10, 10, 10], spacing: [1, 1, 1] };
  const labels = call(library, "segmentImageWASM", image, { numclasses: 3 }, 0).data;
  expect([...labels]).toEqual(Array.from(data, (value) => (value < 100 ? 0 : value < 200 ? 1 : 2)));
  const halves = call(library, "segmentImageWASM", image, { numclasses: 2 }, 0).data;
  // With two classes only the background is pinned down, not where the brighter voxels are split.
  expect(new Set(halves.slice(0, 600))).toEqual(new Set([0]));
});

test.each([
  { levels: [0, 100, 200], empty: 4 },
  { levels: [0, 60, 120, 180], empty: 5 },
  { levels: [0, 40, 110, 150, 200], empty: 6 },
  { levels: [10, 60, 110, 160, 210], empty: 1 },
  { levels: [0, 45, 132], empty: 1 },
])("finds the levels $levels, with $empty times as many voxels in the darkest", (sample) => {
  const { levels, empty } = sample;
  const numclasses = levels.length;
  const random = randomNumbers();
  // Repeats a pattern with `empty` zeros and one voxel of each other level. For three levels and
  // empty = 4, n % 6 less 3 runs from -3 to 2 and becomes 0, 0, 0, 0, 1, 2.
  const wanted = Array.from({ length: 8000 }, (_, n) =>
    Math.max((n % (empty + numclasses - 1)) - empty + 1, 0),
  );
  // Spreads each level by 10 either way. Levels are at least 40 apart, so they never overlap; at
  // level 0 about half the voxels are cut to exactly 0.
  const data = Float32Array.from(wanted, (level) =>
    Math.max(levels[level] + 20 * (random() - 0.5), 0),
  );
  const image = { data, dimensions: [20, 20, 20], spacing: [1, 1, 1] };
  for (const robust of [true, false]) {
    const labels = call(library, "segmentImageWASM", image, { numclasses, robust }, 0).data;
    expect([...labels]).toEqual(wanted);
  }
});

test("takes dark tissue for none of the emptiness around a head", () => {
  const random = randomNumbers();
  // Of every eight voxels five are air and one belongs to each of three tissues. Air gets values
  // up to 4, the tissues 20 to 40, 60 to 80 and 100 to 120.
  const levels = Array.from({ length: 8000 }, (_, n) => Math.max((n % 8) - 4, 0));
  const data = Float32Array.from(levels, (level) =>
    level > 0 ? 40 * level - 20 * random() : 4 * random(),
  );
  // Air and the darkest tissue share label 0. Were air given a class of its own, two tissues would
  // have to merge.
  const wanted = levels.map((level) => Math.max(level - 1, 0));
  // The second head has air of exactly 0 instead of faint noise, and the labels must be the same.
  for (const head of [data, data.map((value) => (value < 4 ? 0 : value))]) {
    const image = { data: head, dimensions: [20, 20, 20], spacing: [1, 1, 1] };
    const labels = call(library, "segmentImageWASM", image, { numclasses: 3 }, 0).data;
    expect([...labels]).toEqual(wanted);
  }
});

describe("classes of intensities", () => {
  const size = 12;
  const grid = { dimensions: [size, size, size], spacing: [1, 1, 1] };
  // Scatters the levels 0, 1 and 2 over the image without smooth regions, so that neighbours give
  // little help.
  const levels = Array.from({ length: size ** 3 }, (_, n) => (n * n + Math.floor(n / 7)) % 3);
  const segment = (data: Float32Array, options: object = {}) =>
    Array.from(call(library, "segmentImageWASM", { ...grid, data }, { ...options }, 0).data);

  test.each([
    ["negative", (level: number) => 40 * level - 1000, levels],
    ["tiny", (level: number) => 1e-7 * level, levels],
    ["only two", (level: number) => Math.min(level, 1), levels.map((level) => Math.min(level, 1))],
    ["only one", () => -7, levels.map(() => 0)],
    [
      "missing",
      (level: number) => (level > 0 ? level : NaN),
      levels.map((l) => Math.max(l - 1, 0)),
    ],
  ])("are numbered from the darkest on when intensities are %s", (_name, intensity, wanted) => {
    // In the "missing" case level 0 turns into NaN. Those voxels get label 0, and the levels 1 and
    // 2 move down to the labels 0 and 1.
    const data = Float32Array.from(levels, intensity);
    for (const robust of [true, false]) {
      expect(segment(data, { robust })).toEqual(wanted);
      expect(segment(data, { robust, smoothness: 0.01 })).toEqual(wanted);
    }
  });

  test("do not change with a wild voxel when they are robust", () => {
    const noise = randomNumbers();
    const data = Float32Array.from(levels, (level) => 100 * level + 60 * noise());
    const wanted = segment(data, { smoothness: 0.1 });
    expect(wanted).toEqual(levels);
    for (const wild of [1e4, 1e9, -1e9]) {
      data[700] = wild;
      // The wild voxel itself goes to the brightest or darkest class, while the other labels must
      // stay as they were without it.
      wanted[700] = wild > 0 ? 2 : 0;
      expect(segment(data, { smoothness: 0.1 })).toEqual(wanted);
    }
  });

  test("follow their neighbours up to the edge of the image", () => {
    const stripes = Float32Array.from(levels, (_, n) => (n % size < 6 ? 0 : 100));
    // Has to be taken before the next line spoils four voxels.
    const wanted = Array.from(stripes, (value) => value / 100);
    // Puts 55 into the dark stripes and 45 into the bright ones, each a little nearer to the wrong
    // class, so the neighbours have to decide. Voxels 0 and 1727 are corners of the image.
    for (const n of [0, 3, 860, 1727]) stripes[n] = stripes[n] > 0 ? 45 : 55;
    const options = { numclasses: 2, noisesigma2: 30, smoothness: 10 };
    // The same 1728 values as a cube, as two slices and as a single slice. Rows stay 12 long,
    // which keeps the stripes intact.
    for (const dimensions of [
      [size, size, size],
      [size, 72, 2],
      [size, 144, 1],
    ]) {
      const image = { data: stripes, dimensions, spacing: [1, 1, 1] };
      const { data } = call(library, "segmentImageWASM", image, { ...options }, 0);
      expect([...data]).toEqual(wanted);
    }
  });

  test("reach farther the wider they are, as far as the ratio of their deviations allows", () => {
    const random = randomNumbers();
    // From 95 to 105, and from 400 to 700.
    const data = Float32Array.from(levels, (_, n) =>
      n % 2 > 0 ? 95 + 10 * random() : 400 + 300 * random(),
    );
    // 250 is nearer to the narrow class around 100 than to the wide one around 550, so it shows
    // how far the wide class reaches. -900 lies below both and must stay in the darker class
    // whatever the deviations.
    data[0] = 250;
    data[2] = -900;
    const labelsOf = (options: object) => segment(data, { numclasses: 2, ...options });
    for (const smoothness of [0, 0.01]) {
      expect(labelsOf({ smoothness, maxsigmaratio: 0.1 }).slice(0, 3)).toEqual([1, 0, 0]);
      expect(labelsOf({ smoothness, maxsigmaratio: 1 }).slice(0, 3)).toEqual([0, 0, 0]);
      // More assumed noise has the same effect on the voxel of 250 as a ratio of 1: it returns to
      // the narrow class.
      const noisy = { smoothness, maxsigmaratio: 0.1, noisesigma2: 500 };
      expect(labelsOf(noisy).slice(0, 3)).toEqual([0, 0, 0]);
    }
  });
});

describe("regularised objectmaps", () => {
  const size = 7;
  const middle = 3 + size * (3 + size * 3);
  /** One voxel of 2 in a block of 5, and at the corner a label that is not a whole number. */
  const data = Float32Array.from({ length: size ** 3 }, () => 5);
  data[middle] = 2;
  data[0] = 9.7;
  const map = { data, dimensions: [size, size, size], spacing: [1, 1, 1] };
  const run = (options: object) =>
    call(library, "regularizeObjectmapWASM", map, { ...options }, 0).data;

  test("lose single voxels when the neighbours weigh enough, but never at the edge", () => {
    // Labels lose their fraction, so the corner of 9.7 is expected as 9.
    const kept = Int16Array.from(data);
    const smoothed = Int16Array.from(kept);
    smoothed[middle] = 5;
    // At a weight of 1 the voxel and its neighbours are even, and the neighbours win.
    expect(run({ smoothness: 1 })).toEqual(smoothed);
    // Giving up a label costs 1, and keeping one that no neighbour shares costs the smoothness,
    // here 0.9, so the voxel stays.
    expect(run({ smoothness: 0.9 })).toEqual(kept);
  });

  test.each([
    [40000, "5 to 40000"],
    [1e30, "5 to "],
    [-32769, "-32769 to 9"],
  ])("refuse the label %i, which would become another one", (label, range) => {
    const data = map.data.map((old, n) => (n === middle ? label : old));
    const refusal = () => call(library, "regularizeObjectmapWASM", { ...map, data }, {}, 0);
    // Matches part of the message, which lets the row with 1e30 leave its digits open. The label
    // replaces the 2 in the middle, so the rest of the map runs from 5 to 9.
    expect(refusal).toThrow(`Labels must not be above 32767; this objectmap has ${range}`);
  });

  test("give each voxel the cheapest of the labels around it", () => {
    let seed = 7;
    // A small generator with a fixed seed, so each run sees the same labels. Its products stay
    // below 2 ** 53 and are exact.
    const labels = data.map(() => [-2, 0, 3, 700][(seed = (seed * 48271) % 2147483647) % 4]);
    const smoothness = 3;
    // A single pass, because the costs below are reckoned from the labels that went in.
    const once = { smoothness, iterations: 1, internaliterations: 1 };
    const chosen = call(library, "regularizeObjectmapWASM", { ...map, data: labels }, once, 0).data;

    const cube = (positions: number[]) =>
      positions.flatMap((k) => positions.flatMap((j) => positions.map((i) => [i, j, k])));
    // Also turns a step into an offset: [-1, 0, 1] gives -1 + 49 = 48. That holds only away from
    // the edge, where a step cannot wrap into another row.
    const indexOf = ([i, j, k]: number[]) => i + size * (j + size * k);
    const steps = cube([-1, 0, 1]).filter((step) => step.some((distance) => distance !== 0));
    const weightOf = (some: number[][]) =>
      some.reduce((sum, step) => sum + 1 / Math.hypot(...step), 0);
    // A label other than the present one costs 1, and to this comes the smoothness times the share
    // of neighbours that disagree, nearer ones weighing more. At smoothness 3 a voxel unlike all
    // its neighbours pays 3 to stay, but 1 to take a label they all share.
    const costOf = (label: number, at: number) => {
      const others = steps.filter((step) => labels[at + indexOf(step)] !== label);
      const isNew = labels[at] === label ? 0 : 1;
      return isNew + (smoothness * weightOf(others)) / weightOf(steps);
    };
    for (const at of cube([1, 2, 3, 4, 5]).map(indexOf)) {
      const around = [0, ...steps.map(indexOf)].map((step) => costOf(labels[at + step], at));
      // Compares costs instead of labels, since two labels may be equally cheap.
      expect(costOf(chosen[at], at)).toBeCloseTo(Math.min(...around), 5);
    }
  });

  test("keep thin plates that coarse slices separate", () => {
    const plate = { ...map, data: data.map((_, n) => (Math.floor(n / size ** 2) === 3 ? 1 : 0)) };
    const labels = (spacing: number[]) =>
      call(library, "regularizeObjectmapWASM", { ...plate, spacing }, { smoothness: 4 }, 0).data;
    expect(labels([1, 1, 1])[middle]).toBe(0);
    // With weights of one over the distance, neighbours outside the plate hold about 64% of the
    // weight at 1 mm, so keeping the label costs 2.57 and changing it 2.43. At 5 mm they hold
    // about 34%, and keeping it is cheaper.
    expect(labels([1, 1, 5])[middle]).toBe(1);
  });
});
