/**
 * The few dozen bins of a joint histogram lie evenly from dark to bright, but the intensities of a
 * scan needn't: between the air and the bone of a CT scan, a whole brain fills three bins, in which
 * nothing can be told apart. So the intensities of such scans move towards where each would be as
 * frequent as any. Others stay as they are: there, it would only make noise stronger.
 */
import { ImageBlock } from "../base/image";
import { DARK } from "./content";

const STEPS: i32 = 1024;

/** Intensities are crowded when half of them lie within less than this. */
const CROWDED: f32 = 0.15;

/** Changes an image whose intensities run from 0 to 1. */
export function spreadCrowded(image: ImageBlock): void {
  const curve = curveOf(image);
  if (!curve) return;
  for (let at = image.data, end = at + 4 * image.volume; at < end; at += 4) {
    const place = load<f32>(at) * <f32>STEPS;
    const step = min(<i32>place, STEPS - 1);
    const low = unchecked(curve[step]);
    store<f32>(at, low + (place - <f32>step) * (unchecked(curve[step + 1]) - low));
  }
}

/**
 * Where the intensities from 0 to 1 move, in even steps; null when they can stay. Those of air do, so
 * that it stays darker than what images show.
 */
function curveOf(image: ImageBlock): StaticArray<f32> | null {
  const upTo = new StaticArray<i32>(STEPS + 1);
  for (let at = image.data, end = at + 4 * image.volume; at < end; at += 4) {
    const value = load<f32>(at);
    if (value >= DARK && value < 1) upTo[1 + <i32>(value * <f32>STEPS)]++;
  }
  for (let n = 0; n < STEPS; n++) upTo[n + 1] += upTo[n];
  const count = upTo[STEPS];
  let middleHalf = 0;
  for (let n = 0; n < STEPS; n++) {
    if (upTo[n] >= count / 4 && upTo[n] < count - count / 4) middleHalf++;
  }
  const share: f32 = 1 - <f32>middleHalf / (CROWDED * <f32>STEPS);
  if (count === 0 || share <= 0) return null;
  const curve = new StaticArray<f32>(STEPS + 1);
  for (let n = 0; n <= STEPS; n++) {
    const value = <f32>n / <f32>STEPS;
    const even = DARK + ((1 - DARK) * <f32>upTo[n]) / <f32>count;
    curve[n] = value > DARK ? value + share * (even - value) : value;
  }
  return curve;
}
