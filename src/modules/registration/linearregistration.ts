/*
 * Registers a target to a reference by a linear transformation. The base class supplies the search
 * parameters and calls for the registration, while this class chooses the start and the kind of
 * linear transformation. The search itself runs in the library.
 */
import type { QivWebBaseTransformation } from "../../dataobjects/qivweb_basetransformation.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type {
  ModuleDescription,
  ParameterValues,
  ProcessingLibrary,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import { getHeaderParam, RegistrationModule } from "./registrationmodule.js";
import { chooseStart } from "./registrationstart.js";

export class LinearRegistrationModule extends RegistrationModule {
  override name = "linearRegistration";

  override createDescription(): ModuleDescription {
    return {
      name: "Linear Registration",
      description:
        "Computes a linear registration between the reference image and target image. Returns a matrix transformation.",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Run",
      shortname: "lrg",
      inputs: baseutils.getRegistrationInputs(),
      outputs: baseutils.getRegistrationOutputs(),
      params: [
        ...baseutils.getRegistrationParams(),
        baseutils.getLinearMode("Mode"),
        getHeaderParam(),
      ],
    };
  }

  protected override register(
    reference: QivWebImage,
    target: QivWebImage,
    given: QivWebBaseTransformation | null,
    vals: ParameterValues,
    library: ProcessingLibrary,
  ): QivWebBaseTransformation {
    const useheader = this.parseBoolean(vals.useheader);
    // The starting transformation is an argument of its own in the library call. Whatever else
    // chooseStart returns belongs among the parameters, so it is split off here.
    const { initial, ...start } = chooseStart(reference, target, given, useheader);
    // Later entries win: what the start decides replaces a search parameter of the same name, and
    // the mode replaces both.
    const parameters = {
      ...this.getSearchParameters(vals),
      ...start,
      mode: baseutils.getLinearModeCode(vals.mode),
      return_vector: true,
    };
    // The transformation leads from the reference to the target, so the order of the images
    // matters.
    return library.runLinearRegistrationWASM(
      reference,
      target,
      initial,
      parameters,
      parameters.debug,
    );
  }
}
