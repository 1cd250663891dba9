/** Image algorithms that need no processing library, under one name for scripts. */
export { computeCC } from "../core/qiv_util.js";
export * from "./filters/displacementfields.js";
export { imageExtractFrame } from "./filters/frameextraction.js";
export { generateKernel, smoothImage } from "./filters/gaussiansmoothing.js";
export * from "./filters/imageresampling.js";
export * from "./filters/intensityrange.js";
