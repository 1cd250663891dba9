import type { FileHandle } from "../../core/qiv_genericio.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import {
  MissingPart,
  type Registration,
  type SpectResults,
  type SpectState,
} from "../../modules/spect/diffspect.js";
import type { RegistrationMode, ResliceOperation } from "../../modules/spect/spectsteps.js";
import { applicationPartners } from "../application/qivweb_mainviewerapplication.js";
import type { Study } from "./datatree.js";
import { describeFailure, failurePrefix, SpectApplicationElement } from "./spectapplication.js";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-diffspectelement": DiffSpectElement;
  }
}

/** What the resliced images are called here, by their names in the module. */
const ownNames: Partial<Record<string, string>> = {
  inter_in_atlas_reslice: "atlastointer_reslice",
  ictal_in_atlas_reslice: "atlastoictal_reslice",
  ictal_in_inter_reslice: "intertoictal_reslice",
  mri_in_atlas_reslice: "atlastomri_reslice",
  interictal_in_mri_reslice: "mritointerictal_reslice",
};

const rename = (slots: readonly string[]) => slots.map((slot) => ownNames[slot] ?? slot);

/** The same record under other names: what is written into one stands in the other. */
function renameRecord(record: SpectState): Record<string, unknown> {
  const renamed = {};
  for (const key of Object.keys(record) as (keyof SpectState)[]) {
    if (key === "nativespace") continue;
    Object.defineProperty(renamed, ownNames[key] ?? key, {
      enumerable: true,
      get: () => record[key],
      set: (value: never) => (record[key] = value),
    });
  }
  return renamed;
}

/**
 * The first form of the application that compares SPECT scans. Scripts reach the record of the patient
 * and the steps at the element itself, and what the steps make tells how it was made.
 * @public
 */
export class DiffSpectElement extends SpectApplicationElement {
  readonly app_state = renameRecord(this.spectModule.app_state);
  readonly imageList = this.spectModule.imageList;
  readonly xformList = this.spectModule.xformList;
  readonly tempImageList = rename(this.spectModule.tempImageList);
  readonly resultsList = this.spectModule.resultsList;
  readonly atlasList = this.spectModule.atlasList;
  readonly saveList = this.spectModule.saveList;
  readonly typeList = this.spectModule.typeList;
  readonly allList = rename(this.spectModule.allList);
  readonly clearList = rename(this.spectModule.clearList);

  constructor() {
    super();
    const { spectModule } = this;
    spectModule.hasInternalSteps = false;
    spectModule.debugsLinear = false;
    spectModule.onRegistered = (message) => webutil.createAlert(message);
  }

  protected override loadTemplates(): Promise<void> {
    return this.loadAtlasData();
  }

  /** Never ends after a failure, since the rest of the page's start needs these images. */
  async loadAtlasData(): Promise<void> {
    try {
      const message = await this.spectModule.loadAtlasData();
      this.viewer.setimage(this.patient.ATLAS_mri!);
      webutil.createAlert(message);
    } catch (error) {
      this.showFailure(error, failurePrefix);
      await new Promise(() => {});
    }
  }

  /** Asks for a scan of the patient; a file only goes to the viewer, as in every application. */
  override loadImage(image: Study | FileHandle = "ictal", viewerno = 0): Promise<void> {
    if (image !== "ictal" && image !== "interictal" && image !== "mri") {
      return super.loadImage(image, viewerno);
    }
    this.chooseStudy(image);
    return Promise.resolve();
  }

  // Steps

  computeLinearRegistration(
    reference: QivWebImage,
    target: QivWebImage,
    mode: "Rigid" | "Affine" = "Rigid",
  ): Promise<Registration> {
    return this.spectModule.computeLinearRegistration(reference, target, mode);
  }

  computeNonlinearRegistration(reference: QivWebImage, target: QivWebImage): Promise<Registration> {
    return this.spectModule.computeNonlinearRegistration(reference, target);
  }

  registerImages(mode: RegistrationMode): Promise<void> {
    return this.doRegistrationStep(async () => {
      webutil.createAlert(await this.spectModule.registerImages(mode));
    });
  }

  /** That a scan is missing is no failure yet: the user is still about to load it. */
  private doRegistrationStep(step: () => Promise<void>): Promise<void> {
    return this.doStep("", () =>
      step().catch((error: unknown) => {
        if (!(error instanceof MissingPart)) throw error;
        webutil.createAlert(describeFailure(error));
      }),
    );
  }

  resliceImages(operation: ResliceOperation, force = true): Promise<string> {
    return this.spectModule.resliceImages(operation, force);
  }

  protected override async register(nonlinear: boolean): Promise<void> {
    if (this.refusesWork()) return;
    this.patient.nonlinear = nonlinear;
    await this.computeAllRegistrations();
  }

  computeAllRegistrations(): Promise<void> {
    return this.doRegistrationStep(() => this.registerAll());
  }

  processSpect(
    interictal: QivWebImage,
    ictal: QivWebImage,
    stdev: QivWebImage,
    mask: QivWebImage,
    pvalue = 0.01,
    clustersize = 125,
  ): SpectResults {
    return this.spectModule.processSpect(interictal, ictal, stdev, mask, pvalue, clustersize);
  }

  computeSpectNoMRI(): void {
    this.spectModule.computeSpectNoMRI();
  }

  protected override computeMaps(): Promise<void> {
    return this.computeSpect();
  }

  computeSpect(): Promise<void> {
    return this.doStep("", () => this.compare(), failurePrefix);
  }

  protected override showModuleError(message: string): void {
    this.showFailure(message, failurePrefix);
  }
}

webutil.defineElement("qivweb-diffspectelement", DiffSpectElement, applicationPartners);
