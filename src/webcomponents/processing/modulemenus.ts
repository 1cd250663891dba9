/** The modules that the menus offer, in their order. */
import type { ModuleKey } from "../../modules/moduleindex.js";

/**
 * The module manager leaves out plug-in entries before it draws lines, so an entry that is left
 * out takes its line with it. The last entry that remains gets no line, even with `isEnd`.
 */
export interface ModuleEntry {
  /**
   * Also the key under which the module manager keeps the opened panel, so it must differ across
   * all menus: two entries with one text would share the panel that was opened first.
   */
  text: string;
  module: ModuleKey;
  /** Whether the module needs the plug-in of the processing library. */
  isPlugin?: boolean;
  /** Whether a line follows the entry. */
  isEnd?: boolean;
}

/**
 * In the mode "paravision" the segmentation entries follow in the same menu, so the line after the
 * last entry shows there. In other modes that entry ends the list and gets none.
 */
export const imageProcessing: ModuleEntry[] = [
  { text: "Smooth Image", module: "smoothimage" },
  { text: "Normalize Image", module: "normalizeimage" },
  { text: "Threshold Image", module: "thresholdimage" },
  { text: "Cluster Threshold", module: "clusterthreshold" },
  { text: "Correct Bias Field", module: "slicebiascorrect", isEnd: true },
  { text: "Resample Image", module: "resampleimage" },
  { text: "Shift+Scale(+Cast) Image", module: "shiftscaleimage" },
  { text: "Reorient Image", module: "reorientimage" },
  { text: "Flip Image", module: "flipimage" },
  { text: "Crop Image", module: "cropimage" },
  { text: "Blank Image", module: "blankimage" },
  { text: "Extract Frame", module: "extractframe", isEnd: true },
  { text: "Combine Images", module: "combineimages" },
  { text: "Process 4D Image", module: "process4dimage", isEnd: true },
];

export const segmentation: ModuleEntry[] = [
  { text: "Create Mask", module: "binarythresholdimage" },
  { text: "Morphology Filter", module: "morphologyfilter" },
  { text: "Segment Image", module: "segmentimage", isPlugin: true, isEnd: true },
  { text: "Deface Head Image", module: "defaceimage", isPlugin: true, isEnd: true },
  { text: "Regularize Objectmap", module: "regularizeobjectmap", isEnd: true },
  { text: "Mask Image", module: "maskimage" },
];

/**
 * Without the plug-in this leaves Reslice Image, a line, Manual Registration, a line, Project
 * Image and Back-Project Image, whose own line is dropped because it is then the last entry.
 */
export const registration: ModuleEntry[] = [
  { text: "Reslice Image", module: "resliceimage", isEnd: true },
  { text: "Manual Registration", module: "manualregistration", isEnd: true },
  { text: "Linear Registration", module: "linearregistration", isPlugin: true },
  { text: "Non Linear Registration", module: "nonlinearregistration", isPlugin: true, isEnd: true },
  { text: "Project Image", module: "projectimage" },
  { text: "Back-Project Image", module: "backprojectimage", isEnd: true },
  { text: "Motion Correction", module: "motioncorrection", isPlugin: true },
];

/** Entries for users who set the preference `internal`. */
export const internal: ModuleEntry[] = [
  { text: "Quality Measures", module: "qualitymeasures" },
  { text: "Change Header Spacing", module: "changeimagespacing" },
  { text: "Fix Zebra Fish Images", module: "preprocessoptical" },
];
