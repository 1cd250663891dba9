import { html, render } from "lit-html";
import * as genericio from "../../core/qiv_genericio.js";
import { reasonText } from "../../core/reasontext.js";
import { QivWebPanel } from "../../coreweb/qivweb_panel.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { requirePartner } from "../page/partners.js";
import type { ViewerLayoutElement } from "../page/qivweb_viewerlayoutelement.js";
import type { SideTool } from "../viewer/pagetools.js";
import type { CursorViewer } from "../viewer/viewer.js";
import type {
  CursorInMm,
  CursorPlane,
  CursorState,
  MouseObserver,
} from "../viewer/viewerobservers.js";
import {
  Atlas,
  compareDimensions,
  readAtlasDescription,
  readAtlasList,
  type AtlasAnswer,
  type AtlasDescription,
  type AtlasEntry,
} from "./atlas.js";
import "./regions.css";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-atlastoolelement": AtlasControlElement;
  }
}

const atlasFolder = () => `${webutil.getWebPageImagePath()}/atlases`;

/**
 * Loads the list of atlases. Gives null if that fails; the tool then says nothing about any image.
 */
async function loadAtlasList(): Promise<AtlasEntry[] | null> {
  try {
    return readAtlasList((await genericio.read(`${atlasFolder()}/atlaslist.json`)).data);
  } catch (error) {
    console.log("---- Failed to read the list of atlases", error);
    return null;
  }
}

/**
 * Names the regions of the brain at the viewer's cursor, if an atlas fits the image. Fires
 * `atlaschange` when an atlas has been found for the image, or no longer fits.
 * @attr qiv-viewerid selector of the viewer, which must come before the tool on the page
 * @attr qiv-layoutwidgetid selector of the layout that takes the panel
 */
export class AtlasControlElement extends HTMLElement implements SideTool, MouseObserver {
  private viewer!: CursorViewer;
  private panel: QivWebPanel | null = null;
  private atlases: Promise<AtlasEntry[] | null> | null = null;
  private image: QivWebImage | null = null;
  /** The atlas that was loaded last. It is kept, since later images may fit it too. */
  private atlas: Atlas | null = null;
  /** Whether `atlas` fits the present image. */
  private useAtlas = false;
  private connection = new AbortController();

  connectedCallback(): void {
    this.viewer = requirePartner(this, "qiv-viewerid");
    const layout = requirePartner<ViewerLayoutElement>(this, "qiv-layoutwidgetid");
    this.panel ??= this.createPanel(layout);
    this.connection = new AbortController();
    this.viewer.addMouseObserver(this, this.connection.signal);
  }

  disconnectedCallback(): void {
    this.connection.abort();
  }

  private createPanel(layout: ViewerLayoutElement): QivWebPanel {
    const onOpen = () => this.updateGUI();
    const panel = new QivWebPanel(layout, { name: "Atlas Tool", width: 290, onOpen });
    panel.getWidget().classList.add("qivatlas");
    panel.getWidget().append("This will appear once an image is loaded.");
    return panel;
  }

  show(): void {
    this.panel!.show();
  }

  isOpen(): boolean {
    return this.panel!.isOpen();
  }

  // The atlas

  initialize(_subviewers: unknown, image: QivWebImage | null): void {
    if (!image) return;
    this.image = image;
    this.setAtlas(null);
    void this.chooseAtlas(image);
  }

  private setAtlas(atlas: Atlas | null): void {
    const isNews = this.useAtlas || atlas !== null;
    this.useAtlas = atlas !== null;
    if (atlas) {
      this.atlas = atlas;
      this.createGUITable(atlas.description.title);
    }
    if (isNews) this.dispatchEvent(new Event("atlaschange"));
  }

