/*
 * Lets the user pick three numbers and hands them to the `regularize` callback given by the owner,
 * which does the work. `start` brackets that call with `setBusy`, and the busy flag in turn
 * decides whether the dialog may be hidden. Success and failure both end with the dialog closed; a
 * failure also leaves an alert.
 */
import { reasonText } from "../../core/reasontext.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import type { RegularizeSettings } from "./regularizeworker.js";

/** Asks how to regularize an objectmap, and stays open until that is done. */
export class RegularizeDialog {
  private readonly settings: RegularizeSettings = {
    smoothness: 2,
    iterations: 4,
    convergence: 0.1,
  };
  private readonly modal = webutil.createmodal("Regularize Objectmap Properties", "modal-sm");
  private readonly startButton: HTMLButtonElement;
  private readonly note = document.createElement("p");
  private isBusy = false;

  constructor(private readonly regularize: (settings: RegularizeSettings) => Promise<void>) {
    const { modal, settings } = this;
    const form = webutil.createForm(modal.body);
    form.add(settings, "smoothness", [1, 2, 4, 8, 16, 32]).name("Smoothness");
    form.add(settings, "iterations", [1, 2, 4, 8, 12, 16]).name("Iterations");
    form.add(settings, "convergence", [0.05, 0.1, 0.2, 0.4]).name("Convergence");
    webutil.removedatclose(form);
    modal.close.textContent = "Cancel";
    this.startButton = webutil.createbutton({
      name: "Smooth Objectmap",
      type: "primary",
      large: true,
      parent: modal.footer,
      callback: () => this.start(),
    });
    // Makes the note a live region, so that screen readers announce its text when `setBusy`
    // changes it.
    this.note.role = "status";
    modal.body.append(this.note);
    // The dialog stays open during the work, since strokes painted meanwhile would be lost.
    modal.dialog.addEventListener("hide.bs.modal", (event) => {
      if (this.isBusy) event.preventDefault();
    });
  }

  show(): void {
    this.modal.show();
  }

  private setBusy(isBusy: boolean): void {
    const { modal, startButton, note } = this;
    this.isBusy = isBusy;
    // With both buttons disabled, a second run can't start while the first is still going.
    for (const button of [modal.close, startButton]) webutil.enablebutton(button, !isBusy);
    note.textContent = isBusy
      ? "Regularizing objectmap. The browser's console shows the progress."
      : "";
  }

  private async start(): Promise<void> {
    this.setBusy(true);
    try {
      await this.regularize(this.settings);
    } catch (error) {
      webutil.createAlert(`Failed to regularize the objectmap (${reasonText(error)})`, true);
    } finally {
      // The flag must be cleared before `hide`. Otherwise the `hide.bs.modal` listener would
      // cancel the hiding and the dialog would stay open.
      this.setBusy(false);
      this.modal.hide();
    }
  }
}
