/*
 * Converts a raw value to the type a parameter declares, then holds the result against the
 * parameter's list of choices if it has one.
 */
import type { FormParameter } from "./qivweb_webparser.js";

const flags = new Map<unknown, boolean>([
  [true, true],
  ["true", true],
  ["1", true],
  [1, true],
  [false, false],
  ["false", false],
  ["0", false],
  [0, false],
]);

function convert(type: string, value: unknown): unknown {
  switch (type) {
    case "bool":
    case "boolean":
      return flags.get(value);
    case "float":
    case "int":
    case "integer": {
      // Blank strings are turned away here because `Number("")` is 0, and so are null and
      // booleans.
      const isnumber = typeof value === "number" || (typeof value === "string" && value.trim());
      const number = isnumber ? Number(value) : NaN;
      if (!Number.isFinite(number)) return undefined;
      // Fractions are cut towards zero: "-2.7" gives -2 for an integer.
      return type === "float" ? number : Math.trunc(number);
    }
    default:
      return typeof value === "string" || typeof value === "number" ? String(value) : undefined;
  }
}

/** A value from a file as one of the parameter's own type; undefined when it can't be one. */
export function convertValue({ type, fields }: FormParameter, value: unknown): unknown {
  const converted = convert(type ?? "string", value);
  // Choices are compared after conversion, without coercion.
  return fields && !fields.includes(converted as string) ? undefined : converted;
}
