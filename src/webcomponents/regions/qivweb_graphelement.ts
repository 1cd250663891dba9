import type { Chart } from "chart.js";
import * as genericio from "../../core/qiv_genericio.js";
import { reasonText } from "../../core/reasontext.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import * as fmrimatrixconnectivity from "../../algorithms/connectivity/qiv_fmrimatrixconnectivity.js";
import type { QivWebDialogElement } from "../page/qivweb_dialogelement.js";
import { canTakePictures, offerSnapshot } from "../page/snapshotdialog.js";
import type { ImageChangedObserver, Viewer } from "../viewer/viewer.js";
import type { ViewerResizeObserver } from "../viewer/viewerobservers.js";
import { chartRegions, regionCSV, regionDataOf, type RegionData } from "./regionchart.js";
import "./regions.css";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-graphelement": GrapherModule;
  }
}

/** The background of charts in both colour modes, since their text is white. */
const background = "#555555";

const tableFile = {
  filename: "voidata.csv",
  title: "Select file to save void timeseries as ",
  filters: [{ name: "CSV Files", extensions: ["csv"] }],
};

/**
 * Draws a chart of the mean intensity in each region of a viewer's overlay: as lines over the
 * frames of a series, or as bars. The element itself isn't added to the page; its dialog lies over
 * the viewer.
 */
export class GrapherModule
  extends HTMLElement
  implements ViewerResizeObserver, ImageChangedObserver
{
  private data: RegionData | null = null;
  private viewer: Viewer | null = null;
  private connection = new AbortController();
  private dialog: QivWebDialogElement | null = null;
  private chart: Chart | null = null;
  /** The buttons that choose between means and sizes. */
  private plotButtons: HTMLButtonElement[] = [];

  parsePaintedAreaAverageTimeSeries(viewer: Viewer | null): void {
    if (!viewer) return;
    this.data = null;
    const image = viewer.getimage();
    const objectmap = viewer.getobjectmap();
    if (!image || !objectmap) {
      return webutil.createAlert("No image or objecmap in memory", true);
    }
    try {
      const means = fmrimatrixconnectivity.roimean(image, objectmap);
      const { x, y, numvoxels } = regionDataOf(means);
      this.plotGraph(x, y, numvoxels, viewer);
    } catch (error) {
      webutil.createAlert(`Cannot create roi:${reasonText(error)}`, true);
    }
  }

  /** Draws a chart over the viewer. If none is given, the first one on the page is used. */
  plotGraph(
    x: number[],
    y: number[][],
    numvoxels: ArrayLike<number> | null = null,
    viewer: Viewer | null = document.querySelector("qivweb-orthogonalviewer"),
  ): void {
    if (!viewer) return;
    if (viewer !== this.viewer) {
      this.connection.abort();
      this.connection = new AbortController();
      viewer.addResizeObserver(this, this.connection.signal);
      viewer.addImageChangedObserver(this, this.connection.signal);
      this.viewer = viewer;
    }
    this.data = { x, y, numvoxels };
    this.draw(false);
  }

  private draw(showVolume: boolean): void {
    this.rePlotGraph(showVolume).catch((error: unknown) => {
      console.log("---- Failed to draw a chart", error);
    });
  }

  /**
   * Draws the last data again, either the sizes of the regions or their means. Fails without
   * regions.
   */
  async rePlotGraph(showVolume: boolean): Promise<void> {
    const { data } = this;
    if (!data || data.y.length === 0) {
      const complaint = "No  objecmap in memory";
      webutil.createAlert(complaint, true);
      throw new Error(complaint);
    }
    const dialog = (this.dialog ??= this.openDialog());
    for (const button of this.plotButtons) button.hidden = !data.numvoxels;
    dialog.show();
    this.fitDialog(dialog);
    const canvas = document.createElement("canvas");
    dialog.getWidget()!.replaceChildren(canvas);
    const content = chartRegions(data, showVolume && data.numvoxels !== null);
    // The chart library is loaded only now, since few users draw charts.
    const { drawChart } = await import("./drawchart.js");
    this.chart?.destroy();
    this.chart = drawChart(canvas, content);
    canvas.role = "img";
    canvas.ariaLabel = content.title;
  }

  handleresize(): void {
    if (this.dialog) this.fitDialog(this.dialog);
  }

  /** Closes the chart: it belongs to the earlier images and would cover the new one. */
  handleViewerImageChanged(): void {
    this.dialog?.hide();
  }

  private openDialog(): QivWebDialogElement {
    const dialog = document.createElement("qivweb-dialogelement");
    dialog.create("VOI Tool", 500, 500, 40, 100, 100, false);
    dialog.removeCloseButton();
    this.rootOf(dialog).classList.add("qivgraphdialog");
    const add = (name: string, type: string, callback: () => unknown, tooltip = "") =>
      webutil.createbutton({ name, type, tooltip, parent: dialog.getFooter(), callback });
    this.plotButtons = [
      add("Plot VOI Volumes", "default", () => this.draw(true)),
      add("Plot VOI Values", "primary", () => this.draw(false)),
    ];
    add("Export as CSV", "info", () => this.exportLastData(), "Export Data");
    add("Save Snapshot", "warning", () => this.saveSnapshot());
    webutil.tooltip(dialog.getFooter()!);
    return dialog;
  }

  private rootOf(dialog: QivWebDialogElement): HTMLElement {
    return dialog.getContent()!.parentElement!;
  }

  /** Fits the dialog to the viewer. The chart takes its size from the dialog. */
  private fitDialog(dialog: QivWebDialogElement): void {
    const margin = 10;
    const [width, height] = this.viewer!.getViewerDimensions();
    const area = this.viewer!.getLayoutController()!.getcanvas().getBoundingClientRect();
    Object.assign(this.rootOf(dialog).style, {
      left: `${area.left + margin}px`,
      top: `${area.top + margin}px`,
      width: `${width - 2 * margin}px`,
      height: `${height - 2 * margin}px`,
    });
  }

  async exportLastData(): Promise<void> {
    if (!this.data) return;
    try {
      await genericio.write(tableFile, regionCSV(this.data));
    } catch (error) {
      webutil.createAlert(`Failed to save the table (${reasonText(error)})`, true);
    }
  }

  async saveSnapshot(): Promise<void> {
    if (!this.chart || !canTakePictures()) return;
    const { canvas } = this.chart;
    const { width, height } = canvas;
    const picture = Object.assign(document.createElement("canvas"), { width, height });
    const context = picture.getContext("2d")!;
    context.fillStyle = background;
    context.fillRect(0, 0, width, height);
    context.drawImage(canvas, 0, 0);
    try {
      await offerSnapshot(picture);
    } catch (error) {
      webutil.createAlert(`Failed to take a snapshot (${reasonText(error)})`, true);
    }
  }
}

webutil.defineElement("qivweb-graphelement", GrapherModule, ["qivweb-dialogelement"]);
