import type { VoxelArray } from "../../core/types.js";
import { rangeOf } from "../../core/voxelblocks.js";
import { deriveImage } from "../../dataobjects/derivedimage.js";
import { createLinearTransformation } from "../../dataobjects/qiv_transformationutil.js";
import type { QivWebBaseTransformation } from "../../dataobjects/qivweb_basetransformation.js";
import type { QivWebDataObject } from "../../dataobjects/qivweb_dataobject.js";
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
import { runTasks } from "../framework/tasks.js";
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

  override async directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    const target = this.getInput(QivWebImage, "target");
    const reference = this.findInput(QivWebImage, "reference") ?? target;
    const still = imagesmoothreslice.imageExtractFrame(reference, this.parseInteger(vals.refno));
    const parts = divide(target);
    if (parts.length === 1) return this.correct(still, target, vals);

    const motion = new QivWebDataObjectCollection();
    const resliced = deriveImage(target);
    const [x, y, z, frames] = target.getDimensions();
    const found: QivWebDataObject[] = [];
    let done = 0;
    await runTasks(
      parts.length,
      (part) => ({
        module: new MotionCorrectionModule(),
        inputs: { reference: still, target: extractFrames(target, parts[part]) },
        parameters: { ...vals, refno: 0 },
      }),
      (outputs, part) => {
        const [first, end] = parts[part];
        const items = (outputs.output as QivWebDataObjectCollection).getItems();
        items.forEach(({ data }, frame) => (found[first + frame] = data!));
        resliced.voxels.set((outputs.resliced as QivWebImage).voxels, first * x * y * z);
        done += end - first;
        this.onprogress?.(done / frames);
      },
    );
    found.forEach((transformation, frame) => motion.addItem(transformation, { frame }));
    Object.assign(this.outputs, { output: motion, resliced });
  }

  /** Frame after frame. */
  private correct(still: QivWebImage, target: QivWebImage, vals: ParameterValues): Promise<void> {
    return this.makeOutput(vals, (library) => {
      const motion = this.registerFrames(still, target, vals, library);
      // Should reslicing fail, the transformations are there all the same.
      this.outputs.output = motion;
      const resliced = deriveImage(target);
      resliceFrames(
        library,
        target,
        resliced,
        { interpolation: 3 },
        (frame) => motion.getItemData(frame) as QivWebBaseTransformation,
      );
      this.outputs.resliced = resliced;
      return motion;
    });
  }

  /** The transformation of each frame, from the still one's millimetres to its own. */
  private registerFrames(
    still: QivWebImage,
    target: QivWebImage,
    vals: ParameterValues,
    library: ProcessingLibrary,
  ): QivWebDataObjectCollection {
    const motion = new QivWebDataObjectCollection();
    let last = createLinearTransformation();
    for (let frame = 0; frame < target.getDimensions()[3]; frame++) {
      const moved = imagesmoothreslice.imageExtractFrame(target, frame);
      if (isBlank(moved.voxels)) {
        console.log(`---- Frame ${frame} is blank: it moves as the one before.`);
      } else {
        last = this.register(still, moved, null, { ...vals, debug: frame === 1 }, library);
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
}

type Stretch = [first: number, end: number];

/** Few enough that all cores have work to the end. */
const framesAtOnce = 4;

function isBlank(volume: VoxelArray): boolean {
  const [darkest, brightest] = rangeOf(volume);
  return darkest === brightest;
}

/** Cuts a series where frames can be corrected without those before: a blank one needs these. */
function divide(series: QivWebImage): Stretch[] {
  const [x, y, z, frames] = series.getDimensions();
  const volume = (frame: number) =>
    series.voxels.subarray(frame * x * y * z, (frame + 1) * x * y * z);
  const parts: Stretch[] = [];
  for (let first = 0; first < frames;) {
    let end = Math.min(first + framesAtOnce, frames);
    while (end < frames && isBlank(volume(end))) end++;
    parts.push([first, end]);
    first = end;
  }
  return parts;
}

function extractFrames(series: QivWebImage, [first, end]: Stretch): QivWebImage {
  const [x, y, z] = series.getDimensions();
  const part = deriveImage(series, { numframes: end - first, numcomponents: 1 });
  part.voxels.set(series.voxels.subarray(first * x * y * z, end * x * y * z));
  return part;
}
