/** Statistics of series images for voxels and regions. */
import { allocateMatrix, pseudoInverse } from "../base/algebra";
import { readDoubles } from "../base/elements";
import { combineFrames, imageOnGrid, maskOnGrid } from "../base/frames";
import { ImageBlock } from "../base/image";
import { MatrixBlock, matrixFrom } from "../base/matrix";
import { allocateNumbers, allocateZeroed } from "../base/memory";
import { Parameters } from "../base/parameters";

/**
 * Fits each voxel's series with the regressors by least squares. The result has a frame of floats
 * with the coefficient of each task regressor; 0 outside the mask.
 * `usemask` true; `numtasks` -1: how many leading columns are tasks. Numbers below 1, or above the
 * number of columns, stand for all.
 */
export function computeGLMWASM(
  image: usize,
  mask: usize,
  regressors: usize,
  parameters: usize,
  _debug: i32,
): usize {
  const input = new ImageBlock(image);
  const model = new MatrixBlock(regressors);
  const options = new Parameters(parameters);
  const frames = input.frames;
  if (model.rows !== frames) throw new Error("There must be one row of regressors for each frame.");
  const wanted = options.integer("numtasks", -1);
  const tasks = wanted < 1 || wanted > model.columns ? model.columns : wanted;
  const inverse = allocateMatrix(model.columns, frames);
  pseudoInverse(model.doubles(), inverse, frames, model.columns);

  const region = options.boolean("usemask", true) ? maskOnGrid(mask, input) : 0;
  return combineFrames(input, inverse, tasks, region).address;
}

/** Larger region numbers mean that the image holds something else than regions. */
const MOST_REGIONS: f64 = 32767;

/**
 * Averages each region in each frame. The result has a row for each frame, and a column for each
 * whole number from 1 to the largest in the region image. A region without voxels has the mean 0.
 */
export function computeROIWASM(image: usize, regions: usize, _debug: i32): usize {
  const input = new ImageBlock(image);
  const map = imageOnGrid(regions, input);
  const volume = input.volume;

  // The index of each voxel that lies in a region, and the column of its region.
  const columns = allocateNumbers(volume, 4);
  const voxels = allocateNumbers(volume, 4);
  let count = 0;
  let most = 0;
  const line = allocateNumbers(volume, 8);
  readDoubles(map.type, map.data, line, volume);
  for (let n: u32 = 0; n < volume; n++) {
    const value = load<f64>(line + 8 * n);
    if (!(value >= 1)) continue;
    if (value > MOST_REGIONS)
      throw new Error("The region image has values above 32767, which can't be regions.");
    store<i32>(columns + 4 * count, <i32>value - 1);
    store<u32>(voxels + 4 * count, n);
    most = max(most, <i32>value);
    count++;
  }
  if (most === 0) throw new Error("The region image holds no region.");

  const sizes = allocateZeroed(8 * most);
  for (let n = 0; n < count; n++) {
    const size = sizes + 8 * load<u32>(columns + 4 * n);
    store<f64>(size, load<f64>(size) + 1);
  }
  const means = allocateMatrix(input.frames, most);
  memory.fill(means, 0, 8 * most * input.frames);
  for (let t = 0; t < input.frames; t++) {
    const row = means + 8 * t * most;
    readDoubles(input.type, input.volumeData(t), line, volume);
    for (let n = 0; n < count; n++) {
      const sum = row + 8 * load<u32>(columns + 4 * n);
      store<f64>(sum, load<f64>(sum) + load<f64>(line + 8 * load<u32>(voxels + 4 * n)));
    }
    for (let region = 0; region < most; region++) {
      const size = load<f64>(sizes + 8 * region);
      if (size > 0) store<f64>(row + 8 * region, load<f64>(row + 8 * region) / size);
    }
  }
  return matrixFrom(means, input.frames, most).address;
}
