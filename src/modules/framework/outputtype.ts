import type { ParameterItem } from "./description.js";

/**
 * The voxel types that users can choose for results, with their names in the processing library.
 */
const typeNames = {
  UChar: "uchar",
  Short: "short",
  Int: "int32",
  Float: "float",
  Double: "double",
};

export type OutputType = keyof typeof typeNames;

/** A parameter that offers these voxel types and the input's own. */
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

/**
 * The library's `datatype` for a choice. Any choice outside `types` gives -1, the input's own type.
 */
export function getDataType(choice: unknown, types: OutputType[]): string | -1 {
  const type = types.find((candidate) => candidate === choice);
  return type ? typeNames[type] : -1;
}
