/**
 * The one door to the processing library: its start, and a function for each of its entries. The
 * parameters of the entries and their defaults are told in dovozavadi/ENTRIES.md.
 */
import { buildSettings } from "../core/buildsettings.js";
import type { LibraryModule } from "../core/types.js";
import { callEntry, type EntryDescription, type EntryFunction } from "./entrycall.js";
import { codeFormat, initialize_wasm, type LibraryPack } from "./qiv_wrapperutils.js";

let library: LibraryModule | 0 = 0;
let pendingStart: Promise<LibraryModule> | 0 = 0;

async function start(pack?: LibraryPack | null): Promise<LibraryModule> {
  const started = await initialize_wasm(pack);
  library = started;
  const date = started.qivdate ? `(${started.qivdate})` : "";
  const memory = ` (memory size=${started.memory.buffer.byteLength / 2 ** 20} MB)`;
  if (started.call("uses_gpl")) {
    const { pluginSources } = buildSettings;
    const plugin = pluginSources ? `has GPL plugin. See ${pluginSources}` : "has GPL plugin";
    console.log(`++++ ${codeFormat} code loaded ${date}${memory}, (${plugin})`);
  } else {
    console.log(`++++ ${codeFormat} code ${date}${memory}`);
  }
  return started;
}

/** Starts the library once; everybody gets the same start, also when it fails. */
export function initialize(pack?: LibraryPack | null): Promise<LibraryModule> {
  pendingStart ||= start(pack);
  return pendingStart;
}

/** Starts over with a new library and new memory. */
export function reinitialize(): Promise<LibraryModule> {
  if (library) {
    library.call("delete_all_memory");
    library = 0;
    pendingStart = 0;
  }
  return initialize();
}

/** The started library, else 0. */
export function get_module(): LibraryModule | 0 {
  return library;
}

/** The version that results are signed with. */
export function get_date(): string {
  return "03/20/2019";
}

function entry<const Description extends EntryDescription>(
  ...description: Description
): EntryFunction<Description> {
  return ((...inputs) => callEntry(library, description, inputs)) as EntryFunction<Description>;
}

function imageToImage(name: string) {
  return entry(name, "qivImage", "qivImage", "ParamObj", "debug");
}

