/** Inputs, outputs and parameters of the modules that register two images. */
import type { QivWebBaseTransformation } from "../../dataobjects/qivweb_basetransformation.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { chainTransformations } from "../../dataobjects/transformationchain.js";
import type { dovozavadi_wrapper } from "../../wasm/dovozavadi_wrapper.js";
import { getDebugParam } from "./descriptionitems.js";
import type { InputItem, OutputItem, ParameterItem } from "./description.js";

/**
 * Builds a new list on each call, so a caller may add to it or change an item without touching
 * another module's list. Reference and target are required and keep their order here; the initial
 * transformation, if wanted, comes third.
 */
export function getRegistrationInputs(useInitial = true): InputItem[] {
  const inputs: InputItem[] = [
    {
      type: "image",
      name: "Reference Image",
      description: "The reference image",
      varname: "reference",
      shortname: "r",
      required: true,
      guiviewer: "viewer1",
      guiviewerinput: "image",
    },
    {
      type: "image",
      name: "Target Image",
      description: "The image to register",
      varname: "target",
      shortname: "t",
      required: true,
      guiviewer: "viewer2",
      guiviewerinput: "image",
    },
  ];
  // With `useInitial` false the list ends after the two images, so a module that can't start from
  // a transformation doesn't offer one.
  if (useInitial) {
    inputs.push({
      type: "transformation",
      name: "Initial Xform",
      description: "The initial transformation (optional)",
      varname: "initial",
      required: false,
      guiviewer: "identity",
    });
  }
  return inputs;
}

/**
 * The transformation is the one required result. The resliced image is optional, which fits
 * `doreslice` in `getRegistrationParams` being off by default.
 */
export function getRegistrationOutputs(): OutputItem[] {
  return [
    {
      type: "transformation",
      name: "Output Transformation",
      description: "The output transformation",
      varname: "output",
      shortname: "o",
      required: true,
      extension: ".json",
    },
    {
      type: "image",
      name: "Resliced Image",
      description: "The resliced image",
      varname: "resliced",
      required: false,
      extension: ".nii.gz",
      guiviewer: "viewer1",
      guiviewertype: "overlay",
      colortype: "Orange",
    },
  ];
}

/**
 * Joins the parameters of the similarity measure with those of `getOptParams` at their usual
 * defaults. The priorities of both lists mesh: 1, 2, 4, 7, 100 and 101 stand here, 3, 5, 6, 8, 9
 * and 11 there, and 10 belongs to `getLinearMode`, so a new parameter should take a number that is
 * still free.
 */
export function getRegistrationParams(): ParameterItem[] {
  // Given twice to the parameter below: once as `fields`, and once as a copy in `restrictAnswer`,
  // so that a change to one list of the item doesn't reach the other.
  const bins = [16, 32, 64, 128, 256, 512, 1024];
  // The spellings have to agree with `getMetricCode`, which turns a name that it doesn't know into
  // the code for NMI without an error.
  const metrics = ["SSD", "CC", "MI", "NMI"];
  return [
    {
      name: "Reslice",
      description: "If true also output a resliced targed image using the current transform",
      priority: 100,
      advanced: true,
      gui: "check",
      varname: "doreslice",
      type: "boolean",
      default: false,
    },
    {
      name: "Normalize",
      description: "If true normalize input intensities by saturating using cumulative histogram",
      priority: 101,
      advanced: true,
      gui: "check",
      varname: "norm",
      type: "boolean",
      default: true,
    },
    {
      name: "Int Scale",
      description: "Determines the intensity scaling post image normalization",
      priority: 1,
      advanced: true,
      gui: "slider",
      varname: "intscale",
      type: "int",
      default: 1,
      low: 1,
      high: 4,
    },
    {
      name: "Number of Bins",
      description: "Number of bins in joint histogram",
      priority: 2,
      advanced: true,
      gui: "slider",
      varname: "numbins",
      type: "int",
      default: 64,
      fields: bins,
      restrictAnswer: [...bins],
    },
    {
      name: "Smoothing",
      description: "Amount of image smoothing to perform",
      priority: 4,
      advanced: true,
      gui: "slider",
      varname: "imagesmoothing",
      type: "float",
      default: 1.0,
      low: 0.0,
      high: 4.0,
      step: 0.5,
    },
    {
      name: "Metric",
      description: "Metric to compare registration",
      priority: 7,
      advanced: true,
      gui: "dropdown",
      varname: "metric",
      type: "string",
      default: "NMI",
      fields: metrics,
      restrictAnswer: [...metrics],
    },
    ...getOptParams(),
  ];
}

/**
 * The keys are also the `varname`s of the parameters and the names that callers of `getOptParams`
 * may replace. A further default needs an entry here, a place in the destructuring and an item in
 * the returned list.
 */
const optimisationDefaults = {
  stepsize: 1.0,
  levels: 3,
  iterations: 10,
  resolution: 1.5,
  steps: 1,
};

/**
 * Parameters of the optimisation. `defaults` replaces some of the usual defaults; the others are
 * added to it.
 */
