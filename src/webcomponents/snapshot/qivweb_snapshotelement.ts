import { reasonText } from "../../core/reasontext.js";
import * as genericio from "../../core/qiv_genericio.js";
import * as userpreferences from "../../core/qivweb_userpreferences.js";
import { QivWebPanel } from "../../coreweb/qivweb_panel.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { BaseViewerElement } from "../viewer/qivweb_baseviewerelement.js";
import type { ViewerLayoutElement } from "../page/qivweb_viewerlayoutelement.js";
import { requirePartner } from "../page/partners.js";
import { canTakePictures, offerSnapshot } from "../page/snapshotdialog.js";
import {
  computeGoodColumns,
  computeGoodRows,
  planCrop,
  type CropMap,
  type Pixels,
} from "./snapshotcrop.js";
import type { SnapShotController } from "../viewer/viewerobservers.js";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-snapshotelement": SnapshotElement;
  }
}

export interface SnapshotSettings {
  /** The size of the picture as a multiple of the viewer's size. */
  scale: number;
  /** True for a white background, false for a black one. */
  dowhite: boolean;
  crop: boolean;
}

const largestScale = 7;

function isScale(value: unknown): value is number {
  return Number.isInteger(value) && Number(value) >= 1 && Number(value) <= largestScale;
}

async function loadPicture(address: string): Promise<HTMLImageElement> {
  const picture = new Image();
  picture.src = address;
  await picture.decode();
  return picture;
}

/** Makes a canvas whose pixels the page can read quickly. */
function createCanvas(
  width: number,
  height: number,
  background: string,
): [HTMLCanvasElement, CanvasRenderingContext2D] {
  const canvas = Object.assign(document.createElement("canvas"), { width, height });
  const context = canvas.getContext("2d", { willReadFrequently: true })!;
  context.fillStyle = background;
  context.fillRect(0, 0, width, height);
  return [canvas, context];
}

/**
 * Takes pictures of a viewer, for papers and reports.
 * @attr qiv-viewerid selector of the viewer
 * @attr qiv-layoutwidgetid selector of its layout, where the panel is docked
 * @attr qiv-dowhite "true" starts with a white background
 */
export class SnapshotElement extends HTMLElement implements SnapShotController {
  private readonly settings: SnapshotSettings = { scale: 3, dowhite: false, crop: true };
  private simplemode = false;
  private viewer!: BaseViewerElement;
  private layout!: ViewerLayoutElement;
  private scaleSelect!: HTMLSelectElement;
  private whiteBox: HTMLInputElement | null = null;
  private cropBox!: HTMLInputElement;
  /** Called with the next picture instead of showing it to the user. */
  private testRequest: SnapShotController["update"] | null = null;

  connectedCallback(): void {
    const isFirst = !this.viewer;
    this.viewer = requirePartner(this, "qiv-viewerid");
    this.viewer.setSnapShotController(this);
    if (isFirst) this.createPanel();
  }

  disconnectedCallback(): void {
    if (this.viewer.getSnapShotController() === this) this.viewer.setSnapShotController(null);
  }

  private createPanel(): void {
    this.layout = requirePartner(this, "qiv-layoutwidgetid");
    this.simplemode = ["1", "true"].includes(this.viewer.getAttribute("qiv-simplemode") ?? "");
    this.settings.dowhite = this.simplemode || this.getAttribute("qiv-dowhite") === "true";
    const options = { name: "Viewer Snapshot", permanent: true, width: 300 };
    const panel = new QivWebPanel(this.layout, options);
    this.fillPanel(panel.getWidget());
    panel.show();
    void this.readPreferences();
  }

  private fillPanel(parent: HTMLElement): void {
    const { settings } = this;
    const form = webutil.creatediv({ parent, classname: "qivsnapshotform" });
    const label = document.createElement("label");
    this.scaleSelect = webutil.createselect({
      values: Array.from({ length: largestScale }, (_, i) => `x${i + 1}`),
      index: settings.scale - 1,
      tooltip: "Set size of the snapshot to a multiple of the current viewer size",
      callback: () => (settings.scale = Number(this.scaleSelect.value) + 1),
    });
    label.append("Scale:", this.scaleSelect);
    form.append(label);
    if (!this.simplemode) {
      this.whiteBox = webutil.createcheckbox({
        name: "White Bkgd",
        checked: settings.dowhite,
        tooltip: "If on set the viewer background to white",
        parent: form,
        callback: (checked) => (settings.dowhite = checked),
      });
    }
    this.cropBox = webutil.createcheckbox({
      name: "Crop",
      checked: settings.crop,
      tooltip: "Crop Snapshot",
      parent: form,
      callback: (checked) => (settings.crop = checked),
    });
    webutil.createbutton({
      name: "Take Snapshot",
      type: "info",
      tooltip: "Self will create preview of a snaphot of the viewer that you can then save.",
      parent,
      callback: () => this.takeSnapshot(),
    });
    webutil.tooltip(parent);
  }

