import { reasonText } from "../../core/reasontext.js";
import { platform } from "#platform";
import * as genericio from "../../core/qiv_genericio.js";
import type { FileHandle } from "../../core/qiv_genericio.js";
import * as apputilities from "../../coreweb/qivweb_apputilities.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { ResliceImageModule } from "../../modules/geometry/resliceimage.js";
import { announce, attempt, showProgress } from "./applicationfeedback.js";
import { ApplicationStateElement } from "./applicationstateelement.js";
import { findPartner } from "../page/partners.js";
import type { PaintTool } from "../viewer/pagetools.js";

/** The desktop's shell answers a page that has stood for so long, in milliseconds. */
const settlingTime = 120;

/** For an image that arrives after one which the user chose later. */
class TooLate extends Error {}

/** Reads an image for `show`, and tells the user when one of the two fails. */
async function openImage(file: FileHandle, show: (image: QivWebImage) => unknown): Promise<void> {
  showProgress(`Loading image from ${genericio.getFixedLoadFileName(file)}`);
  const image = new QivWebImage();
  try {
    await image.load(file);
    await show(image);
  } catch (error) {
    console.log("---- Failed to load an image", error);
    if (!(error instanceof TooLate)) webutil.createAlert(reasonText(error), true);
    throw error;
  }
}

/**
 * Brings images and overlays into the viewers of a page and out again: from menus, dropped files,
 * the page's address and the command line of the desktop. Viewers are meant by their index.
 */
export abstract class ApplicationFilesElement extends ApplicationStateElement {
  /** For each viewer the image that it was asked for last, which may still be on its way. */
  private readonly arrivals: Promise<void>[] = [];
  /** For each viewer when the image that it shows was asked for. */
  private readonly askedAt: number[] = [];

  loadImage(file: FileHandle, viewerno = 0): Promise<void> {
    const asked = performance.now();
    const arrival = openImage(file, (image) => {
      if (asked < this.askedAt[viewerno]) throw new TooLate("A later choice is on show.");
      this.VIEWERS[viewerno].setimage(image);
      this.askedAt[viewerno] = asked;
      webutil.createAlert(`Image loaded from ${image.getDescription()}`);
    });
    this.arrivals[viewerno] = arrival;
    return arrival;
  }

  loadOverlay(file: FileHandle, viewerno = 0): Promise<void> {
    return openImage(file, async (image) => {
      await Promise.allSettled([this.arrivals[viewerno]]);
      const viewer = this.VIEWERS[viewerno];
      const previous = viewer.getobjectmap();
      webutil.dismissAlerts();
      viewer.setobjectmap(image, false);
      // A viewer that refuses an overlay says why.
      if (viewer.getobjectmap() === previous) return;
      webutil.createAlert(`Objectmap loaded from ${image.getDescription()}`);
    });
  }

  private labelOf(kind: string, viewerno: number): string {
    return this.num_independent_viewers > 1 ? `${kind} ${viewerno + 1}` : kind;
  }

  async saveImage(file?: FileHandle | object | null, viewerno = 0): Promise<void> {
    const image = this.VIEWERS[viewerno].getimage();
    await apputilities.saveImage(image, file, this.labelOf("Image", viewerno));
  }

  async saveOverlay(file?: FileHandle | object | null, viewerno = 0): Promise<void> {
    const image = this.VIEWERS[viewerno].getobjectmap();
    await apputilities.saveImage(image, file, this.labelOf("Overlay", viewerno));
  }

  getSaveImageInitialFilename(viewerno = 0): string {
    const image = this.VIEWERS[viewerno].getimage();
    return image ? apputilities.getImageSaveName(image) : "none.nii.gz";
  }

  getSaveOverlayInitialFilename(viewerno = 0): string {
    const image = this.VIEWERS[viewerno].getobjectmap();
    return image ? apputilities.getImageSaveName(image) : "none.nii.gz";
  }

