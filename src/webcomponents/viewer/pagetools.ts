import type { FileHandle } from "../../core/qiv_genericio.js";
import type { QivWebDataObject } from "../../dataobjects/qivweb_dataobject.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { Viewer } from "./viewer.js";

/** A tool whose panel is opened by a menu entry. */
export interface SideTool extends HTMLElement {
  show(): unknown;
  isOpen(): boolean;
}

/** Loads images from files into one of its viewers. */
export interface ImageLoader extends HTMLElement {
  loadImage(file: FileHandle, viewerno?: number): Promise<unknown>;
}

/** Imports the studies of scanners. */
export interface StudyImport extends HTMLElement {
  importfiles(path: string): Promise<void>;
  importjob(path: string): Promise<void>;
}

/** Keeps the transformations of the whole page. */
export interface TransformationManager extends HTMLElement {
  addItem(object: QivWebDataObject): void;
  getCurrentObject(): QivWebDataObject | null;
}

/** Knows the viewers and the transformations of a page. */
export interface AlgorithmTool extends HTMLElement {
  getViewers(): Partial<Record<string, Viewer | null>>;
  getTransformController(): TransformationManager | null;
}

export interface LandmarkEditor extends HTMLElement {
  show(): unknown;
  getPointSets(): { filename: string }[];
  /** The point sets that would change if this state were restored. */
  getWorkReplacedBy(state: object): { filename: string }[];
  getElementState(): object;
  setElementState(state: unknown): unknown;
}

/** The tool for painting regions. It owns the overlay of the page's last viewer. */
export interface PaintTool extends HTMLElement {
  /** Adds the tool's entries to the overlay menu. */
  createMenu(menu: HTMLElement): void;
  /** Adds the tool's modules to the tools menu. Resolves when they are there. */
  addTools(menu: HTMLElement): Promise<unknown>;
  loadobjectmap(file: FileHandle): unknown;
}

/** Builds the menus of the processing modules, and moves images between viewers. */
export interface ModuleManager extends HTMLElement {
  /**
   * Creates the menus and returns them, the registration menu last. Null stands for a menu that the page
   * doesn't have.
   */
  initializeElements(menubar: HTMLElement, viewers: Viewer[]): Promise<(HTMLElement | null)[]>;
  transferImages(from: number, to: number): unknown;
  transferImageToOverlay(from: number, to: number): unknown;
  transferOverlayToImage(from: number, to: number): unknown;
  swapImages(): unknown;
  getAlgorithmController(): { undoImage(undo: boolean): unknown } | null;
}

/** Shows how regions of the brain are connected. */
export interface ConnectivityTool extends HTMLElement {
  loadparcellationfile(file: FileHandle): Promise<void>;
  /** Reads the positive matrix (`index` 0), the negative one (1), or the one still missing (−1). */
  loadmatrix(index: number, file: FileHandle): Promise<void>;
  loadsamplematrices(files: readonly FileHandle[]): Promise<void>;
  clearmatrices(): void;
  /** The lines that the user has made. They are lost when nodes or matrices are replaced. */
  getWork(): { filename: string };
  /** The lines that the user has made, if restoring this state would change them. */
  getWorkReplacedBy(state: object): { filename: string }[];
  undo(): void;
  info(): void;
  resetdefault(): void;
  viewInteresting(): void;
  showmatrices(): void;
  importparcellationtext(file: FileHandle): Promise<void>;
  /** Makes nodes from regions. With a `description`, it neither asks the user nor saves a file. */
  importparcellation(image: QivWebImage, description?: string): Promise<void>;
  getElementState(): object;
  setElementState(state?: unknown): void;
  /** Call it before restoring a state. New images then leave the nodes alone until `setElementState`. */
  disableMouseUpdates(): void;
}
