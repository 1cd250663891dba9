/** The kinds of images in ParaVision studies, in the order in which lists offer them. */
export const imagelabels = [
  ...["None", "3DAnatomical", "2DAnatomical", "EPI", "FieldMap", "Angio", "AngioAnatomical"],
  ...["DTI", "DTIResult", "Computed", "Anatomical", "Functional", "Other"],
];

/** The number of voxels along each axis, from the brackets after the name of a series. */
function dimensionsIn(name: string): number[] {
  const [start, end] = [name.indexOf("("), name.indexOf(")")];
  if (start < 1 || end < 1) return [0, 0, 0];
  return name
    .slice(start + 1, end)
    .split(",")
    .map((count) => parseInt(count, 10));
}

/** Guesses what a series shows, by the name of its scan method. */
export function guessLabel(name: string): string {
  const [x, , z] = dimensionsIn(name);
  const holds = (word: string) => name.indexOf(word) > 0;
  if (holds("EPI")) return "EPI";
  if (holds("FLASH")) return x >= 200 ? "Angio" : "AngioAnatomical";
  if (holds("FieldMap")) return "FieldMap";
  if (holds("MSME")) return z < 0.5 * x ? "2DAnatomical" : "3DAnatomical";
  return "None";
}