  /** Puts the overlay on the grid of the image; their centres stay on each other. */
  async resliceOverlay(viewerno = 0): Promise<void> {
    const viewer = this.VIEWERS[viewerno];
    const reference = viewer.getimage();
    const input = viewer.getobjectmap();
    if (!reference || !input) {
      return webutil.createAlert(`No ${reference ? "Overlay" : "Image"} in memory!`, true);
    }
    const xform = viewer.getOverlayMapping()!.toTransformation();
    const module = new ResliceImageModule("overlay");
    // Between two labels there is no third one.
    const interpolation = viewer.getcolortype() === "Objectmap" ? 0 : 3;
    await announce("Reslicing the overlay");
    try {
      await module.execute({ input, reference, xform }, { addgrid: false, interpolation });
      webutil.dismissAlerts();
      viewer.setobjectmap(module.getOutputObject("output") as QivWebImage, false);
    } catch (error) {
      webutil.createAlert(`Failed to reslice the overlay (${reasonText(error)})`, true);
    }
  }

  // Files that nobody chose from a menu

  /** Whether a file holds the state of an application, going by its name. */
  private isApplicationState(file: FileHandle): boolean {
    const extension = genericio.getFixedLoadFileName(file).split(".").at(-1);
    return extension === this.getApplicationStateFilenameExtension();
  }

  /** Opens a file in a viewer, or in the whole application when it holds a state. */
  private async openFile(file: FileHandle, viewerno: number): Promise<"image" | "state"> {
    if (this.isApplicationState(file)) {
      await this.loadApplicationState(file);
      return "state";
    }
    await this.loadImage(file, viewerno);
    return "image";
  }

  /** Asks the desktop for the files that its user named on the command line. */
  parseDesktopArguments(): void {
    const { shell } = platform;
    shell?.listen("arguments-reply", (payload) => {
      const names = payload as string[];
      shell.send("ping", `Arguments received: ${names.join(",")}`);
      attempt(this.openArguments(names));
    });
    setTimeout(() => shell?.send("arguments", document.title), settlingTime);
  }

  private async openArguments([first, second]: string[]): Promise<void> {
    if (!first) return;
    const hasroom = this.num_independent_viewers > 1 && !this.isApplicationState(first);
    await Promise.all([
      this.openFile(first, 0),
      second && hasroom ? this.openFile(second, 1) : null,
    ]);
  }

  /** Opens what the address of the page names. */
  parseQueryParameters(painttoolid: string | null = null): void {
    const given = (name: string) => webutil.getQueryParameter(name) ?? "";
    const painttool = findPartner<PaintTool>(painttoolid);
    const showOverlay = (file: string, viewerno: number) =>
      painttool && viewerno === 0
        ? painttool.loadobjectmap(file)
        : this.loadOverlay(file, viewerno);
    const open = async (image: string, overlay: string, viewerno: number) => {
      await this.loadImage(image, viewerno);
      if (overlay) await showOverlay(overlay, viewerno);
    };

    if (given("load")) {
      attempt(this.loadApplicationState(given("load")));
    } else if (given("image")) {
      attempt(open(given("image"), given("overlay"), 0));
      if (given("image2") && this.num_independent_viewers > 1) {
        attempt(open(given("image2"), given("overlay2"), 1));
      }
    }
    if (given("restorestate")) void this.restoreHandedOverState(given("restorestate"));
  }

  /** Lets the user drop a state, or an image and its overlay, on a viewer. */
  attachDragAndDrop(): void {
    webutil.createDragAndCropController(([image, overlay], { clientX }) => {
      const [first] = this.VIEWERS;
      const canvas = first.getLayoutController()!.getcanvas();
      const isfirst = first.getInsideViewer(clientX - canvas.getBoundingClientRect().left);
      const viewerno = this.num_independent_viewers > 1 && !isfirst ? 1 : 0;
      const opened = this.openFile(image, viewerno);
      attempt(
        opened.then((kind) =>
          kind === "image" && overlay ? this.loadOverlay(overlay, viewerno) : null,
        ),
      );
    });
  }
}
