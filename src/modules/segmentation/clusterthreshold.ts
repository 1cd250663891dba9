/*
 * Keeps the clusters of an image that pass an intensity threshold and a size limit, or numbers
 * them. For a new input, getChanges derives slider bounds from the intensity range and the
 * dimensions, and isNewInput decides when that is due by comparing with the dimensions stored from
 * the last call. A run parses the panel values, calls the library and gives the result to
 * makeOutput.
 */
import { forgetIntensities } from "../../dataobjects/derivedimage.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type {
  ModuleDescription,
  NamedObjects,
  ParameterChange,
  ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import { RangeBoundModule } from "../framework/rangeboundmodule.js";

/** The cluster size in voxels that panels start with. */
const usualSize = 100;

export class ClusterThresholdModule extends RangeBoundModule {
  override name = "clusterThreshold";
  /**
   * Starts with zeros, which no real image has as dimensions, so the first image counts as
   * resized.
   */
  private lastInputDimensions: number[] = [0, 0, 0, 0, 0];

  override createDescription(): ModuleDescription {
    // Threshold, frame and component have no bounds here because these depend on the image and
    // come from getChanges. The bounds and default of the size are likewise replaced there. The
    // highval of the size, 2147483647, is the largest signed 32-bit integer.
    return {
      name: "Cluster Threshold",
      description:
        "This element will separate an image into clusters and apply binary thresholding",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Threshold",
      shortname: "thr",
      inputs: baseutils.getImageToImageInputs(),
      outputs: baseutils.getImageToImageOutputs("The output image", "viewer1", "overlay"),
      params: [
        {
          name: "Threshold",
          description: "The value to threshold at (zero out voxels below threshold)",
          priority: 1,
          advanced: false,
          gui: "slider",
          varname: "threshold",
          type: "float",
          default: 1.0,
        },
        {
          name: "Cluster Size",
          description: "Size of clusters to form",
          priority: 2,
          advanced: false,
          gui: "slider",
          varname: "size",
          type: "int",
          default: 1000,
          low: 10,
          high: 10000,
          lowval: 1,
          highval: 2 ** 31 - 1,
        },
        {
          name: "One Connected",
          description: "Whether to use 6 or 26 neighbors",
          priority: 3,
          advanced: true,
          gui: "check",
          varname: "oneconnected",
          type: "bool",
          default: true,
        },
        {
          name: "Frame",
          description: "Which frame from the time series to cluster (fourth dimension)",
          priority: 4,
          advanced: true,
          gui: "slider",
          varname: "frame",
          type: "int",
          default: 0,
        },
        {
          name: "Component",
          description: "Which component to take a frame from (fifth dimension)",
          priority: 5,
          advanced: true,
          gui: "slider",
          varname: "component",
          type: "int",
          default: 0,
        },
        {
          name: "OutputClusterNo",
          description: "It true output cluster number instead of image",
          priority: 20,
          advanced: false,
          gui: "check",
          varname: "outclustno",
          type: "boolean",
          default: false,
        },
        baseutils.getDebugParam(),
      ],
    };
  }

  protected override getChanges(
    range: [number, number],
    image: QivWebImage,
  ): Record<string, ParameterChange> {
    // Takes the end of the range that is farther from 0, so images with mostly negative values get
    // a usable slider too. A range of -50 to 20 gives 50, and with it a threshold from 0.5 to 50
    // that starts at 25.
    const largest = Math.max(...range.map(Math.abs));
    // The upper size limit is a thousandth of the voxels in one volume, but not less than the
    // default. A volume of 256 x 256 x 100 gives 6554, while 40 x 40 x 40 would give 64 and so
    // gets 100. Frames and components count from 0, so an image with one frame has a slider from 0
    // to 0.
    const [x, y, z, frames, components] = image.getDimensions();
    return {
      threshold: { low: 0.01 * largest, high: largest, default: 0.5 * largest },
      size: {
        low: 5,
        high: Math.max(usualSize, Math.round(x * y * z * 0.001)),
        default: usualSize,
      },
      frame: { low: 0, high: frames - 1, default: 0 },
      component: { low: 0, high: components - 1, default: 0 },
    };
  }

  /**
   * An image of another size counts as new even if its intensities are the same, since it may have
   * other frames to choose from.
   */
  protected override isNewInput(inputs: NamedObjects | null): boolean {
    const dimensions = this.findInput(QivWebImage, "input", inputs)?.getDimensions();
    // Dimensions are whole numbers, so a difference of 1 is the smallest real change.
    const isResized = this.compareArrays(dimensions, this.lastInputDimensions) >= 1;
    // Stored only after the comparison, which would otherwise find no difference. Without an image
    // the last dimensions stay.
    if (dimensions) this.lastInputDimensions = dimensions;
    // The check of the base class stands first so that it runs in each case. With the operands
    // swapped, a resized image would skip it, along with whatever it records about the input.
    return super.isNewInput(inputs) || isResized;
  }

  override directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    // The names of the keys differ from those of the panel in places: size becomes clustersize and
    // outclustno becomes outputclusterno.
    const parameters = {
      threshold: this.parseNumber(vals.threshold),
      clustersize: this.parseInteger(vals.size),
      oneconnected: this.parseBoolean(vals.oneconnected),
      outputclusterno: this.parseBoolean(vals.outclustno),
      frame: this.parseInteger(vals.frame),
      component: this.parseInteger(vals.component),
      datatype: -1,
    };
    return this.makeOutput(
      vals,
      (library) => {
        const image = this.getInput(QivWebImage);
        console.log(`\n ClusterThreshold\n${"-".repeat(20)}\ncurrent=${image.getDescription()}`);
        const output = library.clusterThresholdImageWASM(image, parameters, vals.debug);
        // Cluster numbers are labels and no longer intensities of the input, so only that kind of
        // output goes through forgetIntensities. A thresholded image keeps its intensity
        // information.
        return parameters.outputclusterno ? forgetIntensities(output) : output;
      },
      "clusterThresholdImage",
    );
  }
}
