import { html } from "lit-html";
import * as genericio from "../../core/qiv_genericio.js";
import type { FileHandle } from "../../core/qiv_genericio.js";
import * as util from "../../core/qiv_util.js";
import { reasonText } from "../../core/reasontext.js";
import type { Qiv_SubViewer } from "../../coreweb/qiv_3dorthogonalslice.js";
import { QivWebPanel } from "../../coreweb/qivweb_panel.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { QivWebMatrix } from "../../dataobjects/qivweb_matrix.js";
import { UndoStack } from "../../dataobjects/qiv_undostack.js";
import { ConnMatrix, type NodePair } from "../../algorithms/connectivity/qiv_connmatrix.js";
import { objectionToLabels } from "../../algorithms/connectivity/nodecreation.js";
import { qiv_mni2tal } from "../../algorithms/connectivity/qiv_mni2tal.js";
import { QivParcellation } from "../../algorithms/connectivity/qiv_parcellation.js";
import { createPlaceTable } from "../page/placetable.js";
import type { ViewerLayoutElement } from "../page/qivweb_viewerlayoutelement.js";
import type { Painter } from "../page/sharedcanvas.js";
import type { CursorViewer } from "../viewer/viewer.js";
import type { CursorInMm, CursorPlane, CursorState } from "../viewer/viewerobservers.js";
import { BrainScene, lobeoffset, readBrainSurface } from "./brainscene.js";
import { ConnectivityForm } from "./connectivityform.js";
import { describeNode, drawLegends, drawNodeText, type MniPoint } from "./legends.js";
import {
  createLineSet,
  defaultParameters,
  mergeParameters,
  parametersOf,
  readLineSets,
  showsNegative,
  showsPositive,
  type ConnectivityParameters,
  type LineSet,
} from "./linesets.js";
import { drawMatrixPicture } from "./matrixpictures.js";
import { gui_Lobes, gui_Networks } from "./vocabulary.js";

/** The name of a matrix file and its rows. */
type FileInfo = [name: string, rows: number];

const noFile: FileInfo = ["NONE", 0];

interface StoredMatrix {
  matrix: string;
  info: FileInfo;
}

export interface ConnectivityState {
  posmatrix?: StoredMatrix;
  negmatrix?: StoredMatrix;
  linestack?: LineSet[];
  parameters: ConnectivityParameters;
  parcellation: { text: string; filename: string } | null;
  lastnode: number;
  showlegend: boolean;
  rendermode: number;
}

/** Circle and 3D view; the modes around it show one of them alone. */
const bothViews = 7;
const circleOnly = 8;
const brainOnly = 6;

const noData = "No connectivity data loaded";

const keyNodeColumns = [
  { title: "#", width: 5 },
  { title: "Node", width: 15 },
  { title: "Details", width: 80 },
];

const nodeFileFilters = [{ name: "JSON formatted Node definition file", extensions: ["parc"] }];

function systemFile(name: string): string {
  return `${webutil.getWebPageImagePath()}/${name}`;
}

function nameOf(file: FileHandle): string {
  return genericio.getFixedLoadFileName(file);
}

/** Keys that a person types are text and not commands. */
function isTyping(event: KeyboardEvent): boolean {
  const target = event.composedPath()[0];
  if (!(target instanceof HTMLElement)) return false;
  return target.isContentEditable || target.matches("input, textarea, select");
}

/**
 * Shows how the regions of the brain are connected: as curves in a circle of all regions, and as
 * lines in the 3D view of an orthogonal viewer, whose cursor follows the chosen region.
 */
