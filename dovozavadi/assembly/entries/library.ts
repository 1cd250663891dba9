/** Entries about the library itself: its memory, codes and capabilities. */
import { COLLECTION, COMBO, GRID, IMAGE, MATRIX, VECTOR } from "../base/block";
import { allocate, release, releaseAll } from "../base/memory";
import { readText } from "../base/text";

export { countBlocks, countBytes } from "../base/memory";

/** Provided by the loader. False when the file can't be opened. */
declare function openLog(name: string): bool;

/** Address of a new block of that many bytes; 0 when there is no room. */
export function allocate_js_array(bytes: usize): usize {
  return allocate(bytes);
}

export function jsdel_array(address: usize): void {
  release(address);
}

export function delete_all_memory(): void {
  releaseAll();
}

export function getVectorMagicCode(): u32 {
  return VECTOR;
}

export function getMatrixMagicCode(): u32 {
  return MATRIX;
}

export function getImageMagicCode(): u32 {
  return IMAGE;
}

export function getGridTransformMagicCode(): u32 {
  return GRID;
}

export function getComboTransformMagicCode(): u32 {
  return COMBO;
}

export function getCollectionMagicCode(): u32 {
  return COLLECTION;
}

/**
 * The loader sets this to 0 in the pack without the plug-in. The compiled library is the same in
 * both.
 */
export let plugin: i32 = 1;

/** 1 when this build offers the plug-in's entries. */
export function uses_gpl(): i32 {
  return plugin;
}

export function test_wasm(): i32 {
  return 1701;
}

/** Writes all further messages into the named file. 1 when it could be opened. */
export function redirect_stdout(name: usize): i32 {
  const file = readText(name);
  return openLog(file.length > 0 ? file : "qivlog.txt") ? 1 : 0;
}
