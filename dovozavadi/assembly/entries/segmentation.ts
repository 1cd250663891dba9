/** Labels for the voxels of an image, and smoother labels. */

export function segmentImageWASM(image: usize, parameters: usize, debug: i32): usize {
  throw new Error("not built yet");
}

export function regularizeObjectmapWASM(image: usize, parameters: usize, debug: i32): usize {
  throw new Error("not built yet");
}
