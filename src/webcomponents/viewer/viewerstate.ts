import { overlayModes, type OverlayMode } from "../../coreweb/colormappayload.js";
import { readCameraRecord, type CameraRecord } from "../../coreweb/viewgeometry.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { ColormapSettings } from "../colors/colormapsettings.js";
import type { KeptCameras } from "./keptcameras.js";
import { readGrid, type KeptGrid } from "../../dataobjects/keptgrid.js";

/** What a viewer shows, as state files and the clipboard keep it. */
export interface ViewerElementState {
  /** The image as a JSON document, or nothing when images aren't stored. */
  image: string | QivWebImage;
  overlay: string | QivWebImage;
  colortype: OverlayMode | "";
  colormap?: Partial<ColormapSettings>;
  /** The part of the width that the first of two viewers has. */
  viewerleft?: number;
  snapshotcontroller?: object;
  subviewers?: CameraRecord[];
  /** What places and cameras count in. */
  grid?: KeptGrid;
  /** Whether an overlay was on show, for which the colours were chosen. */
  hasOverlay?: boolean;
  /** The values of the viewer's own controls. */
  data?: object;
}

/** A stored state with its images, when it holds any. */
export interface RestoredState {
  image: QivWebImage | null;
  overlay: QivWebImage | null;
  colortype: OverlayMode;
  /** False when the colours of overlays were never chosen for one. */
  hasOverlay: boolean;
  viewerleft: number | null;
  colormap: Record<string, unknown>;
  /** This is checked by whom it belongs to. */
  snapshotcontroller: unknown;
  data: Record<string, unknown>;
  /** Unknown in older states. */
  grid: KeptGrid | null;
}

function readImage(text: unknown): QivWebImage | null {
  if (text instanceof QivWebImage) return text;
  if (text instanceof Error) throw text;
  if (typeof text !== "string" || text.length < 2) return null;
  const image = new QivWebImage();
  if (!image.parseFromJSON(text)) throw new Error("The state holds something else than an image.");
  return image;
}

function asRecord(value: unknown): Record<string, unknown> {
  return typeof value === "object" && value !== null ? (value as Record<string, unknown>) : {};
}

/** Reads a record, perhaps of a file; fails when an image in it can't be read. */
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