export class ConnectivityControl {
  private parcellation: QivParcellation | null = null;
  private parcellationtext: ConnectivityState["parcellation"] = null;
  private conndata = this.createMatrices();
  private posFileInfo = noFile;
  private negFileInfo = noFile;
  private readonly parameters = { ...defaultParameters };
  private linestack: LineSet[] = [];
  private readonly undostack = new UndoStack<string[]>(50);
  private hadlinesonce = false;
  private mni: MniPoint = [0, 0, 0, -1];
  private lastnode = 0;
  private showlegend = true;
  private rendermode = bothViews;
  /** Settles when the 3D view has all that it will show of the brain. */
  surfacesLoaded = Promise.resolve();
  /** A saved state is being restored, which brings its own nodes. */
  private inrestorestate = false;
  private brain: BrainScene | null = null;
  private keynodedlg: QivWebPanel | null = null;
  private readonly form: ConnectivityForm;
  private readonly mni2tal = qiv_mni2tal();
  /** Counts what was asked for, so that a slow file can't replace a later one. */
  private nodeRequest = 0;
  private matrixRequest = 0;

  /**
   * The circle and its curves, as they shall stand on the layout's canvas. Ten thousands of curves take
   * seconds where no graphics card draws them, but not in memory.
   */
  private readonly circle = document
    .createElement("canvas")
    .getContext("2d", { willReadFrequently: true })!;
  private hasCircle = false;
  private readonly surface: HTMLElement;

  constructor(
    parent: HTMLElement,
    private readonly orthoviewer: CursorViewer,
    private readonly layoutmanager: ViewerLayoutElement,
  ) {
    parent.append("To appear...");
    this.form = new ConnectivityForm(parent, this.parameters, {
      selectNode: (number) => this.setnode(Math.round(number - 1)),
      toggleLegend: () => this.toggleshowlegend(),
      togglemode: () => this.togglemode(),
      createlines: () => this.createlines(),
      removelines: () => this.removelines(),
    });
    this.surface = layoutmanager.getrenderer().domElement;
  }

  connect(): void {
    this.orthoviewer.addMouseObserver(this);
    this.orthoviewer.addResizeObserver(this);
    this.layoutmanager.lowerCanvas.add(this.paintCircle);
    this.layoutmanager.upperCanvas.add(this.paintMarks);
    this.surface.addEventListener("pointerdown", this.handleMouseEvent);
    window.addEventListener("keydown", this.handleKeyEvent, { capture: true });
  }

  disconnect(): void {
    this.orthoviewer.removeMouseObserver(this);
    this.orthoviewer.removeResizeObserver(this);
    this.layoutmanager.lowerCanvas.remove(this.paintCircle);
    this.layoutmanager.upperCanvas.remove(this.paintMarks);
    this.surface.removeEventListener("pointerdown", this.handleMouseEvent);
    window.removeEventListener("keydown", this.handleKeyEvent, { capture: true });
  }

  private createMatrices(): ConnMatrix {
    return Object.assign(new ConnMatrix(), { offset: lobeoffset });
  }

  // As an observer of the viewer

  /** A new image of the viewer starts the control anew, with the regions that come with the system. */
  initialize(subviewers: (Qiv_SubViewer | null)[] | null): void {
    const scene = subviewers?.[3]?.scene;
    if (!scene) return;
    if (this.brain?.scene !== scene) {
      this.brain?.cleanup();
      this.brain = new BrainScene(scene);
      this.surfacesLoaded = this.loadSurfaces(this.brain);
    }
    this.form.build();
    if (this.inrestorestate) return;
    // The regions that its page shows upon the new image may have arrived before.
    void this.loadNodes(systemFile("tovan.json"), true);
    this.update();
  }

  private async loadSurfaces(brain: BrainScene): Promise<void> {
    for (const side of ["right", "left"] as const) {
      try {
        const { data } = await genericio.read(systemFile(`lobes_${side}.json`));
        if (this.brain !== brain) return;
        brain.setSurface(side, readBrainSurface(data));
        if (this.showlegend && this.parcellation) brain.showPoint(this.mni);
        this.orthoviewer.requestDraw();
      } catch (error) {
        console.log("---- No surface of the brain", side, error);
      }
    }
  }

