import type { ParameterItem } from "./description.js";

/** The choices of voxel types for results, with the names that the processing library gives them. */
const typeNames = {
  UChar: "uchar",
  Short: "short",
  Int: "int32",
  Float: "float",
  Double: "double",
};

export type OutputType = keyof typeof typeNames;

/** A choice among these voxel types and the input's own. */
export function getOutputTypeParam(
  types: OutputType[],
  priority: number,
  advanced: boolean,
): ParameterItem {
  return {
    name: "Output Type",
    description: "Output Type",
    priority,
    advanced,
    gui: "dropdown",
    varname: "outtype",
    type: "string",
    default: "Same",
    fields: ["Same", ...types],
    restrictAnswer: ["Same", ...types],
  };
}

/** The library's `datatype` for a choice: -1, the input's own type, for all but `types`. */
export function getDataType(choice: unknown, types: OutputType[]): string | -1 {
  const type = types.find((candidate) => candidate === choice);
  return type ? typeNames[type] : -1;
}
