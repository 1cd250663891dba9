import { overlayModes, type OverlayMode } from "../../coreweb/colormappayload.js";
import type { CameraRecord } from "../../coreweb/viewgeometry.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { ColormapSettings } from "../colors/colormapsettings.js";

/** What a viewer shows, as state files and the clipboard keep it. */
export interface ViewerElementState {
  /** The image as a JSON document, or nothing when images aren't stored. */
  image: string;
  overlay: string;
  colortype: OverlayMode | "";
  colormap?: Partial<ColormapSettings>;
  /** The part of the width that the first of two viewers has. */
  viewerleft?: number;
  snapshotcontroller?: object;
  subviewers?: CameraRecord[];
  /** The values of the viewer's own controls. */
  data?: object;
}

/** A stored state with its images, when it holds any. */
export interface RestoredState {
  image: QivWebImage | null;
  overlay: QivWebImage | null;
  colortype: OverlayMode;
  viewerleft: number | null;
  /** These are checked by whoever they belong to. */
  colormap: unknown;
  snapshotcontroller: unknown;
  data: Record<string, unknown>;
}

function readImage(text: unknown): QivWebImage | null {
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
  const { image, overlay, colortype, viewerleft, colormap, snapshotcontroller, data } =
    asRecord(state);
  const shown = readImage(image);
  return {
    image: shown,
    overlay: shown && readImage(overlay),
    colortype: overlayModes.find((mode) => mode === colortype) ?? "Overlay",
    viewerleft: Number.isFinite(viewerleft) ? (viewerleft as number) || null : null,
    colormap,
    snapshotcontroller,
    data: asRecord(data),
  };
}

/** The records of a state's cameras, each to be checked by the view that takes it. */
export function camerasOf(state: unknown): unknown[] {
  const { subviewers } = asRecord(state);
  return Array.isArray(subviewers) ? subviewers : [];
}
