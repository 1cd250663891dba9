import * as genericio from "../../core/qiv_genericio.js";
import type { FileHandle } from "../../core/qiv_genericio.js";
import * as util from "../../core/qiv_util.js";
import { reasonText } from "../../core/reasontext.js";
import type { JsonRecord, Vec3 } from "../../core/types.js";
import type { Qiv_SubViewer } from "../../coreweb/qiv_3dorthogonalslice.js";
import { QivWebPanel } from "../../coreweb/qivweb_panel.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import {
  holdWork,
  isUnsaved,
  markAsSaved,
  replaceWork,
  saveWork,
} from "../../coreweb/unsavedwork.js";
import { LandmarkSet } from "../../dataobjects/qiv_landmarks.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { mapVoxels } from "../../dataobjects/voxelmapping.js";
import { requirePartner } from "../page/partners.js";
import type { ViewerLayoutElement } from "../page/qivweb_viewerlayoutelement.js";
import type { LandmarkEditor } from "../viewer/pagetools.js";
import type { CursorViewer } from "../viewer/viewer.js";
import type {
  CursorInMm,
  CursorPlane,
  CursorState,
  MouseObserver,
} from "../viewer/viewerobservers.js";
import "./editing.css";
import { announceGuess } from "./guesswarning.js";
import {
  LandmarkPanel,
  shownSets,
  type LandmarkActions,
  type LandmarkSettings,
  type ShownSets,
} from "./landmarkpanel.js";
import { followHead, placeInImage } from "./pointplaces.js";
import { ViewMarkers } from "../viewer/viewmarkers.js";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-landmarkcontrolelement": LandmarkControlElement;
  }
}

const MAXSETS = 5;

/** The number of edits that can be undone in each set. */
const undosize = 20;

const defaultName = "landmarks.ljson";

const setNames = Array.from({ length: MAXSETS }, (_, i) => `Point Set ${i + 1}`);

function createSet(index: number): LandmarkSet {
  const set = new LandmarkSet(undosize);
  const [red, green, blue] = util.objectmapcolormap[index + 1];
  set.filename = `PointSet${index + 1}.ljson`;
  set.color = util.rgbToHex(red, green, blue);
  return set;
}

/** The texts of the sets in a stored state. */
function textsOf(state: object): unknown[] {
  const { sets } = state as JsonRecord;
  return Array.isArray(sets) ? sets.slice(0, MAXSETS) : [];
}

/** A set of points with its markers in the views. */
interface ShownSet {
  points: LandmarkSet;
  markers: ViewMarkers;
  /** Whether the set is shown in the mode "Custom". */
  isCustom: boolean;
}

/**
 * Lets the user mark named points in the viewer's image. They are in millimetres from its first
 * voxel. There are five sets of points, each with a history of its own.
 * @attr qiv-viewerid selector of the viewer, which must come before the editor on the page, like
 * the layout
 * @attr qiv-layoutwidgetid selector of the layout that takes the panel
 */
