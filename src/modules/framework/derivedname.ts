import * as genericio from "../../core/qiv_genericio.js";
import { SHA256 } from "../../core/qiv_util.js";

/**
 * The most letters of a name without its extension. Disks take 255 bytes, and names grow with each
 * step of an analysis.
 */
const longestName = 180;

/**
 * The part of a file name before its extension, such as ".nii.gz"; empty for a name without one.
 */
function stem(name: string, separator: RegExp): string {
  const unpacked = name.endsWith(".gz") ? name.slice(0, -3) : name;
  const point = unpacked.lastIndexOf(".");
  return point < 0 || separator.test(unpacked.slice(point)) ? "" : unpacked.slice(0, point);
}

async function exists(name: string): Promise<boolean> {
  return genericio.getFileSize(name).then(
    () => true,
    () => false,
  );
}

/**
 * The name itself, or the first free one with a number, such as brain_2.nii.gz, if the name is
 * among the files in `read`.
 */
export async function nameBeside(name: string, read: string[], extension: string): Promise<string> {
  if (!read.includes(name)) return name;
  const start = name.slice(0, name.length - extension.length);
  for (let number = 2; ; number++) {
    const next = `${start}_${number}${extension}`;
    if (!read.includes(next) && !(await exists(next))) return next;
  }
}

/**
 * File name without extension for the result of a module. With the tag "lrg" the inputs
 * /a/ref.nii.gz and /b/tgt.nii.gz give /a/ref__tgt__lrg. Of a name that is too long for a disk, only
 * the beginning and the tag stay, with a checksum between them that tells it from others.
 */
export function derivedName(inputs: string[], tag: string): string {
  const parts = inputs.flatMap((name, i) => {
    if (name.length <= 1) return [];
    const separator = /^[a-z]:/i.test(name) ? /[\\/]/ : /\//;
    const whole = stem(name, separator);
    return i > 0 ? whole.split(separator).at(-1)! : whole;
  });
  const suffix = `__${tag.toLowerCase()}`;
  // A second run on a module's own result doesn't repeat the tag.
  const name = (parts.join("__") + suffix).replace(suffix + suffix, suffix);
  const start = Math.max(name.lastIndexOf("/"), name.lastIndexOf("\\")) + 1;
  const file = name.slice(start);
  if (file.length <= longestName) return name;
  return `${name.slice(0, start + longestName / 3)}__${SHA256(file).slice(0, 8)}${suffix}`;
}
