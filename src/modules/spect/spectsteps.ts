/** The images and transformations that each step of a difference-SPECT study needs and makes. */
import type { QivWebBaseTransformation } from "../../dataobjects/qivweb_basetransformation.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { SpectCluster } from "../../algorithms/spect/spectstatistics.js";

export const imageSlots = ["ictal", "interictal", "tmap", "mri"] as const;
export const xformSlots = [
  "intertoictal_xform",
  "atlastomri_xform",
  "mritointerictal_xform",
  "atlastointer_xform",
] as const;
/** Images that were resliced onto the grid of another one. */
export const tempImageSlots = [
  "inter_in_atlas_reslice",
  "ictal_in_atlas_reslice",
  "ictal_in_inter_reslice",
  "mri_in_atlas_reslice",
  "interictal_in_mri_reslice",
] as const;
export const resultSlots = ["hyper", "hypo"] as const;
/** Slots that a patient's file stores. */
export const savedSlots = [...imageSlots, ...xformSlots, ...resultSlots] as const;
export const atlasSlots = ["ATLAS_spect", "ATLAS_mri", "ATLAS_stdspect", "ATLAS_mask"] as const;

export type ImageSlot =
  (typeof imageSlots)[number] | (typeof tempImageSlots)[number] | (typeof atlasSlots)[number];
export type XformSlot = (typeof xformSlots)[number];
export type ResultSlot = (typeof resultSlots)[number];
export type Slot = ImageSlot | XformSlot | ResultSlot;

/** All that is known about a patient. */
export type SpectState = Record<ImageSlot, QivWebImage | null> &
  Record<XformSlot, QivWebBaseTransformation | null> &
  Record<ResultSlot, SpectCluster[] | null> & {
    patient_name: string;
    patient_number: string;
    /** True if registrations between patient and template go by way of the patient's MRI. */
    does_have_mri: boolean;
    /** Reserved. */
    nativespace: boolean;
    /** True if registrations to the template are non-linear. */
    nonlinear: boolean;
  };

export interface RegistrationStep {
  reference: ImageSlot;
  /**
   * Image that is compared with the target in place of the reference. It has the same grid, and
   * looks more like the target.
   */
  lookalike?: ImageSlot;
  target: ImageSlot;
  xform: XformSlot;
  resliced: ImageSlot;
  /** True if the images show two people, who need more than a rigid movement. */
  toTemplate: boolean;
}

/** All registrations by name. The names say from where to where the transformation leads. */
export const registrations = {
  interictal2ictal: {
    reference: "interictal",
    target: "ictal",
    xform: "intertoictal_xform",
    resliced: "ictal_in_inter_reslice",
    toTemplate: false,
  },
  atlas2mri: {
    reference: "ATLAS_spect",
    // Most MRIs show the whole head. A template of blood flow would match its scalp rather than its
    // brain.
    lookalike: "ATLAS_mri",
    target: "mri",
    xform: "atlastomri_xform",
    resliced: "mri_in_atlas_reslice",
    toTemplate: true,
  },
  mri2interictal: {
    reference: "mri",
    target: "interictal",
    xform: "mritointerictal_xform",
    resliced: "interictal_in_mri_reslice",
    toTemplate: false,
  },
  atlas2interictal: {
    reference: "ATLAS_spect",
    target: "interictal",
    xform: "atlastointer_xform",
    resliced: "inter_in_atlas_reslice",
    toTemplate: true,
  },
} satisfies Record<string, RegistrationStep>;

export type RegistrationMode = keyof typeof registrations;

export interface ResliceStep {
  input: ImageSlot;
  grid: ImageSlot;
  output: ImageSlot;
  /** Transformations from the grid to the input, in the order in which they are applied. */
  chain: XformSlot[];
  chainWithMri: XformSlot[];
}

export const reslices = {
  ictal2Atlas: {
    input: "ictal",
    grid: "ATLAS_spect",
    output: "ictal_in_atlas_reslice",
    chain: ["atlastointer_xform", "intertoictal_xform"],
    chainWithMri: ["atlastomri_xform", "mritointerictal_xform", "intertoictal_xform"],
  },
  inter2Atlas: {
    input: "interictal",
    grid: "ATLAS_spect",
    output: "inter_in_atlas_reslice",
    chain: ["atlastointer_xform"],
    chainWithMri: ["atlastomri_xform", "mritointerictal_xform"],
  },
  inter2ictal: {
    input: "ictal",
    grid: "interictal",
    output: "ictal_in_inter_reslice",
    chain: ["intertoictal_xform"],
    chainWithMri: ["intertoictal_xform"],
  },
} satisfies Record<string, ResliceStep>;

export type ResliceOperation = keyof typeof reslices;

/** Parameters that all registrations of a study share. */
const commonSearch = {
  intscale: 1,
  numbins: 64,
  levels: 3,
  imagesmoothing: 1,
  optimization: "ConjugateGradient",
  stepsize: 1,
  metric: "NMI",
  steps: 1,
  iterations: 10,
  resolution: 1.5,
  doreslice: true,
  norm: true,
  debug: true,
};

export function linearSearch(mode: "Rigid" | "Affine") {
  return { ...commonSearch, mode };
}

export const nonlinearSearch = {
  ...commonSearch,
  linearmode: "Affine",
  cps: 20,
  append: true,
  lambda: 0.001,
  cpsrate: 2,
};
