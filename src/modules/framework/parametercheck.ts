import type { ParameterItem } from "./description.js";

const flags: unknown[] = ["0", "1", "true", "false", "on", "off", true, false];

/** What can't be a value of its type, or lies outside the parameter's choices, is not acceptable. */
export function isAcceptable(param: ParameterItem, value: unknown): boolean {
  const refuse = (reason: string) => {
    console.log(`---- parameter ${param.name} ${reason}`);
    return false;
  };
  // Descriptions may come from outside, where no compiler has looked at them.
  param.type ||= "string";
  const type: string = param.type;
  if (type !== "string" && param.default === undefined)
    return refuse("does not have a default value");
  switch (type.toLowerCase()) {
    case "bool":
    case "boolean":
      return flags.includes(value);
    case "float":
    case "int":
    case "integer":
      return !Number.isNaN(Number.parseFloat(String(value)));
    case "string":
      break;
    default:
      console.log("warning: could not interpret param", value);
  }
  const choices = param.restrict ?? param.restrictAnswer;
  const low = param.lowval ?? param.low ?? -Infinity;
  const high = param.highval ?? param.high ?? Infinity;
  if (choices && !choices.includes(value as string)) return refuse(`${value} is not in ${choices}`);
  if (Number(value) < low) return refuse(`${value} is < bound=${low}`);
  if (Number(value) > high) return refuse(`${value} is > bound=${high}`);
  return true;
}

const numberTypes: (string | undefined)[] = ["float", "int", "integer"];

/** Texts count as a whole: of "2,5" the module would take the 2. */
export function refuseNoNumber({ name, varname, type }: ParameterItem, value: unknown): void {
  if (!numberTypes.includes(type) || value === undefined) return;
  const text = String(value);
  if (Number.isNaN(Number.parseFloat(text)) || Number.isNaN(Number(text)))
    throw new Error(`${name} (${varname}) must be a number, not "${text}".`);
}
