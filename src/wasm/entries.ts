/**
 * The entries of the processing library, one on each line. The wrapper makes a function from each.
 * Their parameters and defaults are described in dovozavadi/ENTRIES.md.
 */
import type { EntryDescription } from "./entrycall.js";

/**
 * How an entry treats a series. This decides how a long series is passed in parts:
 * - "volumewise": every volume is treated alike and independently
 * - "ranged": every volume is treated alike, but depends on the range of intensities of all
 * - "oneVolume": only one volume is used, which the parameters select
 * - "cropped": the same box is cut out of the volumes that the parameters select
 * - "framewise": each frame gives a row of numbers
 * - "voxelwise": each voxel is treated independently over time, within the mask that follows the
 *   series
 */
type SeriesTreatment =
  "volumewise" | "ranged" | "oneVolume" | "cropped" | "framewise" | "voxelwise";

export interface Entry {
  /** The type of the result, followed by the types of the inputs. */
  signature: EntryDescription;
  /** Missing if a series must be passed as a whole. */
  series?: SeriesTreatment;
  /** Whether the result's grid is computed from that of the input. */
  makesGrid?: boolean;
}

const imageToImage = ["qivImage", "qivImage", "ParamObj", "debug"] as const;

export const entries = {
  parseMatlabV6WASM: { signature: ["Matrix", "Vector", "ParamObj", "debug"] },
  parseMatrixTextFileWASM: { signature: ["Matrix", "String", "debug"] },
  createMatrixTextFileWASM: { signature: ["String", "Matrix", "String", "Int", "debug"] },
  parseComboTransformTextFileWASM: { signature: ["qivComboTransformation", "String", "debug"] },
  createComboTransformationTextFileWASM: {
    signature: ["String", "qivComboTransformation", "debug"],
  },
  niftiMat44ToQuaternionWASM: { signature: ["Matrix", "Matrix", "debug"] },
  extractImageFrameWASM: { signature: imageToImage, series: "oneVolume" },
  extractImageSliceWASM: { signature: imageToImage, series: "oneVolume" },
  normalizeImageWASM: { signature: imageToImage, series: "ranged" },
  thresholdImageWASM: { signature: imageToImage, series: "volumewise" },
  shiftScaleImageWASM: { signature: imageToImage, series: "volumewise" },
  clusterThresholdImageWASM: { signature: imageToImage, series: "oneVolume" },
  gaussianSmoothImageWASM: { signature: imageToImage, series: "volumewise" },
  gradientImageWASM: { signature: imageToImage, series: "volumewise" },
  resliceImageWASM: {
    signature: ["qivImage", "qivImage", "qivTransformation", "ParamObj", "debug"],
    series: "volumewise",
  },
  cropImageWASM: { signature: imageToImage, series: "cropped", makesGrid: true },
  flipImageWASM: { signature: imageToImage, series: "volumewise" },
  blankImageWASM: { signature: imageToImage, series: "volumewise" },
  resampleImageWASM: { signature: imageToImage, series: "volumewise", makesGrid: true },
  prepareImageForRegistrationWASM: { signature: imageToImage },
  computeDisplacementFieldWASM: {
    signature: ["qivImage", "qivTransformation", "ParamObj", "debug"],
  },
  sliceBiasFieldCorrectImageWASM: { signature: imageToImage },
  morphologyOperationWASM: { signature: imageToImage },
  seedConnectivityWASM: { signature: imageToImage },
  computeGLMWASM: {
    signature: ["qivImage", "qivImage", "qivImage_opt", "Matrix", "ParamObj", "debug"],
    series: "voxelwise",
  },
  computeROIWASM: { signature: ["Matrix", "qivImage", "qivImage", "debug"], series: "framewise" },
  butterworthFilterWASM: { signature: ["Matrix", "Matrix", "ParamObj", "debug"] },
  butterworthFilterImageWASM: { signature: imageToImage },
  computeCorrelationMatrixWASM: {
    signature: ["Matrix", "Matrix", "Vector_opt", "ParamObj", "debug"],
  },
  weightedRegressOutWASM: { signature: ["Matrix", "Matrix", "Matrix", "Vector_opt", "debug"] },
  weightedRegressGlobalSignalWASM: { signature: ["Matrix", "Matrix", "Vector_opt", "debug"] },
  addGridToImageWASM: { signature: imageToImage },
  projectImageWASM: { signature: ["qivImage", "qivImage", "qivImage_opt", "ParamObj", "debug"] },
  backProjectImageWASM: { signature: ["qivImage", "qivImage", "qivImage", "ParamObj", "debug"] },
  test_wasm: { signature: ["Int", "message"] },
  redirect_stdout: { signature: ["Int", "String", "message"] },
  test_matrix4x4: { signature: ["Float", "qivLinearTransformation", "debug"] },
  test_create_4x4matrix: {
    signature: ["qivLinearTransformation", "qivImage", "qivImage", "Vector", "ParamObj", "debug"],
  },
  test_eigenUtils: { signature: ["Int", "qivLinearTransformation", "Vector", "debug"] },
  test_matlabParse: { signature: ["Float", "Vector", "Matrix", "String", "debug"] },
  test_bendingEnergy: { signature: ["Int", "qivComboTransformation", "debug"] },
  test_PTZConversions: { signature: ["Int", "debug"] },
  test_eigenUtilOperations: { signature: ["Int", "debug"] },
  test_mirrorComboTransformTextFileWASM: { signature: ["String", "String", "debug"] },
  test_compute_histo_metric: {
    signature: [
      "Matrix",
      "qivImage",
      "qivImage",
      "qivImage_opt",
      "qivImage_opt",
      "Int",
      "ParamObj",
      "Int",
      "debug",
    ],
  },
  uses_gpl: { signature: ["Int", "message"] },
  runLinearRegistrationWASM: {
    signature: [
      "qivLinearTransformation",
      "qivImage",
      "qivImage",
      "qivLinearTransformation_opt",
      "ParamObj",
      "debug",
    ],
  },
  runNonLinearRegistrationWASM: {
    signature: [
      "qivComboTransformation",
      "qivImage",
      "qivImage",
      "qivLinearTransformation_opt",
      "ParamObj",
      "debug",
    ],
  },
  approximateDisplacementFieldWASM: {
    signature: ["qivGridTransformation", "qivImage", "qivGridTransformation", "ParamObj", "debug"],
  },
  approximateDisplacementFieldWASM2: {
    signature: ["qivGridTransformation", "qivImage", "ParamObj", "debug"],
  },
  segmentImageWASM: { signature: imageToImage, series: "oneVolume" },
  regularizeObjectmapWASM: { signature: imageToImage },
  test_optimizer: { signature: ["Int", "Int", "message"] },
  computeDTITensorFitWASM: {
    signature: ["qivImage", "qivImage", "qivImage", "qivImage_opt", "Matrix", "ParamObj", "debug"],
  },
  computeTensorEigenSystemWASM: { signature: ["qivImage", "qivImage", "qivImage_opt", "debug"] },
  computeDTITensorInvariantsWASM: {
    signature: ["qivImage", "qivImage", "qivImage_opt", "ParamObj", "debug"],
  },
  computeDTIColorMapImageWASM: {
    signature: ["qivImage", "qivImage", "qivImage_opt", "qivImage_opt", "ParamObj", "debug"],
  },
} as const satisfies Record<string, Entry>;
