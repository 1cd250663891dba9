import type { ParameterItem } from "../framework/description.js";

const axes = ["i", "j", "k", "t"] as const;

type Role = "Start" | "End" | "Step";
type Axis = (typeof axes)[number];

/** The three axes of voxels, each with its index in the image's dimensions. */
export const voxelAxes = [...axes.slice(0, 3).entries()] as [number, "i" | "j" | "k"][];

/** A slider for one edge of a box of voxels, or for the step inside it: `i0`, `i1` and `di`. */
export function getBoxParam(
  axis: Axis,
  role: Role,
  range: Pick<ParameterItem, "low" | "high"> & { default: number },
): ParameterItem {
  const place = axes.indexOf(axis);
  const varname = { Start: `${axis}0`, End: `${axis}1`, Step: `d${axis}` }[role];
  const priority = { Start: 3 * place + 1, End: 3 * place + 2, Step: 20 + place }[role];
  return {
    name: `${axis.toUpperCase()}-${role}`,
    description: `The ${role} along the ${axis} axis.`,
    priority,
    advanced: axis === "t" || role === "Step",
    gui: "slider",
    varname,
    type: "int",
    ...range,
  };
}
