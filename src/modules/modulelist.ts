/** Every module, under its key in `moduleindex`. */
export { BinaryThresholdImageModule as binarythresholdimage } from "./binarythresholdimage.js";
export { ClusterThresholdModule as clusterthreshold } from "./clusterthreshold.js";
export { GradientImageModule as gradientimage } from "./gradientimage.js";
export { NormalizeImageModule as normalizeimage } from "./normalizeimage.js";
export { process4DImageModule as process4dimage } from "./process4dimage.js";
export { ShiftScaleImageModule as shiftscaleimage } from "./shiftscaleimage.js";
export { SliceBiasCorrectModule as slicebiascorrect } from "./slicebiascorrect.js";
export { SmoothImageModule as smoothimage } from "./smoothimage.js";
export { ThresholdImageModule as thresholdimage } from "./thresholdimage.js";