  private takeSnapshot(): void {
    // Otherwise the snapshot would be taken later, as a surprise, when an image is loaded.
    const isEmpty = !this.viewer.getimage() && !this.viewer.slave_viewer?.getimage();
    if (isEmpty) {
      webutil.createAlert("No Image in memory!", true);
      return;
    }
    if (!canTakePictures()) return;
    webutil.createAlert("Taking a snapshot", "progress", 0, 0, { makeLoadSpinner: true });
    // A large picture takes a while. Wait until the alert has been drawn.
    requestAnimationFrame(() => setTimeout(() => this.requestupdate()));
  }

  private async readPreferences(): Promise<void> {
    const before = { ...this.settings };
    const scale = parseInt(String(await userpreferences.safeGetItem("snapshotscale")), 10);
    const dowhite = await userpreferences.safeGetItem("snapshotdowhite");
    // Settings that the user has changed meanwhile stay.
    const { settings } = this;
    if (settings.scale !== before.scale || settings.dowhite !== before.dowhite) return;
    this.setElementState({ scale, dowhite });
  }

  getElementState(): SnapshotSettings {
    return { ...this.settings };
  }

  /** Takes over the settings in a record. In simple mode the background stays white. */
  setElementState(state: unknown): void {
    const { scale, dowhite, crop } = (state ?? {}) as Record<string, unknown>;
    const { settings } = this;
    if (isScale(scale)) settings.scale = scale;
    if (typeof dowhite === "boolean" && !this.simplemode) settings.dowhite = dowhite;
    if (typeof crop === "boolean") settings.crop = crop;
    this.scaleSelect.value = String(settings.scale - 1);
    if (this.whiteBox) this.whiteBox.checked = settings.dowhite;
    this.cropBox.checked = settings.crop;
  }

  get pictureScale(): number {
    return this.settings.scale;
  }

  /** Asks the viewer for its next picture. */
  requestupdate(): false {
    this.viewer.savenextrender(this);
    return false;
  }

  /** Gets the viewer's picture, as the data address of a PNG file. */
  update(dataURL: string, hasColorbar: boolean): void {
    const take = this.testRequest ?? this.offerSnapshot.bind(this);
    this.testRequest = null;
    take(dataURL, hasColorbar);
  }

  private async offerSnapshot(dataURL: string, hasColorbar: boolean): Promise<void> {
    try {
      await this.createsnapshot(await loadPicture(dataURL), hasColorbar);
      webutil.dismissAlerts();
    } catch (error) {
      webutil.createAlert(`Failed to take a snapshot (${reasonText(error)})`, true);
    }
  }

  private compose(picture: HTMLImageElement, hasColorbar: boolean): HTMLCanvasElement {
    const { scale, dowhite, crop } = this.settings;
    return this.createOutputCanvas(picture, hasColorbar, scale, dowhite, crop);
  }

  /** Draws the picture, and the canvases of the layout above it, `scale` times as large. */
  createOutputCanvas(
    picture: CanvasImageSource,
    hasColorbar = false,
    scale = 1,
    dowhite = false,
    crop = false,
  ): HTMLCanvasElement {
    const output = this.layPicture(picture, scale, dowhite);
    if (!crop) return output;
    // The parts to cut off must not depend on the scale, so they are found at the usual size.
    const usual = scale === 1 ? output : this.layPicture(picture, 1, dowhite);
    return this.cropAs(usual, output, dowhite, hasColorbar);
  }