  handleresize(): void {
    this.applyMode();
  }

  updatemousecoordinates(mm: CursorInMm, _plane: CursorPlane, mousestate: CursorState): void {
    if (mousestate !== 0 && mousestate !== 1) return;
    const [x, y, z] = this.mni2tal.getMNICoordinates(mm);
    this.mni = [x, y, z, this.parcellation?.findMNIPoint(x, y, z) ?? -1];
    this.brain?.showPoint(this.mni);
    this.orthoviewer.requestDraw();
    this.showNodeInform();
    this.layoutmanager.upperCanvas.requestPaint();
  }

  // Node definitions

  loadparcellationfile(file: FileHandle): Promise<void> {
    return this.loadNodes(file, false);
  }

  private async loadNodes(file: FileHandle, keepObjectmap: boolean): Promise<void> {
    const request = ++this.nodeRequest;
    try {
      const { data, filename } = await genericio.read(file);
      if (request !== this.nodeRequest) return;
      this.parseparcellation(data, filename, { keepObjectmap });
    } catch (error) {
      if (request === this.nodeRequest) void webutil.alertDialog(reasonText(error));
    }
  }

  /** Takes new nodes, and with them forgets matrices and lines; gives whether it could. */
  private parseparcellation(
    text: string,
    filename: string,
    { silent = false, keepObjectmap = false } = {},
  ): boolean {
    const parcellation = new QivParcellation();
    const count = parcellation.loadrois(text, filename, (message) => {
      void webutil.alertDialog(message);
    });
    if (count === 0) return false;
    this.nodeRequest++;
    this.parcellation = parcellation;
    // Its node may have no like among the new ones.
    this.mni = [0, 0, 0, -1];
    this.parcellationtext = { text, filename };
    this.form.setNodeCount(count);
    this.hadlinesonce = false;
    this.forgetMatrices();
    this.applyMode();
    this.setnode(0);
    if (!silent) {
      webutil.createAlert(
        `Connectivity Viewer initialized. The node definition loaded is from ${parcellation.description}.`,
      );
    }
    if (!keepObjectmap) this.orthoviewer.clearobjectmap();
    return true;
  }

  async importparcellationtext(file: FileHandle): Promise<void> {
    let text: string;
    let filename: string;
    try {
      ({ data: text, filename } = await genericio.read(file));
    } catch (error) {
      void webutil.alertDialog(reasonText(error));
      return;
    }
    try {
      util.parseMatrix(text, filename, false, 3);
    } catch (error) {
      void webutil.alertDialog(
        `Failed to parse file ${filename} it does not have 3 columns or something else is wrong. (${reasonText(error)})`,
      );
      return;
    }
    const found = await this.readatlas();
    if (!found) return;
    await this.importNodes(
      () =>
        new QivParcellation().createParcellationFromText(
          text,
          filename,
          found.atlas,
          found.description,
        ),
      `${filename}.parc`,
      true,
    );
  }

  /** Makes nodes out of the regions of a label image; `description` asks and saves nothing. */
  async importparcellation(image: QivWebImage, description?: string): Promise<void> {
    const objection = objectionToLabels(image);
    if (objection) {
      void webutil.alertDialog(objection);
      return;
    }
    const asks = description === undefined;
    const found = await this.readatlas(description);
    if (!found) return;
    const name = image.getFilename();
    const isDone = await this.importNodes(
      () =>
        new QivParcellation().createParcellationFromImage(image, found.atlas, found.description),
      name.endsWith(".nii.gz") ? name.replace(/\.nii\.gz$/, ".parc") : `${name}.parc`,
      asks,
    );
    if (isDone) this.orthoviewer.setobjectmap(image, true);
  }

