// Entries by family, one line each. Everything that these files export can be called from outside.
export * from "./entries/library";
export * from "./entries/biasfield";
export * from "./entries/clusters";
export * from "./entries/intensity";
export * from "./entries/matrixfiles";
export * from "./entries/morphology";
export * from "./entries/quaternion";
export * from "./entries/selftests";
export * from "./entries/smoothing";
export * from "./entries/transformationtexts";
export * from "./entries/registration";
export * from "./entries/segmentation";
export * from "./entries/geometry";
export * from "./entries/reslice";
export * from "./entries/timeseries";
export * from "./entries/voxelseries";
export { countBlocks, countBytes } from "./base/memory";
