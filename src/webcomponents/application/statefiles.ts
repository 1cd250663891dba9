/*
 * Saves an application's state to a file, together with the application's name, and brings a state
 * back from a file, from memory or from another page. Loading parses and checks the whole document
 * before it compares the names. If they match, the state passes through a choice and is then
 * restored; otherwise the user gets a link that hands it over, and the page that receives it picks
 * it up by its mark. Saving and retrieving share one stored state, which belongs to the
 * application and not to this class.
 */
import { html, type TemplateResult } from "lit-html";
import { parsePieces, stringifyInPieces } from "../../core/longjson.js";
import * as genericio from "../../core/qiv_genericio.js";
import type { FileHandle } from "../../core/qiv_genericio.js";
import { reasonText } from "../../core/reasontext.js";
import { takeWithPauses } from "../../core/steps.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import {
  createMark,
  handOverState,
  takeHandedOver,
  whyNotThere,
} from "../../coreweb/statehandover.js";
import { readImages, writeImages, type ImageStorage } from "../../coreweb/stateimages.js";
import { askToLeaveFor, markAsSaved, replaceWork, saveWork } from "../../coreweb/unsavedwork.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { awaitChoice, Declined, placesIn, showChoice } from "../viewer/choices.js";
import type { Viewer } from "../viewer/viewer.js";
import {
  readApplicationDocument,
  type ApplicationDocument,
  type ApplicationState,
} from "./applicationdocument.js";

/** The members of an application that state files need. */
interface StatefulApplication {
  applicationName: string;
  VIEWERS: Viewer[];
  /**
   * Null while nothing is stored; `retrieve` then does nothing.
   */
  saveState: ApplicationState | null;
  storeState(storeImages?: ImageStorage): void;
  restoreState(state?: Partial<ApplicationState>, name?: string): boolean;
  getApplicationStateFilename(storeImages: boolean): string;
  getShownImages(): (QivWebImage | null)[];
  getOtherWork(): { filename: string }[];
  /**
   * Entries can be null. The others are compared by identity with those of `getOtherWork`, so both
   * must give the same objects.
   */
  getWorkReplacedBy(state: Partial<ApplicationState>): ({ filename: string } | null)[];
}

/** Saves and loads the state of an application. Hands states of other applications over to these. */
export class StateFiles {
  constructor(private readonly app: StatefulApplication) {}

  /** Saves the present state to a file, and also stores it for `restoreState`. */
  async save(
    handle: FileHandle | object | null | undefined,
    storeImages: boolean,
  ): Promise<string> {
    const { app } = this;
    const before = app.saveState;
    // Runs inside `saveWork`, so the state is taken when the writing starts and not when `save` is
    // called.
    const write = async () => {
      app.storeState(storeImages && "objects");
      const state = app.saveState;
      const document = { app: app.applicationName, params: state };
      // The texts of the images are looked up by image object, so `writeImages` must get the very
      // state that goes into the document.
      const pieces = stringifyInPieces(document, 4, undefined, await writeImages(state));
      const name = app.getApplicationStateFilename(storeImages);
      const target = genericio.getFixedSaveFileName(handle, name);
      return genericio.write(target, pieces);
    };
    // Without `storeImages` the file lacks the images, so they must not be listed as work that
    // this save covers.
    const work = [...(storeImages ? app.getShownImages() : []), ...app.getOtherWork()];
    try {
      const saved = await webutil.withProgress("Saving application state", () =>
        saveWork(work, write),
      );
      if (!genericio.isSaveDownload()) webutil.createAlert(`Application State saved ${saved}`);
      return saved;
    } catch (error) {
      // Storing the state was the first step of writing. Putting the earlier one back keeps
      // `retrieve` from returning a state whose save failed.
      app.saveState = before;
      // JavaScript engines throw a RangeError when a string would exceed their maximum length, and
      // its own message would tell users little.
      const isTooLong = error instanceof RangeError;
      const reason = isTooLong ? "An image is too large for a state file." : reasonText(error);
      webutil.createAlert(`Failed to save Application State ${reason}`);
      throw error;
    }
  }

  /** Restores a state file. If another application wrote it, offers to open it there. */
  load(handle: FileHandle): Promise<"Done"> {
    const name = genericio.getFixedLoadFileName(handle);
    return awaitChoice(this.app.VIEWERS, (asked) =>
      webutil.withProgress(`Loading application state from ${name}`, () =>
        this.loadNamed(name, handle, asked),
      ),
    );
  }

