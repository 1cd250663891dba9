/**
 * Measures how well and how fast a brain with 1 mm voxels is registered with the default settings.
 */
import { beforeAll, expect, test } from "vitest";
import {
  aboutCentre,
  bend,
  leastVolume,
  mappingOf,
  meanDistance,
  pointsOf,
  readBrain,
  register,
  resliceBrain,
  withBlocks,
  worsen,
  type Brain,
  type Point,
} from "../dovozavadi/test/brains.js";
import { startLibrary } from "../dovozavadi/test/library.js";
import type { LoadedLibrary } from "../dovozavadi/loader.js";
import { invertLinear } from "../src/dataobjects/qiv_transformationutil.js";
import { QivWebComboTransformation } from "../src/dataobjects/qivweb_combotransformation.js";
import { QivWebLinearTransformation } from "../src/dataobjects/qivweb_lineartransformation.js";
import { tellIfSlow } from "./measure.js";

/**
 * `library` and `brain` are filled by `beforeAll`, so only the tests themselves can use them.
 */
let library: LoadedLibrary;
let brain: Brain;
beforeAll(async () => {
  library = await startLibrary();
  brain = await readBrain("MNI_T1_1mm_stripped_ras.nii.gz");
});

/** Gives the result, and the shortest time of a few runs in seconds. */
function time<Result>(run: () => Result): { result: Result; seconds: number } {
  let seconds = Infinity;
  // The loop below runs at least once, so this is set before it is returned. The result is that of
  // the last round, while the time is that of the fastest.
  let result!: Result;
  for (let round = 0; round < 3; round++) {
    const start = performance.now();
    result = run();
    seconds = Math.min(seconds, (performance.now() - start) / 1000);
  }
  return { result, seconds };
}

const start = [6, -4, 3, 5, 0, 8];
const twice = start.map((value) => 2 * value);
const sheared = [...start, 1.1, 0.9, 1.08, 10, -15, 20];

test.each([
  ["rigid", start, 0, 0.1, (value: number) => value],
  ["rigid, twice as far", twice, 0, 0.1, (value: number) => value],
  ["rigid, dark for bright", start, 0, 0.1, (value: number) => 150 - value],
  ["rigid, squared contrast", start, 0, 0.1, (value: number) => value * value],
  ["affine", sheared, 3, 0.3, (value: number) => value],
])("%s", (name, parameters, mode, limit, contrast) => {
  const truth = aboutCentre(brain, parameters);
  // The background stays 0 whatever the contrast. With `150 - value` a voxel of 100 becomes 50,
  // but one of 0 would turn into 150 and light up everything around the brain.
  const data = brain.data.map((value) => (value > 0 ? contrast(value) : 0));
  // The brain is resliced by the inverse of `truth`, so that registering brain and target should
  // find `truth` itself.
  const target = worsen(resliceBrain(library, { ...brain, data }, invertLinear(truth)));
  const { result, seconds } = time(() => {
    // Each round gets a new transformation, so that nothing set in one round carries over into the
    // next.
    const linear = new QivWebLinearTransformation();
    return register(library, "runLinearRegistrationWASM", linear, brain, target, 0, { mode });
  });
  const error = meanDistance(pointsOf(brain), mappingOf(result), mappingOf(truth));
  console.log(`${error.toFixed(3).padStart(8)} mm left  ${name} (${seconds.toFixed(2)} s)`);
  expect(error).toBeLessThan(limit);
  tellIfSlow("seconds for a linear registration", seconds, 3.6);
});

test("affine, a smaller head with its skull onto the brain", async () => {
  const head = await readBrain("mean_reg2mean.nii.gz");
  // Bright and dark change places here too, but only above 5: a voxel of 150 becomes 50, one of 4
  // becomes 0.
  const data = head.data.map((value) => (value > 5 ? 200 - value : 0));
  const truth = aboutCentre(head, [0, 0, 20, 15, 10, -10, 0.9, 0.9, 0.9, 0, 0, 0]);
  const target = worsen(resliceBrain(library, { ...head, data }, invertLinear(truth)));
  const { result, seconds } = time(() => {
    const linear = new QivWebLinearTransformation();
    return register(library, "runLinearRegistrationWASM", linear, brain, target, 0, { mode: 3 });
  });
  const error = meanDistance(pointsOf(brain), mappingOf(result), mappingOf(truth));
  console.log(`${error.toFixed(3).padStart(8)} mm left  head onto brain (${seconds.toFixed(2)} s)`);
  expect(error).toBeLessThan(0.3);
  tellIfSlow("seconds for a linear registration", seconds, 3.6);
});

test.each([
  ["non-linear", "MNI_T1_1mm_stripped_ras.nii.gz"],
  ["non-linear, a head with its skull", "mean_reg2mean.nii.gz"],
])("%s", async (name, file) => {
  const bending = bend(brain);
  // Here the bending is applied as it is, not inverted, so a perfect result would undo it.
  const target = worsen(resliceBrain(library, await readBrain(file), bending));
  const linear = new QivWebLinearTransformation();
  // The linear step is not timed. Its outcome reaches the non-linear step through the block of
  // `linear`.
  register(library, "runLinearRegistrationWASM", linear, brain, target, 0, { mode: 3 });
  const { result, seconds } = withBlocks(library, [linear], (block) =>
    time(() => {
      const combo = new QivWebComboTransformation();
      return register(library, "runNonLinearRegistrationWASM", combo, brain, target, block, {});
    }),
  );
  const stay = (point: Point) => point;
  const points = pointsOf(brain, mappingOf(bending));
  const displaced = meanDistance(points, mappingOf(bending), stay);
  // The bending together with the result should leave each point where it was, hence the
  // comparison with `stay`.
  const left = meanDistance(points, mappingOf(bending, result), stay);
  // Points displaced by 4 mm on average and left 0.5 mm off give 100 · (1 - 0.5 / 4) = 87.5 %. To
  // pass, less than a fifth may be left.
  const removed = 100 * (1 - left / displaced);
  console.log(`${removed.toFixed(1).padStart(8)} % removed  ${name} (${seconds.toFixed(2)} s)`);
  expect(removed).toBeGreaterThan(80);
  // A volume of zero or less would mean that the mapping flattens or folds space somewhere, which
  // the mean distance alone would not show.
  expect(leastVolume(pointsOf(brain), mappingOf(result))).toBeGreaterThan(0);
});
