/** Connected regions of voxels. */
import {
  FLOAT32,
  INT16,
  INT32,
  UINT8,
  largestOf,
  readDoubles,
  writeDoubles,
} from "../base/elements";
import { ImageBlock, createLike } from "../base/image";
import { maskOf, signsFrom } from "../base/mask";
import { allocate, release } from "../base/memory";
import { Parameters } from "../base/parameters";
import { Regions } from "../base/regions";

/**
 * Keeps the voxels of large clusters in one volume, or gives the clusters' numbers. All voxels of a
 * cluster have the same sign.
 */
export function clusterThresholdImageWASM(image: usize, parameters: usize, debug: i32): usize {
  const input = new ImageBlock(image);
  const options = new Parameters(parameters);
  const volume = input.volumeIndex(options.integer("frame", 0), options.integer("component", 0));
  const threshold = options.number("threshold", 50);
  // Rounded like the voxels, so that a voxel of 0.1 reaches a threshold of 0.1.
  const level = input.type === FLOAT32 ? <f64>(<f32>threshold) : threshold;
  const least = <u32>max(options.integer("clustersize", 100), 0);
  const asNumbers = options.boolean("outputclusterno", false);

  const corners = !options.boolean("oneconnected", true);
  const mask = signsFrom(input, volume, level);
  const regions = new Regions(mask, input.nx, input.ny, input.nz, corners);
  release(mask);
  // The clusters that stay are numbered without gaps; the others get 0.
  const numbers = allocate(4 * (regions.count + 1));
  let highest: u32 = 0;
  for (let region: u32 = 1; region <= regions.count; region++) {
    store<u32>(numbers + 4 * region, regions.size(region) >= least ? ++highest : 0);
  }
  if (debug > 0) console.log(`${regions.count} clusters reach ${threshold}`);

  let type = options.type("datatype", input.type);
  if (asNumbers && largestOf(type) < highest) type = highest <= 32767 ? INT16 : INT32;
  const output = createLike(input, type, 1, 1);
  memory.fill(output.data, 0, output.dataBytes);
  const line = allocate(8 * input.nx);
  for (let index: u32 = 0; index < regions.runs; index++) {
    const run = regions.run(index);
    const number = load<u32>(numbers + 4 * run.region);
    if (number === 0) continue;
    if (asNumbers) {
      for (let i: u32 = 0; i < run.length; i++) store<f64>(line + 8 * i, number);
    } else {
      readDoubles(input.type, input.at(volume * input.volume + run.start), line, run.length);
    }
    writeDoubles(type, line, output.at(run.start), run.length);
  }
  return output.address;
}

/**
 * Gives the region around a seed in the mask's first volume. It is empty if the mask is 0 there.
 */
export function seedConnectivityWASM(image: usize, parameters: usize, _debug: i32): usize {
  const input = new ImageBlock(image);
  const options = new Parameters(parameters);
  const i = options.integer("seedi", -1);
  const j = options.integer("seedj", -1);
  const k = options.integer("seedk", -1);
  if (i < 0 || i >= input.nx || j < 0 || j >= input.ny || k < 0 || k >= input.nz) {
    throw new Error("The seed lies outside the image.");
  }
  const seed: u32 = i + input.nx * (j + input.ny * k);

  const corners = !options.boolean("oneconnected", true);
  const mask = maskOf(input, 0);
  const regions = new Regions(mask, input.nx, input.ny, input.nz, corners);
  let chosen: u32 = 0;
  for (let index: u32 = 0; index < regions.runs && regions.run(index).start <= seed; index++) {
    const run = regions.run(index);
    if (seed < run.start + run.length) chosen = run.region;
  }

  const output = createLike(input, UINT8);
  memory.fill(output.data, 0, output.dataBytes);
  for (let index: u32 = 0; chosen > 0 && index < regions.runs; index++) {
    const run = regions.run(index);
    if (run.region === chosen) memory.fill(output.data + run.start, 1, run.length);
  }
  return output.address;
}
