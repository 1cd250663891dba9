/** The names behind the codes of nodes. */

const lobes = [
  ...["Prefrontal", "MotorStrip", "Insula", "Parietal", "Temporal"],
  ...["Occipital", "Limbic", "Cerebellum", "Subcortical", "Brainstem"],
];

type Names = Readonly<Record<number, string>>;

/** 1 to 10 lie in the right half of the brain, 11 to 20 are the same lobes in the left one. */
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

const namedAreas: Names = {
  1: "PrimSensory (1)",
  4: "PrimMotor (4)",
  5: "SensoryAssoc (5)",
  13: "Insula (13)",
  17: "PrimVisual (17)",
  18: "VisualAssoc (18)",
  36: "Parahip (36)",
  37: "Fusiform (37)",
  41: "PrimAuditory (41)",
  48: "Caudate (48)",
  49: "Putamen (49)",
  50: "Thalamus (50)",
  51: "GlobPal (51)",
  52: "NucAccumb (52)",
  53: "Amygdala (53)",
  54: "Hippocampus (54)",
  55: "Hypothalamus (55)",
  57: "Cerebellum",
  58: "BrainStem",
};

// prettier-ignore
const numberedAreas = [
  6, 7, 8, 9, 10, 11, 14, 19, 20, 21, 22, 23, 24, 25, 30, 31, 32, 34, 38, 39, 40, 44, 45, 46, 47,
];

export const gui_BrodLabels: Names = {
  ...Object.fromEntries(numberedAreas.map((area) => [area, `BA${area}`])),
  ...namedAreas,
};

export const gui_Lobes_Values = Object.values(gui_Lobes);
export const gui_Networks_Values = Object.values(gui_Networks);

/** The code that has a name, as whoever chose the name from a list means it. */
export function codeOf(names: Names, name: string): number | null {
  const found = Object.entries(names).find(([, known]) => known === name);
  return found ? Number(found[0]) : null;
}
