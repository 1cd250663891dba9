/** Whom two images show: people or small animals, and their heads or only their brains. */
import { ImageBlock } from "../base/image";
import { Content, MARGIN } from "./content";

/** Millimetres: heads and brains of people are longer than the first, their brains about the second. */
const SHORTEST: f64 = 100;
const USUAL: f64 = 180;

/**
 * In cubic millimetres: with the fluid around it no brain is as large, and hardly a head smaller
 * (`template < ct`).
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
  /** Millimetres that are as much here as one is in the head of a person. */
  readonly unit: f64;
  readonly ofReference: Content;
  readonly ofTarget: Content;
  /**
   * Whether a brain, or a part of a head, has to be found in a head: what it shows is there, too, but
   * not the reverse.
   */
  readonly isCutOut: bool;

  constructor(reference: ImageBlock, target: ImageBlock) {
    const one = new Content(reference, 0);
    const other = new Content(target, 0);
    // Beside a brain it doesn't matter how much there is of a muzzle or neck.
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
