/**
 * Orientation names such as "LPS". Each letter names the direction in the patient in which an axis
 * leads.
 */

/** The two directions of each of the patient's axes. */
export const directions = ["RL", "AP", "SI"];

/** The index of the patient's axis for a direction. */
export function axisOf(direction: string): number {
  return directions.findIndex((pair) => pair.includes(direction));
}

export function isOrientation(name: unknown): name is string {
  return typeof name === "string" && [...name].map(axisOf).toSorted().join("") === "012";
}
