/** Makes a series of a head with known movements, and corrects it. Works in pages. */
import type { Vec3 } from "../src/core/types.js";
import * as genericio from "../src/core/qiv_genericio.js";
import { createLinearTransformation } from "../src/dataobjects/qiv_transformationutil.js";
import type { QivWebDataObjectCollection } from "../src/dataobjects/qivweb_dataobjectcollection.js";
import { QivWebImage } from "../src/dataobjects/qivweb_image.js";
import type { QivWebLinearTransformation } from "../src/dataobjects/qivweb_lineartransformation.js";
import { smoothImage } from "../src/algorithms/filters/gaussiansmoothing.js";
import { resliceImage } from "../src/algorithms/filters/imageresampling.js";
import { createPageWorkers } from "../src/modules/background/pageworkers.js";

const dimensions = [64, 64, 36];
const spacing = [3.5, 3.5, 4.5];
const volume = 64 * 64 * 36;

/**
 * Makes a generator of normally distributed numbers with the mean 0 and the deviation 1. They are
 * the same in every run.
 */
function createNoise(): () => number {
  let state = 1;
  const random = () => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return (state + 0.5) / 2 ** 32;
  };
  return () => Math.sqrt(-2 * Math.log(random())) * Math.cos(2 * Math.PI * random());
}

interface MovingSeries {
  series: QivWebImage;
  /** For each frame, the transformation from its millimetres to those of the head. */
  transformations: QivWebLinearTransformation[];
}

/**
 * Makes a series in which the head moves by up to 3 mm and 3° on each axis, differently in each
 * frame. It has noise, and a signal that drifts by 5 %.
 */
async function makeMovingSeries(frames: number): Promise<MovingSeries> {
  const brain = new QivWebImage();
  await brain.load(`${genericio.getimagepath()}/MNI_T1_1mm_stripped_ras.nii.gz`);
  const head = smoothImage(brain, [1.5, 1.5, 1.5], true, 3);
  const [series, still] = [new QivWebImage(), new QivWebImage()];
  series.createImage({ dimensions, spacing, numframes: frames, type: "short" });
  still.createImage({ dimensions, spacing, type: "float" });
  const noise = createNoise();
  const transformations = Array.from({ length: frames }, (_, frame) => {
    const transformation = createLinearTransformation();
    transformation.setShifts(dimensions, spacing, head.getDimensions(), head.getSpacing());
    const move = [0, 1, 2, 3, 4, 5].map((n) => 3 * Math.sin(0.37 * frame * (n + 1) ** 0.7 + n));
    transformation.setParameterVector(frame === 0 ? [] : move);
    resliceImage(head, still, transformation, 3);
    const gain = 10 * (1 + 0.05 * Math.sin(frame / 40));
    const voxels = series.voxels.subarray(frame * volume, (frame + 1) * volume);
    for (let n = 0; n < volume; n++) voxels[n] = gain * still.voxels[n] + 20 * noise();
    return transformation;
  });
  return { series, transformations };
}

/**
 * The mean distance in millimetres between places of the head and where the correction finds them.
 */
function meanError(
  { series, transformations }: MovingSeries,
  found: QivWebLinearTransformation[],
): number {
  let sum = 0;
  let count = 0;
  for (let n = 0; n < volume; n += 97) {
    if (series.voxels[n] < 150) continue;
    const place = [n % 64, Math.floor(n / 64) % 64, Math.floor(n / 4096)].map(
      (index, axis) => index * spacing[axis],
    );
    const wanted: Vec3 = [0, 0, 0];
    transformations[0].transformPoint(place, wanted);
    for (const [frame, transformation] of transformations.entries()) {
      const at: Vec3 = [0, 0, 0];
      found[frame].transformPoint(place, at);
      transformation.transformPoint(at, at);
      sum += Math.hypot(...at.map((value, axis) => value - wanted[axis]));
      count++;
    }
  }
  return sum / count;
}

/** Corrects a series in the background, like the panel of a page. */
export async function correctMovingSeries(frames: number) {
  const moving = await makeMovingSeries(frames);
  const workers = createPageWorkers();
  const inputs = { reference: moving.series, target: moving.series };
  let [last, longestPause] = [performance.now(), 0];
  const watch = setInterval(() => {
    const now = performance.now();
    longestPause = Math.max(longestPause, now - last);
    last = now;
  }, 5);
  const start = performance.now();
  const outputs = await workers.executeModule("motionCorrection", inputs);
  const seconds = (performance.now() - start) / 1000;
  clearInterval(watch);
  workers.close();
  const motion = (outputs.output as QivWebDataObjectCollection).getItems();
  const found = motion.map(({ data }) => data as QivWebLinearTransformation);
  return { seconds, longestPause, error: meanError(moving, found), cores: workers.places };
}