export class LandmarkControlElement
  extends HTMLElement
  implements LandmarkEditor, LandmarkActions, MouseObserver
{
  private readonly data: LandmarkSettings = {
    showmode: "Current",
    allshowmodes: [...shownSets],
    customshow: true,
    enabled: false,
    size: 2,
    currentname: setNames[0],
    allnames: setNames,
    description: "",
    currentpoint: 0,
    color: "#ff0000",
    dummy: false,
  };
  private orthoviewer!: CursorViewer;
  private panel: QivWebPanel | null = null;
  private controls: LandmarkPanel | null = null;
  private sets: ShownSet[] = [];
  private cursor!: ViewMarkers;
  private currentsetindex = 0;
  /** The index of the current point. It may be too large for the current set. */
  private currentpoint = 0;
  /** True if the next click moves the current point, false if it adds a point. */
  private pickmode = false;
  private subviewers: readonly (Qiv_SubViewer | null)[] = [];
  private volume: QivWebImage | null = null;
  private connection = new AbortController();

  connectedCallback(): void {
    this.connection = new AbortController();
    const { signal } = this.connection;
    this.orthoviewer = requirePartner(this, "qiv-viewerid");
    this.orthoviewer.addMouseObserver(this, signal);
    holdWork(() => this.getPointSets(), signal);
    if (this.panel) return;
    this.cursor = new ViewMarkers();
    this.sets = setNames.map((_, i) => ({
      points: createSet(i),
      markers: new ViewMarkers(),
      isCustom: true,
    }));
    const layout = requirePartner<ViewerLayoutElement>(this, "qiv-layoutwidgetid");
    this.panel = new QivWebPanel(layout, {
      name: "Landmark Editor",
      width: 290,
    });
    this.panel.getWidget().append("This will appear once an image is loaded.");
  }

  disconnectedCallback(): void {
    this.connection.abort();
  }

  show(): void {
    this.panel!.show();
  }

  private get current(): ShownSet {
    return this.sets[this.currentsetindex];
  }

  private get points(): LandmarkSet {
    return this.current.points;
  }

  // What the viewer tells

  initialize(
    subviewers: readonly (Qiv_SubViewer | null)[] | null,
    image: QivWebImage | null,
    sameSize = false,
  ): void {
    if (!image || !subviewers) return;
    const saved = this.getPointSets().filter((set) => !isUnsaved(set));
    this.followHead(image);
    // The points have only been converted for the new image, so saved sets still count as saved.
    for (const set of saved) markAsSaved(set);
    this.subviewers = subviewers;
    this.volume = image;
    if (!sameSize) {
      this.currentsetindex = 0;
      for (const set of this.sets) set.isCustom = true;
    }
    if (!this.controls) {
      const widget = this.panel!.getWidget();
      widget.replaceChildren();
      this.controls = new LandmarkPanel(widget, this.data, this);
    }
    this.cursor.showCursor(subviewers, image);
    this.cursor.show(this.pickmode);
    this.updatedisplay();
    this.updategui();
  }

  private followHead(image: QivWebImage): void {
    const sets = this.getPointSets();
    if (!this.volume) return sets.forEach((set) => placeInImage(set, image));
    const mapping = mapVoxels(this.volume, image);
    for (const set of sets) followHead(set, mapping);
    if (!sets.every((set) => set.isEmpty())) announceGuess(mapping);
  }

  updatemousecoordinates([x, y, z]: CursorInMm, _plane: CursorPlane, state?: CursorState): void {
    if (state === undefined || !this.data.enabled || !this.panel!.isOpen()) return;
    if (state === 2) {
      this.updatepoint([x, y, z]);
      this.cursor.show(false);
      this.picklandmark(false);
    } else {
      this.cursor.moveTo([x, y, z]);
      // The marker shows where a point will be set. If the cursor moves without the mouse, none
      // will be.
      this.cursor.show(state !== -1 || this.pickmode);
    }
    this.orthoviewer.requestDraw();
  }

  // Points

  /** Sets a point where the mouse was released, or moves the one that was picked. */
  private updatepoint(place: Vec3): void {
    const { points, pickmode } = this;
    if (pickmode) points.movepoint(this.currentpoint, place);
    else points.addpoint(place);
    this.showEdit();
    if (!pickmode) this.selectlandmark(-1);
  }

  private isvalidlandmarkselected(): boolean {
    return this.currentpoint >= 0 && this.currentpoint < this.points.getnumpoints();
  }

  /** Selects a point. A negative index means the last one. */
  private selectlandmark(index: number): void {
    const last = this.points.getnumpoints() - 1;
    this.currentpoint = index < 0 ? last : Math.min(index, last);
    this.controls?.selectPoint(this.currentpoint);
    this.picklandmark(false);
  }

  /**
   * Picks the current point: the viewer goes there, and the next click moves the point. False
   * releases it.
   */
  private picklandmark(doPick: boolean): void {
    if (doPick && !this.isvalidlandmarkselected()) return;
    this.pickmode = doPick && this.data.enabled;
    this.controls?.showPick(this.pickmode);
    if (doPick) this.lookAtPoint();
    this.cursor.show(this.pickmode);
    this.orthoviewer.requestDraw();
  }

  private lookAtPoint(): void {
    const [counts, spacing] = [this.volume!.getDimensions(), this.volume!.getSpacing()];
    const { points, names } = this.points;
    const voxel = points[this.currentpoint].map((position, axis) => position / spacing[axis]);
    if (voxel.some((index, axis) => !(index >= -0.5 && index <= counts[axis] - 0.5))) {
      webutil.createAlert(`${names[this.currentpoint]} lies outside of the image.`);
    } else {
      this.orthoviewer.setcoordinates(voxel);
    }
  }

  choosePoint(index: number): void {
    if (index < 0) return;
    this.selectlandmark(index);
    this.picklandmark(true);
  }

  togglePick(): void {
    this.picklandmark(!this.pickmode);
  }

  undolast(): void {
    this.picklandmark(false);
    if (this.points.undo()) this.showEdit();
  }

  redolast(): void {
    this.picklandmark(false);
    if (this.points.redo()) this.showEdit();
  }

  private showEdit(): void {
    this.updatedisplay(true);
    this.updategui();
  }

  async renamecurrentlandmark(): Promise<void> {
    const { points, currentpoint } = this;
    if (!this.isvalidlandmarkselected()) return;
    const before = points.names[currentpoint];
    const name = await webutil.promptDialog("Enter new name for landmark", before);
    if (name === null) return;
    points.renamepoint(currentpoint, name);
    this.showEdit();
  }

  deletecurrentlandmark(): void {
    if (!this.isvalidlandmarkselected()) return;
    this.points.deletepoint(this.currentpoint);
    this.selectlandmark(-1);
    this.showEdit();
  }

  async clearallpoints(): Promise<void> {
    this.picklandmark(false);
    const { points } = this;
    if (!(await webutil.confirmDialog("Are you sure you want to delete all points?"))) return;
    points.clear();
    this.showEdit();
  }

  // Sets

  setcurrentset(index: number): void {
    const wanted = util.range(index, 0, MAXSETS - 1);
    if (wanted === this.currentsetindex) return;
    this.currentsetindex = wanted;
    this.showhidemeshes();
    this.selectlandmark(-1);
    this.updategui();
  }

  private isShown(set: ShownSet): boolean {
    const { showmode } = this.data;
    if (showmode === "Current") return set === this.current;
    return showmode === "All" || (showmode === "Custom" && set.isCustom);
  }

  /** Shows or hides the markers of each set. The mouse can't edit a set that is hidden. */
  private showhidemeshes(): void {
    for (const set of this.sets) set.markers.show(this.isShown(set));
    this.cursor.setColor(this.points.color);
    if (!this.isShown(this.current)) this.enablemouse(false);
    this.orthoviewer.requestDraw();
  }

  changeShowMode(): void {
    this.showhidemeshes();
    this.updategui();
  }

  changeCustomShow(): void {
    this.current.isCustom = this.data.customshow;
    this.changeShowMode();
  }

  changeSize(): void {
    this.points.size = this.data.size;
    this.updatedisplay(true);
  }

  updatecolors(): void {
    this.points.color = this.data.color;
    this.current.markers.setColor(this.data.color);
    this.showhidemeshes();
  }

  enablemouse(doenable: boolean): boolean {
    const { data, controls, panel } = this;
    data.enabled = doenable && this.isShown(this.current);
    panel?.makeActive(data.enabled);
    controls?.showEditing(data.enabled);
    controls?.showValues();
    if (!data.enabled) this.picklandmark(false);
    return data.enabled;
  }

  // What is on show

  /** Draws the markers of all sets again, or only those of the current one. */
  private updatedisplay(onlyCurrent = false): void {
    const { subviewers, volume } = this;
    if (!volume) return;
    for (const { points, markers } of onlyCurrent ? [this.current] : this.sets) {
      markers.showPoints(subviewers, volume, points.points, points.size);
      markers.setColor(points.color);
    }
    this.showhidemeshes();
  }

  /** Shows the properties of the current set, and its points. */
  private updategui(): void {
    const { data, points, controls } = this;
    const description = `np:${points.getnumpoints()} : ${points.filename}`;
    Object.assign(data, {
      color: points.color,
      size: points.size,
      customshow: this.current.isCustom,
      currentname: setNames[this.currentsetindex],
      description,
      fixeddescription: description,
    });
    controls?.showValues();
    controls?.showPoints(points.names, this.currentpoint);
  }

  // Files

  getInitialSaveFilename(): string {
    return this.points.filename;
  }

  async loadlandmarks(file: FileHandle): Promise<void> {
    const { points } = this;
    try {
      const { data, filename } = await genericio.read(file);
      // Read the file once before asking: if it has no landmarks, it can't replace those on show.
      new LandmarkSet().deserialize(data, filename);
      const isFree = await replaceWork(
        () => [points],
        () => this.readPoints(points, data, filename),
      );
      if (!isFree) return;
      markAsSaved(points);
      points.filename = filename;
      const count = points.getnumpoints();
      webutil.createAlert(`Landmarks loaded from${filename} numpoints=${count}`);
    } catch (error) {
      console.log("---- Failed to load landmarks", error);
      webutil.createAlert(reasonText(error), true);
      return;
    }
    this.picklandmark(false);
    this.updatedisplay();
    this.updategui();
  }

  private readPoints(set: LandmarkSet, text: string, filename: string): void {
    set.deserialize(text, filename);
    if (!this.volume) return;
    const knewPlace = set.place !== null && !set.isEmpty();
    placeInImage(set, this.volume);
    if (!knewPlace || set.place) return;
    const warning =
      `The header of ${this.volume.getFilename()} doesn't tell where the image lies. The landmarks ` +
      "are shown as if they had been set in this image. Check their places and sides.";
    webutil.createAlert(warning, true);
  }

  /** Saves the current set. If the name ends in .land, the file has the older text format. */
  async savelandmarks(file?: FileHandle): Promise<void> {
    this.picklandmark(false);
    const target = genericio.getFixedSaveFileName(file, defaultName);
    const name = genericio.getFixedLoadFileName(target);
    const isLegacy = util.fileExtension(name) === "land";
    const text = isLegacy ? this.points.legacyserialize() : this.points.serialize();
    try {
      await saveWork([this.points], () => genericio.write(target, text));
    } catch (error) {
      webutil.createAlert(`Failed to save landmarks in ${name} (${reasonText(error)})`, true);
    }
  }

  // State

  getPointSets(): LandmarkSet[] {
    return this.sets.map(({ points }) => points);
  }

  /** The sets that a state would change. */
  getWorkReplacedBy(state: object): LandmarkSet[] {
    const texts = textsOf(state);
    return this.getPointSets().filter((set, i) => i < texts.length && texts[i] !== set.serialize());
  }

  getElementState(): object {
    return {
      data: { ...this.data },
      currentpoint: this.currentpoint,
      currentset: this.currentsetindex,
      sets: this.sets.map((set) => set.points.serialize()),
      isopen: this.panel!.isOpen(),
    };
  }

  setElementState(state: unknown = null): void {
    if (typeof state !== "object" || state === null) return;
    const { data, currentpoint, currentset, isopen } = state as JsonRecord;
    textsOf(state).forEach((text, i) => this.restoreSet(this.sets[i].points, text));
    const { showmode } = (data ?? {}) as JsonRecord;
    if (shownSets.includes(showmode as ShownSets)) this.data.showmode = showmode as ShownSets;
    this.setcurrentset(Number(currentset) || 0);
    this.updatedisplay();
    this.selectlandmark(Math.max(Number(currentpoint) || 0, 0));
    this.updategui();
    if (isopen) this.panel!.show();
    else this.panel!.hide();
    this.enablemouse(false);
  }

  /**
   * Reads a set from a state. The set's own file name is kept, but it doesn't tell the format of
   * this text.
   */
  private restoreSet(set: LandmarkSet, text: unknown): void {
    const { filename } = set;
    try {
      this.readPoints(set, String(text), defaultName);
    } catch (error) {
      console.log("---- Failed to restore landmarks", error);
    }
    set.filename = filename;
  }
}

webutil.defineElement("qivweb-landmarkcontrolelement", LandmarkControlElement, [
  "qivweb-orthogonalviewer",
  "qivweb-viewerlayoutelement",
]);
