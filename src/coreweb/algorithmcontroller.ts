import type { QivWebBaseTransformation } from "../dataobjects/qivweb_basetransformation.js";
import type { QivWebDataObject } from "../dataobjects/qivweb_dataobject.js";
import type { QivWebImage } from "../dataobjects/qivweb_image.js";
import type { OverlayMode } from "./colormappayload.js";
import type { Revision } from "./unsavedwork.js";

/** Where an image belongs, and what is known of an object that a module has made. */
export interface UpdateOptions {
  /** "viewer1" when absent. */
  viewername?: string;
  /** "overlay", or the viewer's image when it is anything else. */
  viewersource?: string;
  /** How the image is coloured as an overlay; "Objectmap" says that it holds labels. */
  colortype?: OverlayMode | "Auto";
  savename?: string;
  saveinput?: boolean;
  inputinfo?: { description: string };
}

/** What a viewer showed at a time, and which content the overlay had. */
export interface Glance {
  image: QivWebImage | null;
  overlay: QivWebImage | null;
  revision: Revision | null;
}

/** Stands between the panels of the modules and the viewers of a page. */
export interface AlgorithmController {
  getImage(viewername: string, kind?: string): QivWebImage | null;
  /** The identity when nothing else is known under the key. */
  getTransform(key?: string): QivWebBaseTransformation;
  /** Voxel indices and frame. */
  getViewerCrossHairs(viewername: string): readonly number[] | null;
  /** What a viewer shows now, for `objectionTo` at the end of a module's run. */
  lookAt(viewername: string): Glance;
  /**
   * Why a result can't simply take its place, which may have changed since the module started; ""
   * when it can.
   */
  objectionTo(result: QivWebImage, options: UpdateOptions, before: Glance): string;
  handleUpdate(object: QivWebDataObject | null, options?: UpdateOptions): Promise<string>;
  /**
   * Shows an image without keeping what it replaces. A tool that owns the overlay puts a function of
   * its own in this place, which shows the image before it returns.
   */
  sendImageToViewer(image: QivWebImage, options?: UpdateOptions): boolean;
  /** Steps back through the images that were replaced, or forward again. */
  undoImage(undo?: boolean): boolean;
  /** The same, unless people want to keep what they have changed by hand since. */
  stepThroughImages(undo: boolean): Promise<void>;
}
