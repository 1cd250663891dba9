/*
 * Takes a single volume out of a series that may have several frames and components. The slider
 * values become a frame and a component, and these go either to the processing library or to the
 * script routine, which knows volumes by one running number. The ranges of the sliders follow the
 * dimensions of the image.
 */
import type { Dimensions } from "../../core/types.js";
import { deriveImage } from "../../dataobjects/derivedimage.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { imageExtractFrame } from "../../algorithms/filters/frameextraction.js";
import type {
  ModuleDescription,
  ParameterChange,
  ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import { SizeBoundModule } from "../framework/sizeboundmodule.js";

/**
 * Extracts one volume by its number. The script function leaves room for all components, but the
 * result has only one.
 */
function extractVolume(series: QivWebImage, volume: number): QivWebImage {
  const extracted = imageExtractFrame(series, volume);
  // With a single component there is no spare room, so the extracted image can be returned as it
  // is.
  if (extracted.getDimensions()[4] === 1) return extracted;
  const result = deriveImage(extracted, { numcomponents: 1 });
  // The wanted volume stands at the start of the extracted voxels. Without the cut, set would
  // throw a RangeError, because the source is longer than the result.
  result.voxels.set(extracted.voxels.subarray(0, result.voxels.length));
  return result;
}

export class ExtractFrameModule extends SizeBoundModule {
  override name = "extractFrame";
  /**
   * Indexes into the dimensions: 3 holds the frames and 4 the components, the same two that
   * getChanges reads.
   */
  protected override watched: [number, number] = [3, 4];

  override createDescription(): ModuleDescription {
    return {
      name: "Extract Frame",
      description: "This element will extract a single frame from a time-series.",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Extract",
      shortname: "fr",
      inputs: baseutils.getImageToImageInputs(),
      outputs: baseutils.getImageToImageOutputs(),
      params: [
        {
          name: "Frame",
          description: "Which frame in the time series to extract (fourth dimension)",
          priority: 1,
          advanced: false,
          gui: "slider",
          varname: "frame",
          type: "int",
          default: 0,
        },
        {
          name: "Component",
          description: "Which component to extract a frame from (fifth dimension)",
          priority: 2,
          advanced: true,
          gui: "slider",
          varname: "component",
          type: "int",
          default: 0,
        },
        {
          name: "UseWASM",
          description: "Use the processing library (default), or else the script routine",
          priority: 1001,
          advanced: true,
          gui: "check",
          varname: "usewasm",
          type: "boolean",
          default: true,
        },
        baseutils.getDebugParam(),
      ],
    };
  }

  /** The choices follow the number of frames and components. */
  protected override getChanges(dimensions: Dimensions): Record<string, ParameterChange> {
    // The upper limit is the last index counted from 0, but at least 1, so that low and high
    // differ. A series of 200 frames gives 0 to 199, and a single frame gives 0 to 1.
    const [, , , frames, components] = dimensions;
    return {
      frame: { low: 0, high: Math.max(frames - 1, 1) },
      component: { low: 0, high: Math.max(components - 1, 1) },
      usewasm: {},
      debug: {},
    };
  }

  override async directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    const frame = this.parseInteger(vals.frame);
    const component = this.parseInteger(vals.component);
    if (this.parseBoolean(vals.usewasm)) {
      return this.makeOutput(vals, (library) =>
        library.extractImageFrameWASM(this.getInput(QivWebImage), { frame, component }, vals.debug),
      );
    }
    console.log(`oooo invoking: extractFrame with vals ${JSON.stringify(vals)}`);
    if (vals.debug) console.log("oooo using the script routine");
    const series = this.getInput(QivWebImage);
    const frames = series.getDimensions()[3];
    // All frames of one component come before those of the next. With 10 frames, frame 3 of
    // component 2 is volume 3 + 2 * 10 = 23. A component that is not a number counts as 0.
    this.outputs.output = extractVolume(series, frame + (component || 0) * frames);
  }
}
