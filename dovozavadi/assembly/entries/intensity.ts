/** Filters that change each voxel by itself. */
import { readDoubles, writeDoubles, elementBytes } from "../base/elements";
import { ImageBlock, createLike } from "../base/image";
import { Parameters } from "../base/parameters";
import { allocate } from "../base/memory";

/**
 * (value + shift) * scale.
 * `shift` 0, `scale` 1, `datatype` -1 (the image's own type).
 */
export function shiftScaleImageWASM(image: usize, parameters: usize, _debug: i32): usize {
  const input = new ImageBlock(image);
  const options = new Parameters(parameters);
  const shift = options.number("shift", 0);
  const scale = options.number("scale", 1);
  const output = createLike(input, options.type("datatype", input.type));
  const line = allocate(input.nx * 8);
  const lines = input.ny * input.nz * input.volumes;
  const step = input.nx * elementBytes(input.type);
  const outputStep = output.nx * elementBytes(output.type);
  for (let n = 0; n < lines; n++) {
    readDoubles(input.type, input.data + n * step, line, input.nx);
    for (let i = 0; i < input.nx; i++) {
      store<f64>(line + 8 * i, (load<f64>(line + 8 * i) + shift) * scale);
    }
    writeDoubles(output.type, line, output.data + n * outputStep, input.nx);
  }
  return output.address;
}
