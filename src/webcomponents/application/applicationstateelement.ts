import { reasonText } from "../../core/reasontext.js";
import { html } from "lit-html";
import { parsePieces, stringifyInPieces } from "../../core/longjson.js";
import * as genericio from "../../core/qiv_genericio.js";
import type { FileHandle } from "../../core/qiv_genericio.js";
import * as clipboard from "../../coreweb/qivweb_clipboard.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import {
  readApplicationDocument,
  type ApplicationDocument,
  type ApplicationState,
} from "./applicationdocument.js";
import { announce } from "./applicationfeedback.js";
import { findApplication, sideTools, type Application } from "./applications.js";
import { findPartner } from "../page/partners.js";
import type { LandmarkEditor, SideTool } from "../viewer/pagetools.js";
import type { BaseViewerElement } from "../viewer/qivweb_baseviewerelement.js";

/** The page file without its ending, which some servers leave out of the address. */
function pageName(): string {
  return webutil.getWebPageName() || location.pathname.split("/").at(-1)!;
}

/** Whether there surely is no such page; where nobody answers, a kept copy may open. */
async function isMissing(address: string): Promise<boolean> {
  const answer = await fetch(address).catch(() => null);
  return answer?.status === 404;
}

/**
 * The viewers and tools of an application page, and how their state is kept: in memory, in files, in
 * the clipboard that all pages share.
 */
export abstract class ApplicationStateElement extends HTMLElement {
  /** The name of the page; a page whose name ends in a "2" is another form of the same application. */
  applicationName = pageName().replace(/2$/, "");
  /** What only some applications offer. */
  readonly application: Application = findApplication(this.applicationName);
  /** The first viewer, and the second one where the page has two. */
  VIEWERS: BaseViewerElement[] = [];
  /** How many of the viewers have images of their own. */
  num_independent_viewers = 0;
  saveState: ApplicationState | null = null;

  /** A viewer by its index; the first one for an index that there isn't. */
  getViewer(index: number): BaseViewerElement {
    return this.VIEWERS[index] ?? this.VIEWERS[0];
  }

  // State

  getElementState(storeImages = false): ApplicationState {
    const [viewer1, viewer2] = this.VIEWERS.map((viewer, i) =>
      viewer.getElementState(storeImages && i < this.num_independent_viewers),
    );
    const state: ApplicationState = { viewer1, ...(viewer2 && { viewer2 }), sidetools: {} };
    for (const { key, tool } of this.findSideTools()) {
      if (tool.isOpen()) state.sidetools[key] = true;
    }
    const landmarks = findPartner<LandmarkEditor>(this.getAttribute("qiv-landmarkcontrolid"));
    if (landmarks) state.landmarkcontrol = landmarks.getElementState();
    return state;
  }

  /** Those that the page has. */
  protected findSideTools() {
    return sideTools.flatMap((entry) => {
      const tool = findPartner<SideTool>(this.getAttribute(entry.attribute));
      return tool ? [{ ...entry, tool }] : [];
    });
  }

  /**
   * Restores what an application called `name` has stored; what the state lacks stays. False says
   * that a viewer could not show its part, of which it has told the user.
   */
  setElementState(state: Partial<ApplicationState> | null = null, name = ""): boolean {
    if (!state) return true;
    const isforeign = name !== this.applicationName;
    const hasfollower = isforeign && findApplication(name).hasFollower;
    const viewers = hasfollower ? this.VIEWERS.slice(0, 1) : this.VIEWERS;
    const records = [state.viewer1, state.viewer2];
    const isrestored = viewers.map(
      (viewer, i) => !records[i] || viewer.setElementState(records[i]),
    );
    if (this.num_independent_viewers > 1) {
      const [, second] = this.VIEWERS;
      second.setDualViewerMode(second.internal.viewerleft ?? 0.5);
    }
    for (const { key, tool, restoreDelay } of this.findSideTools()) {
      if (state.sidetools?.[key]) setTimeout(() => tool.show(), restoreDelay);
    }
    findPartner<LandmarkEditor>(this.getAttribute("qiv-landmarkcontrolid"))?.setElementState(
      state.landmarkcontrol,
    );
    return isrestored.every(Boolean);
  }

  storeState(storeImages = false): void {
    this.saveState = this.getElementState(storeImages);
  }

  /** Restores a state, by default the one that `storeState` kept; see `setElementState`. */
  restoreState(
    state: Partial<ApplicationState> | null = null,
    name: string | null = null,
  ): boolean {
    return this.setElementState(state ?? this.saveState, name ?? this.applicationName);
  }

  // Files

  getApplicationStateFilenameExtension(storeImages = true): string {
    return storeImages ? (this.application.stateExtension ?? "qivwebstate") : "state";
  }

