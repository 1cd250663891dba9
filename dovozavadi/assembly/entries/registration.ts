/** Registers two images, and fits grids to displacement fields. */
import { INT16, readElement, writeFloats } from "../base/elements";
import { Grid, createGrid } from "../base/grid";
import { ImageBlock, createLike } from "../base/image";
import { linearResult } from "../base/linear";
import { matrixFrom } from "../base/matrix";
import { blockBytes } from "../base/memory";
import { Parameters } from "../base/parameters";
import { Transformation } from "../base/transform";
import { Displacements, fitGrid } from "../registration/fieldfit";
import { LinearFit } from "../registration/linearfit";
import { AFFINE_2D, RIGID } from "../registration/linearmodel";
import { fitNonlinear } from "../registration/nonlinearfit";
import { FitOptions, NonlinearOptions, Options, clamp } from "../registration/options";
import { scaleIntensities } from "../registration/pyramid";
import { reduce } from "../registration/reduce";

/** The matrix of an initial transformation without its grids; the identity when there is none. */
function initialMatrix(initial: usize): usize {
  const transformation = new Transformation();
  if (initial !== 0) transformation.addBlock(initial);
  return transformation.linearPart();
}

export function runLinearRegistrationWASM(
  reference: usize,
  target: usize,
  initial: usize,
  parameters: usize,
  debug: i32,
): usize {
  const options = new Parameters(parameters);
  const fit = new LinearFit(
    new ImageBlock(reference),
    new ImageBlock(target),
    clamp(options.integer("mode", RIGID), RIGID, AFFINE_2D),
    initialMatrix(initial),
    !options.boolean("centeronrefonly", false),
    options.boolean("anyside", false),
    new Options(options, debug),
  );
  if (!options.boolean("return_vector", false)) return matrixFrom(fit.matrix, 4, 4).address;
  return linearResult(fit.matrix, fit.parameters, fit.mode);
}

export function runNonLinearRegistrationWASM(
  reference: usize,
  target: usize,
  initial: usize,
  parameters: usize,
  debug: i32,
): usize {
  const combo = fitNonlinear(
    new ImageBlock(reference),
    new ImageBlock(target),
    initial,
    new NonlinearOptions(new Parameters(parameters), debug),
  );
  return combo.result();
}

/**
 * How many samples of a displacement field are taken between two control points, if it has so many
 * voxels.
 */
const DENSITY: f64 = 5;

/**
 * Indices of about every `step`-th voxel of an axis. The first and the last are always included.
 */
function samples(size: i32, step: f64): StaticArray<i32> {
  const steps = <i32>Math.ceil((size - 1) / step);
  const voxels = new StaticArray<i32>(steps + 1);
  for (let n = 1; n <= steps; n++) voxels[n] = <i32>((<f64>n * (size - 1)) / steps);
  return voxels;
}

/**
 * Reads the displacements from an image with three frames. With `inverse`, reads those of the
 * inverse mapping.
 */
function readField(image: ImageBlock, step: f64, spacing: f64, inverse: bool): Displacements {
  const columns = samples(image.nx, max(step, spacing / (DENSITY * image.sx)));
  const rows = samples(image.ny, max(step, spacing / (DENSITY * image.sy)));
  const slices = samples(image.nz, max(step, spacing / (DENSITY * image.sz)));
  const field = new Displacements(columns.length * rows.length * slices.length);
  for (let k = 0; k < slices.length; k++) {
    for (let j = 0; j < rows.length; j++) {
      for (let i = 0; i < columns.length; i++) {
        const voxel = columns[i] + image.nx * (rows[j] + image.ny * slices[k]);
        const x = <f64>image.sx * columns[i];
        const y = <f64>image.sy * rows[j];
        const z = <f64>image.sz * slices[k];
        const dx = readElement(image.type, image.volumeData(0), voxel);
        const dy = readElement(image.type, image.volumeData(1), voxel);
        const dz = readElement(image.type, image.volumeData(2), voxel);
        if (inverse) field.add(x + dx, y + dy, z + dz, -dx, -dy, -dz);
        else field.add(x, y, z, dx, dy, dz);
      }
    }
  }
  return field;
}

/** Fits a copy of `given` to a displacement field. Without `given`, fits a new grid. */
function fitField(image: usize, given: Grid | null, options: Parameters): usize {
  const field = new ImageBlock(image);
  if (field.frames !== 3 || field.components !== 1) {
    throw new Error("A displacement field has three frames.");
  }
  const inverse = options.boolean("inverse", false);
  const resolution = max(options.number("resolution", 2), 1);
  const spacing = max(given ? given.sx : options.number("spacing", 25), 1e-6);
  const fit = new FitOptions(options);
  let grid = given;
  for (let level = clamp(options.integer("levels", 2), 1, 10) - 1; level >= 0; level--) {
    const displacements = readField(field, resolution * Math.pow(2, level), spacing, inverse);
    if (grid) {
      fitGrid(grid, displacements, fit, true);
    } else {
      grid = displacements.layGrid(spacing);
      fitGrid(grid, displacements, fit);
    }
  }
  return grid!.address;
}

/**
 * Gives a copy of a grid, fitted to a displacement field. Takes the parameters of
 * `approximateDisplacementFieldWASM2`, except `spacing`.
 */
export function approximateDisplacementFieldWASM(
  field: usize,
  grid: usize,
  parameters: usize,
  _debug: i32,
): usize {
  const given = new Grid(grid, grid + blockBytes(grid));
  const copy = createGrid(
    given.nx,
    given.ny,
    given.nz,
    given.sx,
    given.sy,
    given.sz,
    given.ox,
    given.oy,
    given.oz,
  );
  memory.copy(copy.data, given.data, 12 * given.points);
  return fitField(field, copy, new Parameters(parameters));
}

export function approximateDisplacementFieldWASM2(
  field: usize,
  parameters: usize,
  _debug: i32,
): usize {
  return fitField(field, null, new Parameters(parameters));
}

/**
 * Gives one frame with larger voxels, smoothed. As "short" its intensities run from 0 to
 * `numbins` · `intscale` - 1. Without `normalize` they stay as they are, as "float".
 */
export function prepareImageForRegistrationWASM(
  image: usize,
  parameters: usize,
  _debug: i32,
): usize {
  const input = new ImageBlock(image);
  const options = new Parameters(parameters);
  const frame = options.integer("frame", 0);
  if (frame < 0 || frame >= input.frames) throw new Error("The image has no such frame.");
  const factor = options.number("resolution", 2);
  const sigma = max(options.number("sigma", 1), 0);
  if (!(factor > 0)) throw new Error("The resolution factor has to be above 0.");
  const normalise = options.boolean("normalize", true);
  const prepared = reduce(input, frame, factor, factor, factor, sigma, sigma, sigma, normalise);
  if (!normalise) return prepared.address;

  const bins = clamp(options.integer("numbins", 64), 2, 4096);
  const brightest = bins * clamp(options.integer("intscale", 1), 1, 8) - 1;
  scaleIntensities(prepared, true, <f32>brightest);
  const result = createLike(prepared, INT16);
  writeFloats(INT16, prepared.data, result.data, prepared.volume);
  return result.address;
}
