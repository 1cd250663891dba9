/** Registration of two images, and grids fitted to displacement fields. */

export function runLinearRegistrationWASM(
  reference: usize,
  target: usize,
  initial: usize,
  parameters: usize,
  debug: i32,
): usize {
  throw new Error("not built yet");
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