  /** The codes of all places in the brain, and what the new nodes shall be called. */
  private async readatlas(
    given?: string,
  ): Promise<{ atlas: QivWebImage; description: string } | null> {
    const atlas = new QivWebImage();
    try {
      await atlas.load(systemFile("Reorder_Atlas.nii.gz"), "RAS");
    } catch (error) {
      console.log("---- No atlas", error);
      void webutil.alertDialog("Failed to read internal atlas file. Something is wrong here.");
      return null;
    }
    const description =
      given ??
      (await webutil.promptDialog(
        "Please enter a description of the node definition file",
        "Unknown",
      ));
    return description === null ? null : { atlas, description };
  }

  private async importNodes(
    create: () => string,
    filename: string,
    isSaved: boolean,
  ): Promise<boolean> {
    let text: string;
    try {
      text = `${create()}\n`;
    } catch (error) {
      void webutil.alertDialog(reasonText(error));
      return false;
    }
    if (!this.parseparcellation(text, filename, { silent: isSaved })) return false;
    if (isSaved) void this.saveNodes(text, filename);
    return true;
  }

  private async saveNodes(text: string, filename: string): Promise<void> {
    const title = "File to save node definition in";
    try {
      await genericio.write({ filename, title, filters: nodeFileFilters }, text);
    } catch (error) {
      webutil.createAlert(`Failed to save ${filename} (${reasonText(error)})`, true);
    }
  }

  // Matrices

  /** `index` 0 reads the positive matrix, 1 the negative one, −1 the one that is missing. */
  async loadmatrix(index: number, file: FileHandle): Promise<void> {
    if (!this.hasNodes()) return;
    const request = ++this.matrixRequest;
    try {
      const { data } = await genericio.read(file);
      if (request !== this.matrixRequest || !this.hasNodes()) return;
      const next = this.conndata.posMatrix && !this.conndata.hasnegMatrix ? 1 : 0;
      const kind = index === -1 ? next : index;
      const count = this.takeMatrix(kind, data, nameOf(file));
      if (count === 0) return;
      this.showMatrix();
      const name = kind === 0 ? "Positive" : "Negative";
      webutil.createAlert(
        `${name} matrix of dimensions ${count}*${count} read from ${nameOf(file)}`,
      );
    } catch (error) {
      webutil.createAlert(reasonText(error), true);
    }
  }

  async loadsamplematrices(files: readonly FileHandle[]): Promise<void> {
    if (!this.hasNodes()) return;
    const request = ++this.matrixRequest;
    try {
      const texts = await Promise.all(files.slice(0, 2).map((file) => genericio.read(file)));
      if (request !== this.matrixRequest || !this.hasNodes()) return;
      const areWhole = texts.every(
        ({ data }, kind) => this.takeMatrix(kind, data, nameOf(files[kind])) > 0,
      );
      this.showMatrix();
      if (areWhole) webutil.createAlert("Sample connectivity matrices loaded.");
    } catch (error) {
      webutil.createAlert(reasonText(error), true);
    }
  }

  private hasNodes(): boolean {
    if (this.parcellation) return true;
    webutil.createAlert("Load parcellation before loading connectivity matrix", true);
    return false;
  }

  /** Gives the rows of a matrix that was taken; 0 leaves all as it was. */
  private takeMatrix(kind: number, text: string, name: string): number {
    const next = this.createMatrices();
    const { posMatrix, negMatrix, hasnegMatrix } = this.conndata;
    if (posMatrix) next.setMatrices(posMatrix, hasnegMatrix ? negMatrix : null);
    const messages: string[] = [];
    const rows = next.parsematrix(text, kind, name, (message) => messages.push(message));
    const nodes = this.parcellation!.rois.length;
    if (rows > 0 && rows !== nodes) {
      const problem = `Matrix has ${rows} rows, while parcellation has ${nodes} nodes. This is a problem!`;
      webutil.createAlert(problem, true);
      return 0;
    }
    for (const message of messages) webutil.createAlert(message, true);
    if (rows === 0) return 0;

    this.conndata = next;
    if (kind === 0) [this.posFileInfo, this.negFileInfo] = [[name, rows], noFile];
    else this.negFileInfo = [name, rows];
    this.linestack = [];
    this.undostack.initialize();
    this.forgetKeyNodes();
    return rows;
  }

