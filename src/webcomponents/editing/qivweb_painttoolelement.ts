import { platform } from "#platform";
import * as util from "../../core/qiv_util.js";
import * as genericio from "../../core/qiv_genericio.js";
import type { FileHandle } from "../../core/qiv_genericio.js";
import { reasonText } from "../../core/reasontext.js";
import type { Vec3 } from "../../core/types.js";
import type { AlgorithmController } from "../../coreweb/algorithmcontroller.js";
import * as apputilities from "../../coreweb/qivweb_apputilities.js";
import { createCustom, type CustomModule } from "../../coreweb/qivweb_custommodule.js";
import { QivWebPanel } from "../../coreweb/qivweb_panel.js";
import * as webfileutil from "../../coreweb/qiv_webfileutil.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { copyMarks } from "../../coreweb/unsavedwork.js";
import { knowsOnlyOrder } from "../../dataobjects/imageorientation.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { mapVoxels, type VoxelMapping } from "../../dataobjects/voxelmapping.js";
import { getModule, type ModuleKey } from "../../modules/moduleindex.js";
import { dovozavadi_wrapper } from "../../wasm/dovozavadi_wrapper.js";
import { untilCopied } from "../../modules/background/carriedobjects.js";
import { findPartner, requirePartner } from "../page/partners.js";
import type { ViewerLayoutElement } from "../page/qivweb_viewerlayoutelement.js";
import type { PaintTool } from "../viewer/pagetools.js";
import { warnOfGuess } from "../viewer/placewarning.js";
import { loadOverlay } from "../viewer/choices.js";
import {
  carryRegions,
  createObjectmap,
  hasRegions,
  hasRoomForRegions,
} from "../viewer/regionplaces.js";
import type { CursorViewer, ImageChangedObserver } from "../viewer/viewer.js";
import type {
  CursorInMm,
  CursorPlane,
  CursorState,
  ImageChange,
  MouseObserver,
} from "../viewer/viewerobservers.js";
import "./editing.css";
import { announceGuess } from "./guesswarning.js";
import { ObjectmapPainter } from "./objectmappainter.js";
import { PaintPanel, type PaintSettings } from "./paintpanel.js";
import { regularizeInBackground } from "./regularization.js";
import type { RegularizeSettings } from "./regularizeworker.js";
import { RegularizeDialog } from "./regularizedialog.js";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-painttoolelement": PaintToolElement;
  }
}

/** Milliseconds that the viewer gets for taking a new image before the objectmap follows. */
const handOverDelay = 100;

const defaultName = "objectmap.nii.gz";

interface ModuleEntry {
  text: string;
  module: ModuleKey;
  /** Values for fields of the module object. */
  settings?: object;
}

/**
 * Modules for objectmaps that need the plug-in of the processing library. Null stands for a line.
 */
const pluginModules: (ModuleEntry | null)[] = [
  { text: "Deface Head Image", module: "defaceimage", settings: { outputmask: true } },
  null,
  { text: "Morphology Operations", module: "morphologyfilter" },
  { text: "Regularize Objectmap", module: "regularizeobjectmap" },
  null,
  { text: "Mask Image", module: "maskimage" },
];

/** The file itself, or the one that was chosen in the file input that sent the event. */
function fileOf(source: FileHandle | Event): FileHandle | undefined {
  return source instanceof Event ? (source.target as HTMLInputElement).files?.[0] : source;
}

/**
 * Brings an objectmap to the grid of another image. Gives the objectmap itself if the grids are the
 * same, else a new one with its regions at their places in the head.
 */
function bringRegions(objectmap: QivWebImage, mapping: VoxelMapping): QivWebImage {
  if (mapping.isVoxelOnVoxel()) return objectmap;
  const carried = carryRegions(objectmap, mapping);
  // Without any region left there is nothing to save.
  if (hasRegions(carried)) copyMarks(objectmap, carried);
  return carried;
}

