import { rangeOf } from "../../core/voxelblocks.js";
import { deriveImage } from "../../dataobjects/derivedimage.js";
import { createLinearTransformation } from "../../dataobjects/qiv_transformationutil.js";
import type { QivWebBaseTransformation } from "../../dataobjects/qivweb_basetransformation.js";
import { QivWebDataObjectCollection } from "../../dataobjects/qivweb_dataobjectcollection.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { QivWebLinearTransformation } from "../../dataobjects/qivweb_lineartransformation.js";
import * as imagesmoothreslice from "../../legacy/qiv_imagesmoothreslice.js";
import type {
  ModuleDescription,
  ParameterValues,
  ProcessingLibrary,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import { RegistrationModule } from "../registration/registrationmodule.js";
import { resliceFrames } from "./framewise.js";

/** Finds how the head has moved from frame to frame, and gives the series as if it had not. */
export class MotionCorrectionModule extends RegistrationModule {
  override name = "motionCorrection";

  override createDescription(): ModuleDescription {
    const params = baseutils.getRegistrationParams();
    const defaults = {
      numbins: 1024,
      metric: "CC",
      optimization: "HillClimb",
      stepsize: 0.125,
      iterations: 32,
      resolution: 1.01,
      steps: 4,
    };
    for (const [name, value] of Object.entries(defaults))
      baseutils.setParamDefaultValue(params, name, value);
    const [transformations, resliced] = baseutils.getRegistrationOutputs();
    return {
      name: "Motion Correction",
      description: "Runs motion correction",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Execute",
      shortname: "mot",
      inputs: baseutils.getRegistrationInputs(),
      outputs: [
        { ...transformations, type: "collection" },
        { ...resliced, required: true },
      ],
      params: [
        ...params,
        {
          name: "Reference Frame Number",
          description: "Frame number of reference image used for linear registration",
          priority: 12,
          advanced: false,
          gui: "slider",
          varname: "refno",
          type: "int",
          default: 0,
        },
      ],
    };
  }

  override directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    return this.makeOutput(vals, (library) => {
      const target = this.getInput(QivWebImage, "target");
      const reference = this.findInput(QivWebImage, "reference") ?? target;
      const refno = this.parseInteger(vals.refno);
      const motion = this.run_registrations(vals, reference, target, refno, library);
      // Should reslicing fail, the transformations are there all the same.
      this.outputs.output = motion;
      this.outputs.resliced = this.runReslice(target, motion, library);
      return motion;
    });
  }

  /** The transformation of each frame, from the reference's millimetres to its own. */
  run_registrations(
    vals: ParameterValues,
    reference: QivWebImage,
    target: QivWebImage,
    refno: number,
    library: ProcessingLibrary,
  ): QivWebDataObjectCollection {
    const still = imagesmoothreslice.imageExtractFrame(reference, refno);
    const frames = target.getDimensions()[3];
    const motion = new QivWebDataObjectCollection();
    let last = createLinearTransformation();
    for (let frame = 0; frame < frames; frame++) {
      const moved = imagesmoothreslice.imageExtractFrame(target, frame);
      const [darkest, brightest] = rangeOf(moved.voxels);
      if (darkest < brightest) {
        last = this.register(still, moved, null, { ...vals, debug: frame === 1 }, library);
      } else {
        console.log(`---- Frame ${frame} is blank: it moves as the one before.`);
      }
      if (frame % 25 === 0) {
        const parameters = last.getParameterVector({ scale: true }).join(" ");
        console.log(`++++ Done with frame ${frame} p=(${parameters})`);
      }
      motion.addItem(last, { frame });
    }
    return motion;
  }

  protected override register(
    reference: QivWebImage,
    target: QivWebImage,
    _initial: null,
    vals: ParameterValues,
    library: ProcessingLibrary,
  ): QivWebLinearTransformation {
    const parameters = {
      ...this.getSearchParameters(vals),
      mode: baseutils.getLinearModeCode(),
      return_vector: true,
    };
    return library.runLinearRegistrationWASM(reference, target, 0, parameters, parameters.debug);
  }

  runReslice(
    target: QivWebImage,
    motion: QivWebDataObjectCollection,
    library: ProcessingLibrary,
  ): QivWebImage {
    const resliced = deriveImage(target);
    resliceFrames(
      library,
      target,
      resliced,
      { interpolation: 3 },
      (frame) => motion.getItemData(frame) as QivWebBaseTransformation,
    );
    return resliced;
  }
}
