/*
 * Registers the frames of a series to one still frame and reslices them with the transformations
 * found. A series of at most four frames, none of them blank, is corrected directly. Any other is
 * cut into parts of up to four frames that are not blank, and a task runs this same module on each
 * part, which then takes the direct way. The results are put back by frame number, and a frame
 * that could not be registered takes over the movement of an earlier one.
 */
import type { VoxelArray } from "../../core/types.js";
import { rangeOf } from "../../core/voxelblocks.js";
import { deriveImage } from "../../dataobjects/derivedimage.js";
import { createLinearTransformation } from "../../dataobjects/qiv_transformationutil.js";
import type { QivWebBaseTransformation } from "../../dataobjects/qivweb_basetransformation.js";
import type { QivWebDataObject } from "../../dataobjects/qivweb_dataobject.js";
import {
  QivWebDataObjectCollection,
  type CollectionItem,
} from "../../dataobjects/qivweb_dataobjectcollection.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { QivWebLinearTransformation } from "../../dataobjects/qivweb_lineartransformation.js";
import { imageExtractFrame } from "../../algorithms/filters/frameextraction.js";
import { failureCodes, LibraryError } from "../../wasm/qiv_wrapperutils.js";
import type {
  ModuleDescription,
  ParameterValues,
  ProcessingLibrary,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import { runTasks } from "../framework/tasks.js";
import { RegistrationModule } from "../registration/registrationmodule.js";
import { startFromHeaders } from "../registration/registrationstart.js";
import { resliceFrames } from "./framewise.js";

/** Finds how the head has moved from frame to frame, and reslices the series as if it had not. */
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
    // The defaults are written into the list itself, which is why no result is used here.
    for (const [name, value] of Object.entries(defaults))
      baseutils.setParamDefaultValue(params, name, value);
    // The first output becomes a collection, because there is a transformation for each frame
    // instead of a single one.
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
    // Without a reference image the series serves as its own, and the still frame is one of its
    // frames.
    const reference = this.findInput(QivWebImage, "reference") ?? target;
    const refno = this.parseInteger(vals.refno);
    const still = imageExtractFrame(reference, refno);
    if (isBlank(still.voxels))
      throw new Error(
        `The reference frame ${refno} is blank: no other frame can be registered to it.`,
      );

    const frames = target.getDimensions()[3];
    // The numbers of the frames that are not blank, in rising order. If frame 2 of six is blank,
    // this is 0, 1, 3, 4, 5.
    const seen = [...Array(frames).keys()].filter((frame) => !isBlank(volumeOf(target, frame)));
    // Tasks must meet this condition, or they would start tasks of their own without end. They do,
    // because their parts have at most `framesAtOnce` frames and no blank ones. A short series
    // with a blank frame is corrected in parts too, since `correct` can't take such a frame.
    const isShort = frames <= framesAtOnce && seen.length === frames;
    return isShort
      ? this.correct(still, target, vals)
      : this.correctInParts(still, target, seen, vals);
  }

  /** Corrects the frames in tasks of a few, which run on all cores. Blank frames are not in `seen`. */
  private async correctInParts(
    still: QivWebImage,
    target: QivWebImage,
    seen: number[],
    vals: ParameterValues,
  ): Promise<void> {
    // The index is the frame number in the whole series. Blank and lost frames leave a hole, which
    // the last loop looks for.
    const found: QivWebDataObject[] = [];
    const resliced = deriveOnto(still, target);
    // Nine frames give three parts, of 4, 4 and 1 frames. If all frames are blank there are no
    // parts, and no task is started.
    const parts = Array.from({ length: Math.ceil(seen.length / framesAtOnce) }, (_, part) =>
      seen.slice(part * framesAtOnce, (part + 1) * framesAtOnce),
    );
    let done = 0;
    // A task gets the still frame alone as its reference, so `refno` has to be 0 there, whatever
    // number it had in the original image.
    await runTasks(
      parts.length,
      (part) => ({
        module: new MotionCorrectionModule(),
        inputs: { reference: still, target: extractFrames(target, parts[part]) },
        parameters: { ...vals, refno: 0, debug: part === 0 },
      }),
      (outputs, part) => {
        const items = (outputs.output as QivWebDataObjectCollection).getItems();
        // `n` is the position in the part and `frame` the number in the series. In the part 4, 5,
        // 7, 8 the item at position 2 belongs to frame 7.
        for (const [n, frame] of parts[part].entries()) {
          // The transformation that a task gives for a lost frame is not kept, because the loop
          // below fills the gap from the frames before it in the whole series, not just in the
          // part.
          if (!isLost(items[n])) found[frame] = items[n].data!;
          volumeOf(resliced, frame).set(volumeOf(outputs.resliced as QivWebImage, n));
        }
        done += parts[part].length;
        this.onProgress?.(done / seen.length);
      },
    );

    const motion = new QivWebDataObjectCollection();
    // Frames before the first registered one get this transformation, as they have no earlier
    // movement to take over.
    let last: QivWebDataObject = createLinearTransformation();
    for (let frame = 0; frame < target.getDimensions()[3]; frame++) {
      const isSeen = seen.includes(frame);
      // A blank frame was in no task, so its voxels are copied as they are.
      if (!isSeen) volumeOf(resliced, frame).set(volumeOf(target, frame));
      if (!found[frame]) tellOfGap(frame, isSeen ? "shows no head" : "is blank");
      // If frame 5 was registered but 6 and 7 were not, both get the transformation of frame 5.
      last = found[frame] ?? last;
      if (frame % 25 === 0) {
        const parameters = (last as QivWebLinearTransformation).getParameterVector({ scale: true });
        console.log(`++++ Done with frame ${frame} p=(${parameters.join(" ")})`);
      }
      motion.addItem(last, { frame });
    }
    Object.assign(this.outputs, { output: motion, resliced });
  }

  /** Corrects the frames one after the other. None of them may be blank. */
  private correct(still: QivWebImage, target: QivWebImage, vals: ParameterValues): Promise<void> {
    return this.makeOutput(vals, (library) => {
      const motion = new QivWebDataObjectCollection();
      let last = createLinearTransformation();
      for (let frame = 0; frame < target.getDimensions()[3]; frame++) {
        const moved = imageExtractFrame(target, frame);
        const options = { ...vals, debug: this.parseBoolean(vals.debug) && frame === 1 };
        const metadata: FrameMetadata = { frame };
        try {
          // If this throws, `last` keeps the transformation of the frame before, which is then
          // added for this frame as well.
          last = this.register(still, moved, null, options, library);
        } catch (error) {
          // A frame of noise can't be registered to a head.
          const isLost =
            error instanceof LibraryError && error.code === failureCodes.nothingInCommon;
          // Other errors are no matter of a single frame, so they end the whole run.
          if (!isLost) throw error;
          tellOfGap(frame, "shows no head");
          metadata.isLost = true;
        }
        motion.addItem(last, { ...metadata });
      }
      // Keep the transformations even if reslicing fails.
      this.outputs.output = motion;
      const resliced = deriveOnto(still, target);
      // The transformations are looked up by frame number, so the loop above must have added one
      // for each frame, lost ones included.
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

  protected override register(
    reference: QivWebImage,
    target: QivWebImage,
    _initial: null,
    vals: ParameterValues,
    library: ProcessingLibrary,
  ): QivWebLinearTransformation {
    // The search starts from the headers of the two images and not from the result of the frame
    // before, so a poor result is not handed on to the next frame.
    const { initial, centeronrefonly } = startFromHeaders(reference, target);
    // The entries after the spread win over search parameters of the same name.
    const parameters = {
      ...this.getSearchParameters(vals),
      centeronrefonly,
      mode: baseutils.getLinearModeCode(),
      return_vector: true,
    };
    return library.runLinearRegistrationWASM(
      reference,
      target,
      initial,
      parameters,
      parameters.debug,
    );
  }
}

/** Number of frames in a task. It is small, so that all cores have work to the end. */
const framesAtOnce = 4;

type FrameMetadata = {
  frame: number;
  /** Set if the frame could not be registered. */
  isLost?: true;
};

/**
 * An item without metadata counts as registered.
 */
const isLost = ({ metadata }: CollectionItem) =>
  Boolean((metadata as FrameMetadata | null)?.isLost);

function tellOfGap(frame: number, reason: string): void {
  console.log(`---- Frame ${frame} ${reason}, so it gets the movement of the frame before.`);
}

/**
 * The result is a view that shares the memory of the image. correctInParts depends on this when it
 * fills the resliced series by writing into its volumes.
 */
function volumeOf(image: QivWebImage, frame: number): VoxelArray {
  const [x, y, z] = image.getDimensions();
  return image.voxels.subarray(frame * x * y * z, (frame + 1) * x * y * z);
}

/**
 * The value itself doesn't matter: a frame of nothing but 7 is as blank as one of zeros.
 */
function isBlank(volume: VoxelArray): boolean {
  const [darkest, brightest] = rangeOf(volume);
  return darkest === brightest;
}

/**
 * An empty series of the same size as `series`, at the place and in the orientation of the still
 * frame.
 */
function deriveOnto(still: QivWebImage, series: QivWebImage): QivWebImage {
  // The orientation has to come from the still frame, because the frames are resliced to match it,
  // while size and frames are those of the series.
  const result = deriveImage(series);
  result.copyOrientationInfo(still);
  return result;
}

/**
 * Copies the chosen frames one after the other, in the given order: for 4, 5, 7 the third volume
 * of the result is frame 7. The list must not be empty, as its length is a divisor below.
 */
function extractFrames(series: QivWebImage, frames: number[]): QivWebImage {
  const part = deriveImage(series, { numframes: frames.length, numcomponents: 1 });
  const volume = part.voxels.length / frames.length;
  for (const [n, frame] of frames.entries())
    part.voxels.set(series.voxels.subarray(frame * volume, (frame + 1) * volume), n * volume);
  return part;
}
