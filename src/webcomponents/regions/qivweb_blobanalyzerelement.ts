import { html } from "lit-html";
import * as genericio from "../../core/qiv_genericio.js";
import type { FileHandle } from "../../core/qiv_genericio.js";
import { reasonText } from "../../core/reasontext.js";
import type { Vec3 } from "../../core/types.js";
import type { ColorMapControllerPayload } from "../../coreweb/colormappayload.js";
import * as webfileutil from "../../coreweb/qiv_webfileutil.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { savedPlace } from "../../coreweb/qivweb_apputilities.js";
import { QivWebPanel } from "../../coreweb/qivweb_panel.js";
import { copyMarks, replaceWork } from "../../coreweb/unsavedwork.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { ClusterRecord } from "../../algorithms/filters/clusters.js";
import { getModule } from "../../modules/moduleindex.js";
import type { SignChoice } from "../colors/colormapsettings.js";
import { findPartner, requirePartner } from "../page/partners.js";
import { createPlaceTable } from "../page/placetable.js";
import type { ViewerLayoutElement } from "../page/qivweb_viewerlayoutelement.js";
import type { SideTool } from "../viewer/pagetools.js";
import type { CursorViewer, ImageChangedObserver } from "../viewer/viewer.js";
import type { ColormapObserver } from "../viewer/viewerobservers.js";
import { clusterCSV, listClusters, type ClusterRow } from "./clustertable.js";
import type { AtlasControlElement } from "./qivweb_atlastoolelement.js";
import "./regions.css";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-blobanalyzerelement": BlobAnalyzerElement;
  }
}

const mostRows = 25;
const tableName = "results.csv";

const columns = [
  { title: "#", width: 8 },
  { title: "Coordinates of Peak", width: 46 },
  { title: "Size (voxels)", width: 22 },
  { title: "Value At Peak", width: 24 },
];

const help = html`
  <p>No Clusters to Examine. Please create an overlay as follows:</p>
  <ol>
    <li>Load the underlying anatomical image using the menu option File | Load Image</li>
    <li>Load the functional overlay using the menu option Overlay | Load Overlay</li>
    <li>
      Cluster the functional overlay by setting the Cluster Size parameter (found under "Overlay
      Color Mapping" in the "Viewer Controls" tool on the far right of this window) to a value
      greater than zero. If there is no Cluster Size, choose "Overlay" as the Overlay Type first.
    </li>
  </ol>
`;

/** Help for overlays with several frames, for which no setting leads to clusters. */
const seriesHelp = (takeFrame: () => unknown) => html`
  <p>
    The overlay has several frames, and clusters are found in one frame only. Choose this frame by
    "Frame/Comp" in the "Viewer Controls".
  </p>
  <button type="button" class="btn btn-sm btn-primary" @click=${takeFrame}>
    Show This Frame Alone
  </button>
`;

/** The clusters of the overlay on show, and the settings that choose among them. */
interface ShownClusters {
  record: ClusterRecord;
  clustersize: number;
  outmode: SignChoice;
}

/**
 * Lists the clusters of the viewer's overlay, if small clusters are hidden in it. A click on a
 * cluster moves the cursor to its peak.
 * @attr qiv-viewerid selector of the viewer. All elements named here must come before the tool on
 * the page
 * @attr qiv-layoutwidgetid selector of the layout that takes the panel
 * @attr qiv-atlastoolid selector of an atlas tool, for MNI coordinates
 */
