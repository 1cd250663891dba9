/*
 * Builds a linear transformation from slider values, without a search, and reslices the target
 * with it. The sliders start from images laid centre on centre, or from the orientation in the
 * headers if the images are oriented differently. In that second case two transformations are
 * combined: the sliders move the reference on its own grid, and the header then leads on to the
 * target.
 */
import * as transformationutil from "../../dataobjects/qiv_transformationutil.js";
import { joinGrids } from "../../dataobjects/qivweb_basetransformation.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { QivWebLinearTransformation } from "../../dataobjects/qivweb_lineartransformation.js";
import {
  BaseModule,
  type ModuleDescription,
  type ParameterItem,
  type ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import { getInterpolationParam } from "../framework/interpolationparam.js";

/**
 * The letters go into the labels and, in lower case, into the parameter names that
 * getTransformation reads.
 */
const axes = ["I", "J", "K"];

/**
 * Derives the parameter's name from its label: "Shift I (vx)" becomes "shifti" and "Rotate J"
 * becomes "rotatej". Each replacement works once, so a label with a further space would keep it in
 * the name.
 */
function slider(name: string, description: string, priority: number): ParameterItem {
  return {
    name,
    description,
    priority,
    advanced: false,
    gui: "slider",
    varname: name.toLowerCase().replace(" (vx)", "").replace(" ", ""),
    type: "float",
    default: 0.0,
    low: -90.0,
    high: 90.0,
    step: 0.1,
  };
}

/**
 * Lays one image onto another by sliders. With all of them in the middle the centres of both images
 * coincide.
 */
export class ManualRegistrationModule extends BaseModule {
  override name = "manualRegistration";

  /**
   * Priorities run from 10 to 12 for the shifts and from 13 to 15 for the rotations. The scale
   * borrows the common slider but needs its own range, because its resting value is 100 and not 0.
   */
  override createDescription(): ModuleDescription {
    return {
      name: "Manual Registration",
      description: "This algorithm performes manual image registration",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Apply",
      shortname: "mrg",
      inputs: baseutils.getRegistrationInputs(false),
      outputs: baseutils.getRegistrationOutputs(),
      params: [
        ...axes.map((axis, i) =>
          slider(`Shift ${axis} (vx)`, `${axis} - translation (voxels)`, 10 + i),
        ),
        ...axes.map((axis, i) => slider(`Rotate ${axis}`, `${axis} - rotation`, 13 + i)),
        {
          ...slider("Scale", "Scale Factor", 16),
          default: 100.0,
          low: 66.0,
          high: 133.0,
          step: 1.0,
        } as ParameterItem,
        {
          name: "Use Header",
          description: "use header orientation for initial rotation matrix",
          priority: 9,
          advanced: true,
          gui: "check",
          varname: "useheader",
          type: "boolean",
          default: true,
        },
        {
          ...getInterpolationParam(
            "Which type of interpolation to use (3 = cubic, 1 = linear, 0 = nearest-neighbor)",
            12,
          ),
          advanced: true,
        },
        baseutils.getDebugParam(),
      ],
    };
  }

  override directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    const reference = this.getInput(QivWebImage, "reference");
    const target = this.getInput(QivWebImage, "target");
    const transformation = this.getTransformation(reference, target, vals);
    // Keep the transformation even if reslicing fails.
    this.outputs.output = transformation;
    return this.makeOutput(vals, (library) => {
      // Puts the target on the grid of the reference, with the interpolation that the user chose.
      this.outputs.resliced = baseutils.resliceRegistrationOutput(
        library,
        reference,
        target,
        transformation,
        this.parseInteger(vals.interpolation),
      );
      return transformation;
    });
  }

  /** The transformation from the reference's millimetres to those of the target. */
  private getTransformation(
    reference: QivWebImage,
    target: QivWebImage,
    vals: ParameterValues,
  ): QivWebLinearTransformation {
    // The sliders count voxels of the reference, but the transformation works in millimetres. A
    // shift of 10 with voxels of 1.5 mm gives 15 mm.
    const spacing = reference.getSpacing();
    const shifts = [vals.shifti, vals.shiftj, vals.shiftk].map(
      (shift, axis) => this.parseNumber(shift) * spacing[axis],
    );
    const others = [vals.rotatei, vals.rotatej, vals.rotatek, vals.scale];
    // The order is fixed: three shifts, three rotations, then the scale.
    const parameters = [...shifts, ...others.map((value) => this.parseNumber(value))];

    // If both orientations have the same name, the header is left out even when "Use Header" is
    // on.
    const isTurned = reference.getOrientationName() !== target.getOrientationName();
    const header =
      isTurned && this.parseBoolean(vals.useheader)
        ? transformationutil.computeHeaderTransformation(reference, target)
        : null;
    // The header's transformation already leads from centre to centre. Then the sliders move the
    // reference on its own grid.
    const grid = header ? reference : target;
    const manual = transformationutil.createLinearTransformation(1);
    // Without the header, the centre of the reference goes to the centre of the target. With it,
    // both grids are that of the reference, so sliders at rest move nothing and the centres aren't
    // aligned twice.
    manual.setShifts(reference.getDimensions(), spacing, grid.getDimensions(), grid.getSpacing());
    manual.setParameterVector(parameters, { scale: true });
    // These are the two images being joined, even if the sliders worked on the grid of the
    // reference alone.
    manual.joinedGrids = joinGrids(reference, target);
    // The sliders' part comes first, as it stays on the reference. The header's part then leads to
    // the target.
    return header ? transformationutil.computeCombinedTransformation(manual, header) : manual;
  }
}