export const parseMatlabV6WASM = entry(
  "parseMatlabV6WASM",
  "Matrix",
  "Vector",
  "ParamObj",
  "debug",
);
export const parseMatrixTextFileWASM = entry(
  "parseMatrixTextFileWASM",
  "Matrix",
  "String",
  "debug",
);
export const createMatrixTextFileWASM = entry(
  "createMatrixTextFileWASM",
  "String",
  "Matrix",
  "String",
  "Int",
  "debug",
);
export const parseComboTransformTextFileWASM = entry(
  "parseComboTransformTextFileWASM",
  "qivComboTransformation",
  "String",
  "debug",
);
export const createComboTransformationTextFileWASM = entry(
  "createComboTransformationTextFileWASM",
  "String",
  "qivComboTransformation",
  "debug",
);
export const niftiMat44ToQuaternionWASM = entry(
  "niftiMat44ToQuaternionWASM",
  "Matrix",
  "Matrix",
  "debug",
);
export const extractImageFrameWASM = imageToImage("extractImageFrameWASM");
export const extractImageSliceWASM = imageToImage("extractImageSliceWASM");
export const normalizeImageWASM = imageToImage("normalizeImageWASM");
export const thresholdImageWASM = imageToImage("thresholdImageWASM");
export const shiftScaleImageWASM = imageToImage("shiftScaleImageWASM");
export const clusterThresholdImageWASM = imageToImage("clusterThresholdImageWASM");
export const gaussianSmoothImageWASM = imageToImage("gaussianSmoothImageWASM");
export const gradientImageWASM = imageToImage("gradientImageWASM");
export const resliceImageWASM = entry(
  "resliceImageWASM",
  "qivImage",
  "qivImage",
  "qivTransformation",
  "ParamObj",
  "debug",
);
export const cropImageWASM = imageToImage("cropImageWASM");
export const flipImageWASM = imageToImage("flipImageWASM");
export const blankImageWASM = imageToImage("blankImageWASM");
export const resampleImageWASM = imageToImage("resampleImageWASM");
export const prepareImageForRegistrationWASM = imageToImage("prepareImageForRegistrationWASM");
export const computeDisplacementFieldWASM = entry(
  "computeDisplacementFieldWASM",
  "qivImage",
  "qivTransformation",
  "ParamObj",
  "debug",
);
export const sliceBiasFieldCorrectImageWASM = imageToImage("sliceBiasFieldCorrectImageWASM");
export const morphologyOperationWASM = imageToImage("morphologyOperationWASM");
export const seedConnectivityWASM = imageToImage("seedConnectivityWASM");
export const computeGLMWASM = entry(
  "computeGLMWASM",
  "qivImage",
  "qivImage",
  "qivImage_opt",
  "Matrix",
  "ParamObj",
  "debug",
);
export const computeROIWASM = entry("computeROIWASM", "Matrix", "qivImage", "qivImage", "debug");
export const butterworthFilterWASM = entry(
  "butterworthFilterWASM",
  "Matrix",
  "Matrix",
  "ParamObj",
  "debug",
);
export const butterworthFilterImageWASM = imageToImage("butterworthFilterImageWASM");
export const computeCorrelationMatrixWASM = entry(
  "computeCorrelationMatrixWASM",
  "Matrix",
  "Matrix",
  "Vector_opt",
  "ParamObj",
  "debug",
);
export const weightedRegressOutWASM = entry(
  "weightedRegressOutWASM",
  "Matrix",
  "Matrix",
  "Matrix",
  "Vector_opt",
  "debug",
);
export const weightedRegressGlobalSignalWASM = entry(
  "weightedRegressGlobalSignalWASM",
  "Matrix",
  "Matrix",
  "Vector_opt",
  "debug",
);
export const addGridToImageWASM = imageToImage("addGridToImageWASM");
export const projectImageWASM = entry(
  "projectImageWASM",
  "qivImage",
  "qivImage",
  "qivImage_opt",
  "ParamObj",
  "debug",
);
export const backProjectImageWASM = entry(
  "backProjectImageWASM",
  "qivImage",
  "qivImage",
  "qivImage",
  "ParamObj",
  "debug",
);
export const test_wasm = entry("test_wasm", "Int", "message");
export const redirect_stdout = entry("redirect_stdout", "Int", "String", "message");
export const test_matrix4x4 = entry("test_matrix4x4", "Float", "qivLinearTransformation", "debug");
export const test_create_4x4matrix = entry(
  "test_create_4x4matrix",
  "qivLinearTransformation",
  "qivImage",
  "qivImage",
  "Vector",
  "ParamObj",
  "debug",
);
export const test_eigenUtils = entry(
  "test_eigenUtils",
  "Int",
  "qivLinearTransformation",
  "Vector",
  "debug",
);
export const test_matlabParse = entry(
  "test_matlabParse",
  "Float",
  "Vector",
  "Matrix",
  "String",
  "debug",
);
export const test_bendingEnergy = entry(
  "test_bendingEnergy",
  "Int",
  "qivComboTransformation",
  "debug",
);
export const test_PTZConversions = entry("test_PTZConversions", "Int", "debug");
export const test_eigenUtilOperations = entry("test_eigenUtilOperations", "Int", "debug");
export const test_mirrorComboTransformTextFileWASM = entry(
  "test_mirrorComboTransformTextFileWASM",
  "String",
  "String",
  "debug",
);
export const test_compute_histo_metric = entry(
  "test_compute_histo_metric",
  "Matrix",
  "qivImage",
  "qivImage",
  "qivImage_opt",
  "qivImage_opt",
  "Int",
  "ParamObj",
  "Int",
  "debug",
);
export const uses_gpl = entry("uses_gpl", "Int", "message");
export const runLinearRegistrationWASM = entry(
  "runLinearRegistrationWASM",
  "qivLinearTransformation",
  "qivImage",
  "qivImage",
  "qivLinearTransformation_opt",
  "ParamObj",
  "debug",
);
export const runNonLinearRegistrationWASM = entry(
  "runNonLinearRegistrationWASM",
  "qivComboTransformation",
  "qivImage",
  "qivImage",
  "qivLinearTransformation_opt",
  "ParamObj",
  "debug",
);
export const approximateDisplacementFieldWASM = entry(
  "approximateDisplacementFieldWASM",
  "qivGridTransformation",
  "qivImage",
  "qivGridTransformation",
  "ParamObj",
  "debug",
);
export const approximateDisplacementFieldWASM2 = entry(
  "approximateDisplacementFieldWASM2",
  "qivGridTransformation",
  "qivImage",
  "ParamObj",
  "debug",
);
export const segmentImageWASM = imageToImage("segmentImageWASM");
export const regularizeObjectmapWASM = imageToImage("regularizeObjectmapWASM");
export const test_optimizer = entry("test_optimizer", "Int", "Int", "message");
export const computeDTITensorFitWASM = entry(
  "computeDTITensorFitWASM",
  "qivImage",
  "qivImage",
  "qivImage",
  "qivImage_opt",
  "Matrix",
  "ParamObj",
  "debug",
);
export const computeTensorEigenSystemWASM = entry(
  "computeTensorEigenSystemWASM",
  "qivImage",
  "qivImage",
  "qivImage_opt",
  "debug",
);
export const computeDTITensorInvariantsWASM = entry(
  "computeDTITensorInvariantsWASM",
  "qivImage",
  "qivImage",
  "qivImage_opt",
  "ParamObj",
  "debug",
);
export const computeDTIColorMapImageWASM = entry(
  "computeDTIColorMapImageWASM",
  "qivImage",
  "qivImage",
  "qivImage_opt",
  "qivImage_opt",
  "ParamObj",
  "debug",
);
