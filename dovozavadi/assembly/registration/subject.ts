/** Finds out what two images show: people or small animals, whole heads or only brains. */
import { ImageBlock } from "../base/image";
import { Content, MARGIN } from "./content";

/**
 * Human heads and brains are longer than `SHORTEST`. A human brain is about `USUAL` long. Both are
 * in millimetres.
 */
const SHORTEST: f64 = 100;
const USUAL: f64 = 180;

/**
 * In cubic millimetres. No brain is larger, even with the fluid around it, and hardly any head is
 * smaller (`template < ct`).
 */
const LARGEST_BRAIN: f64 = 2.4e6;

function lengthOf(content: Content): f64 {
  let longest: f64 = 0;
  for (let axis = 0; axis < 3; axis++) {
    longest = max(longest, content.high[axis] - content.low[axis]);
  }
  return longest;
}

export class Subject {
  /** How many millimetres correspond to one in a human head. */
  readonly unit: f64;
  readonly ofReference: Content;
  readonly ofTarget: Content;
  /**
   * Whether one image shows only a brain or a part of a head, which has to be found in the head of
   * the other.
   */
  readonly isCutOut: bool;

  constructor(reference: ImageBlock, target: ImageBlock) {
    const one = new Content(reference, 0);
    const other = new Content(target, 0);
    // The brain alone gives the size, whatever the other image shows of muzzle and neck.
    const length = min(lengthOf(one), lengthOf(other));
    const isSmall = length > 0 && max(lengthOf(one), lengthOf(other)) < SHORTEST;
    const unit = isSmall ? length / USUAL : 1;
    const largestBrain = LARGEST_BRAIN * unit * unit * unit;
    this.unit = unit;
    this.ofReference = new Content(reference, MARGIN * unit);
    this.ofTarget = new Content(target, MARGIN * unit);
    this.isCutOut = one.size < largestBrain !== other.size < largestBrain;
  }
}
