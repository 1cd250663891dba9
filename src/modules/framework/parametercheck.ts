import type { ParameterItem } from "./description.js";

const flags = new Map<unknown, boolean>([
  ["true", true],
  ["1", true],
  ["on", true],
  ["false", false],
  ["0", false],
  ["off", false],
]);

/** Whether a value fits the type of its parameter, and lies within its choices and bounds. */
export function isAcceptable(param: ParameterItem, value: unknown): boolean {
  const refuse = (reason: string) => {
    console.log(`---- parameter ${param.name} ${reason}`);
    return false;
  };
  // Scripts may bring descriptions that no compiler has checked.
  param.type ||= "string";
  const type: string = param.type;
  if (type !== "string" && param.default === undefined)
    return refuse("does not have a default value");
  switch (type.toLowerCase()) {
    case "bool":
    case "boolean":
      return typeof value === "boolean" || flags.has(value);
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
const flagTypes: (string | undefined)[] = ["bool", "boolean"];

/**
 * The only values that a parameter may have. Undefined if others work as well: a panel may offer a
 * few numbers of bins, but any number will do.
 */
export function choicesOf(param: ParameterItem): (string | number)[] | undefined {
  const isOpen = numberTypes.includes(param.type) && !param.codes;
  return isOpen ? undefined : (param.restrict ?? param.restrictAnswer);
}

/**
 * The value that a caller means: a choice in the spelling of the description, or true or false for
 * a flag. Numbers may stay texts. Anything else is refused, or the module would go on with a wrong
 * value.
 */
export function readValue(param: ParameterItem, value: unknown): unknown {
  const { name, varname, type } = param;
  const text = String(value);
  const word = text.toLowerCase();
  const refuse = (wanted: string) => {
    throw new Error(`${name} (${varname}) must be ${wanted}, not "${text}".`);
  };
  if (flagTypes.includes(type)) {
    // Callers who want more messages set the debug flag to 2.
    const flag = typeof value === "number" ? value > 0 : flags.get(word);
    return flag ?? refuse("true or false");
  }
  const isNumber = numberTypes.includes(type);
  // Check the whole text, since the module would read "2,5" as 2.
  if (isNumber && (Number.isNaN(Number.parseFloat(text)) || Number.isNaN(Number(text))))
    refuse("a number");
  const choices = choicesOf(param);
  if (!choices) return value;
  const isMeant = (choice: string | number) =>
    isNumber ? Number(choice) === Number(text) : String(choice).toLowerCase() === word;
  return choices.find(isMeant) ?? refuse(`one of ${choices.join(", ")}`);
}
