import type { QivWebBaseTransformation } from "../../dataobjects/qivweb_basetransformation.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { imageExtractFrame } from "../../algorithms/filters/frameextraction.js";
import type { ProcessingLibrary } from "../framework/basemodule.js";

/** Options for reslicing the frames, apart from the grid of the result. */
interface ResliceOptions {
  interpolation: number;
  backgroundValue?: number;
  datatype?: string | number;
}

/**
 * Fills a series with the frames of another one, each resliced by a transformation of its own. Only
 * one frame at a time is in the library's memory. With `debug` the log shows the progress, and all
 * details of the second frame.
 */
export function resliceFrames(
  library: ProcessingLibrary,
  input: QivWebImage,
  output: QivWebImage,
  options: ResliceOptions,
  transformationOf: (frame: number) => QivWebBaseTransformation,
  debug = false,
): void {
  const [x, y, z, frames] = output.getDimensions();
  const parameters = {
    ...options,
    dimensions: [x, y, z],
    spacing: output.getSpacing().slice(0, 3),
  };
  for (let frame = 0; frame < frames; frame++) {
    const image = imageExtractFrame(input, frame);
    const transformation = transformationOf(frame);
    const isExample = debug && frame === 1;
    if (isExample) console.log(` In Frame ${frame} ${transformation.getDescription()}`);
    const resliced = library.resliceImageWASM(image, transformation, parameters, isExample);
    if (isExample) console.log(` Resliced Frame ${frame} ${resliced.getDescription()}`);
    output.voxels.set(resliced.voxels.subarray(0, x * y * z), frame * x * y * z);
    if (debug && frame % 25 === 0) console.log(`++++ Resliced frame ${frame}`);
  }
}
