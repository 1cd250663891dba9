/** Which modules the menus offer, and in what order. */

export interface ModuleEntry {
  text: string;
  /** As `getModule` takes it. */
  module: string;
  /** Comes with the plug-in of the processing library only. */
  isPlugin?: boolean;
  /** A line parts the entry from those that follow. */
  isEnd?: boolean;
}

export const imageProcessing: ModuleEntry[] = [
  { text: "Smooth Image", module: "smoothImage" },
  { text: "Normalize Image", module: "normalizeImage" },
  { text: "Threshold Image", module: "thresholdImage" },
  { text: "Cluster Threshold", module: "clusterThreshold" },
  { text: "Correct Bias Field", module: "sliceBiasCorrect", isEnd: true },
  { text: "Resample Image", module: "resampleImage" },
  { text: "Shift+Scale(+Cast) Image", module: "shiftScaleImage" },
  { text: "Reorient Image", module: "reorientImage" },
  { text: "Flip Image", module: "flipImage" },
  { text: "Crop Image", module: "cropImage" },
  { text: "Blank Image", module: "blankImage" },
  { text: "Extract Frame", module: "extractFrame", isEnd: true },
  { text: "Combine Images", module: "combineImages" },
  { text: "Process 4D Image", module: "process4DImage", isEnd: true },
];

export const segmentation: ModuleEntry[] = [
  { text: "Create Mask", module: "binaryThresholdImage" },
  { text: "Morphology Filter", module: "morphologyFilter" },
  { text: "Segment Image", module: "segmentImage", isPlugin: true, isEnd: true },
  { text: "Deface Head Image", module: "defaceImage", isPlugin: true, isEnd: true },
  { text: "Regularize Objectmap", module: "regularizeObjectmap", isEnd: true },
  { text: "Mask Image", module: "maskImage" },
];

export const registration: ModuleEntry[] = [
  { text: "Reslice Image", module: "resliceImage", isEnd: true },
  { text: "Manual Registration", module: "manualRegistration", isEnd: true },
  { text: "Linear Registration", module: "linearRegistration", isPlugin: true },
  { text: "Non Linear Registration", module: "nonlinearRegistration", isPlugin: true, isEnd: true },
  { text: "Project Image", module: "projectImage" },
  { text: "Back-Project Image", module: "backProjectImage", isEnd: true },
  { text: "Motion Correction", module: "motionCorrection", isPlugin: true },
];

/** For those who set the preference `internal`. */
export const internal: ModuleEntry[] = [
  { text: "Quality Measures", module: "qualityMeasures" },
  { text: "Change Header Spacing", module: "changeImageSpacing" },
  { text: "Fix Zebra Fish Images", module: "preprocessOptical" },
];
