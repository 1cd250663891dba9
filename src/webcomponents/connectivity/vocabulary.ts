/** The names for the codes of nodes. */
import { BRODMANNLABELS } from "../../coreweb/qivweb_mni2talbase.js";

const lobes = [
  ...["Prefrontal", "MotorStrip", "Insula", "Parietal", "Temporal"],
  ...["Occipital", "Limbic", "Cerebellum", "Subcortical", "Brainstem"],
];

type Names = Readonly<Record<number, string>>;

/**
 * Codes 1 to 10 are lobes in the right half of the brain, 11 to 20 the same lobes in the left half.
 */
export const gui_Lobes: Names = Object.fromEntries(
  ["R", "L"]
    .flatMap((side) => lobes.map((lobe) => `${side}-${lobe}`))
    .map((name, i) => [i + 1, name]),
);

export const gui_Networks: Names = {
  1: "Somato-Motor",
  3: "Cingular-opercular",
  4: "Auditory",
  5: "Default Mode",
  7: "Visual",
  8: "Frontal-Parietal",
  9: "Salience",
  10: "Subcortical",
  11: "Ventral-Attention",
  12: "Dorsal-Attention",
};

/** Brodmann's areas, and three further codes for area 14, the cerebellum and the brain stem. */
export const gui_BrodLabels: Names = {
  ...BRODMANNLABELS,
  14: "BA14",
  57: "Cerebellum",
  58: "BrainStem",
};

export const gui_Lobes_Values = Object.values(gui_Lobes);
export const gui_Networks_Values = Object.values(gui_Networks);

/** The code with this name, or null if there is none. */
export function codeOf(names: Names, name: string): number | null {
  const found = Object.entries(names).find(([, known]) => known === name);
  return found ? Number(found[0]) : null;
}
