import { inverse, Matrix } from "ml-matrix";
import * as genericio from "../core/qiv_genericio.js";
import type { FileHandle } from "../core/qiv_genericio.js";
import * as util from "../core/qiv_util.js";
import * as webfileutil from "../coreweb/qiv_webfileutil.js";
import { QivWebPanel } from "../coreweb/qivweb_panel.js";
import * as webutil from "../coreweb/qivweb_webutil.js";
import type { QivWebDataObject } from "../dataobjects/qivweb_dataobject.js";
import {
  QivWebDataObjectCollection,
  type CollectionItem,
} from "../dataobjects/qivweb_dataobjectcollection.js";
import { QivWebLinearTransformation } from "../dataobjects/qivweb_lineartransformation.js";
import { findPartner } from "./applicationpartners.js";
import type { ViewerLayoutElement } from "./qivweb_viewerlayoutelement.js";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-collectionelement": CollectionElement;
  }
}

const kinds = {
  transform: { name: "Transformation", extensions: ["qivxform", "matr", "grd"] },
  matrix: { name: "Matrix", extensions: ["qivmatr", "matr"] },
};

type ElementType = keyof typeof kinds;

/** Names that are longer than a line are cut in the description. */
const longestName = 20;

/**
 * Keeps transformations, or matrices, and the one among them that modules take as the current one.
 * @attr qiv-elementtype "transform", or "matrix" by default
 * @attr qiv-layoutwidgetid selector of the layout that takes the panel
 */
export class CollectionElement extends HTMLElement {
  private elementtype: ElementType = "matrix";
  private readonly collection = new QivWebDataObjectCollection();
  /** Stands before every name in the list, and grows with each of them. */
  private counter = 0;
  private currentIndex = -1;

  private panel: QivWebPanel | null = null;
  private readonly content = webutil.creatediv({ classname: "qivcollection" });
  private selectbase!: HTMLElement;
  private information!: HTMLElement;

  connectedCallback(): void {
    if (this.panel) return;
    throw new Error("not built yet");
  }

  /** Opens the panel. */
  show(): void {
    throw new Error("not built yet");
  }

  /** Adds an object, by default under its file name, and makes it the current one. */
  addItem(object: QivWebDataObject, name = object.getFilename()): void {
    throw new Error(`not built yet ${name}`);
  }

  getCurrentItem(): CollectionItem | null {
    return this.collection.getItem(this.currentIndex);
  }

  getCurrentObject(): QivWebDataObject | null {
    return this.getCurrentItem()?.data ?? null;
  }
}

webutil.defineElement("qivweb-collectionelement", CollectionElement);
