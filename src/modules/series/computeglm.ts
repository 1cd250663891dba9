/*
 * Fits a linear model to the time course of each voxel and returns the betas as an image. The
 * regressor matrix supplies the model, with a row for each frame and a column for each regressor,
 * and an optional mask limits the fit. Inputs are checked and the mask is brought to the grid of
 * the series before the library is called, and the header of the result is adjusted last.
 */
import { forgetIntensities } from "../../dataobjects/derivedimage.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { QivWebMatrix } from "../../dataobjects/qivweb_matrix.js";
import {
  BaseModule,
  type ModuleDescription,
  type ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import { bringToGrid } from "../framework/secondimage.js";
import { checkRegressors } from "./sizechecks.js";

export class ComputeGLMModule extends BaseModule {
  override name = "computeGLM";

  override createDescription(): ModuleDescription {
    return {
      name: "Compute GLM",
      description: "Calculates the Generalized linear model (GLM) for fMRI data sets",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Calculate",
      shortname: "glm",
      inputs: [
        ...baseutils.getImageToImageInputs("Load the image to fit the model to"),
        baseutils.getRegressorInput(),
        {
          type: "image",
          name: "Load Mask Image",
          description: "Load the mask for the input",
          varname: "mask",
          required: false,
        },
      ],
      outputs: baseutils.getImageToImageOutputs("Output beta map image"),
      params: [
        {
          name: "Num Tasks",
          description:
            "How many of the actual columns in the regressor are actual tasks -- if 0 then all.",
          priority: 1,
          advanced: false,
          gui: "slider",
          varname: "numtasks",
          type: "int",
          default: 0,
          low: 0,
          high: 20,
        },
        baseutils.getDebugParam(),
      ],
    };
  }

  override async directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    const series = this.getInput(QivWebImage);
    const regressor = this.getInput(QivWebMatrix, "regressor");
    const givenMask = this.findInput(QivWebImage, "mask");
    // The fourth dimension is the number of frames, which the rows of the regressor have to match.
    checkRegressors(regressor, series.getDimensions()[3]);
    const columns = regressor.getDimensions()[1];
    if (columns === 0) throw new Error("The regressor matrix has no column to fit.");
    // Waits for the mask to lie on the grid of the series, so that both have the same voxels.
    // Without a mask this step is skipped.
    const mask = givenMask && (await bringToGrid(series, givenMask, "mask"));
    const rows = regressor.getNumericMatrix();
    // A column counts as constant if it has one value other than 0 in all rows, so a column of
    // twos serves as a baseline as well as one of ones. Its absence leads only to a log message,
    // and the fit goes on.
    const isConstant = (first: number, column: number) =>
      first !== 0 && rows.every((row) => row[column] === first);
    if (!rows[0].some(isConstant))
      console.log("---- The regressors have no column of ones, so the baseline of the series is part of the betas."); // prettier-ignore
    const wanted = this.parseInteger(vals.numtasks);
    // With 5 columns, a wanted number of 2 stays 2, while 0, 5 or 7 all give 5. The library thus
    // never gets more tasks than there are columns.
    const numtasks = wanted > 0 && wanted < columns ? wanted : columns;
    const parameters = { numtasks, usemask: mask !== null };
    await this.makeOutput(vals, (library) => {
      const betas = library.computeGLMWASM(series, mask ?? 0, regressor, parameters, vals.debug);
      // Comes before the slope is set, so that the slope of the series is what remains in the
      // header.
      forgetIntensities(betas);
      // Betas are differences of intensities, so the header scales them alike, but adds nothing.
      betas.getHeader().struct.scl_slope = series.getIntensityScale().slope;
      return betas;
    });
  }
}
