/** For each anatomical plane its name and the letters at the left, right, top and bottom. */
export const anatomy = [
  { name: "Sagittal", letters: "APSI" },
  { name: "Coronal", letters: "RLSI" },
  { name: "Axial", letters: "RLAP" },
];

/** The voxel axes that lie in each plane of an image. */
export const axesInPlane = ["-jk", "-ik", "-ij"];

/** Smaller letters can't be read, in pixels. */
export const smallestLabel = 12;
