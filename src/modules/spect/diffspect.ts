import * as genericio from "../../core/qiv_genericio.js";
import { computePearson } from "../../core/qiv_util.js";
import type { QivWebBaseTransformation } from "../../dataobjects/qivweb_basetransformation.js";
import type { QivWebDataObject } from "../../dataobjects/qivweb_dataobject.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { QivWebTextObject } from "../../dataobjects/qivweb_textobject.js";
import {
  multiplyImages,
  processDiffSPECTImageTmap,
  spectNormalize,
  spectTmap,
  type SpectCluster,
} from "../../algorithms/spect/spectstatistics.js";
import { smoothImage } from "../../algorithms/filters/gaussiansmoothing.js";
import {
  BaseModule,
  type ModuleDescription,
  type NamedObjects,
  type ParameterItem,
  type ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import type { Task } from "../framework/tasks.js";
import { ResliceImageModule } from "../geometry/resliceimage.js";
import { LinearRegistrationModule } from "../registration/linearregistration.js";
import { NonLinearRegistrationModule } from "../registration/nonlinearregistration.js";
import {
  atlasSlots,
  imageSlots,
  linearSearch,
  nonlinearSearch,
  registrations,
  reslices,
  resultSlots,
  savedSlots,
  tempImageSlots,
  xformSlots,
  type RegistrationMode,
  type RegistrationStep,
  type ResliceOperation,
  type ResliceStep,
  type Slot,
  type SpectState,
  type XformSlot,
} from "./spectsteps.js";

export type { SpectState } from "./spectsteps.js";

/** Kind of a message: true for a failure, "progress" for one that stays until the next message. */
export type SpectAlertKind = true | "progress";
export type SpectAlert = (message: string, kind: SpectAlertKind, offset?: number) => unknown;

/** A step can't run because something is missing: `slot` says what. */
export class MissingPart extends Error {
  constructor(
    message: string,
    readonly slot: Slot,
  ) {
    super(message);
  }
}

export interface Registration {
  transformation: QivWebBaseTransformation;
  reslice: QivWebImage;
}

export interface SpectResults {
  tmap: QivWebImage;
  hyper: SpectCluster[];
  hypo: SpectCluster[];
}

/** Files for `atlasSlots`, in the same order. */
const atlasFiles = [
  "ISAS_SPECT_Template.nii.gz",
  "MNI_T1_2mm_stripped_ras.nii.gz",
  "ISASHN_Standard_Deviation.nii.gz",
  "ISAS_SPECT_Mask.nii.gz",
];

/**
 * Standard deviation of the smoothing before the comparison, which is 16 mm wide at half its
 * height.
 */
const sigmaInMm = 16 * 0.4248;

/**
 * Least correlation of a scan with the template within the brain. Nearly all scans that lie well
 * reach 0.5. Those that lie upside down or back to front stay below 0.35.
 */
const leastLikeness = 0.4;

const alertOffset = 30;

function createState(): SpectState {
  const slots = [...savedSlots, ...tempImageSlots, ...atlasSlots];
  return {
    ...(Object.fromEntries(slots.map((slot) => [slot, null])) as Record<Slot, null>),
    patient_name: "No Name",
    patient_number: "0",
    does_have_mri: false,
    nativespace: false,
    nonlinear: false,
  };
}

function createFlag(
  varname: string,
  name: string,
  description: string,
  priority: number,
): ParameterItem {
  const common = { gui: "check", type: "boolean", advanced: false, default: false } as const;
  return { name, description, priority, varname, ...common };
}

/**
 * Finds where a seizure began: brings a scan during the seizure (ictal) and one at rest (interictal)
 * onto a template, and lists where they differ more than those of healthy people do.
 *
 * Runs as a whole like any module, or step by step for an application, which keeps one patient in
 * `app_state`. Steps must follow one another, since they share that record.
 */
export class diffSpectModule extends BaseModule {
  override name = "diffSPECT";
  override useworker = false;
  app_state = createState();
  alertCallback: SpectAlert | null = null;
  /** Runs a long step. Applications replace this function by one that uses background workers. */
  runTask: (task: Task) => Promise<NamedObjects> = async ({ module, inputs, parameters }) => {
    await module.execute(inputs, parameters);
    return module.getOutputObjects();
  };
  /** Called after each registration of a chain. */
  onRegistered: (message: string) => unknown = () => {};
  /** False to keep comments in the results on how they were made. */
  hasInternalSteps = true;
  /** True if linear registrations write details to the console. */
  debugsLinear = true;

  readonly imageList = imageSlots;
  readonly xformList = xformSlots;
  readonly tempImageList = tempImageSlots;
  readonly resultsList = resultSlots;
  readonly atlasList = atlasSlots;
  readonly saveList = savedSlots;
  readonly typeList = [
    ...imageSlots.map(() => "image"),
    ...xformSlots.map(() => "transform"),
    ...resultSlots.map(() => "dictionary"),
  ];
  readonly allList = [...this.saveList, ...tempImageSlots, ...atlasSlots];
  /** Slots that become invalid when a scan is replaced. */
  readonly clearList = [...xformSlots, ...tempImageSlots, ...resultSlots];
  /** Slots with the results of the comparison. */
  readonly mapList = ["tmap", ...resultSlots] as const;

  override createDescription(): ModuleDescription {
    const getInput = (
      varname: string,
      name: string,
      description: string,
      shortname: string,
      required: boolean,
      guiviewer: "viewer1" | "viewer2",
    ) => ({
      ...({ type: "image", guiviewerinput: "image" } as const),
      ...{ name, description, varname, shortname, required, guiviewer },
    });
    return {
      name: "diffSPECT",
      description: "Performs diff SPECT Analaysis for Epilepsy",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Execute",
      shortname: "tmap",
      inputs: [
        getInput("ictal", "Ictal Image", "The ictal image", "i", true, "viewer1"),
        getInput("interictal", "Interictal Image", "The incter-ictal image", "r", true, "viewer2"),
        getInput("mri", "MRI Image", "The MRI image", "m", false, "viewer1"),
      ],
      outputs: baseutils.getImageToImageOutputs("", "viewer1", "image", true),
      params: [
        createFlag("nonlinear", "NonLinear", "If true use nonlinear registration", 4),
        createFlag("usemri", "UseMRI", "If true use MRI image", 1),
        createFlag("native", "Native", "If true output tmap in native space", 2),
      ],
    };
  }

  override async directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    console.log("diffSpect invoking with vals", JSON.stringify(vals));
    const { app_state } = this;
    app_state.interictal = this.getInput(QivWebImage, "interictal");
    app_state.ictal = this.getInput(QivWebImage, "ictal");
    app_state.does_have_mri = this.parseBoolean(vals.usemri);
    app_state.mri = app_state.does_have_mri ? this.findInput(QivWebImage, "mri") : null;
    app_state.nonlinear = this.parseBoolean(vals.nonlinear);
    await this.loadAtlasData();
    await this.computeAllRegistrations();
    await this.computeSpect();
    this.outputs.output = app_state.tmap;
    this.outputs.logoutput = new QivWebTextObject(this.createTables());
  }

  alertFunction(message: string, kind: SpectAlertKind, offset?: number): void {
    console.log(message);
    this.alertCallback?.(message, kind, offset);
  }

  /** Empties slots of the patient. */
  clearSlots(slots: readonly Slot[]): void {
    for (const slot of slots) this.app_state[slot] = null;
  }

  /** Loads the templates, always in RAS order, since results name places by their voxels. */
  async loadAtlasData(): Promise<string> {
    const folder = genericio.getimagepath();
    const images = await Promise.all(
      atlasFiles.map(async (name) => {
        const image = new QivWebImage();
        await image.load(`${folder}/${name}`, "RAS");
        return image;
      }),
    );
    atlasSlots.forEach((slot, i) => (this.app_state[slot] = images[i]));
    return "The SPECT Tool is now ready. The core data has been loaded.";
  }

  // Registration

  async computeLinearRegistration(
    reference: QivWebImage,
    target: QivWebImage,
    mode: "Rigid" | "Affine" = "Rigid",
  ): Promise<Registration> {
    try {
      return await this.register(new LinearRegistrationModule(), reference, target, {
        ...linearSearch(mode),
        debug: this.debugsLinear,
      });
    } catch (error) {
      console.log("This did not run", error);
      throw error;
    }
  }

  async computeNonlinearRegistration(
    reference: QivWebImage,
    target: QivWebImage,
  ): Promise<Registration> {
    try {
      return await this.register(
        new NonLinearRegistrationModule(),
        reference,
        target,
        nonlinearSearch,
      );
    } catch (error) {
      console.log("ERROR:", error);
      throw error;
    }
  }

  private async register(
    module: BaseModule,
    reference: QivWebImage,
    target: QivWebImage,
    parameters: ParameterValues,
  ): Promise<Registration> {
    const { output, resliced } = await this.runStep(module, { reference, target }, parameters);
    return {
      transformation: output as QivWebBaseTransformation,
      reslice: resliced as QivWebImage,
    };
  }

  private async runStep(
    module: BaseModule,
    inputs: Record<string, QivWebDataObject | null>,
    parameters: ParameterValues = {},
  ): Promise<NamedObjects> {
    if (this.hasInternalSteps) module.makeInternal();
    const outputs = await this.runTask({ module, inputs, parameters });
    // `makeInternal` has no effect in a background worker, so the comments are removed here.
    if (this.hasInternalSteps)
      for (const output of Object.values(outputs)) output?.setCommentList([]);
    return outputs;
  }

  /** The two images of a registration. Fails when one is missing. */
  private getImagesOf(mode: RegistrationMode): Record<"reference" | "target", QivWebImage> {
    const step: RegistrationStep = registrations[mode];
    const reference = this.app_state[step.lookalike ?? step.reference];
    const target = this.app_state[step.target];
    if (reference && target) return { reference, target };
    throw new MissingPart(
      `No images in memore (either ${step.reference} or ${step.target}). Can not execute registration`,
      reference ? step.target : step.reference,
    );
  }

  /** Fails when an image is missing that `computeAllRegistrations` needs. */
  requireImages(): void {
    for (const mode of this.getRegistrationChain()) this.getImagesOf(mode);
  }

  /**
   * Runs one registration, and reslices the target onto the grid of the reference. Removes the maps
   * of earlier registrations.
   */
  async registerImages(mode: RegistrationMode = "interictal2ictal"): Promise<string> {
    const { message, found } = await this.findRegistration(mode);
    this.clearSlots(this.mapList);
    Object.assign(this.app_state, found);
    return message;
  }

  private async findRegistration(
    mode: RegistrationMode,
  ): Promise<{ message: string; found: Partial<SpectState> }> {
    const { app_state } = this;
    const step: RegistrationStep = registrations[mode];
    const { reference, target } = this.getImagesOf(mode);
    const isNonlinear = step.toTemplate && app_state.nonlinear;
    const linearmode = step.toTemplate ? "Affine" : "Rigid";
    const kind = isNonlinear ? "nonlinear" : `${linearmode.toLowerCase()} linear`;
    const progress = `Computing ${mode} registration, using ${kind} registration`;
    this.alertFunction(progress, "progress", alertOffset);
    const { transformation, reslice } = isNonlinear
      ? await this.computeNonlinearRegistration(reference, target).catch((cause: unknown) => {
          throw new Error("Not computed nonlinear", { cause });
        })
      : await this.computeLinearRegistration(reference, target, linearmode).catch(
          (cause: unknown) => {
            throw new Error("Not computed linear", { cause });
          },
        );
    return {
      message: `Done computing ${isNonlinear ? "nonlinear" : "linear"} registration for ${mode}`,
      found: { [step.xform]: transformation, [step.resliced]: reslice },
    };
  }

  /** The registrations that lead from the template to the scan during the seizure. */
  getRegistrationChain(): RegistrationMode[] {
    return this.app_state.does_have_mri
      ? ["atlas2mri", "mri2interictal", "interictal2ictal"]
      : ["atlas2interictal", "interictal2ictal"];
  }

  /**
   * Runs all registrations. Earlier results are removed only when all new registrations are there.
   */
  async computeAllRegistrations(): Promise<string> {
    const kind = this.app_state.does_have_mri ? "with_mri" : "no_mri";
    this.requireImages();
    const all: Partial<SpectState> = {};
    for (const mode of this.getRegistrationChain()) {
      const { message, found } = await this.findRegistration(mode);
      Object.assign(all, found);
      this.onRegistered(message);
    }
    this.clearSlots([...this.clearList, ...this.mapList]);
    Object.assign(this.app_state, all);
    return `Done computing registrations in ${kind} mode`;
  }

  private getResliceChain(operation: ResliceOperation): XformSlot[] {
    const { chain, chainWithMri }: ResliceStep = reslices[operation];
    return this.app_state.does_have_mri ? chainWithMri : chain;
  }

  /** Whether all images and transformations for a reslicing are there. */
  canReslice(operation: ResliceOperation): boolean {
    const { input, grid } = reslices[operation];
    const slots = [input, grid, ...this.getResliceChain(operation)];
    return slots.every((slot) => this.app_state[slot]);
  }

  async resliceImages(operation: ResliceOperation = "ictal2Atlas", force = true): Promise<string> {
    const { app_state } = this;
    const step: ResliceStep = reslices[operation];
    if (!force && app_state[step.output]) return `Reliced image in ${operation} exists`;
    const input = app_state[step.input];
    const reference = app_state[step.grid];
    if (!input || !reference) {
      const content = (image: QivWebImage | null) => image?.getFilename() ?? "null";
      throw new MissingPart(
        `Missing images in reslice ${operation}. ${step.input}=${content(input)} ${step.grid}=${content(reference)}`,
        input ? step.grid : step.input,
      );
    }
    const chain = this.getResliceChain(operation);
    const missing = chain.find((slot) => !app_state[slot]);
    if (missing) {
      throw new MissingPart(`Missing Transformation ${missing} in reslice ${operation}`, missing);
    }
    const [xform, xform2 = null, xform3 = null] = chain.map((slot) => app_state[slot]);
    const inputs = { input, reference, xform, xform2, xform3 };
    const { output } = await this.runStep(new ResliceImageModule(), inputs);
    app_state[step.output] = output as QivWebImage;
    if (step.grid === "ATLAS_spect") this.checkFit(step.input, output as QivWebImage);
    return "Done reslicing";
  }

  /**
   * Warns if a scan hardly matches the template, since all places and sides in the results depend
   * on that.
   */
  private checkFit(name: string, resliced: QivWebImage): void {
    const { ATLAS_spect, ATLAS_mask } = this.app_state;
    if (!ATLAS_spect || !ATLAS_mask) return;
    const isBrain = (_: number, i: number) => ATLAS_mask.voxels[i] > 0;
    const [scan, template] = [resliced, ATLAS_spect].map(({ voxels }) =>
      Float32Array.from(voxels).filter(isBrain),
    );
    if (computePearson(scan, template) >= leastLikeness) return;
    const warning =
      `The ${name} image hardly matches the template after its registration. Places and sides in the ` +
      "results may be wrong: check the registration first.";
    this.alertFunction(warning, true);
  }

  // Comparison

  async computeSpect(): Promise<string> {
    try {
      await this.resliceImages("ictal2Atlas");
      await this.resliceImages("inter2Atlas");
      this.alertFunction("Computing diff SPECT analysis", "progress", alertOffset);
      this.computeSpectNoMRI();
    } catch (error) {
      console.log("---- No diff SPECT analysis", error);
      throw error;
    }
    return "Compute diff SPECT analysis done";
  }

  computeSpectNoMRI(): void {
    const { app_state } = this;
    const { inter_in_atlas_reslice, ictal_in_atlas_reslice, ATLAS_stdspect, ATLAS_mask } =
      app_state;
    if (!inter_in_atlas_reslice || !ictal_in_atlas_reslice || !ATLAS_stdspect || !ATLAS_mask) {
      throw new Error("The scans are not on the grid of the template yet.");
    }
    const results = this.processSpect(
      inter_in_atlas_reslice,
      ictal_in_atlas_reslice,
      ATLAS_stdspect,
      ATLAS_mask,
    );
    Object.assign(app_state, results);
  }

  /**
   * Compares two scans on the template's grid. Clusters of up to `clustersize` voxels are left out.
   */
  processSpect(
    interictal: QivWebImage,
    ictal: QivWebImage,
    stdev: QivWebImage,
    mask: QivWebImage,
    pvalue = 0.01,
    clustersize = 125,
  ): SpectResults {
    const sizeOf = (image: QivWebImage) => image.getDimensions().slice(0, 3).join();
    if ([ictal, stdev, mask].some((image) => sizeOf(image) !== sizeOf(interictal))) {
      this.alertFunction("Images Not Of Same Size!", true);
    }
    const [rest, seizure] = [interictal, ictal].map((scan) =>
      spectNormalize(
        smoothImage(multiplyImages(scan, mask), [sigmaInMm, sigmaInMm, sigmaInMm], true, 6),
      ),
    );
    const tmap = spectTmap(seizure, rest, stdev);
    tmap.setFilename("tmap.nii.gz");
    const [hyper, hypo] = [true, false].map(
      (positive) =>
        processDiffSPECTImageTmap(tmap, pvalue || 0.01, clustersize || 125, positive).stats,
    );
    return { tmap, hyper, hypo };
  }

  /** The clusters as a table, with a line for each. */
  createTables(): string {
    const { hyper, hypo } = this.app_state;
    const rows = Object.entries({ hypo, hyper }).flatMap(([type, clusters]) =>
      (clusters ?? []).map(({ string }) => `${type},${string.trim().replaceAll("\t", ",")}`),
    );
    const text = ["type,#,X,Y,Z,Size,MaxT,ClusterP,CorrectP", ...rows, ""].join("\n");
    console.log(text);
    return text;
  }
}
