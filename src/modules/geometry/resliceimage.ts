/*
 * Reslices an image onto the grid of a reference image through one to three chained
 * transformations. The constructor picks where a panel finds its image, and `createDescription`
 * reads that choice when it lists the inputs. `directInvokeAlgorithm` collects images and
 * transformations, derives the output grid from the reference, and leaves the work to the WASM
 * library inside `makeOutput`. An optional grid is drawn into the image before it is resliced.
 */
import { QivWebBaseTransformation } from "../../dataobjects/qivweb_basetransformation.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { chainTransformations } from "../../dataobjects/transformationchain.js";
import {
  BaseModule,
  type ModuleDescription,
  type NamedObjects,
  type ParameterChange,
  type ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import type { ViewerHint, ViewerLayer } from "../framework/description.js";
import { getResliceParams, suitableInterpolation } from "../framework/interpolationparam.js";

export class ResliceImageModule extends BaseModule {
  override name = "resliceImage";
  /** Where a panel takes the image to reslice from. */
  targetGUIInput: ViewerLayer = "image";
  targetGUIViewer: ViewerHint = "viewer2";

  /** With the mode "overlay" or "single" a panel reslices the overlay of the first viewer. */
  constructor(mode = "") {
    // The field defaults above are set as soon as `super()` returns, so the assignments below have
    // to come after it to replace them.
    super();
    // Any other mode, the empty default included, keeps "image" and "viewer2".
    if (mode !== "overlay" && mode !== "single") return;
    this.targetGUIInput = "overlay";
    this.targetGUIViewer = "viewer1";
  }

  override createDescription(): ModuleDescription {
    return {
      name: "Reslice Image",
      description: "Reslices an existing image to match a reference and a transformation",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Reslice",
      shortname: "rsl",
      inputs: [
        {
          type: "image",
          name: "Image to Reslice",
          description: "Load the image to reslice",
          varname: "input",
          shortname: "i",
          required: true,
          guiviewertype: this.targetGUIInput,
          guiviewer: this.targetGUIViewer,
          colortype: "Orange",
        },
        {
          type: "image",
          name: "Reference Image",
          description: "Load the reference image (if not specified use input)",
          varname: "reference",
          shortname: "r",
          required: false,
          guiviewertype: "image",
          guiviewer: "viewer1",
        },
        {
          type: "transformation",
          name: "Reslice Transform",
          description: "Load the transformation used to reslice the image",
          varname: "xform",
          shortname: "x",
          required: true,
          guiviewer: "current",
        },
        ...baseutils.getFurtherTransformationInputs(),
      ],
      outputs: [
        {
          type: "image",
          name: "Output Image",
          description: "Save the resliced image",
          varname: "output",
          shortname: "o",
          required: false,
          guiviewertype: "overlay",
          guiviewer: "viewer1",
          colortype: "Orange",
          extension: ".nii.gz",
        },
      ],
      params: [
        ...getResliceParams(),
        {
          name: "Add Grid",
          description: "If true adds a grid overlay to the image",
          priority: 37,
          advanced: true,
          gui: "check",
          varname: "addgrid",
          type: "boolean",
          default: false,
        },
        {
          name: "Grid Spacing",
          description: "If add grid is true this controls the grid spacing",
          priority: 38,
          advanced: true,
          gui: "slider",
          varname: "gridgap",
          type: "int",
          default: 8,
          lowbound: 4,
          highbound: 16,
        },
        {
          name: "Grid Intensity",
          description:
            "If add grid is true this controls the intensity of the grid (as a function of the maximum image intensity)",
          priority: 39,
          advanced: true,
          gui: "slider",
          varname: "gridvalue",
          type: "float",
          default: 0.5,
          lowbound: 0.1,
          highbound: 2.0,
          step: 0.1,
        },
        baseutils.getDebugParam(),
      ],
    };
  }

  protected override fitParameters(inputs: NamedObjects | null): Record<string, ParameterChange> {
    const image = this.findInput(QivWebImage, "input", inputs);
    // Just the default of the interpolation follows the image. Without an image nothing is
    // changed.
    return image ? { interpolation: { default: suitableInterpolation(image) } } : {};
  }

  /**
   * Only a change between labels and intensities counts as new. Otherwise the interpolation that
   * the user has chosen stays.
   */
  protected override isNewInput(inputs: NamedObjects | null): boolean {
    return this.hasNewDefaults(inputs);
  }

  override async directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    const input = this.findInput(QivWebImage);
    // The order of the names is the order in which the transformations enter the chain.
    const registered = ["xform", "xform2", "xform3"].map((name) =>
      this.findInput(QivWebBaseTransformation, name),
    );
    // The second and third transformations may be absent, but the first may not. The check comes
    // before any work, and as the method is async the caller gets a rejected promise.
    if (!input || !registered[0]) throw new Error("Either no image or no transformation specified");
    // Without a reference the input serves as its own, so the output keeps the input's grid and
    // orientation.
    const reference = this.findInput(QivWebImage, "reference") ?? input;
    const transformation = chainTransformations(registered, reference, input);
    // The output grid comes from the reference, not from the input. `slice(0, 3)` keeps the
    // spatial axes: dimensions of 91, 109, 91, 200 become 91, 109, 91, so the frames of a
    // reference with several don't enter the grid.
    const parameters = {
      spacing: reference.getSpacing().slice(0, 3),
      dimensions: reference.getDimensions().slice(0, 3),
      datatype: this.parseBoolean(vals.forcefloat) ? "float" : "-1",
      backgroundValue: this.parseNumber(vals.backgroundvalue),
      interpolation: this.parseInteger(vals.interpolation),
    };
    await this.makeOutput(vals, (library) => {
      // A separate variable lets the version with the grid take the place of the input below
      // without reassigning `input`.
      let image = input;
      if (this.parseBoolean(vals.addgrid)) {
        console.log("oooo adding grid overlay first");
        const grid = {
          gap: this.parseInteger(vals.gridgap),
          value: this.parseNumber(vals.gridvalue),
        };
        // The grid goes in before reslicing, so the transformation bends its lines along with the
        // image and makes the deformation visible. Drawn afterwards, the lines would stay
        // straight.
        image = library.addGridToImageWASM(input, grid, vals.debug);
      }
      const output = library.resliceImageWASM(image, transformation, parameters, vals.debug);
      // The voxels now lie on the reference's grid, so the orientation has to come from the
      // reference too. That of the input would describe other axes whenever the two differ.
      output.copyOrientationInfo(reference);
      return output;
    });
  }
}
