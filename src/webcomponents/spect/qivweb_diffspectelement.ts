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

/** The names of the resliced images in this element, by their names in the module. */
const ownNames: Partial<Record<string, string>> = {
  inter_in_atlas_reslice: "atlastointer_reslice",
  ictal_in_atlas_reslice: "atlastoictal_reslice",
  ictal_in_inter_reslice: "intertoictal_reslice",
  mri_in_atlas_reslice: "atlastomri_reslice",
  interictal_in_mri_reslice: "mritointerictal_reslice",
};

const rename = (slots: readonly string[]) => slots.map((slot) => ownNames[slot] ?? slot);

/**
 * A view of the record in which some entries have other names. Changes in one appear in the other.
 */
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
 * The first version of the application that compares SPECT scans. It gives scripts access to the
 * patient's record and to each step.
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

  /**
   * Loads the images of the atlas. After a failure this never ends, since the rest of the page
   * needs these images to start.
   */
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

  /**
   * Asks for a scan of the patient. If a file is given, it is only shown in the viewer, as in every
   * application.
   */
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

  /**
   * Runs a step of the registration. If a scan is missing, this is no failure: the user may still
   * load it.
   */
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