  private layPicture(
    picture: CanvasImageSource,
    scale: number,
    dowhite: boolean,
  ): HTMLCanvasElement {
    const { layout } = this;
    const [width, height] = [scale * layout.canvas.width, scale * layout.canvas.height];
    const [canvas, context] = createCanvas(width, height, dowhite ? "#ffffff" : "#000000");
    // Smoothing would spread a reduced picture over more pixels than it would take at this size.
    context.imageSmoothingEnabled = scale > 1;
    context.drawImage(picture, 0, 0, width, height);
    // Text for a dark background can't be read on a white one.
    layout.withBackground(!dowhite, () => layout.addCanvases(context, scale));
    return canvas;
  }

  /**
   * Copies a picture to a new canvas without its empty parts.
   * @public
   */
  autoCrop(canvas: HTMLCanvasElement, dowhite: boolean, hasColorbar: boolean): HTMLCanvasElement {
    return this.cropAs(canvas, canvas, dowhite, hasColorbar);
  }

  /** Cuts from the magnified picture the parts that are empty in the usual one. */
  private cropAs(
    usual: HTMLCanvasElement,
    magnified: HTMLCanvasElement,
    dowhite: boolean,
    hasColorbar: boolean,
  ): HTMLCanvasElement {
    const scale = magnified.width / usual.width;
    const pixels = usual.getContext("2d")!.getImageData(0, 0, usual.width, usual.height);
    const { width, height, blocks } = planCrop(pixels, dowhite, hasColorbar, scale);
    const [output, context] = createCanvas(width, height, dowhite ? "#ffffff" : "#000000");
    for (const { from, to } of blocks) {
      const size = [scale * from.width, scale * from.height] as const;
      context.drawImage(magnified, scale * from.x, scale * from.y, ...size, to.x, to.y, ...size);
    }
    return output;
  }

  /** @public */
  computeGoodRows(pixels: Pixels, dowhite: boolean, border = 20, padding = 10): CropMap {
    return computeGoodRows(pixels, dowhite, border, padding);
  }

  /** @public */
  computeGoodColumns(
    pixels: Pixels,
    dowhite: boolean,
    firstRow = 0,
    endRow = -1,
    border = 20,
    padding = 10,
  ): CropMap {
    return computeGoodColumns(pixels, dowhite, firstRow, endRow, border, padding);
  }

  /** Shows the snapshot in a dialog, from which it can be saved. */
  async createsnapshot(picture: HTMLImageElement, hasColorbar = false): Promise<void> {
    const { scale, dowhite } = this.settings;
    userpreferences.setItem("snapshotscale", scale, this.simplemode);
    if (!this.simplemode) userpreferences.setItem("snapshotdowhite", dowhite, true);
    await offerSnapshot(this.compose(picture, hasColorbar));
  }

  // For checks that compare pictures

  /** Gives the snapshot of the next frame. Wait for it before asking again. */
  async getTestImage(): Promise<HTMLCanvasElement> {
    const [dataURL, hasColorbar] = await new Promise<[string, boolean]>((resolve) => {
      this.testRequest = (...picture) => resolve(picture);
      this.requestupdate();
    });
    return this.compose(await loadPicture(dataURL), hasColorbar);
  }

  /** Turns a canvas into an image of one slice, with red, green, blue and alpha as its frames. */
  createQivWebImageFromCanvas(canvas: HTMLCanvasElement): QivWebImage {
    const { width, height } = canvas;
    const { data } = canvas.getContext("2d")!.getImageData(0, 0, width, height);
    const image = new QivWebImage();
    image.createImage({
      type: "uchar",
      numcomponents: 1,
      numframes: 4,
      dimensions: [width, height, 1],
      orientation: "LPS",
    });
    const { voxels } = image;
    const size = width * height;
    for (let pixel = 0; pixel < size; pixel++) {
      for (let part = 0; part < 4; part++) voxels[part * size + pixel] = data[4 * pixel + part];
    }
    return image;
  }

  async createQivWebImageFromURL(address: string): Promise<QivWebImage> {
    const { data } = await genericio.read(address, true);
    const picture = await createImageBitmap(new Blob([data]), { colorSpaceConversion: "none" });
    const { width, height } = picture;
    const canvas = Object.assign(document.createElement("canvas"), { width, height });
    canvas.getContext("2d")!.drawImage(picture, 0, 0);
    return this.createQivWebImageFromCanvas(canvas);
  }
}

webutil.defineElement("qivweb-snapshotelement", SnapshotElement, [
  "qivweb-viewerlayoutelement",
  "qivweb-orthogonalviewer",
  "qivweb-mosaicviewer",
]);