  private showMatrix(): void {
    const { maxsum, maxsumnode } = this.conndata;
    this.showlegend = true;
    if (this.parameters.degreethreshold > maxsum) {
      this.parameters.degreethreshold = Math.round(maxsum / 2);
    }
    this.form.setLargestDegree(maxsum);
    this.update();
    this.setnode(maxsumnode);
  }

  clearmatrices(): void {
    this.matrixRequest++;
    this.forgetMatrices();
    this.update();
  }

  private forgetMatrices(): void {
    this.conndata.cleanup();
    this.forgetKeyNodes();
    this.posFileInfo = this.negFileInfo = noFile;
    this.undostack.initialize();
    this.linestack = [];
  }

  private hasMatrices(): boolean {
    if (this.conndata.statMatrix) return true;
    void webutil.alertDialog(noData);
    return false;
  }

  // Choice of a node

  /** Chooses a node by its place in the file. */
  private setnode(node = 0): void {
    const { parcellation } = this;
    if (!parcellation) return;
    this.lastnode = node;
    const index = util.range(Math.round(node) || 0, 0, parcellation.rois.length - 1);
    const { x, y, z } = parcellation.getNode(index);
    this.mni = [x, y, z, index];
    this.showNodeInform();
    this.orthoviewer.setcoordinates(this.mni2tal.getMMCoordinates(this.mni));
    if (this.showlegend) this.brain?.showPoint(this.mni);
    else this.brain?.hidePoint();
    this.layoutmanager.upperCanvas.requestPaint();
    this.orthoviewer.requestDraw();
  }

  private selectAgain(): void {
    this.setnode(Math.round(this.parameters.node - 1));
  }

  /** The form goes along with the node at the current point, if there is one. */
  private showNodeInform(): void {
    const { parcellation, parameters, mni } = this;
    if (!parcellation || mni[3] < 0) return;
    const { attr } = parcellation.getNode(mni[3]);
    parameters.node = mni[3] + 1;
    parameters.lobe = gui_Lobes[attr[0]] ?? parameters.lobe;
    parameters.network = gui_Networks[attr[2]] ?? parameters.network;
    this.form.show();
  }

  private readonly handleMouseEvent = (event: PointerEvent): void => {
    const { left, top } = this.surface.getBoundingClientRect();
    const node = this.parcellation?.findPoint(
      event.clientX - left,
      event.clientY - top,
      this.circle,
    );
    if (node !== undefined && node >= 0) this.setnode(node);
  };

  /** N and P lead to the next and the previous node, with Shift along the circle. */
  private readonly handleKeyEvent = (event: KeyboardEvent): void => {
    const step = { n: 1, p: -1 }[event.key.toLowerCase()];
    const isCommand = event.ctrlKey || event.metaKey || event.altKey;
    if (!step || !this.parcellation || isCommand || isTyping(event)) return;
    const { rois, indexmap } = this.parcellation;
    const current = util.range(Math.round(this.parameters.node) - 1 || 0, 0, rois.length - 1);
    if (event.shiftKey) {
      this.setnode(rois[util.cyclicrange(indexmap[current] + step, rois.length)].index);
    } else {
      this.setnode(util.cyclicrange(current + step, rois.length));
    }
  };

  // Lines

  private createlines(): void {
    if (!this.hasMatrices()) return;
    if (this.hadlinesonce) this.addStateToUndo();
    this.hadlinesonce = true;
    this.linestack.push(createLineSet(this.parameters));
    this.update();
  }

  private removelines(): void {
    if (!this.hasMatrices()) return;
    this.addStateToUndo();
    this.linestack = [];
    this.update();
  }