export class BlobAnalyzerElement
  extends HTMLElement
  implements SideTool, ColormapObserver, ImageChangedObserver
{
  private viewer!: CursorViewer;
  private atlastool: AtlasControlElement | null = null;
  private panel: QivWebPanel | null = null;
  /** Null if the overlay is shown with all of its clusters. */
  private shown: ShownClusters | null = null;
  private nextLook = 0;
  private csv = "";
  private connection = new AbortController();
  private readonly showAgain = () => this.updateDisplay();

  connectedCallback(): void {
    this.viewer = requirePartner(this, "qiv-viewerid");
    const layout = requirePartner<ViewerLayoutElement>(this, "qiv-layoutwidgetid");
    this.atlastool = findPartner(this, "qiv-atlastoolid");
    if (!this.panel) {
      const onOpen = this.showAgain;
      const options = { name: "Cluster Analyzer", width: 290, mode: "sidebar", onOpen } as const;
      this.panel = new QivWebPanel(layout, options);
      this.panel.getWidget().classList.add("qivclusters");
      this.cleanCache();
    }
    this.connection = new AbortController();
    const { signal } = this.connection;
    this.viewer.addColormapObserver(this, signal);
    this.viewer.addImageChangedObserver(this, signal);
    this.atlastool?.addEventListener("atlaschange", this.showAgain, { signal });
  }

  disconnectedCallback(): void {
    cancelAnimationFrame(this.nextLook);
    this.connection.abort();
  }

  show(): void {
    this.panel!.show();
  }

  isOpen(): boolean {
    return this.panel!.isOpen();
  }

  // The clusters

  updatecmap(_controller: unknown, { functionalparams }: ColorMapControllerPayload): void {
    if (functionalparams) this.lookSoon();
  }

  /** Looks again: if the overlay stays when the image changes, so do its clusters. */
  handleViewerImageChanged(): void {
    this.lookSoon();
  }

  /**
   * Looks for clusters in the next frame, when all changes have been made. Not each of them is
   * reported.
   */
  private lookSoon(): void {
    cancelAnimationFrame(this.nextLook);
    this.nextLook = requestAnimationFrame(() => this.takeClusters());
  }

  private takeClusters(): void {
    const controller = this.viewer.getColormapController();
    const record = controller?.getClusterInfoData();
    if (!controller || !record) return this.cleanCache();
    const { clustersize = 0, outmode = "Both" } = controller.getElementState();
    const { shown } = this;
    const isShown =
      shown?.record === record && shown.clustersize === clustersize && shown.outmode === outmode;
    if (isShown) return console.log(".... No change");
    this.shown = { record, clustersize, outmode };
    this.updateDisplay();
  }

  private cleanCache(): void {
    this.shown = null;
    this.csv = "";
    const [, , , frames = 1, components = 1] = this.viewer.getobjectmap()?.getDimensions() ?? [];
    const isSeries = frames * components > 1;
    const advice = isSeries ? seriesHelp(() => this.showFrameAlone()) : help;
    this.panel!.getWidget().replaceChildren(webutil.contentNode(advice));
  }

  /** Replaces the overlay by its frame on show, in a colour mode that supports clusters. */
  private async showFrameAlone(): Promise<void> {
    const { viewer } = this;
    const input = viewer.getobjectmap();
    if (!input) return;
    const frames = input.getDimensions()[3];
    const shown = viewer.getframe();
    const place = { frame: shown % frames, component: Math.floor(shown / frames) };
    try {
      const module = getModule("extractFrame")!;
      await module.execute({ input }, place);
      const frame = module.getOutputObject() as QivWebImage;
      // One click makes the frame again, so it only needs saving if its series does.
      copyMarks(input, frame);
      await replaceWork(
        () => [viewer.getobjectmap()],
        () => viewer.setobjectmap(frame, false, "Overlay"),
      );
    } catch (error) {
      webutil.createAlert(reasonText(error), true);
    }
  }

  // The table

  /** Updates the table if the panel is open. A closed panel is updated when it opens. */
  private updateDisplay(): void {
    const overlay = this.viewer.getobjectmap();
    if (!this.shown || !overlay || !this.isOpen()) return;
    const { record, clustersize, outmode } = this.shown;
    this.updateTable(overlay, listClusters(record, overlay, clustersize, outmode));
  }

  private updateTable(overlay: QivWebImage, clusters: ClusterRow[]): void {
    const rows = clusters.slice(0, mostRows).map(({ size, peak, value }) => {
      const place = this.placeInImage(peak);
      const position = this.findMNICoordinates(place);
      const coordinates = position ?? peak.join(", ");
      return { size, value, place, coordinates, text: position ? `MNI: ${position}` : coordinates };
    });
    this.csv = clusterCSV(overlay.getDescription(), rows);

    const widget = this.panel!.getWidget();
    widget.replaceChildren();
    createPlaceTable(
      widget,
      columns,
      1,
      rows.map(({ size, value, place, text }, i) => ({
        cells: [i + 1, text, size, value.toFixed(3)],
        show: () => this.viewer.setcoordinates(place.map(Math.round)),
      })),
    );
    const others = clusters.length - rows.length;
    const doubt = this.atlastool?.getDoubt();
    const footer = html`
      ${others > 0 ? html`<p>${others} smaller clusters not shown</p>` : ""}
      ${doubt ? html`<p>${doubt}</p>` : ""}
      <hr />
      <p>Image: ${overlay.getDescription()}</p>
      <hr />
    `;
    widget.append(webutil.contentNode(footer));
    webutil.createbutton({
      name: "Save Table",
      type: "primary",
      parent: widget,
      callback: () =>
        webfileutil.askWhereToSave(
          {
            title: "Save ClusterAnalysis Results",
            filters: [{ name: "CSV File", extensions: ["csv"] }],
            suffix: "csv",
            initialCallback: () => tableName,
          },
          (file) => this.saveTextResults(file),
        ),
    });
  }

  /**
   * Converts a voxel of the overlay to one of the image. Their grids may differ, so the result may
   * lie between voxels.
   */
  private placeInImage(peak: Vec3): Vec3 {
    return this.viewer.getOverlayMapping()?.inverse().map(peak) ?? peak;
  }

  private findMNICoordinates(place: Vec3): string | null {
    const spacing = this.viewer.getimage()?.getSpacing();
    if (!this.atlastool || !spacing) return null;
    const mm = place.map((index, axis) => index * spacing[axis]);
    const [first] = this.atlastool.queryAtlas(mm).data;
    return first?.name === "MNI Coordinates" ? first.desc : null;
  }

  async saveTextResults(file?: FileHandle): Promise<void> {
    try {
      const target = genericio.getFixedSaveFileName(file, tableName);
      const saved = await genericio.write(target, this.csv);
      webutil.createAlert(`Results saved in ${savedPlace(saved, target)}`);
    } catch (error) {
      webutil.createAlert(`Failed to save results ${reasonText(error)}`, true);
    }
  }
}

webutil.defineElement("qivweb-blobanalyzerelement", BlobAnalyzerElement, [
  "qivweb-orthogonalviewer",
  "qivweb-viewerlayoutelement",
  "qivweb-atlastoolelement",
]);
