import { html } from "lit-html";
import * as genericio from "../../core/qiv_genericio.js";
import type { FileHandle } from "../../core/qiv_genericio.js";
import * as util from "../../core/qiv_util.js";
import { reasonText } from "../../core/reasontext.js";
import type { Qiv_SubViewer } from "../../coreweb/qiv_3dorthogonalslice.js";
import type { QivWebPanel } from "../../coreweb/qivweb_panel.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { holdWork, replaceWork } from "../../coreweb/unsavedwork.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { QivParcellation } from "../../algorithms/connectivity/qiv_parcellation.js";
import { qiv_mni2tal } from "../../algorithms/connectivity/qiv_mni2tal.js";
import { modeNumber } from "../orthogonal/displaymodes.js";
import type { ViewerLayoutElement } from "../page/qivweb_viewerlayoutelement.js";
import type { CursorViewer } from "../viewer/viewer.js";
import type { CursorInMm, CursorPlane, CursorState } from "../viewer/viewerobservers.js";
import { BrainScene, lobeoffset, readBrainSurface } from "./brainscene.js";
import { ConnectionCircle } from "./connectioncircle.js";
import {
  ConnectivityData,
  readNodes,
  type Connections,
  type Sign,
  type StoredConnectivityData,
  type TextFile,
} from "./connectivitydata.js";
import { ConnectivityForm } from "./connectivityform.js";
import {
  defaultParameters,
  mergeParameters,
  type ConnectivityParameters,
} from "./connectivityparameters.js";
import { createKeyNodePanel } from "./keynodes.js";
import type { MniPoint } from "./legends.js";
import { createLineSet, isOneClick, parametersOf } from "./linesets.js";
import { createMatrixPictures } from "./matrixpictures.js";
import { importPoints, importRegions, saveNodes } from "./nodeimport.js";
import { gui_Lobes, gui_Networks } from "./vocabulary.js";

export interface ConnectivityState extends StoredConnectivityData {
  parameters: ConnectivityParameters;
  lastnode: number;
  showlegend: boolean;
  rendermode: number;
  mni: MniPoint;
}

/** The display modes to toggle between: the brain alone, the circle beside it, and the circle alone. */
const toggledModes = [modeNumber("Simple + 3D"), modeNumber("Conn 2"), modeNumber("Conn 3")];

const nowhere: MniPoint = [0, 0, 0, -1];

const converter = qiv_mni2tal();

function systemFile(name: string): string {
  return `${webutil.getWebPageImagePath()}/${name}`;
}

/** Reads a file. Gives its text and its name. */
async function readText(file: FileHandle): Promise<TextFile> {
  const { data } = await genericio.read(file);
  return { text: data, filename: genericio.getFixedLoadFileName(file) };
}