  private addStateToUndo(): void {
    this.undostack.addOperation([JSON.stringify({ stack: this.linestack })]);
  }

  undo(): void {
    this.takeSnapshot(this.undostack.getUndo());
  }

  redo(): void {
    this.takeSnapshot(this.undostack.getRedo());
  }

  private takeSnapshot(snapshot: string[] | null): void {
    if (!snapshot) return;
    this.linestack = (JSON.parse(snapshot[0]) as { stack: LineSet[] }).stack;
    const last = this.linestack.at(-1);
    if (last) Object.assign(this.parameters, parametersOf(last, this.parameters));
    this.form.show();
    this.update();
  }

  // Drawing

  private togglemode(): void {
    if (!this.parcellation) return;
    this.rendermode = this.rendermode === circleOnly ? brainOnly : this.rendermode + 1;
    this.applyMode();
  }

  /** Places circle and views for the present mode and size of the page, and draws them anew. */
  private applyMode(): void {
    if (!this.parcellation) return;
    const { x0, y0, x1, y1 } = this.orthoviewer.setRenderMode(this.rendermode)[4];
    this.parcellation.setViewport(x0, 1 - y1, x1, 1 - y0);
    this.update(true);
    if (this.showlegend) this.selectAgain();
  }

  private update(skip3d = false): void {
    const { parcellation, circle, brain, layoutmanager } = this;
    if (!parcellation) return;
    this.hasCircle = this.drawCircle(parcellation);
    if (!skip3d) brain?.clearConnections();
    brain?.hidePoint();
    for (const set of this.linestack) {
      if (!this.createFlags(parcellation, set)) {
        void webutil.alertDialog("Failed to create flag matrix for connectivity data!");
        break;
      }
      const positive = showsPositive(set) ? this.createPairs(set, 0) : [];
      const negative = showsNegative(set) ? this.createPairs(set, 1) : [];
      if (this.hasCircle) {
        const bend = set.length * parcellation.scalefactor;
        const draw = (pairs: NodePair[], color: string) =>
          this.conndata.drawLines(parcellation, pairs, color, circle, bend, set.thickness);
        draw(positive, set.poscolor);
        draw(negative, set.negcolor);
      }
      if (!skip3d && positive.length + negative.length > 0) {
        brain?.addConnections(this.conndata.draw3DLines(parcellation, positive, negative), set);
      }
    }
    if (this.showlegend) brain?.showPoint(this.mni);
    layoutmanager.lowerCanvas.requestPaint();
    layoutmanager.upperCanvas.requestPaint();
    this.orthoviewer.requestDraw();
  }

  /** Gives whether there is room for it. */
  private drawCircle(parcellation: QivParcellation): boolean {
    const { circle } = this;
    const { width, height } = this.layoutmanager.getcanvas();
    Object.assign(circle.canvas, { width, height });
    const { x0, x1 } = parcellation.viewport;
    if (x0 === x1 || parcellation.clearCanvas(circle)[2] <= 0) return false;
    parcellation.drawCircles(circle);
    return true;
  }

  private readonly paintCircle: Painter = (context) => {
    if (this.hasCircle) context.drawImage(this.circle.canvas, 0, 0);
  };

  /** What changes with the chosen node, and stands above the circle and beside it. */
  private readonly paintMarks: Painter = (context) => {
    const { parcellation, conndata, showlegend, mni } = this;
    if (!parcellation) return;
    if (showlegend) parcellation.drawPoint(mni[3], context);
    drawLegends(context, parcellation, conndata, showlegend);
    if (showlegend) drawNodeText(context, parcellation, describeNode(parcellation, conndata, mni));
  };

  private createFlags(parcellation: QivParcellation, set: LineSet): boolean {
    const { mode, singlevalue, attribcomponent, degreethreshold, filter } = set;
    const made = this.conndata.createFlagMatrix(
      parcellation,
      mode,
      Number(singlevalue),
      attribcomponent,
      degreethreshold,
      filter,
    );
    return made === 1;
  }

