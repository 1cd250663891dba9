/**
 * Spreads crowded intensities. A joint histogram has a few dozen bins, evenly from dark to bright.
 * In a CT scan a whole brain lies between air and bone in only three of them, so its tissues can't
 * be told apart. Such intensities are therefore moved towards an even distribution. Other scans
 * stay as they are, as this would only amplify their noise.
 */
import { ImageBlock } from "../base/image";
import { DARK } from "./content";

const STEPS: i32 = 1024;

/** Intensities are crowded when half of them lie within less than this. */
const CROWDED: f32 = 0.15;

/** Spreads the intensities of an image, which run from 0 to 1, if they are crowded. */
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
 * A table of new intensities for even steps from 0 to 1; null when no change is needed. Air keeps
 * its intensity, so that it stays darker than the content of the image.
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
