import type { FileHandle } from "../core/qiv_genericio.js";

/**
 * A name for the file of an image. Images are written as NIfTI-1, whatever they were read from, and a
 * name may come from anywhere: it must not make a page or a program of them.
 */
export function imageFileName(name: string): string {
  if (/\.nii(\.gz)?$/.test(name)) return name;
  return `${name.replace(/\.(tiff?|nrrd)$/i, "")}.nii.gz`;
}

/** The place to save an image to, under such a name where it has one yet. */
export function asImageFile(target: FileHandle): FileHandle {
  if (typeof target === "string") return imageFileName(target);
  return "filename" in target ? { ...target, filename: imageFileName(target.filename) } : target;
}
