/** What lies before the last point of a name, ".gz" left aside; nothing in a name without one. */
function stem(name: string, separator: RegExp): string {
  const unpacked = name.endsWith(".gz") ? name.slice(0, -3) : name;
  const point = unpacked.lastIndexOf(".");
  return point < 0 || separator.test(unpacked.slice(point)) ? "" : unpacked.slice(0, point);
}

/**
 * The name, without extension, for what a module makes of files with these names: /a/ref.nii.gz and
 * /b/tgt.nii.gz give /a/ref__tgt__lrg under the tag "lrg".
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
  return (parts.join("__") + suffix).replace(suffix + suffix, suffix);
}
