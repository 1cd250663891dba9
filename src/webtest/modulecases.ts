/**
 * Runs the cases of the module checks, one at a time, and compares the results with stored ones.
 */
import * as genericio from "../core/qiv_genericio.js";
import { reasonText } from "../core/reasontext.js";
import type { ComparisonResult } from "../core/types.js";
import { QivWebComboTransformation } from "../dataobjects/qivweb_combotransformation.js";
import type { QivWebDataObject } from "../dataobjects/qivweb_dataobject.js";
import { QivWebDataObjectCollection } from "../dataobjects/qivweb_dataobjectcollection.js";
import type {
  BaseModule,
  ModuleDescription,
  NamedObjects,
  ParameterValues,
} from "../modules/framework/basemodule.js";
import * as moduleindex from "../modules/moduleindex.js";
import {
  readCommand,
  readCriterion,
  withoutDashes,
  type Criterion,
  type ModuleCase,
} from "./casetext.js";

/** The addresses of folders, each with a "/" at its end. */
export interface CaseFolders {
  data: string;
  /** Folder of the network models, which never come from a file server. */
  models: string;
}

/** Runs a module in the background and gives its outputs. */
export type BackgroundRunner = (
  modulename: string,
  inputs: NamedObjects,
  parameters: ParameterValues,
) => Promise<NamedObjects>;

export interface CaseComparison extends Criterion, Pick<ComparisonResult, "testresult" | "value"> {
  modulename: string;
}

/** Does a step of a case. If that fails, the error names the step. */
async function attempt<Result>(step: string, work: () => Promise<Result>): Promise<Result> {
  try {
    return await work();
  } catch (cause) {
    throw new Error(`${step} ${reasonText(cause)}`, { cause });
  }
}

/** Finds the item of a description that a flag names by its short or its long name. */
function findItem<Item extends { varname: string; shortname?: string }>(
  items: Item[],
  name: string,
): Item | undefined {
  return items.find(({ varname, shortname }) => name === shortname || name === varname);
}

interface Task {
  /** Addresses of files, by the names of the inputs. */
  inputs: Record<string, string>;
  parameters: ParameterValues;
  paramfile: string;
}

function readTask(
  testcase: ModuleCase,
  { inputs, params }: ModuleDescription,
  folders: CaseFolders,
): Task {
  const { type } = readCriterion(testcase);
  const task: Task = { inputs: {}, parameters: {}, paramfile: "" };
  for (const [flag, value] of readCommand(testcase).flags) {
    const name = withoutDashes(flag);
    const input = findItem(inputs, name);
    const parameter = findItem(params, name);
    if (input) {
      task.inputs[input.varname] = folders.data + value;
    } else if (parameter) {
      const isModel = type === "nn" && parameter.varname === "modelname";
      task.parameters[parameter.varname] = isModel ? folders.models + value : value;
    } else if (name === "paramfile") {
      task.paramfile = value.length > 1 ? folders.data + value : "";
    } else {
      throw new Error(`parameter ${flag} not found`);
    }
  }
  // Registrations are judged by the image that they have moved.
  if (type === "registration") task.parameters.doreslice = true;
  return task;
}

/** Adds the values in a parameter file, for parameters that have no value yet. */
export async function loadparamfile(
  paramfile: string,
  modulename: string,
  parameters: ParameterValues,
): Promise<void> {
  const { data } = await genericio.read(paramfile);
  let values: unknown;
  try {
    ({ params: values } = JSON.parse(data) as { params?: unknown });
  } catch {
    // Many servers answer with a page when a file is missing.
  }
  if (typeof values !== "object" || values === null)
    throw new Error("Network response was not ok.");
  for (const [name, value] of Object.entries(values)) {
    if (name !== "module" && !Object.hasOwn(parameters, name)) parameters[name] = value;
  }
  console.log(`.... Parameters of ${modulename} completed from ${paramfile}`);
}

/**
 * Runs the module of a case, here or by `runInBackground`, and returns the module with its outputs.
 */
export async function execute_test(
  testcase: ModuleCase,
  folders: CaseFolders,
  runInBackground: BackgroundRunner | null = null,
): Promise<BaseModule> {
  const { modulename } = readCommand(testcase);
  const module = moduleindex.getModule(modulename);
  if (!module) throw new Error(`There is no module ${modulename}.`);
  const { inputs, parameters, paramfile } = readTask(testcase, module.getDescription(), folders);
  if (paramfile)
    await attempt("----- Bad param file", () => loadparamfile(paramfile, module.name, parameters));
  await attempt("----- Bad input filenames in test", () => module.loadInputs(inputs));
  const values = module.parseValuesAndAddDefaults(parameters);
  console.log("oooo Parameters:", JSON.stringify(values));

  if (!runInBackground) {
    await attempt("---- Failed to invoke algorithm", () => module.directInvokeAlgorithm(values));
    return module;
  }
  if (testcase.webworker === false) {
    const record = JSON.stringify(testcase, null, 2);
    throw new Error(`---- Cannot invoke this test via thread manager ${record}`);
  }
  const outputs = await attempt("---- Failed to invoke algorithm via thread manager", () =>
    runInBackground(module.name, module.inputs, values),
  );
  if (Object.keys(outputs).length === 0)
    throw new Error("---- Failed to execute in thread manager ");
  module.outputs = outputs;
  return module;
}

const loadedTypes: Record<Criterion["type"], string> = {
  image: "image",
  matrix: "matrix",
  matrixtransform: "transform",
  gridtransform: "transform",
  registration: "image",
  nn: "image",
};

/** The output of a module that is compared. */
export function getResult(module: BaseModule, { type }: Criterion): QivWebDataObject {
  const name = type === "registration" ? "resliced" : "output";
  const output = module.getOutputObject(name);
  if (!output) throw new Error(`${module.name} made no ${name}.`);
  return output;
}

/** Compares the outcome of a case with its stored result. */
export async function execute_compare(
  module: BaseModule,
  testcase: ModuleCase,
  { data }: CaseFolders,
): Promise<CaseComparison> {
  const criterion = readCriterion(testcase);
  const { type, metric, threshold, target } = criterion;
  console.log(`==== Comparing ${type} using ${metric} and threshold=${threshold}`);
  const stored = await QivWebDataObjectCollection.loadObject(data + target, loadedTypes[type]);
  // Files of this kind hold a chain of grids. The first one counts.
  const expected =
    type === "gridtransform" && stored instanceof QivWebComboTransformation
      ? stored.getGridTransformation(0)
      : stored;
  const comparison = getResult(module, criterion).compareWithOther(expected, metric, threshold);
  const prefix = comparison.testresult ? "++++" : "----";
  console.log(`${prefix} Module ${module.name}, deviation (${metric}): ${comparison.value}`);
  const { testresult, value } = comparison;
  return { ...criterion, testresult, value, modulename: module.name };
}