export function getOptParams(defaults: Partial<typeof optimisationDefaults> = {}): ParameterItem[] {
  // Fills the gaps in the caller's own object, so the object passed in holds all five values
  // afterwards. A 0 counts as not given: { stepsize: 0.25, levels: 0 } ends with step size 0.25, 3
  // levels, 10 iterations, resolution 1.5 and 1 step.
  for (const [name, value] of Object.entries(optimisationDefaults))
    defaults[name as keyof typeof optimisationDefaults] ||= value;
  // The cast holds because the loop above has given each of the five keys a value.
  const { stepsize, levels, iterations, resolution, steps } =
    defaults as typeof optimisationDefaults;
  // `getOptimizationCode` compares these names in lower case, so a renamed method must be renamed
  // there too, or it is run as ConjugateGradient.
  const methods = ["HillClimb", "GradientDescent", "ConjugateGradient"];
  return [
    {
      name: "Optimization",
      description: "Optimization Method",
      priority: 5,
      advanced: true,
      gui: "dropdown",
      varname: "optimization",
      type: "string",
      default: "ConjugateGradient",
      fields: methods,
      restrictAnswer: [...methods],
    },
    {
      name: "Step Size",
      description: "Step size for gradient computation",
      priority: 6,
      advanced: true,
      gui: "slider",
      varname: "stepsize",
      type: "float",
      default: stepsize,
      low: 0.125,
      high: 4.0,
    },
    {
      name: "Levels",
      description: "Number of levels in multiresolution optimization",
      priority: 3,
      advanced: false,
      gui: "slider",
      varname: "levels",
      type: "int",
      default: levels,
      low: 1,
      high: 4,
    },
    {
      name: "Iterations",
      description: "Number of iterations (per level and step)",
      priority: 9,
      advanced: false,
      gui: "slider",
      varname: "iterations",
      type: "int",
      default: iterations,
      low: 1,
      high: 32,
    },
    {
      name: "Resolution",
      description: "Factor to reduce the resolution prior to registration",
      priority: 11,
      advanced: false,
      gui: "slider",
      varname: "resolution",
      type: "float",
      default: resolution,
      low: 1.0,
      high: 5.0,
      step: 0.25,
    },
    getDebugParam(),
    {
      name: "Steps",
      description: "Number of steps in multiresolution optimization",
      priority: 8,
      advanced: true,
      gui: "slider",
      varname: "steps",
      type: "int",
      default: steps,
      low: 1,
      high: 4,
    },
  ];
}

/** A parameter that offers the linear models; with the name "linearmode" also "None". */
export function getLinearMode(name = "Mode", prefix = "", defaultMode = "Rigid"): ParameterItem {
  // Made anew in each call, so that the "None" added below stays out of the lists of other
  // modules.
  const modes = ["Rigid", "Similarity", "Affine9", "Affine"];
  // The name is compared exactly, before it is put into lower case for `varname`. "LinearMode"
  // would therefore get the same `varname` as "linearmode", but not the extra choice.
  if (name === "linearmode") modes.push("None");
  return {
    name,
    description: `${prefix}registration mode, one of [ ${modes.join(" ")} ]`,
    priority: 10,
    advanced: false,
    gui: "dropdown",
    varname: name.toLowerCase(),
    type: "string",
    default: defaultMode,
    fields: modes,
    restrictAnswer: [...modes],
  };
}

/**
 * The library's number for an optimisation method. Here and below, unknown names count as the
 * default.
 */
export function getOptimizationCode(name?: unknown): number {
  // ConjugateGradient isn't listed, since it is the fallback 2. "GradientDescent" gives 1 in any
  // mix of cases, and a missing name becomes the text "undefined" and gives 2.
  const codes = new Map([["hillclimb", 0], ["gradientdescent", 1]]); // prettier-ignore
  return codes.get(String(name).toLowerCase()) ?? 2;
}

/**
 * NMI is the fallback 3, the same as the default of the `metric` parameter. "cc" is put into upper
 * case and gives 1.
 */
export function getMetricCode(name?: unknown): number {
  const codes = new Map([["SSD", 0], ["CC", 1], ["MI", 2]]); // prettier-ignore
  return codes.get(String(name).toUpperCase()) ?? 3;
}

/**
 * Rigid is the fallback 0, so a misspelt mode runs as a rigid registration. "None" has the code
 * -1, and a caller must not take it for an unknown name.
 */
export function getLinearModeCode(name?: unknown): number {
  const codes = new Map([["similarity", 1], ["affine9", 2], ["affine", 3], ["none", -1]]); // prettier-ignore
  return codes.get(String(name).toLowerCase()) ?? 0;
}

/**
 * Brings the target onto the grid of the reference through the transformation. The processing
 * library must have started.
 */
export function resliceRegistrationOutput(
  library: Pick<typeof dovozavadi_wrapper, "resliceImageWASM">,
  reference: QivWebImage,
  target: QivWebImage,
  transformation: QivWebBaseTransformation,
  interpolation = 1,
  backgroundValue = 0.0,
): QivWebImage {
  // The order of the two images matters: the path leads from the reference to the target, because
  // the value of each voxel of the new grid is looked up in the target.
  const toTarget = chainTransformations([transformation], reference, target);
  // Only the three spatial sizes are taken, so the frames of a reference don't count: dimensions
  // of 64, 64, 30, 200 and 1 give a grid of 64 by 64 by 30. Masks and labels need `interpolation`
  // 0, since the default 1 would mix neighbouring labels into values that stand for none.
  const resliced = library.resliceImageWASM(target, toTarget, {
    spacing: reference.getSpacing().slice(0, 3),
    dimensions: reference.getDimensions().slice(0, 3),
    interpolation,
    backgroundValue,
  });
  // The values come from the target, but the voxels now lie on the grid of the reference, so the
  // orientation has to be that of the reference as well.
  resliced.copyOrientationInfo(reference);
  return resliced;
}
