/** Creates images of zeros, and images from the voxels of other files. */
import type { QivHeader } from "../core/qiv_header.js";
import * as util from "../core/qiv_util.js";
import { findVoxelType } from "../core/voxeltypes.js";
import {
  changeDimensions,
  changeSpacing,
  markPlaceUnknown,
  orientVoxels,
  parseHeaderAndComputeOrientation,
  placeVoxels,
} from "./imageorientation.js";
import { emptyState, setVoxels, type ImageState } from "./imagestate.js";
import { readHead } from "./niftireader.js";
import type { ImportedStack } from "./stackimport.js";

export interface CloneOptions {
  /**
   * The voxel type as a name ("short" or "sshort") or a NIfTI-1 code. "same" keeps that of the
   * input.
   */
  type?: string | number | null;
  /** From 1 to 9999; 0 keeps the number of the input. */
  numframes?: number | null;
  numcomponents?: number | null;
  /** The number of voxels along x, y and z; frames and components may follow. */
  dimensions?: ArrayLike<number> | "same" | null;
  /** The voxel size in millimetres along x, y and z. */
  spacing?: ArrayLike<number> | "same" | null;
}

export interface CreateOptions extends CloneOptions {
  orientation?: "RAS" | "LPS";
}

function changeType(state: ImageState, type?: string | number | null): void {
  const found = type ? findVoxelType(type) : null;
  if (!found) return;
  state.imginfo = found;
  state.header.struct.datatype = found.code;
  state.header.struct.bitpix = 8 * found.size;
}

function changeGeometry(state: ImageState, options: CloneOptions): void {
  const { dimensions, spacing, numframes, numcomponents } = options;
  if (dimensions && dimensions !== "same") changeDimensions(state, dimensions);
  if (spacing && spacing !== "same") changeSpacing(state, spacing);
  const [x, y, z, frames, components] = state.dimensions;
  const count = (wanted: number | null | undefined, present: number) =>
    wanted ? util.range(wanted, 1, 9999) : present;
  changeDimensions(state, [x, y, z, count(numframes, frames), count(numcomponents, components)]);
}

function newState(type: string | number): ImageState {
  const state = emptyState();
  state.header.createNIFTIHeader();
  state.imginfo = findVoxelType(state.header.struct.datatype)!;
  changeType(state, type);
  parseHeaderAndComputeOrientation(state);
  return state;
}

/**
 * Creates an image. Unless told otherwise it has 10 × 10 × 10 signed 16-bit voxels of 1 mm, and the
 * first one lies at 0, 0, 0.
 */
export function createdState(options: CreateOptions): ImageState {
  const state = newState(options.type ?? "short");
  changeGeometry(state, {
    dimensions: options.dimensions ?? [10, 10, 10],
    spacing: options.spacing ?? [1, 1, 1],
    numframes: options.numframes || 1,
    numcomponents: options.numcomponents || 1,
  });
  const [x, y, z] = state.spacing;
  const sign = options.orientation === "LPS" ? -1 : 1;
  placeVoxels(state, [
    [sign * x, 0, 0, 0],
    [0, sign * y, 0, 0],
    [0, 0, z, 0],
  ]);
  setVoxels(state);
  return state;
}

export function clonedState(input: ImageState, options: CloneOptions): ImageState {
  const state = readHead(input.header.createHeaderRawData(true).data);
  changeType(state, options.type);
  changeGeometry(state, options);
  const isSameSeries = [3, 4].every((axis) => state.dimensions[axis] === input.dimensions[axis]);
  // A single frame is not a series. Other programs tell this by the number of axes.
  const { dim } = state.header.struct;
  const lastAxis = dim.findLastIndex((count) => count > 1);
  if (!isSameSeries) dim[0] = Math.max(lastAxis, 3);
  setVoxels(state);
  return state;
}

export function stateFromHeader(header: QivHeader): ImageState {
  const state = readHead(header.createHeaderRawData().data);
  setVoxels(state);
  return state;
}

/** Makes an image from a stack and its voxels, which are reordered if `request` asks for it. */
export function stateFromStack(stack: ImportedStack, request = "None"): ImageState {
  const state = newState(stack.type);
  changeDimensions(state, stack.dimensions);
  // The axes of a stack are those of its slide, not of a patient.
  markPlaceUnknown(state.header.struct);
  placeVoxels(state, stack.affine);
  orientVoxels(state, stack.voxels, request);
  setVoxels(state, stack.voxels);
  return state;
}
