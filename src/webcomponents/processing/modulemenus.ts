/** Which modules the menus offer, and in what order. */

export interface ModuleEntry {
  text: string;
  /** As `getModule` takes it. */
  module: string;
  /** Comes with the plug-in of the processing library only. */
  isplugin?: boolean;
  /** A line parts the entry from those that follow. */
  isend?: boolean;
}

export const imageProcessing: ModuleEntry[] = [
  { text: "Smooth Image", module: "smoothImage" },
  { text: "Normalize Image", module: "normalizeImage" },
  { text: "Threshold Image", module: "thresholdImage" },
  { text: "Cluster Threshold", module: "clusterThreshold" },
  { text: "Correct Bias Field", module: "sliceBiasCorrect", isend: true },
  { text: "Resample Image", module: "resampleImage" },
  { text: "Shift+Scale(+Cast) Image", module: "shiftScaleImage" },
  { text: "Reorient Image", module: "reorientImage" },
  { text: "Flip Image", module: "flipImage" },
  { text: "Crop Image", module: "cropImage" },
  { text: "Blank Image", module: "blankImage" },
  { text: "Extract Frame", module: "extractFrame", isend: true },
  { text: "Combine Images", module: "combineImages" },
  { text: "Process 4D Image", module: "process4DImage", isend: true },
];

export const segmentation: ModuleEntry[] = [
  { text: "Create Mask", module: "binaryThresholdImage" },
  { text: "Morphology Filter", module: "morphologyFilter" },
  { text: "Segment Image", module: "segmentImage", isplugin: true, isend: true },
  { text: "Deface Head Image", module: "defaceImage", isplugin: true, isend: true },
  { text: "Regularize Objectmap", module: "regularizeObjectmap", isend: true },
  { text: "Mask Image", module: "maskImage" },
];

export const registration: ModuleEntry[] = [
  { text: "Reslice Image", module: "resliceImage", isend: true },
  { text: "Manual Registration", module: "manualRegistration", isend: true },
  { text: "Linear Registration", module: "linearRegistration", isplugin: true },
  { text: "Non Linear Registration", module: "nonlinearRegistration", isplugin: true, isend: true },
  { text: "Project Image", module: "projectImage" },
  { text: "Back-Project Image", module: "backProjectImage", isend: true },
  { text: "Motion Correction", module: "motionCorrection", isplugin: true },
];

/** For those who set the preference `internal`. */
export const internal: ModuleEntry[] = [
  { text: "Quality Measures", module: "qualityMeasures" },
  { text: "Change Header Spacing", module: "changeImageSpacing" },
  { text: "Fix Zebra Fish Images", module: "preprocessOptical" },
];
