import type { ParameterItem } from "../framework/description.js";

/**
 * Parameters that say how strongly labels follow their neighbours, and how long to search for the
 * best labels. `prefix` stands before names that other steps of a module may use too.
 */
export function getMarkovParams(
  smoothness: Pick<ParameterItem, "low" | "high"> & { default: number },
  prefix: "" | "MRF" = "",
): ParameterItem[] {
  return [
    {
      name: "Smoothness",
      description:
        "If > 0 then apply spatial regularization MRF model with this value as the weight",
      priority: 6,
      advanced: false,
      gui: "slider",
      varname: "smoothness",
      type: "float",
      ...smoothness,
    },
    {
      name: "MRF Convergence",
      description: "Convergence parameter for the MRF iterations",
      priority: 7,
      advanced: true,
      gui: "slider",
      varname: `${prefix.toLowerCase()}convergence`,
      type: "float",
      default: 0.2,
      low: 0.01,
      high: 0.5,
    },
    {
      name: `${prefix} Iterations`.trim(),
      description: "Number of MRF iterations",
      priority: 8,
      advanced: true,
      gui: "slider",
      varname: `${prefix.toLowerCase()}iterations`,
      type: "int",
      default: 8,
      low: 1,
      high: 20,
    },
    {
      name: "Internal Iterations",
      description: "Number of Internal iterations",
      priority: 100,
      advanced: true,
      gui: "slider",
      varname: "internaliterations",
      type: "int",
      default: 4,
      low: 1,
      high: 20,
    },
  ];
}
