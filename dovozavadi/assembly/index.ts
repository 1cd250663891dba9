// Entries by family, one line each. Everything that these files export can be called from outside.
export * from "./entries/library";
export * from "./entries/intensity";
export { countBlocks, countBytes } from "./base/memory";