  private createPairs({ matrixthreshold }: LineSet, negative: 0 | 1): NodePair[] {
    return this.conndata.createLinePairs(negative, matrixthreshold);
  }

  private toggleshowlegend(): void {
    this.showlegend = !this.showlegend;
    this.update(true);
    if (this.showlegend) this.selectAgain();
    else this.brain?.hidePoint();
  }

  // Reports

  showmatrices(): void {
    const { parcellation, conndata } = this;
    if (!parcellation || !this.hasMatrices()) return;
    const margin = 30;
    const width = 0.9 * this.layoutmanager.getcanvas().width;
    const size = (width - 3 * margin) / 2;
    const canvas = document.createElement("canvas");
    Object.assign(canvas, { width, height: size + 1.5 * margin });
    Object.assign(canvas.style, { display: "block", maxWidth: "100%", margin: "auto" });
    canvas.setAttribute("role", "img");
    canvas.setAttribute("aria-label", "The positive matrix, and the negative one beside it");
    const context = canvas.getContext("2d")!;
    context.fillStyle = "#ffeedd";
    context.fillRect(0, 0, canvas.width, canvas.height);
    [true, false].forEach((ispositive, i) => {
      const left = margin + i * (size + margin);
      const place = { left, top: margin, size, fontsize: 24 };
      drawMatrixPicture(context, conndata, parcellation, ispositive, place);
    });
    webutil.showDialog({
      title: "Connectivity Matrices",
      message: html`${canvas}`,
      buttons: [{ name: "Close" }],
      size: "modal-lg",
    });
  }

  info(): void {
    const { parcellation, posFileInfo, negFileInfo } = this;
    if (!parcellation) return;
    const lines = [
      `Using node definitions from ${parcellation.description} with ${parcellation.rois.length} regions.`,
      `Positive matrix info = (${posFileInfo.join()}).`,
      `Negative matrix info = (${negFileInfo.join()}).`,
      "The Broadmann areas use the Qivara internal definition.",
      "The networks follow Power et al., Functional network organization of the human brain, Neuron 72 (2011).",
    ];
    webutil.createAlert(html`${lines.map((line) => html`<p class="mb-1">${line}</p>`)}`);
  }

  about(): void {
    void webutil.aboutDialog(
      "If you publish results obtained with the Connectivity Viewer, please cite the method's publication.",
    );
  }

  resetdefault(): void {
    const { length, thickness, radius, poscolor, negcolor } = defaultParameters;
    Object.assign(this.parameters, { length, thickness, radius, poscolor, negcolor });
    this.form.show();
  }

  /** Lists the tenth of all nodes that is connected most. */
  viewInteresting(): void {
    const { parcellation } = this;
    if (!parcellation || !this.hasMatrices()) return;
    if (!this.keynodedlg) {
      const count = Math.round((parcellation.rois.length - 1) / 10);
      this.keynodedlg = new QivWebPanel(this.layoutmanager, {
        name: html`Top ${count} Nodes<br />(sorted by degree)`,
        width: 350,
        mode: "sidebar",
      });
      this.fillTable(this.keynodedlg.getWidget(), parcellation, count);
    }
    this.keynodedlg.show();
  }

  private fillTable(parent: HTMLElement, parcellation: QivParcellation, count: number): void {
    const choose = (node: number) => {
      this.parameters.mode = "Single Node";
      this.setnode(node);
    };
    const rows = this.conndata
      .getSortedNodesByDegree(2)
      .reverse()
      .slice(0, count)
      .filter(({ degree }) => degree > 0)
      .map(({ node, degree }, i) => {
        const { x, y, z, attr } = parcellation.getNode(node);
        const lobe = gui_Lobes[attr[0]] ?? "unknown";
        const details = `Degree=${degree}\t(MNI=${[x, y, z].join()}, Lobe=${lobe})`;
        return { cells: [`${i + 1}.`, node + 1, details], show: () => choose(node) };
      });
    createPlaceTable(parent, keyNodeColumns, 2, rows);
  }

