import type { FileHandle } from "../core/qiv_genericio.js";

/**
 * The name for an image's file. Images are written as NIfTI-1, whatever their source. The name can
 * come from anywhere, and must not turn the file into a web page or a program.
 */
export function imageFileName(name: string): string {
  if (/\.nii(\.gz)?$/.test(name)) return name;
  return `${name.replace(/\.(tiff?|nrrd)$/i, "")}.nii.gz`;
}

/** The place to which an image is saved, with such a name. */
export function asImageFile(target: FileHandle): FileHandle {
  if (typeof target === "string") return imageFileName(target);
  return "filename" in target ? { ...target, filename: imageFileName(target.filename) } : target;
}
