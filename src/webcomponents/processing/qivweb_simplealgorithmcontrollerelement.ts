import type {
  AlgorithmController,
  Glance,
  UpdateOptions,
} from "../../coreweb/algorithmcontroller.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import {
  describeLoss,
  findLost,
  holdWork,
  markAsUnsaved,
  revisionOf,
} from "../../coreweb/unsavedwork.js";
import { QivWebBaseTransformation } from "../../dataobjects/qivweb_basetransformation.js";
import type { QivWebDataObject } from "../../dataobjects/qivweb_dataobject.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { QivWebLinearTransformation } from "../../dataobjects/qivweb_lineartransformation.js";
import { findPartner } from "../page/partners.js";
import type { Viewer } from "../viewer/viewer.js";
import { ImageHistory, type PlacedImage } from "./imagehistory.js";
import type { CollectionElement } from "./qivweb_collectionelement.js";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-simplealgorithmcontrollerelement": SimpleAlgorithmControllerElement;
  }
}

interface CurrentTransformation {
  data: QivWebBaseTransformation;
  metadata?: UpdateOptions["inputinfo"];
}

type Viewers = Record<"viewer1" | "viewer2", Viewer | null>;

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
  private readonly history = new ImageHistory(() => this.getShownImages());
  private readonly identity = new QivWebLinearTransformation();
  private transformController: CollectionElement | null = null;
  private matrixController: CollectionElement | null = null;
  /** The current transformation of a page without a manager of transformations. */
  private currentTransformation: CurrentTransformation | null = null;
  /** True while a viewer takes images. Updates that its observers then send are refused. */
  private blockUpdates = false;
  private connection = new AbortController();

  connectedCallback(): void {
    webutil.runAfterAllLoaded(() => {
      this.attachViewers();
      this.matrixController = findPartner(this, "qiv-matrixelementid");
      this.transformController = findPartner(this, "qiv-transformelementid");
    });
  }

  attachViewers(): void {
    this.connection.abort();
    this.connection = new AbortController();
    this.viewers.viewer1 = findPartner(this, "qiv-viewerid");
    this.viewers.viewer2 = findPartner(this, "qiv-viewerid2");
    for (const [name, viewer] of Object.entries(this.viewers)) viewer?.setName(name);
    holdWork(
      () => this.history.getWork(Object.values(this.getShownImages())),
      this.connection.signal,
      (leaving) => this.history.getWork(leaving),
    );
  }

  disconnectedCallback(): void {
    this.connection.abort();
  }

  private getShownImages() {
    const { viewer1, viewer2 } = this.viewers;
    return { viewer1: viewer1?.getimage() ?? null, viewer2: viewer2?.getimage() ?? null };
  }

  getViewers(): Viewers {
    return this.viewers;
  }

  getTransformController(): CollectionElement | null {
    return this.transformController;
  }

  /** @public */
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
    markAsUnsaved(object);
    if (object instanceof QivWebImage) this.handleImageUpdate(object, options);
    if (object instanceof QivWebBaseTransformation) this.handleTransformUpdate(object, options);
    return "Added object";
  }

  handleImageUpdate(image: QivWebImage, options: UpdateOptions = {}): true {
    const objection = this.refusalOf(image, options);
    if (objection) throw new Error(objection);
    this.placeImages([{ image, options }], (replaced) => this.keepImages(replaced));
    return true;
  }

  handleTransformUpdate(data: QivWebBaseTransformation, options: UpdateOptions = {}): true {
    if (this.transformController) this.transformController.addItem(data);
    else this.currentTransformation = { data, metadata: options.inputinfo };
    return true;
  }

  /**
   * The reason why a viewer would refuse an image, or null if it takes it. Only overlays can be
   * refused.
   */
  private refusalOf(image: QivWebImage, options: UpdateOptions): string | null {
    if (options.viewersource !== "overlay") return null;
    return this.findViewer(options.viewername ?? "viewer1")?.objectionToOverlay(image) ?? null;
  }

  /** What a viewer shows: its image, and its overlay with thresholds and colours. */
  private lookAtPlaces(viewer: Viewer): [PlacedImage, PlacedImage] {
    const place = { viewername: viewer.getName(), colortype: viewer.getcolortype() };
    const look = viewer.getColormapController()?.getObjectmapState()?.settings;
    return [
      { image: viewer.getimage(), options: { ...place, viewersource: "image" } },
      { image: viewer.getobjectmap(), options: { ...place, viewersource: "overlay" }, look },
    ];
  }

  /**
   * Puts images into a viewer, and hands to `keep` what they have replaced. That includes an
   * overlay that was removed because the new image has another size. `keep` is also called if an
   * observer of the viewer fails. The first image replaces nothing, and neither does an image that
   * the viewer refuses.
   */
  private placeImages(images: PlacedImage[], keep: (replaced: PlacedImage[]) => void): void {
    const { viewername = "viewer1" } = images[0].options;
    const viewer = this.findViewer(viewername);
    if (!viewer) throw new Error(`There is no ${viewername} on this page.`);
    const before = this.lookAtPlaces(viewer);
    try {
      this.withoutUpdates(() => {
        for (const placed of images) this.placeImage(viewer, placed);
      });
    } finally {
      const replaced = before.filter(
        ({ image, options }) => image !== this.getImage(viewername, options.viewersource),
      );
      if (before[0].image && replaced.length > 0) keep(replaced);
    }
  }

  private placeImage(viewer: Viewer, { image, options, look }: PlacedImage): void {
    if (!image) return viewer.clearobjectmap();
    this.sendImageToViewer(image, options);
    // The owner of the overlay may have refused the image.
    if (look && viewer.getobjectmap() === image) {
      viewer.getColormapController()!.copyElementState(look);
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
    const { blockUpdates } = this;
    this.blockUpdates = true;
    try {
      change();
    } finally {
      this.blockUpdates = blockUpdates;
    }
  }

  lookAt(viewername: string): Glance {
    const [image, overlay] = ["image", "overlay"].map((kind) => this.getImage(viewername, kind));
    return { image, overlay, revision: overlay && revisionOf(overlay) };
  }

  objectionTo(result: QivWebImage, options: UpdateOptions, before: Glance): string {
    const { viewername = "viewer1", viewersource } = options;
    const viewer = this.findViewer(viewername);
    if (!viewer) return "";
    const now = this.lookAt(viewername);
    const isoverlay = viewersource === "overlay";
    const objections: string[] = [];
    if (now.image !== before.image) {
      objections.push("its viewer shows another image by now");
    } else if (isoverlay && (now.overlay !== before.overlay || now.revision !== before.revision)) {
      objections.push("the overlay that it would replace has changed since the module started");
    }
    const refusal = this.refusalOf(result, options);
    if (refusal) return [...objections, refusal].join(", and ");
    const leaving = isoverlay ? [now.overlay] : viewer.getImagesReplacedBy(result);
    const replaced = this.lookAtPlaces(viewer).filter(({ image }) => leaving.includes(image));
    const lost = now.image ? findLost(this.history.getWorkLostWith(replaced)) : [];
    if (lost.length > 0) objections.push(`the earlier ${describeLoss(lost).join(" ")}`);
    return objections.join(", and ");
  }

  // The history of images

  /**
   * Adds an image to the history. Gives false without an image. If the image is too large to keep,
   * the user is told.
   * @public
   */
  pushImageToUndoStack(image: QivWebImage | null, options: UpdateOptions): boolean {
    if (!image) return false;
    this.keepImages([{ image, options }]);
    return true;
  }

  private keepImages(images: PlacedImage[]): void {
    for (const image of this.history.keep(images)) {
      const reason = `Not adding image: ${image.getFilename()} to undo stack. It is too large.`;
      webutil.createAlert(reason, true);
    }
  }

  /** Puts the replaced images back into the viewers, or steps forward again. */
  undoImage(undo = true): boolean {
    const images = this.history.walk(undo);
    if (!images) {
      const step = undo ? "undo" : "redo";
      webutil.createAlert(`Can not do ${step} no prior data available`, true);
      return false;
    }
    this.placeImages(images, (replaced) => this.history.exchange(replaced));
    return true;
  }

  /** @public */
  createMenuItems(menu: HTMLElement): void {
    webutil.createMenuItem(menu, "Undo", () => this.undoImage());
    webutil.createMenuItem(menu, "Redo", () => this.undoImage(false));
  }
}

webutil.defineElement("qivweb-simplealgorithmcontrollerelement", SimpleAlgorithmControllerElement);