  private forgetKeyNodes(): void {
    this.keynodedlg?.remove();
    this.keynodedlg = null;
  }

  // State

  getElementState(): ConnectivityState {
    const { posMatrix, negMatrix } = this.conndata;
    const store = (rows: number[][], info: FileInfo): StoredMatrix => ({
      matrix: toMatrix(rows).serializeToJSON(false),
      info,
    });
    return {
      ...(posMatrix && { posmatrix: store(posMatrix, this.posFileInfo) }),
      ...(negMatrix && { negmatrix: store(negMatrix, this.negFileInfo) }),
      ...(posMatrix && { linestack: structuredClone(this.linestack) }),
      parameters: { ...this.parameters },
      parcellation: this.parcellationtext,
      lastnode: this.lastnode,
      showlegend: this.showlegend,
      rendermode: this.rendermode,
    };
  }

  /** From now on a new image leaves the nodes alone, until a state has been restored. */
  disableMouseUpdates(): void {
    this.inrestorestate = true;
    // What was asked for before belongs to the case that goes.
    this.nodeRequest++;
    this.matrixRequest++;
  }

  setElementState(state?: unknown): void {
    try {
      if (typeof state === "object" && state !== null) this.restore(state);
    } catch (error) {
      webutil.createAlert(`The connections can't be restored (${reasonText(error)})`, true);
    } finally {
      this.inrestorestate = false;
    }
  }

  private restore(state: Partial<Record<keyof ConnectivityState, unknown>>): void {
    const { text, filename } = (state.parcellation ?? {}) as Record<string, unknown>;
    const positive = readStoredMatrix(state.posmatrix);
    const negative = readStoredMatrix(state.negmatrix);
    const mode = Number(state.rendermode);
    if ([brainOnly, bothViews, circleOnly].includes(mode)) this.rendermode = mode;
    if (typeof text === "string" && typeof filename === "string") {
      if (!this.parseparcellation(text, filename, { keepObjectmap: true })) return;
    } else {
      this.forgetMatrices();
    }
    if (positive) {
      this.conndata.setMatrices(positive.rows, negative?.rows);
      this.posFileInfo = positive.info;
      this.negFileInfo = negative?.info ?? noFile;
      this.form.setLargestDegree(this.conndata.maxsum);
    }
    Object.assign(this.parameters, mergeParameters(this.parameters, state.parameters));
    this.form.show();
    if (positive) this.linestack = readLineSets(state.linestack);
    this.hadlinesonce = this.linestack.length > 0;
    this.showlegend = state.showlegend !== false;
    this.applyMode();
    this.update();
  }
}

/** Keeps every row, also those that begin with no number. */
function toMatrix(rows: number[][]): QivWebMatrix {
  const matrix = new QivWebMatrix();
  matrix.allocate(rows.length, rows[0].length);
  rows.forEach((row, i) => row.forEach((value, j) => matrix.setElement(i, j, value)));
  return matrix;
}

function readStoredMatrix(stored: unknown): { rows: number[][]; info: FileInfo } | null {
  if (typeof stored !== "object" || stored === null) return null;
  const { matrix: text, info } = stored as Record<string, unknown>;
  const matrix = new QivWebMatrix();
  if (typeof text !== "string" || !matrix.parseFromJSON(text)) {
    throw new Error("A stored matrix can't be read.");
  }
  const rows = matrix.getNumericMatrix();
  if (rows.length === 0 || rows.length !== rows[0].length) {
    throw new Error("A stored matrix is not square.");
  }
  const [name, count] = Array.isArray(info) ? info : noFile;
  return { rows, info: [String(name), Number(count) || 0] };
}
