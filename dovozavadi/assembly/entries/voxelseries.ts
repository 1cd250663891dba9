/** What series images say about voxels and regions. */
import { addMultiple, pseudoInverse } from "../base/algebra";
import { FLOAT32, readDoubles, writeDoubles } from "../base/elements";
import { ImageBlock, createImage } from "../base/image";
import { maskOf } from "../base/mask";
import { MatrixBlock, matrixFrom } from "../base/matrix";
import { allocate, allocateZeroed } from "../base/memory";
import { Parameters } from "../base/parameters";

/** Voxels that are worked on together, so that they stay in the cache. */
const GROUP: i32 = 1024;

function checkGrid(image: ImageBlock, other: ImageBlock): void {
  if (image.nx !== other.nx || image.ny !== other.ny || image.nz !== other.nz) {
    throw new Error("The images have different sizes.");
  }
}

/**
 * How much each regressor takes part in each voxel's series, by least squares: one frame for each
 * task regressor, as floats; 0 outside the mask.
 * `usemask` true; `numtasks` -1: the number of leading columns that are tasks, all of them when it is
 * less than 1 or more than there are.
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
  const inverse = allocate(8 * model.columns * frames);
  pseudoInverse(model.doubles(), inverse, frames, model.columns);

  const values = allocate(8 * GROUP);
  const sums = allocate(8 * GROUP * tasks);
  let inside: usize = 0;
  if (mask !== 0 && options.boolean("usemask", true)) {
    const region = new ImageBlock(mask);
    checkGrid(input, region);
    inside = maskOf(region, 0);
  }
  const output = createImage(
    FLOAT32,
    input.nx,
    input.ny,
    input.nz,
    tasks,
    input.components,
    input.sx,
    input.sy,
    input.sz,
  );
  for (let component = 0; component < input.components; component++) {
    for (let start: u32 = 0; start < input.volume; start += GROUP) {
      const count = <i32>min(GROUP, input.volume - start);
      memory.fill(sums, 0, 8 * GROUP * tasks);
      for (let t = 0; t < frames; t++) {
        const from = input.at((component * frames + t) * input.volume + start);
        readDoubles(input.type, from, values, count);
        for (let task = 0; task < tasks; task++) {
          const factor = load<f64>(inverse + 8 * (task * frames + t));
          addMultiple(values, factor, sums + 8 * GROUP * task, count);
        }
      }
      for (let task = 0; task < tasks; task++) {
        const line = sums + 8 * GROUP * task;
        for (let i = 0; i < count && inside !== 0; i++) {
          if (load<u8>(inside + start + i) === 0) store<f64>(line + 8 * i, 0);
        }
        const to = output.at((component * tasks + task) * output.volume + start);
        writeDoubles(FLOAT32, line, to, count);
      }
    }
  }
  return output.address;
}

/** Region numbers above this are taken for an image that holds no regions. */
const MOST_REGIONS: f64 = 32767;

/**
 * The mean of each region in each frame: a row for each frame, and a column for each whole number
 * from 1 to the largest in the region image. A region without voxels has the mean 0.
 */
export function computeROIWASM(image: usize, regions: usize, _debug: i32): usize {
  const input = new ImageBlock(image);
  const map = new ImageBlock(regions);
  checkGrid(input, map);
  const volume = input.volume;

  // The column of each voxel that lies in a region, and which voxels these are.
  const columns = allocate(4 * volume);
  const voxels = allocate(4 * volume);
  let count = 0;
  let most = 0;
  const line = allocate(8 * max(volume, GROUP));
  readDoubles(map.type, map.data, line, volume);
  for (let n: u32 = 0; n < volume; n++) {
    const value = load<f64>(line + 8 * n);
    if (!(value >= 1)) continue;
    if (value > MOST_REGIONS)
      throw new Error("The region image holds numbers that are no regions.");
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
  const means = allocateZeroed(8 * most * input.frames);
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