/** Whether the user is typing text, so that the key is no command. */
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
  private readonly data = new ConnectivityData();
  private readonly parameters = { ...defaultParameters };
  /** The user's work on this page: the sets of lines. Nodes and matrices come from files. */
  readonly work = {
    filename: "The picture of connections",
    getContent: () => JSON.stringify(this.data.lines.getAll()),
    isEmpty: () => isOneClick(this.data.lines.getAll(), this.parameters),
  };
  private readonly form: ConnectivityForm;
  private readonly circle: ConnectionCircle;
  private brain: BrainScene | null = null;
  /** Settles when the surfaces of the brain have loaded, or can't be. */
  surfacesLoaded = Promise.resolve();
  private keyNodes: QivWebPanel | null = null;

  private connections: Connections[] = [];
  /** The cursor's place, and the node there. */
  private point = nowhere;
  private showlegend = true;
  private rendermode = modeNumber("Conn 2");

  /** True while a saved state is being restored, which has nodes of its own. */
  private isRestoring = false;
  /**
   * The numbers of the last requests for files. A slow file must not replace one that was chosen
   * after it.
   */
  private nodeRequest = 0;
  private matrixRequest = 0;
  private readonly surface: HTMLElement;

  constructor(
    parent: HTMLElement,
    private readonly orthoviewer: CursorViewer,
    private readonly layoutmanager: ViewerLayoutElement,
  ) {
    parent.append("To appear...");
    this.form = new ConnectivityForm(parent, this.parameters, {
      selectNode: (number) => this.selectNode(number - 1),
      toggleLegend: () => this.toggleLegend(),
      toggleMode: () => this.toggleMode(),
      createLines: () => this.createLines(),
      removeLines: () => this.removeLines(),
    });
    this.circle = new ConnectionCircle(layoutmanager);
    this.surface = layoutmanager.getrenderer().domElement;
    this.data.matrices.offset = lobeoffset;
  }

  /** Listens to the viewer, the mouse and the keys until the signal ends this. */
  connect(signal: AbortSignal): void {
    this.orthoviewer.addMouseObserver(this, signal);
    this.orthoviewer.addResizeObserver(this, signal);
    this.circle.connect(signal);
    holdWork(() => [this.work], signal);
    this.surface.addEventListener("pointerdown", this.handleMouseEvent, { signal });
    window.addEventListener("keydown", this.handleKeyEvent, { capture: true, signal });
  }

  /** Called when the viewer has a new image. Loads the nodes that come with the system. */
  initialize(subviewers: (Qiv_SubViewer | null)[] | null): void {
    const scene = subviewers?.[3]?.scene;
    if (!scene) return;
    if (this.brain?.scene !== scene) {
      this.brain?.cleanup();
      this.brain = new BrainScene(scene);
      this.surfacesLoaded = this.loadSurfaces(this.brain);
    }
    this.form.build();
    if (this.isRestoring) return;
    // Keep the overlay: the page may already show the regions of these nodes on the new image.
    void this.loadNodes(systemFile("tovan.json"), true);
    this.showLines();
  }

  private async loadSurfaces(brain: BrainScene): Promise<void> {
    for (const side of ["right", "left"] as const) {
      try {
        const { data } = await genericio.read(systemFile(`lobes_${side}.json`));
        if (this.brain !== brain) return;
        brain.setSurface(side, readBrainSurface(data));
        this.showPoint();
      } catch (error) {
        console.log("---- No surface of the brain", side, error);
      }
    }
  }

  // Nodes

  loadparcellationfile(file: FileHandle): Promise<void> {
    return this.loadNodes(file, false);
  }

  private async loadNodes(file: FileHandle, keepObjectmap: boolean): Promise<void> {
    const request = ++this.nodeRequest;
    try {
      const { data: text, filename } = await genericio.read(file);
      if (request !== this.nodeRequest) return;
      readNodes({ text, filename });
      await this.replaceLines(() => {
        this.takeNodes({ text, filename });
        this.announceNodes();
        if (!keepObjectmap) this.orthoviewer.clearobjectmap();
      });
    } catch (error) {
      void webutil.alertDialog(reasonText(error));
    }
  }

  async importparcellationtext(file: FileHandle): Promise<void> {
    try {
      const nodes = await importPoints(file);
      if (!nodes) return;
      await this.replaceLines(() => {
        this.takeNodes(nodes);
        this.orthoviewer.clearobjectmap();
        void saveNodes(nodes);
      });
    } catch (error) {
      void webutil.alertDialog(reasonText(error));
    }
  }

  /**
   * Makes nodes from the regions of a label image. Without a `description`, asks for one and then
   * saves the nodes.
   */
  async importparcellation(image: QivWebImage, description?: string): Promise<void> {
    try {
      const nodes = await importRegions(image, description);
      if (!nodes) return;
      await this.replaceLines(() => {
        this.takeNodes(nodes);
        this.orthoviewer.setobjectmap(image, true);
        if (description === undefined) void saveNodes(nodes);
        else this.announceNodes();
      });
    } catch (error) {
      void webutil.alertDialog(reasonText(error));
    }
  }

  private takeNodes(file: TextFile): void {
    const { rois } = this.data.takeNodes(file);
    this.nodeRequest++;
    this.forgetKeyNodes();
    this.form.setNodeCount(rois.length);
    // The chosen node may not exist in the new file.
    this.point = nowhere;
    this.placeViews();
    this.showLines();
    this.selectNode(0);
  }

  private announceNodes(): void {
    const { description } = this.data.nodes!;
    webutil.createAlert(
      `Connectivity Viewer initialized. The node definition loaded is from ${description}.`,
    );
  }

  // Matrices

  /**
   * Loads a matrix: the positive one for `index` 0, the negative one for 1, and for −1 the one that
   * is missing.
   */
  loadmatrix(index: number, file: FileHandle): Promise<void> {
    return this.loadMatrices([file], ([matrix]) => {
      const next = this.data.getNextSign();
      const sign = index === -1 ? next : index === 0 ? 0 : 1;
      this.takeMatrix(sign, matrix);
      const [filename, count] = this.data.files[sign];
      const name = sign === 0 ? "Positive" : "Negative";
      return `${name} matrix of dimensions ${count}*${count} read from ${filename}`;
    });
  }

  /** Loads the sample matrices, the positive one first. */
  loadsamplematrices(files: readonly FileHandle[]): Promise<void> {
    return this.loadMatrices(files.slice(0, 2), (matrices) => {
      matrices.forEach((matrix, sign) => this.takeMatrix(sign as Sign, matrix));
      return "Sample connectivity matrices loaded.";
    });
  }

  /**
   * Reads matrices, and calls `take` if they fit. The text that `take` gives is shown to the user.
   */
  private async loadMatrices(
    files: FileHandle[],
    take: (matrices: TextFile[]) => string,
  ): Promise<void> {
    const request = ++this.matrixRequest;
    try {
      const matrices = await Promise.all(files.map(readText));
      if (request !== this.matrixRequest) return;
      for (const matrix of matrices) this.data.checkMatrix(matrix);
      await this.replaceLines(() => {
        const message = take(matrices);
        this.showStrongestNode();
        webutil.createAlert(message);
      });
    } catch (error) {
      webutil.createAlert(reasonText(error), true);
      // The first of two matrices may have been taken.
      this.showLines();
    }
  }

  private takeMatrix(sign: Sign, file: TextFile): void {
    for (const notice of this.data.takeMatrix(sign, file)) webutil.createAlert(notice, true);
    this.forgetKeyNodes();
  }

  private showStrongestNode(): void {
    const { maxsum, maxsumnode } = this.data.matrices;
    const { parameters } = this;
    if (parameters.degreethreshold > maxsum) parameters.degreethreshold = Math.round(maxsum / 2);
    this.form.setLargestDegree(maxsum);
    this.showlegend = true;
    this.showLines();
    this.selectNode(maxsumnode);
  }

  clearmatrices(): void {
    this.matrixRequest++;
    this.data.forgetMatrices();
    this.forgetKeyNodes();
    this.showLines();
  }

  private hasMatrices(): boolean {
    if (this.data.hasMatrices()) return true;
    void webutil.alertDialog("No connectivity data loaded");
    return false;
  }

  // Lines

  /** The work that a state would replace. The list is empty if the state has the same lines. */
  getWorkReplacedBy({ linestack = [] }: { linestack?: unknown }): { filename: string }[] {
    return JSON.stringify(linestack) === this.work.getContent() ? [] : [this.work];
  }

  /**
   * Calls `replace`, which removes the lines, but asks first if they would be lost. Check new files
   * before, so that no question comes up for a file that then fails.
   */
  private replaceLines(replace: () => void): Promise<boolean> {
    return replaceWork(() => [this.work], replace);
  }

  private createLines(): void {
    if (!this.hasMatrices()) return;
    this.data.lines.add(createLineSet(this.parameters));
    this.showLines();
  }

  private removeLines(): void {
    if (!this.hasMatrices()) return;
    this.data.lines.clear();
    this.showLines();
  }

  undo(): void {
    if (this.data.lines.undo()) this.showFormerLines();
  }

  redo(): void {
    if (this.data.lines.redo()) this.showFormerLines();
  }

  private showFormerLines(): void {
    const last = this.data.lines.getAll().at(-1);
    if (last) Object.assign(this.parameters, parametersOf(last, this.parameters));
    this.form.show();
    this.showLines();
  }

  // Drawing

  /** Draws the connections of all line sets, in the circle and in the brain. */
  private showLines(): void {
    const { nodes, matrices } = this.data;
    if (!nodes) return;
    this.connections = this.data.getConnections();
    this.brain?.clearConnections();
    for (const { set, positive, negative } of this.connections) {
      if (positive.length + negative.length === 0) continue;
      this.brain?.addConnections(matrices.draw3DLines(nodes, positive, negative), set);
    }
    this.drawCircle();
  }

  private drawCircle(): void {
    const { nodes, matrices } = this.data;
    if (!nodes) return;
    this.circle.draw(nodes, matrices, this.connections);
    this.showPoint();
  }

  /** Shows the cursor's place in the circle, in the brain and as text. */
  private showPoint(): void {
    const { nodes, matrices } = this.data;
    if (!nodes) return;
    const { point, showlegend } = this;
    this.circle.mark({ nodes, matrices, point, showlegend });
    if (showlegend) this.brain?.showPoint(point);
    else this.brain?.hidePoint();
    this.orthoviewer.requestDraw();
  }

  /** Divides the page between circle and views, by the present display mode. */
  private placeViews(): void {
    const { x0, y0, x1, y1 } = this.orthoviewer.setRenderMode(this.rendermode)[4];
    this.data.nodes?.setViewport(x0, 1 - y1, x1, 1 - y0);
  }

  handleresize(): void {
    if (!this.data.nodes) return;
    this.placeViews();
    this.drawCircle();
  }

  private toggleMode(): void {
    if (!this.data.nodes) return;
    const next = toggledModes.indexOf(this.rendermode) + 1;
    this.rendermode = toggledModes[next % toggledModes.length];
    this.placeViews();
    this.drawCircle();
  }

  private toggleLegend(): void {
    this.showlegend = !this.showlegend;
    this.showPoint();
  }

  // Choice of a node

  /** Chooses a node by its index in the node file. */
  private selectNode(node: number): void {
    const { nodes } = this.data;
    if (nodes) this.moveTo(pointOf(nodes, node));
  }

  private moveTo(point: MniPoint): void {
    this.point = point;
    this.orthoviewer.setcoordinates(converter.getMMCoordinates(point));
    this.describePoint();
    this.showPoint();
  }

  updatemousecoordinates(mm: CursorInMm, _plane: CursorPlane, mousestate: CursorState): void {
    if (mousestate !== 0 && mousestate !== 1) return;
    const [x, y, z] = converter.getMNICoordinates(mm);
    this.point = [x, y, z, this.data.nodes?.findMNIPoint(x, y, z) ?? -1];
    this.describePoint();
    this.showPoint();
    // A place that the user clicks is shown in the brain even if the legends are hidden.
    this.brain?.showPoint(this.point);
  }

  /** Shows the node at the current point in the form, if there is one. */
  private describePoint(): void {
    const { parameters, point } = this;
    const { nodes } = this.data;
    if (!nodes || point[3] < 0) return;
    const { attr } = nodes.getNode(point[3]);
    parameters.node = point[3] + 1;
    parameters.lobe = gui_Lobes[attr[0]] ?? parameters.lobe;
    parameters.network = gui_Networks[attr[2]] ?? parameters.network;
    this.form.show();
  }

  private readonly handleMouseEvent = (event: PointerEvent): void => {
    const { nodes } = this.data;
    const node = nodes ? this.circle.findNode(nodes, event) : -1;
    if (node >= 0) this.selectNode(node);
  };

  /**
   * The keys N and P choose the next and the previous node: in the order of the file, or with Shift
   * along the circle.
   */
  private readonly handleKeyEvent = (event: KeyboardEvent): void => {
    const { nodes } = this.data;
    const step = { n: 1, p: -1 }[event.key.toLowerCase()];
    const isCommand = event.ctrlKey || event.metaKey || event.altKey;
    if (!step || !nodes || isCommand || isTyping(event)) return;
    const { rois, indexmap } = nodes;
    const current = util.range(Math.round(this.parameters.node) - 1 || 0, 0, rois.length - 1);
    if (event.shiftKey) {
      this.selectNode(rois[util.cyclicrange(indexmap[current] + step, rois.length)].index);
    } else {
      this.selectNode(util.cyclicrange(current + step, rois.length));
    }
  };

  // Reports

  showmatrices(): void {
    const { nodes, matrices } = this.data;
    if (!nodes || !this.hasMatrices()) return;
    const pictures = createMatrixPictures(
      matrices,
      nodes,
      0.9 * this.layoutmanager.getcanvas().width,
    );
    webutil.showDialog({
      title: "Connectivity Matrices",
      message: html`${pictures}`,
      buttons: [{ name: "Close" }],
      size: "modal-lg",
    });
  }

  /** Lists the nodes with the strongest connections. */
  viewInteresting(): void {
    const { nodes, matrices } = this.data;
    if (!nodes || !this.hasMatrices()) return;
    this.keyNodes ??= createKeyNodePanel(this.layoutmanager, nodes, matrices, (node) => {
      this.parameters.mode = "Single Node";
      this.selectNode(node);
    });
    this.keyNodes.show();
  }

  private forgetKeyNodes(): void {
    this.keyNodes?.remove();
    this.keyNodes = null;
  }

  info(): void {
    const { nodes, files } = this.data;
    if (!nodes) return;
    const lines = [
      `Using node definitions from ${nodes.description} with ${nodes.rois.length} regions.`,
      `Positive matrix info = (${files[0].join()}).`,
      `Negative matrix info = (${files[1].join()}).`,
      "The Broadmann areas use the Qivara internal definition.",
      "Each region has the network that textbooks give it; the regions are those of AAL (Tzourio-Mazoyer et al., NeuroImage 2002).",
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

  // State

  getElementState(): ConnectivityState {
    const { parcellation, ...matrices } = this.data.getState();
    return {
      ...matrices,
      parameters: { ...this.parameters },
      parcellation,
      lastnode: this.parameters.node - 1,
      showlegend: this.showlegend,
      rendermode: this.rendermode,
      mni: [...this.point],
    };
  }

  /**
   * Call this before restoring a state. New images then don't change the nodes until
   * `setElementState` has been called.
   */
  disableMouseUpdates(): void {
    this.isRestoring = true;
    // Files that are still loading belong to the earlier state.
    this.nodeRequest++;
    this.matrixRequest++;
  }

  setElementState(state?: unknown): void {
    try {
      if (typeof state === "object" && state !== null) this.restore(state);
    } catch (error) {
      webutil.createAlert(`The connections can't be restored (${reasonText(error)})`, true);
    } finally {
      this.isRestoring = false;
    }
  }

  private restore(state: Partial<Record<keyof ConnectivityState, unknown>>): void {
    this.data.restore(state);
    this.forgetKeyNodes();
    const { nodes, matrices } = this.data;
    if (!nodes) return;
    this.form.setNodeCount(nodes.rois.length);
    if (this.data.hasMatrices()) this.form.setLargestDegree(matrices.maxsum);
    const mode = Number(state.rendermode);
    if (toggledModes.includes(mode)) this.rendermode = mode;
    this.showlegend = state.showlegend !== false;
    const parameters = mergeParameters(this.parameters, state.parameters);
    this.point = nowhere;
    this.placeViews();
    this.showLines();
    this.moveTo(readPoint(state.mni, pointOf(nodes, parameters.node - 1)));
    // `moveTo` has chosen the lobe and the network of the node, but the state may have others.
    Object.assign(this.parameters, parameters);
    this.form.show();
    if (state.parcellation) this.announceNodes();
  }
}

/**
 * The place of the node with this index in the file. If the index is out of range, the nearest one
 * is taken.
 */
function pointOf(nodes: QivParcellation, node: number): MniPoint {
  const index = util.range(Math.round(node) || 0, 0, nodes.rois.length - 1);
  const { x, y, z } = nodes.getNode(index);
  return [x, y, z, index];
}

/**
 * Reads a point from a state file. If it is invalid or belongs to another node, gives `chosen`
 * instead.
 */
function readPoint(stored: unknown, chosen: MniPoint): MniPoint {
  if (!Array.isArray(stored) || stored.length !== 4 || !stored.every(Number.isFinite))
    return chosen;
  return [-1, chosen[3]].includes(stored[3]) ? (stored as MniPoint) : chosen;
}
