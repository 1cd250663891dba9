/**
 * The one door to the processing library: its start, and a function for each of its entries. The
 * parameters of the entries and their defaults are told in dovozavadi/ENTRIES.md.
 */
import { buildSettings } from "../core/buildsettings.js";
import type { LibraryModule } from "../core/types.js";
import { refineSpacing } from "../dataobjects/imageorientation.js";
import { QivWebImage } from "../dataobjects/qivweb_image.js";
import type { QivWebMatrix } from "../dataobjects/qivweb_matrix.js";
import { callEntry, type EntryDescription, type EntryFunction } from "./entrycall.js";
import {
  callForRows,
  callInGroups,
  callOnOneVolume,
  callOnSomeVoxels,
  cropEachVolume,
  isSeries,
  isTooLongForOneCall,
} from "./framegroups.js";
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

const imageToImage = ["qivImage", "qivImage", "ParamObj", "debug"] as const;

/** What each entry gives, and then what it takes. */
const entries = {
  parseMatlabV6WASM: ["Matrix", "Vector", "ParamObj", "debug"],
  parseMatrixTextFileWASM: ["Matrix", "String", "debug"],
  createMatrixTextFileWASM: ["String", "Matrix", "String", "Int", "debug"],
  parseComboTransformTextFileWASM: ["qivComboTransformation", "String", "debug"],
  createComboTransformationTextFileWASM: ["String", "qivComboTransformation", "debug"],
  niftiMat44ToQuaternionWASM: ["Matrix", "Matrix", "debug"],
  extractImageFrameWASM: imageToImage,
  extractImageSliceWASM: imageToImage,
  normalizeImageWASM: imageToImage,
  thresholdImageWASM: imageToImage,
  shiftScaleImageWASM: imageToImage,
  clusterThresholdImageWASM: imageToImage,
  gaussianSmoothImageWASM: imageToImage,
  gradientImageWASM: imageToImage,
  resliceImageWASM: ["qivImage", "qivImage", "qivTransformation", "ParamObj", "debug"],
  cropImageWASM: imageToImage,
  flipImageWASM: imageToImage,
  blankImageWASM: imageToImage,
  resampleImageWASM: imageToImage,
  prepareImageForRegistrationWASM: imageToImage,
  computeDisplacementFieldWASM: ["qivImage", "qivTransformation", "ParamObj", "debug"],
  sliceBiasFieldCorrectImageWASM: imageToImage,
  morphologyOperationWASM: imageToImage,
  seedConnectivityWASM: imageToImage,
  computeGLMWASM: ["qivImage", "qivImage", "qivImage_opt", "Matrix", "ParamObj", "debug"],
  computeROIWASM: ["Matrix", "qivImage", "qivImage", "debug"],
  butterworthFilterWASM: ["Matrix", "Matrix", "ParamObj", "debug"],
  butterworthFilterImageWASM: imageToImage,
  computeCorrelationMatrixWASM: ["Matrix", "Matrix", "Vector_opt", "ParamObj", "debug"],
  weightedRegressOutWASM: ["Matrix", "Matrix", "Matrix", "Vector_opt", "debug"],
  weightedRegressGlobalSignalWASM: ["Matrix", "Matrix", "Vector_opt", "debug"],
  addGridToImageWASM: imageToImage,
  projectImageWASM: ["qivImage", "qivImage", "qivImage_opt", "ParamObj", "debug"],
  backProjectImageWASM: ["qivImage", "qivImage", "qivImage", "ParamObj", "debug"],
  test_wasm: ["Int", "message"],
  redirect_stdout: ["Int", "String", "message"],
  test_matrix4x4: ["Float", "qivLinearTransformation", "debug"],
  test_create_4x4matrix: [
    "qivLinearTransformation",
    "qivImage",
    "qivImage",
    "Vector",
    "ParamObj",
    "debug",
  ],
  test_eigenUtils: ["Int", "qivLinearTransformation", "Vector", "debug"],
  test_matlabParse: ["Float", "Vector", "Matrix", "String", "debug"],
  test_bendingEnergy: ["Int", "qivComboTransformation", "debug"],
  test_PTZConversions: ["Int", "debug"],
  test_eigenUtilOperations: ["Int", "debug"],
  test_mirrorComboTransformTextFileWASM: ["String", "String", "debug"],
  test_compute_histo_metric: [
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
  uses_gpl: ["Int", "message"],
  runLinearRegistrationWASM: [
    "qivLinearTransformation",
    "qivImage",
    "qivImage",
    "qivLinearTransformation_opt",
    "ParamObj",
    "debug",
  ],
  runNonLinearRegistrationWASM: [
    "qivComboTransformation",
    "qivImage",
    "qivImage",
    "qivLinearTransformation_opt",
    "ParamObj",
    "debug",
  ],
  approximateDisplacementFieldWASM: [
    "qivGridTransformation",
    "qivImage",
    "qivGridTransformation",
    "ParamObj",
    "debug",
  ],
  approximateDisplacementFieldWASM2: ["qivGridTransformation", "qivImage", "ParamObj", "debug"],
  segmentImageWASM: imageToImage,
  regularizeObjectmapWASM: imageToImage,
  test_optimizer: ["Int", "Int", "message"],
  computeDTITensorFitWASM: [
    "qivImage",
    "qivImage",
    "qivImage",
    "qivImage_opt",
    "Matrix",
    "ParamObj",
    "debug",
  ],
  computeTensorEigenSystemWASM: ["qivImage", "qivImage", "qivImage_opt", "debug"],
  computeDTITensorInvariantsWASM: ["qivImage", "qivImage", "qivImage_opt", "ParamObj", "debug"],
  computeDTIColorMapImageWASM: [
    "qivImage",
    "qivImage",
    "qivImage_opt",
    "qivImage_opt",
    "ParamObj",
    "debug",
  ],
} as const satisfies Record<string, EntryDescription>;

/** Entries that treat every volume of a series alike and by itself. */
const volumewise = new Set([
  "blankImageWASM",
  "flipImageWASM",
  "gaussianSmoothImageWASM",
  "gradientImageWASM",
  "resampleImageWASM",
  "resliceImageWASM",
  "shiftScaleImageWASM",
  "thresholdImageWASM",
]);

/** Entries that work on the volume that the parameters name, and on no other. */
const oneVolume = new Set([
  "clusterThresholdImageWASM",
  "extractImageFrameWASM",
  "extractImageSliceWASM",
  "segmentImageWASM",
]);

/** Entries that make the grid of their result out of the one that they are given. */
const regridding = new Set(["cropImageWASM", "resampleImageWASM"]);

/** Works on parts of a series that would fill the library's memory; null where that can't be done. */
function callInParts(
  library: LibraryModule,
  name: string,
  series: QivWebImage,
  others: unknown[],
  callWith: (...inputs: unknown[]) => unknown,
): unknown {
  const callOn = (address: number) => callWith(address, ...others);
  if (volumewise.has(name))
    return callInGroups(library, series, callOn as (address: number) => QivWebImage);
  switch (name) {
    case "cropImageWASM": {
      const [parameters, debug] = others;
      const crop = (address: number, part: object) => callWith(address, part, debug) as QivWebImage;
      return cropEachVolume(library, series, parameters ?? {}, crop);
    }
    case "computeROIWASM":
      return callForRows(library, series, callOn as (address: number) => QivWebMatrix);
    case "computeGLMWASM": {
      const [mask, ...model] = others;
      const fit = (...parts: [number, number]) => callWith(...parts, ...model) as QivWebImage;
      return callOnSomeVoxels(library, series, mask instanceof QivWebImage ? mask : 0, fit);
    }
    default:
      return null;
  }
}

function call(name: string, description: EntryDescription, inputs: unknown[]): unknown {
  const result = callWithinMemory(name, description, inputs);
  const [input] = inputs;
  if (regridding.has(name) && result instanceof QivWebImage && input instanceof QivWebImage) {
    // The library knows the size of the input's voxels as the record rounds it.
    refineSpacing(result.internal, input.internal);
  }
  return result;
}

/** A series that would fill the library's memory goes through it in parts. */
function callWithinMemory(name: string, description: EntryDescription, inputs: unknown[]): unknown {
  if (!library) throw new Error(`${name} needs the processing library, which has not started.`);
  const started = library;
  const callWith = (...given: unknown[]) => callEntry(started, name, description, given);
  const [series, ...others] = inputs;
  if (series instanceof QivWebImage && isSeries(series)) {
    if (oneVolume.has(name))
      return callOnOneVolume(
        started,
        series,
        others[0] ?? {},
        (address) => callWith(address, ...others) as QivWebImage,
      );
    const joined = isTooLongForOneCall(series)
      ? callInParts(started, name, series, others, callWith)
      : null;
    if (joined !== null) return joined;
  }
  return callWith(...inputs);
}

type EntryFunctions = {
  [Name in keyof typeof entries]: EntryFunction<(typeof entries)[Name]>;
};

export const {
  parseMatlabV6WASM,
  parseMatrixTextFileWASM,
  createMatrixTextFileWASM,
  parseComboTransformTextFileWASM,
  createComboTransformationTextFileWASM,
  niftiMat44ToQuaternionWASM,
  extractImageFrameWASM,
  extractImageSliceWASM,
  normalizeImageWASM,
  thresholdImageWASM,
  shiftScaleImageWASM,
  clusterThresholdImageWASM,
  gaussianSmoothImageWASM,
  gradientImageWASM,
  resliceImageWASM,
  cropImageWASM,
  flipImageWASM,
  blankImageWASM,
  resampleImageWASM,
  prepareImageForRegistrationWASM,
  computeDisplacementFieldWASM,
  sliceBiasFieldCorrectImageWASM,
  morphologyOperationWASM,
  seedConnectivityWASM,
  computeGLMWASM,
  computeROIWASM,
  butterworthFilterWASM,
  butterworthFilterImageWASM,
  computeCorrelationMatrixWASM,
  weightedRegressOutWASM,
  weightedRegressGlobalSignalWASM,
  addGridToImageWASM,
  projectImageWASM,
  backProjectImageWASM,
  test_wasm,
  redirect_stdout,
  test_matrix4x4,
  test_create_4x4matrix,
  test_eigenUtils,
  test_matlabParse,
  test_bendingEnergy,
  test_PTZConversions,
  test_eigenUtilOperations,
  test_mirrorComboTransformTextFileWASM,
  test_compute_histo_metric,
  uses_gpl,
  runLinearRegistrationWASM,
  runNonLinearRegistrationWASM,
  approximateDisplacementFieldWASM,
  approximateDisplacementFieldWASM2,
  segmentImageWASM,
  regularizeObjectmapWASM,
  test_optimizer,
  computeDTITensorFitWASM,
  computeTensorEigenSystemWASM,
  computeDTITensorInvariantsWASM,
  computeDTIColorMapImageWASM,
} = Object.fromEntries(
  Object.entries(entries).map(([name, description]) => [
    name,
    (...inputs: unknown[]) => call(name, description, inputs),
  ]),
) as EntryFunctions;
