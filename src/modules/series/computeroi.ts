/*
 * Averages a time series over the regions of a second image. The region image is first put on the
 * grid of the series, then both go to the processing library in one call, and makeOutput takes
 * care of the matrix that comes back.
 */
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import {
  BaseModule,
  type ModuleDescription,
  type ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import { bringToGrid } from "../framework/secondimage.js";

export class ComputeROIModule extends BaseModule {
  override name = "computeROI";

  override createDescription(): ModuleDescription {
    return {
      name: "Compute ROI",
      description:
        "Takes an input time series and ROI map and returns the mean intensity in the roi as a matrix of frames(rows)*roiindex(columns)",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Calculate",
      shortname: "roi",
      inputs: [
        ...baseutils.getImageToImageInputs(
          "Load the image (time series) to be averaged into regions",
        ),
        {
          type: "image",
          name: "Load Regions of Interest",
          description: "parcellation/regions of interest to compute signal averages for",
          varname: "roi",
          shortname: "r",
        },
      ],
      outputs: baseutils.getMatrixToMatrixOutputs(),
      params: [baseutils.getDebugParam()],
    };
  }

  override async directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    const series = this.getInput(QivWebImage);
    // The callback given to makeOutput is synchronous and can't wait for a region image, so the
    // images must be on the same grid before it is called.
    const regions = await bringToGrid(series, this.getInput(QivWebImage, "roi"), "region image");
    await this.makeOutput(vals, (library) =>
      library.computeROIWASM(series, regions, this.parseBoolean(vals.debug)),
    );
  }
}
