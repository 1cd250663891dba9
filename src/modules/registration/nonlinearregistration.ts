/*
 * Offers the settings of a registration that bends the image and turns their values into one or
 * two library calls. The inherited `directInvokeAlgorithm` fetches the inputs, cuts them to single
 * frames and calls `register`. That picks a start with `chooseStart`, may improve it by a linear
 * search, and hands the outcome to the non-linear search as its starting point. The spacing of the
 * control points is the one setting that is fitted to the reference image.
 */
import type { QivWebBaseTransformation } from "../../dataobjects/qivweb_basetransformation.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type {
  ModuleDescription,
  NamedObjects,
  ParameterChange,
  ParameterValues,
  ProcessingLibrary,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import { fitPointSpacing, type PointSpacing } from "./controlpoints.js";
import { getHeaderParam, RegistrationModule } from "./registrationmodule.js";
import { chooseStart } from "./registrationstart.js";

/**
 * Both the `cps` slider and `fitParameters` begin from this range, so the usual and the fitted
 * values can't drift apart.
 */
const usualSpacing: PointSpacing = { default: 20, low: 1, high: 60 };

/**
 * Runs a linear registration first, unless its mode is "None", and then one that bends the image.
 */
export class NonLinearRegistrationModule extends RegistrationModule {
  override name = "nonlinearRegistration";

  override createDescription(): ModuleDescription {
    const description: ModuleDescription = {
      name: "Non-Linear Registration",
      description:
        "Runs non-linear registration using a reference image, target image, and a transformation specified as a transformation. Returns a transformation.",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Run",
      shortname: "nlr",
      inputs: baseutils.getRegistrationInputs(),
      outputs: baseutils.getRegistrationOutputs(),
      params: [
        ...baseutils.getRegistrationParams(),
        baseutils.getLinearMode("linearmode", "", "Affine"),
        {
          name: "CP Spacing",
          description: "Control Point spacing of the underlying Bspline-FFD Registration",
          priority: 10,
          advanced: false,
          gui: "slider",
          varname: "cps",
          type: "float",
          ...usualSpacing,
        },
        {
          name: "Append Mode",
          description: "If true (default), grids are chained",
          priority: 10,
          advanced: false,
          gui: "check",
          varname: "append",
          type: "boolean",
          default: true,
        },
        {
          name: "CPS Rate",
          description: "Control Point spacing rate of the underlying Bspline-FFD Registration",
          priority: 100,
          advanced: true,
          gui: "slider",
          varname: "cpsrate",
          type: "float",
          default: 2.0,
          low: 1.0,
          high: 3.0,
        },
        {
          name: "Smoothness",
          description: "Extra regularization smoothness term weight",
          priority: 12,
          advanced: false,
          gui: "slider",
          varname: "lambda",
          type: "float",
          default: 0.001,
          low: 0.0,
          high: 1.0,
        },
        getHeaderParam(),
      ],
    };
    // The `debug` entry comes with a helper's list and isn't written out above, so its default is
    // changed once the list is assembled.
    baseutils.setParamDefaultValue(description.params, "debug", true);
    return description;
  }

  /**
   * Without a reference the result names no parameter, so there is no fitted spacing to apply.
   */
  protected override fitParameters(inputs: NamedObjects | null): Record<string, ParameterChange> {
    const reference = this.findInput(QivWebImage, "reference", inputs);
    return reference ? { cps: fitPointSpacing(usualSpacing, reference) } : {};
  }

  /** Another head of the same size leaves the panel's values as they are. */
  protected override isNewInput(inputs: NamedObjects | null): boolean {
    return this.hasNewDefaults(inputs);
  }

  protected override register(
    reference: QivWebImage,
    target: QivWebImage,
    given: QivWebBaseTransformation | null,
    vals: ParameterValues,
    library: ProcessingLibrary,
  ): QivWebBaseTransformation {
    const search = this.getSearchParameters(vals);
    const mode = baseutils.getLinearModeCode(vals.linearmode);
    const useheader = this.parseBoolean(vals.useheader);
    // `placing` keeps `centeronrefonly` and `anyside`, which tell the linear search how far to
    // rely on `initial`. The non-linear call gets neither of them.
    const { initial, ...placing } = chooseStart(reference, target, given, useheader);
    let start = initial;
    // The code is negative for "None". Then `start` stays what `chooseStart` gave, which may be 0
    // for no transformation.
    if (mode >= 0) {
      // The result becomes the start of the next search, so it has to be a transformation, hence
      // `return_vector: false`.
      const parameters = { ...search, ...placing, mode, return_vector: false };
      start = library.runLinearRegistrationWASM(
        reference,
        target,
        initial,
        parameters,
        search.debug,
      );
      // The second part takes about twice as long.
      this.onProgress?.(1 / 3);
    }
    // The library's names differ from those of the panel: `append` becomes `appendmode`. With
    // untouched defaults `cpsrate` is 2 and `lambda` is 0.001.
    const parameters = {
      ...search,
      cps: this.parseNumber(vals.cps),
      appendmode: this.parseBoolean(vals.append),
      cpsrate: this.parseNumber(vals.cpsrate),
      lambda: this.parseNumber(vals.lambda),
    };
    // The target goes in as it was, not resliced by the linear result. That result reaches this
    // search through `start` alone, so leaving it out would lose the first part's work.
    return library.runNonLinearRegistrationWASM(reference, target, start, parameters, search.debug);
  }
}
