/** Works out which values and ranges a form needs for the parameters of a module. */

/** A parameter as the form reads it. What a description leaves out is derived from the rest. */
export interface FormParameter {
  varname?: string;
  name: string;
  description?: string;
  priority: number;
  advanced?: boolean;
  gui?: string;
  type?: string;
  default?: unknown;
  low?: number;
  high?: number;
  lowbound?: number;
  highbound?: number;
  /** The limits for typed values, if they are wider than the slider's. */
  lowval?: number;
  highval?: number;
  step?: number;
  fields?: (string | number)[];
}

const valuesByType = new Map<string, unknown>([
  ["bool", false],
  ["boolean", false],
  ["string", ""],
  ["float", 1],
  ["int", 0],
  ["integer", 0],
]);

const valuesByControl = new Map<string, unknown>([
  ["slider", 0],
  ["check", false],
  ["checkbox", false],
  ["dropdown", ""],
  ["text", ""],
  ["entrywidget", ""],
]);

/** The value with which a parameter starts; undefined when its description doesn't tell. */
export function initialValue({ default: value, type, gui = "" }: FormParameter): unknown {
  if (value !== undefined) return value;
  if (type) {
    if (!valuesByType.has(type))
      console.log("assigning default value to item with unrecognized type");
    return valuesByType.get(type);
  }
  if (gui) {
    if (!valuesByControl.has(gui))
      console.log("Not adding default to complex/ambiguous gui element");
    return valuesByControl.get(gui);
  }
  console.log("could not assign value to untyped item with no default specified");
  return undefined;
}

/** The range of a slider; whatever the description leaves open stays undefined. */
export function sliderRange({ type, low, high, lowbound, highbound, step }: FormParameter): {
  min?: number;
  max?: number;
  step?: number;
} {
  let min = lowbound ?? low;
  let max = high ?? highbound;
  if (min !== undefined && max !== undefined && step !== undefined) {
    if (max < min) [min, max] = [max, min];
    else if (max === min) max = min + 1;
  }
  if (type === "int") return { min, max, step: Math.max(1, Math.round(step ?? 1)) };
  // Between equal ends lil-gui would choose a step of 0 and turn all values into NaN.
  return { min, max, step: step ?? (min !== undefined && min === max ? 1 : undefined) };
}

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
      const isNumber = typeof value === "number" || (typeof value === "string" && value.trim());
      const number = isNumber ? Number(value) : NaN;
      if (!Number.isFinite(number)) return undefined;
      return type === "float" ? number : Math.trunc(number);
    }
    default:
      return typeof value === "string" || typeof value === "number" ? String(value) : undefined;
  }
}

/** Converts a value from a file to the parameter's type. Gives undefined if it doesn't suit. */
export function convertValue({ type, fields }: FormParameter, value: unknown): unknown {
  const converted = convert(type ?? "string", value);
  return fields && !fields.includes(converted as string) ? undefined : converted;
}
