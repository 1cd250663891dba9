/** What belongs to a series must be of its size: the processing library would only say that it fails. */
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { QivWebMatrix } from "../../dataobjects/qivweb_matrix.js";

/** One weight for each frame, or none at all. */
export function checkWeights(weights: QivWebMatrix | null, frames: number): void {
  const count = weights?.getDataArray().length ?? frames;
  if (count !== frames)
    throw new Error(`There must be one weight for each of the ${frames} frames, not ${count}.`);
}

export function checkRegressors(regressors: QivWebMatrix, frames: number): void {
  const [rows] = regressors.getDimensions();
  if (rows !== frames)
    throw new Error(
      `There must be one row of regressors for each of the ${frames} frames, not ${rows}.`,
    );
}

/** `what` names the other image: "mask", for example. */
export function checkGrid(series: QivWebImage, other: QivWebImage, what: string): void {
  const [size, found] = [series, other].map((image) => image.getDimensions().slice(0, 3));
  if (size.some((count, axis) => count !== found[axis]))
    throw new Error(
      `The ${what} has ${found.join(" × ")} voxels, but the image has ${size.join(" × ")}.`,
    );
  // Left would lie on right.
  const [way, otherWay] = [series, other].map((image) => image.getOrientationName());
  if (way !== otherWay)
    throw new Error(`The voxels of the ${what} run ${otherWay}, but those of the image ${way}.`);
}
