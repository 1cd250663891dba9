/** The images and transformations of a set-up, and the files that store their names. */
import type { JsonRecord } from "../../core/types.js";
import { invertLinear } from "../../dataobjects/qiv_transformationutil.js";
import type { QivWebLinearTransformation } from "../../dataobjects/qivweb_lineartransformation.js";

export const imageSlots = [
  ...["Reference", "Anatomical", "Conventional", "AngioAnat", "Angio", "AngioMask", "ProjAngio"],
  ...["MeanfMRI", "fMRIParcellation", "RotOptical", "Optical", "OpticalParcellation", "StimROI"],
];

/** The transformations of a set-up. Each leads from the image `reference` to the image `target`. */
export const transformSlots: Record<string, { reference: string; target: string }> = {
  Ref2Anat: { reference: "Reference", target: "Anatomical" },
  Anat2Conv: { reference: "Anatomical", target: "Conventional" },
  Conv2fMRI: { reference: "Conventional", target: "MeanfMRI" },
  Anat2Angio: { reference: "Anatomical", target: "AngioAnat" },
  Angio2RotOptical: { reference: "ProjAngio", target: "RotOptical" },
  RotOptical2Optical: { reference: "RotOptical", target: "Optical" },
  Angio2fMRI: { reference: "Angio", target: "MeanfMRI" },
  "3D2fMRI": { reference: "Anatomical", target: "MeanfMRI" },
  Angio2Optical: { reference: "ProjAngio", target: "Optical" },
};

export interface Composition {
  button: string;
  slot: string;
  /** The slots with the transformations to combine. */
  needs: string[];
  filename: string;
  missing: string;
  /** The transformations in the order in which a point goes through them. */
  steps(...parts: QivWebLinearTransformation[]): QivWebLinearTransformation[];
}

/** The transformations that can be made by combining others. */
export const compositions: Composition[] = [
  {
    button: "Angio->fMRI",
    slot: "Angio2fMRI",
    needs: ["Anat2Conv", "Conv2fMRI", "Anat2Angio"],
    filename: "combined_angio_fmri.matr",
    missing: "The three transformations Anat2Conv, Conv2fMRI and Anat2Angio must exist",
    steps: (toConv, toFunctional, toAngio) => [invertLinear(toAngio), toConv, toFunctional],
  },
  {
    button: "Angio->Optical",
    slot: "Angio2Optical",
    needs: ["Angio2RotOptical", "RotOptical2Optical"],
    filename: "combined_angio_optical.matr",
    missing: "The two transformations Angio2RotOptical and RotOptical2Optical must exist",
    steps: (...parts) => parts,
  },
  {
    button: "Ref->fMRI",
    slot: "3D2fMRI",
    needs: ["Anat2Conv", "Conv2fMRI"],
    filename: "combined_3d_fmri.matr",
    missing: "The two transformations Anat2Conv and Conv2fMRI must exist",
    steps: (...parts) => parts,
  },
];

export const setupFormat = "MISAC";

/** The file names of the slots. */
export type SlotFiles = Record<string, string>;

function inOrder(slots: string[], files: SlotFiles): SlotFiles {
  return Object.fromEntries(slots.map((slot) => [slot, files[slot] ?? ""]));
}

export function formatSetup(files: SlotFiles): string {
  const setup = {
    images: inOrder(imageSlots, files),
    transforms: inOrder(Object.keys(transformSlots), files),
  };
  return JSON.stringify({ qivformat: setupFormat, setup }, null, 2);
}

/** Reads the file names of all slots. Slots without a file get an empty text. */
export function readSetup(document: JsonRecord): SlotFiles {
  const { images, transforms } = (document.setup ?? {}) as JsonRecord;
  if (!images || !transforms) throw new Error("The file does not hold both images and transforms.");
  const files = { ...(images as JsonRecord), ...(transforms as JsonRecord) };
  const nameOf = (slot: string) => {
    const file = Object.hasOwn(files, slot) ? files[slot] : "";
    return typeof file === "string" ? file : "";
  };
  const slots = [...imageSlots, ...Object.keys(transformSlots)];
  return Object.fromEntries(slots.map((slot) => [slot, nameOf(slot)]));
}
