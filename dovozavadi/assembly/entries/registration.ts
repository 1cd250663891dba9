/** Registration of two images, and grids fitted to displacement fields. */
import { ImageBlock } from "../base/image";
import { linearResult } from "../base/linear";
import { matrixFrom } from "../base/matrix";
import { Parameters } from "../base/parameters";
import { Transformation } from "../base/transform";
import { LinearFit } from "../registration/linearfit";
import { AFFINE_2D, RIGID } from "../registration/linearmodel";
import { Options } from "../registration/options";

/** The product of an initial transformation's matrices, or the identity. */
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
    min(max(options.integer("mode", RIGID), RIGID), AFFINE_2D),
    initialMatrix(initial),
    !options.boolean("centeronrefonly", false),
    new Options(options),
    debug > 0,
  );
  if (!options.boolean("return_vector", false)) return matrixFrom(fit.matrix, 4, 4).address;
  return linearResult(fit.matrix, fit.parameters(), fit.mode);
}

export function runNonLinearRegistrationWASM(
  reference: usize,
  target: usize,
  initial: usize,
  parameters: usize,
  debug: i32,
): usize {
  throw new Error("not built yet");
}

export function approximateDisplacementFieldWASM(
  field: usize,
  grid: usize,
  parameters: usize,
  debug: i32,
): usize {
  throw new Error("not built yet");
}

export function approximateDisplacementFieldWASM2(
  field: usize,
  parameters: usize,
  debug: i32,
): usize {
  throw new Error("not built yet");
}

export function prepareImageForRegistrationWASM(
  image: usize,
  parameters: usize,
  debug: i32,
): usize {
  throw new Error("not built yet");
}

export function test_compute_histo_metric(
  image1: usize,
  image2: usize,
  weight1: usize,
  weight2: usize,
  weights: i32,
  parameters: usize,
  returnHistogram: i32,
  debug: i32,
): usize {
  throw new Error("not built yet");
}

export function test_optimizer(unknowns: i32): i32 {
  throw new Error("not built yet");
}
