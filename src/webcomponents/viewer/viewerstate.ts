import { overlayModes, type OverlayMode } from "../../coreweb/colormappayload.js";
import { readCameraRecord, type CameraRecord } from "../../coreweb/viewgeometry.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { ColormapSettings } from "../colors/colormapsettings.js";
import type { KeptCameras } from "./keptcameras.js";
import { readGrid, type VoxelGrid } from "../../dataobjects/voxelgrid.js";

/** The state of a viewer, as it is kept in state files and on the clipboard. */
export interface ViewerElementState {
  /** The image as a JSON text, or empty if images aren't stored. */
  image: string | QivWebImage;
  overlay: string | QivWebImage;
  colortype: OverlayMode | "";
  colormap?: Partial<ColormapSettings>;
  /** The part of the layout's width that belongs to the first of two viewers, from 0 to 1. */
  viewerleft?: number;
  snapshotcontroller?: object;
  subviewers?: CameraRecord[];
  /** The grid of the image. The stored places and cameras refer to it. */
  grid?: VoxelGrid;
  /** Whether there was an overlay. If not, the stored colours of overlays mean nothing. */
  hasOverlay?: boolean;
  /** The values of the viewer's own controls. */
  data?: object;
}

/** A stored state after reading, with its images if it has any. */
export interface RestoredState {
  image: QivWebImage | null;
  overlay: QivWebImage | null;
  colortype: OverlayMode;
  /** False if there was no overlay, so that the stored colours of overlays mean nothing. */
  hasOverlay: boolean;
  viewerleft: number | null;
  colormap: Record<string, unknown>;
  /** Unchecked, as only the snapshot controller knows its own state. */
  snapshotcontroller: unknown;
  data: Record<string, unknown>;
  /** The grid of the image; null in older states. */
  grid: VoxelGrid | null;
}

function readImage(text: unknown): QivWebImage | null {
  if (text instanceof QivWebImage) return text;
  if (text instanceof Error) throw text;
  if (typeof text !== "string" || text.length < 2) return null;
  const image = new QivWebImage();
  if (!image.parseFromJSON(text)) throw new Error("The state contains something that is no image.");
  return image;
}

function asRecord(value: unknown): Record<string, unknown> {
  return typeof value === "object" && value !== null ? (value as Record<string, unknown>) : {};
}

/** Reads a record, which may come from a file. Throws if an image in it can't be read. */
export function readViewerState(state: object): RestoredState {
  const { image, overlay, colortype, viewerleft, colormap, snapshotcontroller } = asRecord(state);
  const { data, grid, hasOverlay } = asRecord(state);
  const shown = readImage(image);
  return {
    image: shown,
    overlay: shown && readImage(overlay),
    colortype: overlayModes.find((mode) => mode === colortype) ?? "Overlay",
    hasOverlay: hasOverlay !== false,
    viewerleft: Number.isFinite(viewerleft) ? (viewerleft as number) : null,
    colormap: asRecord(colormap),
    snapshotcontroller,
    data: asRecord(data),
    grid: readGrid(grid),
  };
}

export function camerasOf(state: unknown): KeptCameras {
  const { subviewers, grid } = asRecord(state);
  const cameras = Array.isArray(subviewers) ? subviewers.map(readCameraRecord) : [];
  return { cameras, grid: readGrid(grid) };
}