  private async chooseAtlas(image: QivWebImage): Promise<void> {
    this.atlases ??= loadAtlasList();
    const list = await this.atlases;
    // The image may have been replaced meanwhile.
    if (!list || image !== this.image) return;
    const grid = { dimensions: image.getDimensions(), spacing: image.getSpacing() };
    const isAxial = ["LPS", "RAS", "LAS"].includes(image.getOrientationName());
    if (isAxial && this.atlas && compareDimensions(grid, this.atlas)) {
      return this.setAtlas(this.atlas);
    }
    const entry = isAxial && list.find((entry) => compareDimensions(grid, entry));
    const atlas = entry ? await this.loadAtlas(entry) : null;
    if (image !== this.image) return;
    if (atlas) this.setAtlas(atlas);
    else this.giveUp();
  }

  private async loadAtlas({ filename }: AtlasEntry): Promise<Atlas | null> {
    try {
      const { data } = await genericio.read(`${atlasFolder()}/${filename}`);
      return await this.initializeAtlas(readAtlasDescription(data));
    } catch (error) {
      console.log("---- Failed to read an atlas", error);
      return null;
    }
  }

  private async initializeAtlas(description: AtlasDescription): Promise<Atlas> {
    const file = `${atlasFolder()}/${description.filename}`;
    const labels = new QivWebImage();
    try {
      await labels.load(file, "None");
    } catch (error) {
      webutil.createAlert(`Could not load atlas image from ${file} ${reasonText(error)}`, true);
      throw error;
    }
    console.log(".... Atlas loaded ", labels.getDescription());
    return new Atlas(description, labels);
  }

  private giveUp(): void {
    this.panel!.getWidget().replaceChildren("There is no suiteable atlas for this image.");
    this.panel!.hide();
  }

  /**
   * Looks up a place in millimetres from the first voxel of the viewer's image. Without an atlas
   * that fits, the answer has no names.
   */
  queryAtlas(mm: ArrayLike<number>): AtlasAnswer {
    const { atlas, image, useAtlas } = this;
    if (atlas && image && useAtlas) return atlas.query(mm, image.getOrientationName());
    return { coords: [mm[0], mm[1], mm[2]], data: [] };
  }

  /** A warning that the names may be wrong; empty if the image's header agrees with the atlas. */
  getDoubt(): string {
    const { atlas, image, useAtlas } = this;
    if (!atlas || !image || !useAtlas || atlas.isBelow(image)) return "";
    return (
      "The image has the size of the atlas, but its header doesn't say that it lies in the same " +
      "place. Check places and sides before you trust these names."
    );
  }

  // The panel

  updatemousecoordinates(mm: CursorInMm, _plane: CursorPlane, mousestate?: CursorState): void {
    if (mousestate === undefined || mousestate === 2 || !this.isOpen()) return;
    this.updateGUI(mm);
  }

  private createGUITable(title: string): void {
    const widget = this.panel!.getWidget();
    widget.replaceChildren();
    webutil.createWithTemplate(webutil.getTemplates().qivscrolltable, widget);
    const heading = html`<tr>
      <td></td>
      <th>${title}</th>
    </tr>`;
    render(heading, widget.querySelector<HTMLElement>(".qivthead")!);
    widget.append(this.getDoubt());
    this.updateGUI();
  }

  private updateGUI(mm: ArrayLike<number> = this.viewer.getmmcoordinates()): void {
    if (!this.useAtlas) return;
    const { coords, data } = this.queryAtlas(mm);
    const rows = [{ name: "Coordinates (mm)", desc: coords.join(", ") }, ...data];
    render(
      rows.map(
        ({ name, desc }) =>
          html`<tr>
            <td>${name}</td>
            <td>${desc}</td>
          </tr>`,
      ),
      this.panel!.getWidget().querySelector<HTMLElement>(".qivtbody")!,
    );
  }
}

webutil.defineElement("qivweb-atlastoolelement", AtlasControlElement, [
  "qivweb-orthogonalviewer",
  "qivweb-viewerlayoutelement",
]);
