import { buildSettings } from "../../core/buildsettings.js";
import type { VoxelArray } from "../../core/types.js";
import { escapeMarkup } from "../../dataobjects/commentmarkup.js";
import { deriveImage, forgetIntensities } from "../../dataobjects/derivedimage.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { QivWebLinearTransformation } from "../../dataobjects/qivweb_lineartransformation.js";
import { QivWebMatrix } from "../../dataobjects/qivweb_matrix.js";
import { QivWebTextObject } from "../../dataobjects/qivweb_textobject.js";
import { dovozavadi_wrapper as library } from "../../wasm/dovozavadi_wrapper.js";
import {
  BaseModule,
  type ModuleDescription,
  type ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import type { OutputItem } from "../framework/description.js";
import { mean, measureQuality, variance } from "./imagequality.js";
import { applyMask, makeMask } from "../intensity/masking.js";
import { registerToTemplate } from "../registration/templateregistration.js";
import { SegmentImageModule } from "../segmentation/segmentimage.js";
import { loadSystemImages } from "../framework/systemimages.js";

/** Link to an explanation of the contrast-to-noise ratio; empty if the build has none. */
function getExplanation(): string {
  const address = buildSettings.contrastToNoise;
  if (!address.startsWith("https://")) return "";
  return ` <a href="${escapeMarkup(address)}" target="_blank" rel="noopener">What is this?</a>`;
}

/**
 * Registers a head to a template, cuts out the brain by the template's mask, and measures its
 * quality.
 */
export class QualityMeasuresModule extends BaseModule {
  override name = "Quality Control";
  /** Default of the parameter that shows the mask. */
  outputmask = false;
  /** The template's brain mask on the voxels of the input. */
  reslicedImage = new QivWebImage();
  maskedImage = new QivWebImage();
  /** Tissue labels of the whole head, and then of the brain alone. */
  segmentedImage = new QivWebImage();
  segmentedMaskedImage = new QivWebImage();

  override createDescription(): ModuleDescription {
    const outputs: OutputItem[] = [
      {
        type: "matrix",
        name: "Output Matrix",
        description: "The results matrix",
        varname: "output",
        shortname: "o",
        required: false,
        extension: ".matr",
      },
    ];
    baseutils.addLogOutput(outputs, true);
    outputs.push({
      type: "image",
      name: "Output Image",
      description: "Segmentation image",
      varname: "segm",
      required: false,
      guiviewer: "viewer1",
      guiviewertype: "overlay",
      extension: ".nii.gz",
    });
    return {
      name: "QC",
      description:
        "Registers the image to a template and computes the quality measures SNR, CNR, CJV and EFC",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Execute",
      shortname: "quality",
      inputs: baseutils.getImageToImageInputs(),
      outputs,
      params: [
        ...baseutils.getTemplateSearchParams(),
        baseutils.getMaskChoiceParam(this.outputmask),
        baseutils.getDebugParam(),
      ],
    };
  }

  override async directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    console.log(`oooo invoking: Quality Control with vals ${JSON.stringify(vals)}`);
    await this.qualityCtrlProcess(this.getInput(QivWebImage), vals);
  }

  async qualityCtrlProcess(image: QivWebImage, vals: ParameterValues): Promise<void> {
    const [[template, mask]] = await Promise.all([
      loadSystemImages("mean_reg2mean.nii.gz", "brain_mask_for_qc.nii.gz"),
      library.initialize(),
    ]);
    const transformation = this.registeration([template, mask], vals);
    // As floats, so that the edge of the mask comes to lie between the voxels.
    const fineMask = library.shiftScaleImageWASM(mask, { datatype: "float" });
    this.reslicedImage = baseutils.resliceRegistrationOutput(
      library,
      image,
      fineMask,
      transformation,
    );
    this.maskedImage = this.maskImage(image);
    this.segmentedImage = this.segmentImage(image, vals, 2);
    this.segmentedMaskedImage = this.segmentImage(this.maskedImage, vals, 3);
    this.printQualityControl(this.maskedImage, this.segmentedImage, this.segmentedMaskedImage);
    if (this.parseBoolean(vals.outputmask)) this.outputs.segm = this.getMask(image);
  }

  /** The transformation from the input to the template, which is the first of the given images. */
  registeration([template]: QivWebImage[], vals: ParameterValues): QivWebLinearTransformation {
    return registerToTemplate(this, vals, this.getInput(QivWebImage), template, 1);
  }

  /** The image with 0 outside the brain, in every volume. */
  maskImage(image: QivWebImage): QivWebImage {
    const mask = makeMask(this.reslicedImage, 1);
    const outside = mask.reduce((count, inside) => count + 1 - inside, 0);
    console.log("Done masked=", outside, "/", mask.length, "voxels");
    return applyMask(image, mask);
  }

  segmentImage(image: QivWebImage, vals: ParameterValues, numclasses: number): QivWebImage {
    const segmentation = new SegmentImageModule();
    const parameters = segmentation.parseValuesAndAddDefaults({ numclasses, debug: vals.debug });
    return segmentation.segment(image, parameters, library);
  }

  /** Puts the measures into the outputs, as a matrix and as markup to read. */
  printQualityControl(brain: QivWebImage, headLabels: QivWebImage, brainLabels: QivWebImage): void {
    const measures = this.getQualityMeasures(brain, headLabels, brainLabels);
    const lines = ["SNR", "CNR", "CJV", "ECF"].map((name, i) => {
      const explanation = name === "CNR" ? getExplanation() : "";
      return `<p>${name}= <b>${measures[i].toFixed(4)}</b>${explanation}</p>`;
    });
    this.outputs.logoutput = new QivWebTextObject(
      `<p>  Image Quality Metrics</p>${lines.join("")}`,
    );
    this.outputs.output = new QivWebMatrix(
      "matrix",
      measures.map((measure) => [measure]),
    );
  }

  /** Measures SNR, CNR, CJV and EFC, in this order. */
  getQualityMeasures(
    brain: QivWebImage,
    headLabels: QivWebImage,
    brainLabels: QivWebImage,
  ): number[] {
    this.outputs.segm = brainLabels;
    return measureQuality(brain, headLabels, brainLabels);
  }

  mean(values: VoxelArray | number[]): number {
    return mean(values);
  }

  /** @public */
  variance(values: VoxelArray | number[]): number {
    return variance(values);
  }

  /** Mask on the voxels of the image: 1 in the brain, 0 elsewhere. */
  private getMask(image: QivWebImage): QivWebImage {
    const mask = deriveImage(image, { type: "uchar", numframes: 1, numcomponents: 1 });
    mask.voxels.set(makeMask(this.reslicedImage, 1));
    return forgetIntensities(mask);
  }
}
