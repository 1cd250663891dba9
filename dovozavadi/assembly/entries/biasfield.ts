/**
 * Corrects images that are brighter in some places than in others, though they show the same
 * tissue.
 */
import { SliceGains } from "../biasfield/slicegains";
import { SmoothField } from "../biasfield/smoothfield";
import { FLOAT32, readFloats } from "../base/elements";
import { ImageBlock, createLike } from "../base/image";
import { Parameters } from "../base/parameters";

export function sliceBiasFieldCorrectImageWASM(
  image: usize,
  parameters: usize,
  _debug: i32,
): usize {
  const input = new ImageBlock(image);
  const options = new Parameters(parameters);
  const axis = options.integer("axis", 2);
  const threshold = options.number("threshold", 0.02);
  if (threshold >= 1) throw new Error("The threshold leaves no voxel.");

  const corrected = createLike(input, FLOAT32);
  readFloats(input.type, input.data, corrected.data, input.length);
  const field = options.boolean("returnbiasfield", false) ? createLike(input, FLOAT32) : null;
  if (field) for (let i: u32 = 0; i < field.length; i++) store<f32>(field.at(i), 1);
  // Strong differences along one axis disturb the search along the others, so the worst axis comes
  // first.
  const axes = axis >= 0 && axis <= 2 ? [axis] : [0, 1, 2];
  const found: SliceGains[] = [];
  while (axes.length > 0) {
    let worst = new SliceGains(corrected, axes[0], threshold);
    for (let n = 1; n < axes.length; n++) {
      const gains = new SliceGains(corrected, axes[n], threshold);
      if (gains.spread > worst.spread) worst = gains;
    }
    worst.scale(corrected, -1);
    found.push(worst);
    axes.splice(axes.indexOf(worst.axis), 1);
  }
  // Only the jumps between slices are removed here. The smooth field takes over the rest.
  readFloats(input.type, input.data, corrected.data, input.length);
  for (let n = 0; n < found.length; n++) {
    found[n].split();
    found[n].scale(corrected, -1);
    if (field) found[n].scale(field, 1);
  }
  const smooth = new SmoothField(corrected, threshold, found);
  smooth.scale(corrected, -1);
  if (field) smooth.scale(field, 1);
  return field ? field.address : corrected.address;
}
