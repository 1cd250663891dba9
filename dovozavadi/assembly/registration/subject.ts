/**
 * Whom two images show: people or small animals, and their heads or only their brains. A CT scan of
 * a head and a brain alone would else lie worse on each other.
 */
import { ImageBlock } from "../base/image";
import { Content } from "./content";

/** Millimetres: heads and brains of people are longer than the first, their brains about the second. */
const SHORTEST: f64 = 100;
const USUAL: f64 = 180;

/** In cubic millimetres: with the fluid around it no brain is as large, and hardly a head smaller. */
const LARGEST_BRAIN: f64 = 2.4e6;

/** Of two images that cut nothing off, one with so much more than the other shows the whole head. */
const HEAD: f64 = 1.7;

/** Even when it is cut off below, a head is about as large as a brain; a few slices are not. */
const LEAST_HEAD: f64 = 0.7;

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
  readonly isReferenceBrain: bool;
  readonly isTargetBrain: bool;
  /** Whether a brain has to be found in a head: what it shows is there, too, but not the reverse. */
  readonly isCutOut: bool;

  /** `margin` is that of the contents, in units. */
  constructor(reference: ImageBlock, target: ImageBlock, margin: f64) {
    const one = new Content(reference, 0);
    const other = new Content(target, 0);
    // Beside a brain it doesn't matter how much there is of a muzzle or neck.
    const length = min(lengthOf(one), lengthOf(other));
    const isSmall = length > 0 && max(lengthOf(one), lengthOf(other)) < SHORTEST;
    const unit = isSmall ? length / USUAL : 1;
    const ofReference = new Content(reference, margin * unit);
    const ofTarget = new Content(target, margin * unit);
    const isReferenceBrain = isBrain(one, other, unit);
    const isTargetBrain = isBrain(other, one, unit);
    const head = isTargetBrain ? ofReference : ofTarget;
    const brain = isTargetBrain ? ofTarget : ofReference;
    this.unit = unit;
    this.ofReference = ofReference;
    this.ofTarget = ofTarget;
    this.isReferenceBrain = isReferenceBrain;
    this.isTargetBrain = isTargetBrain;
    this.isCutOut = isReferenceBrain !== isTargetBrain && head.size > LEAST_HEAD * brain.size;
  }
}

/** Whether an image shows a brain that was cut out of its head. */
function isBrain(content: Content, other: Content, unit: f64): bool {
  if (!content.isWhole()) return false;
  if (unit === 1) return content.size < LARGEST_BRAIN;
  return content.size < (other.isWhole() ? HEAD : 1) * other.size;
}
