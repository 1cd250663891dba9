/** Parts of descriptions that many modules share. Each call gives new records. */
import type {
  InputItem,
  OutputItem,
  ParameterItem,
  ViewerHint,
  ViewerLayer,
} from "./description.js";

/**
 * Priority 1000 puts the flag after parameters with lower numbers. `readValue` also takes numbers
 * for it, so a caller's 2 becomes true and 0 becomes false.
 */
export function getDebugParam(): ParameterItem {
  return {
    name: "Debug",
    description: "Toggles debug logging",
    priority: 1000,
    advanced: true,
    gui: "check",
    varname: "debug",
    type: "boolean",
    default: false,
  };
}

export function getRegressorInput(): InputItem {
  // Without `guiviewer`, users get no choice of where the panel takes this matrix from.
  return {
    type: "matrix",
    name: " Regressor",
    description: "The regressor matrix",
    varname: "regressor",
    shortname: "r",
  };
}

/**
 * An empty description gives the general text, while viewer and layer go into the item as they
 * are. The result is a new array, so a caller can push further inputs without changing another
 * module's list.
 */
export function getImageToImageInputs(
  description = "",
  guiviewer: ViewerHint = "viewer1",
  guiviewertype: ViewerLayer = "image",
): InputItem[] {
  return [
    {
      type: "image",
      name: "Input Image",
      description: description || "The image to be processed",
      varname: "input",
      shortname: "i",
      required: true,
      guiviewertype,
      guiviewer,
    },
  ];
}

/**
 * Unlike the inputs, this also accepts an empty viewer or layer and replaces it with "viewer1" or
 * "image", so the item has both fields in any case.
 */
export function getImageToImageOutputs(
  description = "",
  guiviewer: ViewerHint | "" = "viewer1",
  guiviewertype: ViewerLayer | "" = "image",
  addLog = false,
): OutputItem[] {
  const outputs: OutputItem[] = [
    {
      type: "image",
      name: "Output Image",
      description: description || "Save the output image",
      varname: "output",
      shortname: "o",
      required: true,
      guiviewertype: guiviewertype || "image",
      guiviewer: guiviewer || "viewer1",
      extension: ".nii.gz",
    },
  ];
  // The log goes in after the image, which keeps the image at index 0. It is optional here,
  // because `required` keeps its default of false.
  if (addLog) addLogOutput(outputs);
  return outputs;
}

/**
 * Appends to the caller's own array and returns nothing. A second call on the same list would add
 * another item with the key "logoutput".
 */
export function addLogOutput(outputs: OutputItem[], required = false): void {
  outputs.push({
    type: "text",
    name: "Results",
    description: "log file",
    varname: "logoutput",
    required,
    extension: ".qivtext",
  });
}

export function getMatrixToMatrixInputs(addWeights = false, description = ""): InputItem[] {
  const inputs: InputItem[] = [
    {
      type: "matrix",
      name: "Matrix",
      description:
        description || "The input data (matrix) to process. Rows=Frames, Columns=Series.",
      varname: "input",
      shortname: "i",
      required: true,
    },
  ];
  // The weights follow the matrix, at index 1, and are not required, so a module that asks for
  // them must also run without them.
  if (addWeights) {
    inputs.push({
      type: "vector",
      name: "Weights",
      description: "(Optional). The framewise weight vector",
      varname: "weight",
      shortname: "w",
      required: false,
    });
  }
  return inputs;
}

export function getMatrixToMatrixOutputs(description = ""): OutputItem[] {
  return [
    {
      type: "matrix",
      name: "Output Matrix",
      description: description || "The output matrix",
      varname: "output",
      shortname: "o",
      required: true,
      extension: ".matr",
    },
  ];
}

/** The place of a parameter in a list, -1 when it is not there. */
export function findParam(list: ParameterItem[], key: string): number {
  // The comparison is exact, including case, and the first of several equal keys wins.
  return list.findIndex(({ varname = "" }) => varname === key);
}

/**
 * Changes the item inside the given list, so call it on a list that the module owns. The value
 * isn't compared with the item's type, choices or range; the caller must pass one that fits.
 */
export function setParamDefaultValue(
  list: ParameterItem[],
  key: string,
  value: ParameterItem["default"],
): void {
  // For an unknown key the index is -1, which gives undefined, so the list stays as it was and a
  // message is logged instead of an error.
  const item = list[findParam(list, key)];
  if (item) item.default = value;
  else console.log("key ", key, "not found");
}

/** Inputs for a second and a third transformation. `endings` are added to their names. */
export function getFurtherTransformationInputs(endings = ["", ""]): InputItem[] {
  // `endings` needs two texts, since a missing one would appear as "undefined" in the name. With
  // [" (B)", " (C)"] the names are "Transformation 2 (B)" and "Transformation 3 (C)".
  return [
    {
      type: "transform",
      name: `Transformation 2${endings[0]}`,
      description: "The second transformation to combine with first",
      varname: "xform2",
      shortname: "y",
      required: false,
    },
    {
      type: "transform",
      name: `Transformation 3${endings[1]}`,
      description: "The third transformation to combine with first and second",
      varname: "xform3",
      shortname: "z",
      required: false,
    },
  ];
}

/** Parameters for a quick registration of heads to the template. */
export function getTemplateSearchParams(): ParameterItem[] {
  // Only "Levels" stands outside the folder "Advanced". The records are new on each call, so
  // `setParamDefaultValue` can adapt a default for one module alone.
  return [
    {
      name: "Resolution",
      description: "Factor to reduce the resolution prior to registration",
      priority: 1,
      advanced: true,
      gui: "slider",
      varname: "resolution",
      type: "float",
      default: 3.0,
      low: 1.0,
      high: 5.0,
    },
    {
      name: "Iterations",
      description: "Number of iterations (per level)",
      priority: 2,
      advanced: true,
      gui: "slider",
      varname: "iterations",
      type: "int",
      default: 5,
      low: 1,
      high: 32,
      step: 1,
    },
    {
      name: "Levels",
      description: "Number of levels in multiresolution optimization",
      priority: 3,
      advanced: false,
      gui: "slider",
      varname: "levels",
      type: "int",
      default: 2,
      low: 1,
      high: 4,
      step: 1,
    },
  ];
}

export function getMaskChoiceParam(choice: boolean): ParameterItem {
  // `choice` is only the default; a value from the caller still replaces it.
  return {
    name: "Output Mask",
    description: "If true output the mask",
    priority: 5,
    advanced: true,
    gui: "check",
    varname: "outputmask",
    type: "boolean",
    default: choice,
  };
}
