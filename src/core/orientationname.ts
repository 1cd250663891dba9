/**
 * Names such as "LPS" tell for each axis of an image, or of other places, in which direction of the
 * patient it leads.
 */

/** For each of the patient's axes the directions along it and against it. */
export const directions = ["RL", "AP", "SI"];

/** The patient's axis on which a direction lies. */
export function axisOf(direction: string): number {
  return directions.findIndex((pair) => pair.includes(direction));
}

export function isOrientation(name: unknown): name is string {
  return typeof name === "string" && [...name].map(axisOf).toSorted().join("") === "012";
}