/** The dimensions and voxel sizes of an objectmap, in the order of the image's axes. */
function gridAlong(image: QivWebImage, objectmap: QivWebImage): number[] {
  const { axis } = objectmap.getOrientation();
  const order = image.getOrientation().invaxis.map((world) => axis[world]);
  const sizes = [objectmap.getDimensions(), objectmap.getSpacing()];
  return sizes.flatMap((values) => order.map((along) => values[along]));
}

/**
 * Paints labels into an objectmap on the grid of the viewer's image. After `addTools` it owns the
 * overlay of its page: an image that is loaded as the overlay must fit the viewer's image, and
 * becomes the objectmap.
 * @attr qiv-viewerid selector of the viewer. All elements named here must come before the tool on
 * the page
 * @attr qiv-layoutwidgetid selector of the layout that takes the panel
 * @attr qiv-algorithmcontrollerid selector of the algorithm controller; without it there are no
 * modules
 */
export class PaintToolElement
  extends HTMLElement
  implements PaintTool, MouseObserver, ImageChangedObserver
{
  private readonly data: PaintSettings = {
    enabled: false,
    currentvalue: 1,
    overwrite: false,
    threed: false,
    threshold: false,
    connect: false,
    brushsize: 3,
    minth: 1,
    maxth: 10,
  };
  private orthoviewer!: CursorViewer;
  private layoutcontroller!: ViewerLayoutElement;
  private algocontroller: AlgorithmController | null = null;
  private panel: QivWebPanel | null = null;
  private controls: PaintPanel | null = null;
  private volume: QivWebImage | null = null;
  private painter: ObjectmapPainter | null = null;
  private modules: CustomModule[] = [];
  private regularizeDialog: RegularizeDialog | null = null;
  /** Whether all overlays of the page become the objectmap of this tool. */
  private ownsOverlay = false;
  private handOverTimer: ReturnType<typeof setTimeout> | undefined;
  private connection = new AbortController();

  connectedCallback(): void {
    this.orthoviewer = requirePartner(this, "qiv-viewerid");
    this.layoutcontroller = requirePartner(this, "qiv-layoutwidgetid");
    this.algocontroller = findPartner<AlgorithmController & HTMLElement>(
      this,
      "qiv-algorithmcontrollerid",
    );
    this.connection = new AbortController();
    this.orthoviewer.addMouseObserver(this, this.connection.signal);
    this.orthoviewer.addImageChangedObserver(this, this.connection.signal);
    if (this.ownsOverlay) this.takeOverlay();
    if (this.panel) return;
    this.panel = new QivWebPanel(this.layoutcontroller, {
      name: "Paint Tool",
      permanent: true,
      width: 300,
    });
    const widget = this.panel.getWidget();
    widget.setAttribute("role", "group");
    widget.setAttribute("aria-label", "qivweb-paint-widget");
    widget.append("Paint tool will appear once an image is loaded.");
    this.panel.show();
    // Panels that were docked later have closed this one.
    webutil.runAfterAllLoaded(() => this.panel!.show());
    QivWebPanel.setMaxDockedPanels(2);
  }

  disconnectedCallback(): void {
    clearTimeout(this.handOverTimer);
    this.connection.abort();
    if (!this.ownsOverlay) return;
    this.orthoviewer.setObjectMapFunction = null;
    delete (this.orthoviewer as Partial<CursorViewer>).objectionToOverlay;
    delete (this.algocontroller as Partial<AlgorithmController> | null)?.sendImageToViewer;
  }

  private get objectmap(): QivWebImage | null {
    return this.painter?.objectmap ?? null;
  }

  // Images

  /**
   * Called when the viewer has a new image. If it has the same size, the objectmap stays, with its
   * history. But if its voxels lie elsewhere in the head, the regions move along with the head and
   * the history ends.
   */
  initialize(_subviewers: unknown, image: QivWebImage | null, sameSize = false): void {
    if (!image) return;
    const mapping = sameSize && this.volume ? mapVoxels(this.volume, image) : null;
    this.volume = image;
    if (mapping && this.painter) {
      this.followHead(this.painter, mapping);
      this.handOver();
    } else {
      this.createnewobjectmap();
    }
    this.onDemandCreateGUI();
    for (const module of this.modules) module.createOrUpdateGUI();
  }

  private onDemandCreateGUI(): void {
    if (!this.controls) {
      const widget = this.panel!.getWidget();
      widget.replaceChildren();
      this.controls = new PaintPanel(widget, this.data, this);
    }
    this.controls.showimage(this.volume!);
  }

  private followHead(painter: ObjectmapPainter, mapping: VoxelMapping): void {
    const { objectmap } = painter;
    const carried = bringRegions(objectmap, mapping);
    if (carried === objectmap) painter.setimage(mapping.to);
    else this.setnewobjectmap(carried);
    if (mapping.basis === "centres" && hasRegions(objectmap)) announceGuess(mapping);
  }

  /** Starts again with an empty objectmap. */
  createnewobjectmap(): void {
    if (!this.volume) return;
    const objectmap = createObjectmap(this.volume);
    objectmap.setFilename(defaultName);
    this.setnewobjectmap(objectmap);
    this.handOver();
  }

  /** Clears the objectmap when the overlay is removed, for example by a state without one. */
  handleViewerImageChanged(_viewer: unknown, source: ImageChange): void {
    if (source === "overlay" && !this.orthoviewer.getobjectmap()) this.createnewobjectmap();
  }

  /** Paints in another objectmap from now on, with an empty history. */
  private setnewobjectmap(objectmap: QivWebImage): void {
    this.painter = new ObjectmapPainter(objectmap, this.volume!, this.data);
  }

  /** Gives the objectmap to the viewer, after it has had time for its new image. */
  private handOver(): void {
    clearTimeout(this.handOverTimer);
    this.handOverTimer = setTimeout(() => {
      if (this.objectmap && !this.isShown()) this.setViewerObjectmap(this.objectmap, true, false);
    }, handOverDelay);
  }

  private isShown(): boolean {
    return this.orthoviewer.getobjectmap() === this.objectmap;
  }

  /**
   * Shows an objectmap. This goes around the viewer's usual function, which would call the tool
   * again.
   */
  private setViewerObjectmap(image: QivWebImage, plainmode = false, alert = true): void {
    if (alert) webutil.createAlert(`Objectmap loaded from ${image.getDescription()}`);
    this.orthoviewer.setobjectmap_internal(image, plainmode);
  }

  // Painting

  updatemousecoordinates(
    mm: CursorInMm,
    plane: CursorPlane,
    mousestate?: CursorState,
    picked: readonly number[] = mm,
  ): void {
    const { painter, data } = this;
    if (!painter) return;
    const spacing = painter.objectmap.getSpacing();
    const voxelAt = (place: readonly number[]) =>
      [0, 1, 2].map((axis) => Math.round(place[axis] / spacing[axis])) as Vec3;
    for (const module of this.modules) module.updateCrossHairs(voxelAt(mm));

    if (mousestate === undefined || mousestate === -1) return;
    if (!data.enabled || !this.panel!.isOpen()) return;
    if (mousestate === 2) {
      this.edit(() => painter.release());
    } else if (this.canseewhatispainted(mm[3], mousestate === 0)) {
      const voxel = voxelAt(picked);
      this.edit(() => {
        if (mousestate === 0) painter.press(voxel, plane);
        else painter.drag(voxel, plane);
        this.orthoviewer.updateobjectmapdisplay();
      });
    }
  }

  /** Changes labels: at once, or after a module that is just starting has copied them. */
  private edit(change: () => void): void {
    const copied = this.objectmap && untilCopied(this.objectmap);
    if (copied) copied.then(change, change);
    else change();
  }

  /**
   * Whether the user can see what would be painted. If not, `tell` says whether to show the reason.
   */
  private canseewhatispainted(frame: number, tell: boolean): boolean {
    if (!this.isShown()) {
      this.handOver();
      return false;
    }
    const [, , , frames, components] = this.objectmap!.getDimensions();
    const settings = this.orthoviewer.getColormapController()?.getElementState();
    let reason = "";
    if (frame > 0 && frames * components > 1) {
      reason = "Labels are painted in the first frame of the objectmap. Go to that frame to paint.";
    } else if (settings?.opacity === 0) {
      reason = "The objectmap is invisible. Raise its opacity to paint.";
    }
    if (reason && tell) webutil.createAlert(reason);
    return !reason;
  }

  enableEdit(doenable = false): void {
    const { data, controls, panel } = this;
    if (doenable === data.enabled) return;
    data.enabled = doenable;
    if (doenable) controls?.labelButtons.selectbutton();
    else controls?.labelButtons.unselectbutton();
    panel?.makeActive(doenable);
  }

  undooperation(): false {
    this.edit(() => {
      this.painter?.undo();
      this.orthoviewer.updateobjectmapdisplay();
    });
    return false;
  }

  redooperation(): false {
    this.edit(() => {
      this.painter?.redo();
      this.orthoviewer.updateobjectmapdisplay();
    });
    return false;
  }

  // Objectmaps from elsewhere

  /** The reason why an image can't become the objectmap, or null if it can. */
  private objectionTo(image: QivWebImage): string | null {
    const { objectmap, volume } = this;
    if (!objectmap || !volume) return "No image in memory can not load/accept objectmap";
    const present = gridAlong(volume, objectmap);
    const difference = gridAlong(volume, image).reduce(
      (sum, size, i) => sum + Math.abs(size - present[i]),
      0,
    );
    const name = `Objectmap ${image.getFilename()}`;
    if (!(difference <= 0.001)) {
      const [current, other] = [objectmap, image].map((map) => map.getDimensions().join());
      return (
        `${name} has different dimensions or spacing ` +
        `(${current} vs${other}) than currently loaded image`
      );
    }
    const mapping = mapVoxels(image, volume);
    const orientations = [image, volume].map((map) => map.getOrientationName());
    const canTurn =
      mapping.basis !== "centres" || [image, volume].some((map) => knowsOnlyOrder(map.internal));
    if (orientations[0] !== orientations[1] && !canTurn) {
      return `${name} has different orientation ${orientations.join(" vs ")} than currently loaded image`;
    }
    if (mapping.doImagesMeet()) return null;
    return `${name} lies at another place than the currently loaded image`;
  }

  /**
   * Makes an image the objectmap, turned to the orientation of the viewer's image. Fails with the
   * reason if it doesn't fit.
   */
  async safeSetNewObjectmap(image: QivWebImage): Promise<"all set"> {
    const objection = this.objectionTo(image);
    if (objection) throw new Error(objection);
    const mapping = mapVoxels(image, this.volume!);
    const objectmap = bringRegions(image, mapping);
    this.setnewobjectmap(objectmap);
    this.setViewerObjectmap(objectmap, true);
    const name = image.getFilename();
    const warning = hasRoomForRegions(image, mapping)
      ? warnOfGuess(`The regions of ${name}`, mapping)
      : `Some regions of ${name} lie beyond the image, and are left out.`;
    if (warning) webutil.createAlert(warning, true);
    this.setObjectmapOpacity(0.8);
    return "all set";
  }

  /** Makes an image the objectmap. If it doesn't fit, the user is told why. */
  async setobjectmapimage(image: QivWebImage): Promise<void> {
    try {
      await this.safeSetNewObjectmap(image);
    } catch (error) {
      webutil.createAlert(reasonText(error), true);
    }
  }

  async loadobjectmap(source: FileHandle | Event): Promise<void> {
    const file = fileOf(source);
    const name = file ? genericio.getFixedLoadFileName(file) : "";
    if (!file || name.length < 2) return;
    // If this fails, the user has been told why.
    await loadOverlay(this.orthoviewer, file).catch(() => {});
  }

  /**
   * Saves the objectmap. Without a target, a download gets the default name, and on the desktop the
   * objectmap keeps its own name.
   */
  async saveobjectmap(target?: FileHandle | object | null): Promise<void> {
    const { objectmap } = this;
    const name =
      platform.environment === "desktop" && objectmap ? objectmap.getFilename() : defaultName;
    const chosen = genericio.getFixedSaveFileName(target, name);
    await apputilities.saveImage(objectmap, chosen, "Objectmap");
  }

  async createnewobjectmapyesno(): Promise<void> {
    if (!this.objectmap) return;
    const question =
      "Are you sure you want to delete current objectmap and create a new empty one?";
    if (await webutil.confirmDialog(question)) this.createnewobjectmap();
  }

  setObjectmapOpacity(opacity: number): void {
    this.orthoviewer.getColormapController()?.changeSettings({ opacity });
  }

  // Menus

  createMenu(menu: HTMLElement): void {
    webutil.createMenuItem(menu, "Clear Objectmap", () => this.createnewobjectmapyesno());
    webutil.createMenuItem(menu);
    webutil.createMenuItem(menu, "Load Objectmap", () =>
      webfileutil.askForFile({ title: "Load Objectmap Image", filters: "NII" }, (file) =>
        this.loadobjectmap(file),
      ),
    );
    webutil.createMenuItem(menu, "Save Objectmap", () =>
      webfileutil.askWhereToSave(
        {
          title: "Save Objectmap",
          filters: "NII",
          initialCallback: () => this.objectmap?.getFilename() || defaultName,
        },
        (file) => this.saveobjectmap(file),
      ),
    );
    webutil.createMenuItem(menu);
  }

  /** Takes over the page's overlay, and adds the modules that work on it. */
  async addTools(menu: HTMLElement): Promise<void> {
    this.ownsOverlay = true;
    this.takeOverlay();
    if (!this.algocontroller) return;
    this.addModule(menu, { text: "Create Objectmap", module: "binarythresholdimage" });
    await dovozavadi_wrapper.initialize();
    if (!dovozavadi_wrapper.uses_gpl()) return;
    for (const entry of pluginModules) {
      if (entry) this.addModule(menu, entry);
      else webutil.createMenuItem(menu);
    }
  }

  private addModule(menu: HTMLElement, { text, module: key, settings }: ModuleEntry): void {
    const module = getModule(key)!;
    Object.assign(module, settings);
    const options = { name: text, numViewers: 0, dual: false };
    const panel = createCustom(this.layoutcontroller, this.algocontroller!, module, options);
    this.modules.push(panel);
    webutil.createMenuItem(menu, text, () => panel.show());
  }

  private takeOverlay(): void {
    this.orthoviewer.setObjectMapFunction = (image) => this.setobjectmapimage(image);
    this.orthoviewer.objectionToOverlay = (image) => this.objectionTo(image);
    if (!this.algocontroller) return;
    this.algocontroller.sendImageToViewer = (image, options = {}) => {
      if (options.viewersource === "overlay") {
        void this.setobjectmapimage(image);
      } else {
        this.orthoviewer.setimage(image);
        this.setObjectmapOpacity(0.5);
      }
      return true;
    };
  }

  // Regularization

  /**
   * Asks how smooth the objectmap should become.
   * @public
   */
  smoothoperationyesno(): void {
    if (!this.objectmap) return webutil.createAlert("No objectmap in memory!", true);
    this.regularizeDialog ??= new RegularizeDialog((settings) => this.smoothoperation(settings));
    this.regularizeDialog.show();
  }

  /** Smooths the borders of the labels, as one edit that can be undone. */
  private async smoothoperation(settings: RegularizeSettings): Promise<void> {
    const { painter } = this;
    if (!painter) return;
    const labels = await regularizeInBackground(painter.objectmap, settings);
    this.edit(() => {
      // The page may have got another image meanwhile.
      if (painter !== this.painter) return;
      const changed = painter.replaceLabels(labels);
      const share = util.scaledround((100 * changed) / labels.length, 100);
      webutil.createAlert(`Objectmap Regularized ${share}% voxels changed`);
      this.orthoviewer.updateobjectmapdisplay();
    });
  }
}

webutil.defineElement("qivweb-painttoolelement", PaintToolElement, [
  "qivweb-orthogonalviewer",
  "qivweb-viewerlayoutelement",
  "qivweb-simplealgorithmcontrollerelement",
]);