  getApplicationStateFilename(storeImages = false): string {
    return `${this.applicationName}.${this.getApplicationStateFilenameExtension(storeImages)}`;
  }

  /** Writes the state, which is then also the one that `restoreState` brings back. */
  async saveApplicationState(
    handle?: FileHandle | object | null,
    storeImages = true,
  ): Promise<string> {
    try {
      await announce("Saving application state");
      this.storeState(storeImages);
      const pieces = stringifyInPieces({ app: this.applicationName, params: this.saveState }, 4);
      const name = this.getApplicationStateFilename(storeImages);
      const saved = await genericio.write(genericio.getFixedSaveFileName(handle, name), pieces);
      if (genericio.isSaveDownload()) webutil.dismissAlerts();
      else webutil.createAlert(`Application State saved ${saved}`);
      return saved;
    } catch (error) {
      const istoolong = error instanceof RangeError;
      const reason = istoolong ? "An image is too large for a state file." : reasonText(error);
      webutil.createAlert(`Failed to save Application State ${reason}`);
      throw error;
    }
  }

  /** Restores a state file, or leads to the application that wrote it. */
  async loadApplicationState(handle: FileHandle): Promise<"Done"> {
    const name = genericio.getFixedLoadFileName(handle);
    await announce(`Loading application state from ${name}`);
    const bytes = await genericio.readTextBytes(handle).catch((error) => {
      console.log("---- Failed to read an application state", error);
      webutil.createAlert(reasonText(error), true);
      throw error;
    });
    let stored;
    try {
      stored = readApplicationDocument(parsePieces(bytes.data));
    } catch (error) {
      const complaint = "probably not a application state file ";
      webutil.createAlert(`Bad application state file ${name} ${complaint}`, true);
      throw error;
    }
    if (stored.app !== this.applicationName) {
      await this.handOver(stored, name);
      return "Done";
    }
    try {
      const isrestored = this.restoreState(stored.params, stored.app);
      if (isrestored) webutil.createAlert(`Application state loaded from ${name}`);
      return "Done";
    } catch (error) {
      webutil.createAlert(`Failed to load application state ${reasonText(error)}`, true);
      throw error;
    }
  }

  /** Keeps the state for the application that wrote it, and shows the way there. */
  private async handOver(stored: ApplicationDocument, filename: string): Promise<void> {
    try {
      await clipboard.setItem("lastappstate", stored);
    } catch (error) {
      const reason = `Failed to hand ${filename} over to ${stored.app} (${reasonText(error)})`;
      return webutil.createAlert(reason, true);
    }
    const query = new URLSearchParams({ restorestate: filename });
    const address = new URL(`${stored.app}.html?${query}`, location.href).href;
    const way = (await isMissing(address))
      ? html`There is no <strong>${stored.app}</strong> here.`
      : html`Click
          <a href=${address}
            >here to close this application and open <strong>${stored.app}</strong></a
          >
          instead.`;
    webutil.createAlert(
      html`
        <p>
          This state file was not created using this application(<em>${this.applicationName}</em>).
        </p>
        <p class="mb-0">${way}</p>
      `,
      true,
    );
  }

  /** Restores the state that another page has handed over; `filename` tells the user which. */
  async restoreHandedOverState(filename: string): Promise<void> {
    try {
      const stored = await clipboard.getItem("lastappstate");
      if (stored === undefined) return console.log("Bad Last app state");
      if (!(stored as Partial<ApplicationDocument> | null)?.app) {
        const complaint = `Failed to load application state from ${filename}`;
        return webutil.createAlert(complaint, true);
      }
      const { app, params } = readApplicationDocument(stored);
      await announce(`Loading application state from ${filename}`);
      const isrestored = this.restoreState(params, app);
      await clipboard.setItem("lastappstate", "");
      if (isrestored) webutil.createAlert(`Loaded application state from ${filename}`);
    } catch (error) {
      webutil.createAlert(`Failed to load application state ${reasonText(error)}`, true);
    }
  }

  // Clipboard

  /** Lets every page of the system paste what this viewer shows. */
  async copyViewer(index = 0): Promise<void> {
    try {
      await announce("Copying the viewer");
      await clipboard.setItem("viewer", this.VIEWERS[index].getElementState(true));
      console.log("copied viewer", index);
      webutil.createAlert("Viewer copied");
    } catch (error) {
      webutil.createAlert(`Failed to copy the viewer (${reasonText(error)})`, true);
    }
  }

  async pasteViewer(index = 0): Promise<void> {
    try {
      const stored = await clipboard.getItem("viewer");
      if (!stored) return webutil.createAlert("No viewer was copied yet");
      await announce("Pasting the viewer");
      this.VIEWERS[index].setElementState(stored);
      webutil.dismissAlerts();
    } catch (error) {
      webutil.createAlert(`Failed to paste a viewer (${reasonText(error)})`, true);
    }
  }
}
