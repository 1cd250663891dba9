/** Reads the texts of a case in the list of module checks. */

/** One task for a module, and how its result is judged. */
export interface ModuleCase {
  /** The module's name, then flags with their values: "smoothImage -i testdata/part.nii.gz". */
  command: string;
  /** The stored result and how close the module has to come to it, as flags with their values. */
  test: string;
  /** False when the comparison must fail, which proves that it can. */
  result: boolean;
  dopython: boolean;
  /** False for a task that only the page itself can do. */
  webworker?: boolean;
}

const comparedTypes = [
  "image",
  "matrix",
  "matrixtransform",
  "gridtransform",
  "registration",
  "nn",
] as const;

export type ComparedType = (typeof comparedTypes)[number];

export interface Criterion {
  type: ComparedType;
  metric: string;
  threshold: number;
  /** The file with the stored result. */
  target: string;
}

/** A flag as it was written, with its value. */
type Flag = [flag: string, value: string];

const splitWords = (text: string) => text.trim().split(/[ \t]+/);

export const withoutDashes = (text: string) => text.replaceAll("-", "");

function pairUp(words: string[]): Flag[] {
  const pairs: Flag[] = [];
  for (let i = 0; i < words.length; i += 2) pairs.push([words[i], words[i + 1] ?? ""]);
  return pairs.filter(([flag]) => withoutDashes(flag) !== "");
}

export function readCommand({ command }: ModuleCase): { modulename: string; flags: Flag[] } {
  const [modulename, ...words] = splitWords(command);
  return { modulename, flags: pairUp(words) };
}

/**
 * Reads how a result is judged. Dashes are dropped from the whole text, so the names of stored
 * results have none.
 */
export function readCriterion({ test }: ModuleCase): Criterion {
  const values = new Map(pairUp(splitWords(withoutDashes(test))));
  const type = values.get("test_type") ?? "image";
  const known = comparedTypes.find((name) => name === type);
  if (!known) throw new Error(`There is no comparison of the type ${type}.`);
  return {
    type: known,
    metric: chooseMetric(known, values.get("test_comparison") ?? "maxabs"),
    threshold: Number(values.get("test_threshold") ?? 0.01),
    target: values.get("test_target") ?? "",
  };
}

/** The wanted metric, or another one if that doesn't suit the kind of result. */
function chooseMetric(type: ComparedType, wanted: string): string {
  switch (type) {
    case "image":
      return ["maxabs", "ssd"].includes(wanted) ? wanted : "cc";
    case "matrix":
    case "matrixtransform":
    case "gridtransform":
      return wanted === "maxabs" ? wanted : "ssd";
    case "registration":
    case "nn":
      return wanted;
  }
}
