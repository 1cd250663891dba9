import type { AlgorithmController, UpdateOptions } from "../../coreweb/algorithmcontroller.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { UndoStack } from "../../dataobjects/qiv_undostack.js";
import { QivWebBaseTransformation } from "../../dataobjects/qivweb_basetransformation.js";
import type { QivWebDataObject } from "../../dataobjects/qivweb_dataobject.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { QivWebLinearTransformation } from "../../dataobjects/qivweb_lineartransformation.js";
import { findPartner } from "../page/partners.js";
import type { Viewer } from "../viewer/viewer.js";
import type { CollectionElement } from "./qivweb_collectionelement.js";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-simplealgorithmcontrollerelement": SimpleAlgorithmControllerElement;
  }
}

interface PlacedImage {
  /** Null for an overlay where there was none. */
  image: QivWebImage | null;
  options: UpdateOptions;
}

interface CurrentTransformation {
  data: QivWebBaseTransformation;
  metadata?: UpdateOptions["inputinfo"];
}

type Viewers = Record<"viewer1" | "viewer2", Viewer | null>;

/** Bytes of voxels; the history leaves out images of this size. */
const largestKept = 50 * 1024 * 1024;

const isTooLarge = ({ image }: PlacedImage) =>
  image !== null && image.getMemorySize() >= largestKept;

/**
 * Gives modules the images and transformations of a page, and puts what they make into its viewers.
 * It shows nothing itself. Every attribute is a selector.
 * @attr qiv-viewerid the first viewer
 * @attr qiv-viewerid2 the second viewer, on pages with two
 * @attr qiv-transformelementid the manager of transformations
 * @attr qiv-matrixelementid the manager of matrices
 */
export class SimpleAlgorithmControllerElement extends HTMLElement implements AlgorithmController {
  private readonly viewers: Viewers = { viewer1: null, viewer2: null };
  private readonly history = new UndoStack<PlacedImage[]>(5, 1, 0);
  private readonly identity = new QivWebLinearTransformation();
  private transformController: CollectionElement | null = null;
  private matrixController: CollectionElement | null = null;
  /** For pages without a manager of transformations. */
  private currentTransformation: CurrentTransformation | null = null;
  /** A viewer is taking an image; what its observers make of that must not come back to it. */
  private blockUpdates = false;

  connectedCallback(): void {
    webutil.runAfterAllLoaded(() => {
      this.attachViewers();
      this.matrixController = findPartner(this.getAttribute("qiv-matrixelementid"));
      this.transformController = findPartner(this.getAttribute("qiv-transformelementid"));
    });
  }

  attachViewers(): void {
    this.viewers.viewer1 = findPartner(this.getAttribute("qiv-viewerid"));
    this.viewers.viewer2 = findPartner(this.getAttribute("qiv-viewerid2"));
    for (const [name, viewer] of Object.entries(this.viewers)) viewer?.setName(name);
  }

  getViewers(): Viewers {
    return this.viewers;
  }

  getTransformController(): CollectionElement | null {
    return this.transformController;
  }

  getMatrixController(): CollectionElement | null {
    return this.matrixController;
  }

  // What modules ask for

  getImage(viewername: string, kind = "image"): QivWebImage | null {
    const { viewer1, viewer2 } = this.viewers;
    const viewer = (viewername.includes("2") && viewer2) || viewer1;
    if (viewer) return kind === "overlay" ? viewer.getobjectmap() : viewer.getimage();
    console.log(
      "Error: attempting to get an image from nonexistent viewer",
      viewername,
      "with key",
      kind,
    );
    return null;
  }

  getTransform(key = "identity"): QivWebBaseTransformation {
    if (key !== "current" && key !== "last") return this.identity;
    const current = this.transformController
      ? this.transformController.getCurrentObject()
      : this.currentTransformation?.data;
    return current instanceof QivWebBaseTransformation ? current : this.identity;
  }

  getViewerCrossHairs(viewername: string): readonly number[] | null {
    return this.findViewer(viewername)?.getViewerCrossHairs() ?? null;
  }

