import type { QivWebBaseTransformation } from "../dataobjects/qivweb_basetransformation.js";
import type { QivWebDataObject } from "../dataobjects/qivweb_dataobject.js";
import type { QivWebImage } from "../dataobjects/qivweb_image.js";
import type { OverlayMode } from "./colormappayload.js";
import type { Revision } from "./unsavedwork.js";

/** Says where a module's result is shown, and describes it. */
export interface UpdateOptions {
  /** The viewer that shows the image; "viewer1" if this is missing. */
  viewername?: string;
  /** "overlay" shows the image as the viewer's overlay, anything else as the viewer's own image. */
  viewersource?: string;
  /** How the image is coloured as an overlay; "Objectmap" says that it holds labels. */
  colortype?: OverlayMode | "Auto";
  savename?: string;
  saveinput?: boolean;
  inputinfo?: { description: string };
}

/**
 * What a viewer showed at one moment. `revision` is that of the overlay, to tell later whether it
 * has changed.
 */
export interface Glance {
  image: QivWebImage | null;
  overlay: QivWebImage | null;
  revision: Revision | null;
}

/**
 * Carries images and transformations between the panels of the modules and the viewers of a page.
 */
export interface AlgorithmController {
  getImage(viewername: string, kind?: string): QivWebImage | null;
  /** The page's current transformation for the key "current", otherwise the identity. */
  getTransform(key?: string): QivWebBaseTransformation;
  /** The viewer's cross-hairs: three voxel indices and the frame. */
  getViewerCrossHairs(viewername: string): readonly number[] | null;
  /**
   * What a viewer shows now. Call this before a module runs, and give it to `objectionTo`
   * afterwards.
   */
  lookAt(viewername: string): Glance;
  /**
   * The reason why a result can't be shown without asking: its viewer has changed since the module
   * started, or unsaved work would be lost. It is "" if there is none.
   */
  objectionTo(result: QivWebImage, options: UpdateOptions, before: Glance): string;
  handleUpdate(object: QivWebDataObject | null, options?: UpdateOptions): Promise<string>;
  /**
   * Shows an image without keeping the one that it replaces. A tool that owns the overlay replaces
   * this function by its own, which must show the image before it returns.
   */
  sendImageToViewer(image: QivWebImage, options?: UpdateOptions): boolean;
  /** Steps back through the images that were replaced, or forward again. */
  undoImage(undo?: boolean): boolean;
}
