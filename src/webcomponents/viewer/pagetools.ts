import type { FileHandle } from "../../core/qiv_genericio.js";
import type { QivWebDataObject } from "../../dataobjects/qivweb_dataobject.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { Viewer } from "./viewer.js";

/** A tool with a panel that a menu entry opens. */
export interface SideTool extends HTMLElement {
  show(): unknown;
  isOpen(): boolean;
}

/** Shows images by their names, in one of its viewers. */
export interface ImageLoader extends HTMLElement {
  loadImage(file: FileHandle, viewerno?: number): Promise<unknown>;
}

/** Brings the studies of scanners into the page. */
export interface StudyImport extends HTMLElement {
  importfiles(path: string): Promise<void>;
  importjob(path: string): Promise<void>;
}

/** Keeps transformations for the whole page. */
export interface TransformationManager extends HTMLElement {
  addItem(object: QivWebDataObject): void;
  getCurrentObject(): QivWebDataObject | null;
}

/** Knows the viewers of a page, and its transformations. */
export interface AlgorithmTool extends HTMLElement {
  getViewers(): Partial<Record<string, Viewer | null>>;
  getTransformController(): TransformationManager | null;
}

export interface LandmarkEditor extends HTMLElement {
  show(): unknown;
  getPointSets(): { filename: string }[];
  /** The point sets that a state would change. */
  getWorkReplacedBy(state: object): { filename: string }[];
  getElementState(): object;
  setElementState(state: unknown): unknown;
}

/** Owns the overlay of the page's last viewer. */
export interface PaintTool extends HTMLElement {
  /** Adds its entries to the menu of the overlay. */
  createMenu(menu: HTMLElement): void;
  /** Adds its modules to the menu of tools; settles when they stand there. */
  addTools(menu: HTMLElement): Promise<unknown>;
  loadobjectmap(file: FileHandle): unknown;
}

/** Builds the menus of the processing modules, and moves images between viewers. */
export interface ModuleManager extends HTMLElement {
  /** Gives the menus, the one for registration last; null stands for a menu that the page lacks. */
  initializeElements(menubar: HTMLElement, viewers: Viewer[]): Promise<(HTMLElement | null)[]>;
  transferImages(from: number, to: number): unknown;
  transferImageToOverlay(from: number, to: number): unknown;
  transferOverlayToImage(from: number, to: number): unknown;
  swapImages(): unknown;
  getAlgorithmController(): { stepThroughImages(undo: boolean): unknown } | null;
}

/** Shows how regions of the brain are connected. */
export interface ConnectivityTool extends HTMLElement {
  loadparcellationfile(file: FileHandle): Promise<void>;
  /** 0 stands for the positive matrix, 1 for the negative one, −1 for the one that is missing. */
  loadmatrix(index: number, file: FileHandle): Promise<void>;
  loadsamplematrices(files: readonly FileHandle[]): Promise<void>;
  clearmatrices(): void;
  /** The lines that people have drawn, which go with the nodes and matrices. */
  getWork(): { filename: string };
  /** The same, if a state would change it. */
  getWorkReplacedBy(state: object): { filename: string }[];
  undo(): void;
  info(): void;
  resetdefault(): void;
  viewInteresting(): void;
  showmatrices(): void;
  importparcellationtext(file: FileHandle): Promise<void>;
  /** With a description nothing is asked, and nothing saved. */
  importparcellation(image: QivWebImage, description?: string): Promise<void>;
  getElementState(): object;
  setElementState(state?: unknown): void;
  /** Leaves the regions alone while a state is restored, until `setElementState` ends it. */
  disableMouseUpdates(): void;
}