  private async loadNamed(name: string, handle: FileHandle, asked: number): Promise<"Done"> {
    // Reading has its own handler, so that a file that can't be read isn't reported as a bad state
    // file.
    const bytes = await genericio.readTextBytes(handle).catch((error) => {
      console.log("---- Failed to read an application state", error);
      webutil.createAlert(reasonText(error), true);
      throw error;
    });
    let stored;
    try {
      stored = readApplicationDocument(await takeWithPauses(parsePieces(bytes.data)));
    } catch (error) {
      const complaint = "probably not a application state file ";
      webutil.createAlert(`Bad application state file ${name} ${complaint}`, true);
      throw error;
    }
    // Nothing in this application has changed yet. The result is "Done" as soon as the link is
    // shown, whether or not the user follows it.
    if (stored.app !== this.app.applicationName) {
      await this.handOver(stored, name);
      return "Done";
    }
    try {
      // Images are decoded before the choice, so a file with broken images fails while the present
      // work is still in place.
      const state = await readImages(stored.params);
      // Viewers pair with `viewer1` and `viewer2` by position. If only `viewer2` has an image,
      // index 0 is dropped and VIEWERS[1] stays; an index above 1 finds undefined and is dropped
      // too.
      const viewers = this.app.VIEWERS.filter((_, i) => [state.viewer1, state.viewer2][i]?.image);
      // Stays false if the restore never runs or `restoreState` returns false, and then no success
      // is reported.
      let isRestored = false;
      await showChoice(
        asked,
        [this.app, ...viewers.flatMap(placesIn)],
        () => this.app.getWorkReplacedBy(state),
        () => (isRestored = this.restoreSaved(state, stored.app)),
      );
      if (isRestored) webutil.createAlert(`Application state loaded from ${name}`);
      return "Done";
    } catch (error) {
      // Declining is the user's decision and not a failure, so it ends without an alert.
      if (error instanceof Declined) return "Done";
      webutil.createAlert(`Failed to load application state ${reasonText(error)}`, true);
      throw error;
    }
  }

  /** Restores a state from a file. Its landmarks and lines then count as saved. */
  private restoreSaved(state: Partial<ApplicationState>, name: string): boolean {
    const { app } = this;
    // Must come before the restore, while the present work can still be compared with the new
    // state.
    const changed = app.getWorkReplacedBy(state);
    const isRestored = app.restoreState(state, name);
    // Only work that the state replaced is marked. If the file changes the landmarks but not the
    // lines, unsaved lines still count as unsaved.
    for (const work of app.getOtherWork()) if (changed.includes(work)) markAsSaved(work);
    return isRestored;
  }

  /** Restores the state that was stored last. */
  async retrieve(): Promise<void> {
    const { app } = this;
    const state = app.saveState;
    if (!state) return;
    // Doesn't go through `restoreSaved`: this state comes from memory, so its landmarks and lines
    // aren't marked as saved.
    await replaceWork(
      () => app.getWorkReplacedBy(state),
      () => app.restoreState(),
    );
  }

  /** Shows a link to the application that wrote the state. Users who follow it find the state there. */
  private async handOver(stored: ApplicationDocument, filename: string): Promise<void> {
    // An empty answer means that the other application can be opened. Any other text is shown
    // instead of the link.
    let advice: string | TemplateResult = await whyNotThere(stored.app);
    if (!advice) {
      // Both clicks of a double click use the same mark, and so lead to the same address.
      const mark = createMark();
      const follow = async (event: Event) => {
        // Following the link directly would leave the page before the state is handed over.
        event.preventDefault();
        try {
          await askToLeaveFor(() => handOverState(stored, filename, mark));
        } catch (error) {
          const reason = `Failed to hand ${filename} over to ${stored.app} (${reasonText(error)})`;
          webutil.createAlert(reason, true);
        }
      };
      advice = html`Click
        <a href="./${stored.app}.html" @click=${follow}
          >here to close this application and open <strong>${stored.app}</strong></a
        >
        instead.`;
    }
    webutil.createAlert(
      html`
        <p>
          This state file was not created using this
          application(<em>${this.app.applicationName}</em>).
        </p>
        <p class="mb-0">${advice}</p>
      `,
      true,
    );
  }

  /** Restores a state that another page has handed over. `called` is its mark in the address. */
  async restoreHandedOver(called: string): Promise<void> {
    let found;
    try {
      found = await takeHandedOver(called);
    } catch (error) {
      // Errors end here as alerts and aren't thrown again, unlike in `load`, so callers can't tell
      // from the promise that it failed.
      return webutil.createAlert(reasonText(error), true);
    }
    const { state, filename } = found;
    try {
      // The state gets the same check as one from a file, and a failure is reported by the handler
      // below.
      const { app, params } = readApplicationDocument(state);
      const isRestored = await webutil.withProgress(
        `Loading application state from ${filename}`,
        async () => this.restoreSaved(await readImages(params), app),
      );
      if (isRestored) webutil.createAlert(`Loaded application state from ${filename}`);
    } catch (error) {
      webutil.createAlert(`Failed to load application state ${reasonText(error)}`, true);
    }
  }
}
