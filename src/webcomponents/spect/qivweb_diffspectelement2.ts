/*
 * Defines the page element that fills in the steps `SpectApplicationElement` calls for: loading
 * the atlas, registering and computing the maps. The two computations go through `doStep` with a
 * title, while the work itself is done by the inherited `registerAll` and `compare`.
 */
import * as webutil from "../../coreweb/qiv_webutil.js";
import { applicationPartners } from "../application/qivweb_mainviewerapplication.js";
import type { Study } from "./datatree.js";
import { SpectApplicationElement } from "./spectapplication.js";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-diffspectelementtwo": DiffSpectElement2;
  }
}

/** The application that compares a patient's SPECT scans. */
export class DiffSpectElement2 extends SpectApplicationElement {
  protected override async loadTemplates(): Promise<void> {
    // The atlas must be loaded before the viewer gets `ATLAS_mri`; if loading fails, the promise
    // rejects and no image is set.
    await this.spectModule.loadAtlasData();
    this.viewer.setimage(this.patient.ATLAS_mri!);
  }

  /** @public */
  loadSPECTImage(name: Study = "ictal"): void {
    this.chooseStudy(name);
  }

  protected override register(nonlinear: boolean): Promise<void> {
    return this.computeAllRegistrations(nonlinear);
  }

  computeAllRegistrations(nonlinear = false): Promise<void> {
    const kind = nonlinear ? "nonlinear" : "linear";
    return this.doStep(`Computing all registrations (${kind})`, async () => {
      // Set before `registerAll` starts, so the patient's record already holds the chosen kind
      // while the registrations run.
      this.patient.nonlinear = nonlinear;
      await this.registerAll();
    });
  }

  protected override computeMaps(): Promise<void> {
    return this.doStep("Computing diff SPECT Maps", () => this.compare());
  }
}

webutil.defineElement("qivweb-diffspectelementtwo", DiffSpectElement2, applicationPartners);