  private findViewer(name: string): Viewer | null {
    return name === "viewer1" || name === "viewer2" ? this.viewers[name] : null;
  }

  // What modules have made

  async handleUpdate(
    object: QivWebDataObject | null,
    options: UpdateOptions = {},
  ): Promise<string> {
    if (!object || this.blockUpdates) throw new Error("either null input, blockUpdates=true");
    if (object instanceof QivWebImage) this.handleImageUpdate(object, options);
    if (object instanceof QivWebBaseTransformation) this.handleTransformUpdate(object, options);
    return "Added object";
  }

  handleImageUpdate(image: QivWebImage, options: UpdateOptions = {}): true {
    this.placeImages([{ image, options }], (replaced) => this.keepImages(replaced));
    return true;
  }

  handleTransformUpdate(data: QivWebBaseTransformation, options: UpdateOptions = {}): true {
    if (this.transformController) this.transformController.addItem(data);
    else this.currentTransformation = { data, metadata: options.inputinfo };
    return true;
  }

  /**
   * Puts images into a viewer and hands over what stood there before: also an overlay that an image
   * of another size has swept away, and also when an observer of the viewer failed over it. What the
   * viewer refuses replaces nothing, and neither does the first image.
   */
  private placeImages(images: PlacedImage[], keep: (replaced: PlacedImage[]) => void): void {
    const { viewername = "viewer1" } = images[0].options;
    const viewer = this.findViewer(viewername);
    if (!viewer) throw new Error(`There is no ${viewername} on this page.`);
    const colortype = viewer.getcolortype();
    const before = ["image", "overlay"].map((viewersource) => ({
      image: this.getImage(viewername, viewersource),
      options: { viewername, viewersource, colortype },
    }));
    try {
      for (const { image, options } of images) {
        if (image) this.sendImageToViewer(image, options);
        else this.withoutUpdates(() => viewer.clearobjectmap());
      }
    } finally {
      const replaced = before.filter(
        ({ image, options }) => image !== this.getImage(viewername, options.viewersource),
      );
      if (before[0].image && replaced.length > 0) keep(replaced);
    }
  }

  sendImageToViewer(image: QivWebImage, options: UpdateOptions = {}): boolean {
    const { viewername = "viewer1", viewersource, colortype = "Auto" } = options;
    const viewer = this.findViewer(viewername)!;
    this.withoutUpdates(() => {
      if (viewersource === "overlay")
        viewer.setobjectmap(image, colortype === "Objectmap", colortype);
      else viewer.setimage(image);
    });
    return true;
  }

  private withoutUpdates(change: () => void): void {
    this.blockUpdates = true;
    try {
      change();
    } finally {
      this.blockUpdates = false;
    }
  }

  // The history of images

  /** False without an image; one that is too large to keep is reported. */
  pushImageToUndoStack(image: QivWebImage | null, options: UpdateOptions): boolean {
    if (!image) return false;
    this.keepImages([{ image, options }]);
    return true;
  }

  /** The first of them must be kept for the others to be of use. */
  private keepImages(images: PlacedImage[]): void {
    for (const { image } of images.filter(isTooLarge)) {
      const reason = `Not adding image: ${image!.getFilename()} to undo stack. It is too large.`;
      webutil.createAlert(reason, true);
    }
    if (isTooLarge(images[0])) return;
    this.history.addOperation(images.filter((image) => !isTooLarge(image)));
  }

  /** Exchanges what is on screen with what it replaced, or forward again. */
  undoImage(undo = true): boolean {
    const record = undo ? this.history.getUndo() : this.history.getRedo();
    if (!record) {
      const step = undo ? "undo" : "redo";
      webutil.createAlert(`Can not do ${step} no prior data available`, true);
      return false;
    }
    this.placeImages(record, (replaced) => record.splice(0, record.length, ...replaced));
    return true;
  }

  createMenuItems(menu: HTMLElement): void {
    webutil.createMenuItem(menu, "Undo", () => this.undoImage(true));
    webutil.createMenuItem(menu, "Redo", () => this.undoImage(false));
  }
}

webutil.defineElement("qivweb-simplealgorithmcontrollerelement", SimpleAlgorithmControllerElement);
