/*
 * Runs an image through a fixed chain of steps and ends with an image of unsigned bytes. The
 * module first shrinks images that are too large, then passes the result of each step to the next:
 * reorientation, slice bias correction, smoothing, resampling and normalization, each of which a
 * parameter can switch off, and last a cast that has no switch. Most of the work is done by other
 * modules, which a small helper runs one at a time. Order matters, because later steps read the
 * spacing and axes that earlier ones left behind.
 */
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { resampleImage } from "../../algorithms/filters/imageresampling.js";
import {
  BaseModule,
  type ModuleDescription,
  type ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import { NormalizeImageModule } from "../intensity/normalizeimage.js";
import { ReorientImageModule } from "../geometry/reorientimage.js";
import { ResampleImageModule } from "../geometry/resampleimage.js";
import { ShiftScaleImageModule } from "../intensity/shiftscaleimage.js";
import { SliceBiasCorrectModule } from "../intensity/slicebiascorrect.js";
import { SmoothImageModule } from "../intensity/smoothimage.js";

/** Images with more voxels along an axis are first reduced to this number. */
const mostVoxels = 512;

const separator = " =".repeat(22);

/**
 * Gives back the same image object when no axis is over the limit, so callers can't count on
 * getting a copy.
 */
function reduce(image: QivWebImage): QivWebImage {
  const dimensions = image.getDimensions();
  // The factor is 1 for an axis within the limit, so small axes keep their spacing: 1024 x 768 x
  // 100 voxels give 2, 1.5 and 1.
  const factors = dimensions.slice(0, 3).map((count) => Math.max(count / mostVoxels, 1));
  if (factors.every((factor) => factor === 1)) return image;
  console.log(separator);
  console.log(`Resampling to go below ${mostVoxels} x ${mostVoxels}`, dimensions.join(","));
  const spacing = image.getSpacing();
  // Wider steps over the same extent mean fewer voxels: 1024 voxels at 0.5 become about 512 at
  // 1.0.
  factors.forEach((factor, axis) => (spacing[axis] *= factor));
  const reduced = resampleImage(image, spacing, 1);
  console.log(" \t\toutput =", reduced.getDimensions().join(","));
  return reduced;
}

/**
 * Each call needs a fresh module and waits until it has finished, since the output is fetched from
 * the module afterwards. The cast on the result is not checked at run time.
 */
async function runStep(
  step: BaseModule,
  input: QivWebImage,
  params: ParameterValues,
  title = "",
): Promise<QivWebImage> {
  console.log(separator, title);
  step.makeInternal();
  await step.execute({ input }, params);
  return step.getOutputObject() as QivWebImage;
}

/** Prepares stacks of optical slices by a chain of other modules. */
export class PreprocessOpticalModule extends BaseModule {
  override name = "preprocessOptical";

  /**
   * The `varname` values are the keys that `directInvokeAlgorithm` reads, so rename them in both
   * places. The priorities follow the order in which the steps run.
   */
  override createDescription(): ModuleDescription {
    return {
      name: "Preprocess Optical",
      description: "Preprocess optical images from zebrafish",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Execute",
      shortname: "optfixed",
      inputs: baseutils.getImageToImageInputs("Load the image to be fixed"),
      outputs: baseutils.getImageToImageOutputs(),
      params: [
        {
          name: "Smooth Sigma",
          description: "The gaussian kernel standard deviation (either in voxels)",
          priority: 3,
          advanced: false,
          gui: "slider",
          varname: "sigma",
          type: "float",
          default: 1.0,
          low: 0.0,
          high: 8.0,
          step: 0.5,
        },
        {
          name: "BiasCorrect",
          description: "If true correct for z-stack attenuation",
          priority: 2,
          advanced: false,
          gui: "check",
          varname: "biascorrect",
          type: "boolean",
          default: true,
        },
        {
          name: "Resample",
          description: "If true resamples to have isotropic resolution",
          priority: 4,
          advanced: false,
          gui: "check",
          varname: "resample",
          type: "boolean",
          default: true,
        },
        {
          name: "Resample Factor",
          description: "Resample to this x z resolution",
          priority: 5,
          advanced: false,
          gui: "slider",
          varname: "factor",
          type: "float",
          default: 1.0,
          low: 1.0,
          high: 4.0,
          step: 0.5,
        },
        {
          name: "RAS",
          description: "If true reorient the image to RAS",
          priority: 1,
          advanced: false,
          gui: "check",
          varname: "ras",
          type: "boolean",
          default: true,
        },
        {
          name: "Normalize",
          description: "If true normalize intensities",
          priority: 6,
          advanced: false,
          gui: "check",
          varname: "normalize",
          type: "boolean",
          default: true,
        },
        baseutils.getDebugParam(),
      ],
    };
  }

  override async directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    console.log(`PreprocessOptical invoking with vals ${JSON.stringify(vals)}`);
    const { debug } = vals;
    let image = reduce(this.getInput(QivWebImage));
    // Comes before the steps that address axes by position, as reorienting can change which axis
    // is the third.
    if (this.parseBoolean(vals.ras)) {
      const orient = { orient: "RAS", debug };
      image = await runStep(new ReorientImageModule(), image, orient, "Image reorient first ");
    }
    if (this.parseBoolean(vals.biascorrect))
      image = await runStep(new SliceBiasCorrectModule(), image, { axis: "z", debug });
    if (this.parseNumber(vals.sigma) > 0.1) {
      // Any sigma above 0.1 smooths by one voxel.
      const sigma = image.getSpacing()[0];
      image = await runStep(new SmoothImageModule(), image, { sigma, inmm: true, debug });
    }
    if (this.parseBoolean(vals.resample)) {
      // The third axis sets the voxel size for all three: a spacing of 2 there and a factor of 1.5
      // give voxels of 3 x 3 x 3. With resampling off, the factor has no effect.
      const size = this.parseNumber(vals.factor) * image.getSpacing()[2];
      const spacing = { xsp: size, ysp: size, zsp: size };
      image = await runStep(new ResampleImageModule(), image, { ...spacing, debug });
    }
    if (this.parseBoolean(vals.normalize))
      image = await runStep(new NormalizeImageModule(), image, { perhigh: 0.995, debug });
    // Shift 0 and scale 1 leave the intensities as they are, so this step serves only to change
    // the voxel type.
    const cast = { shift: 0, scale: 1.0, outtype: "UChar" };
    image = await runStep(new ShiftScaleImageModule(), image, cast);
    console.log(separator, "Output = ", image.getDescription());
    // Set only after the whole chain has succeeded; a step that throws leaves this output
    // untouched.
    this.outputs.output = image;
  }
}
