/** Where modules are found by their names, in any case of letters. */
import type { BaseModule } from "./framework/basemodule.js";
import * as modulelist from "./modulelist.js";

/** The modules of the system; `modulelist` holds their classes. */
const keys = [
  "smoothimage",
  "qualitymeasures",
  "gradientimage",
  "thresholdimage",
  "shiftscaleimage",
  "changeimagespacing",
  "binarythresholdimage",
  "extractslice",
  "extractframe",
  "normalizeimage",
  "clusterthreshold",
  "prepareregistration",
  "resampleimage",
  "flipimage",
  "maskimage",
  "combineimages",
  "cropimage",
  "morphologyfilter",
  "blankimage",
  "process4dimage",
  "slicebiascorrect",
  "segmentimage",
  "regularizeobjectmap",
  "projectimage",
  "preprocessoptical",
  "diffspect",
  "backprojectimage",
  "butterworthfilter",
  "regressglobal",
  "regressout",
  "computecorrelation",
  "computeroi",
  "functionalconnectivitypreprocessing",
  "computeglm",
  "approximatefield",
  "displacementfield",
  "inverttransformation",
  "resliceimage",
  "motionreslice",
  "manualregistration",
  "linearregistration",
  "nonlinearregistration",
  "motioncorrection",
  "defaceimage",
  "reorientimage",
  "nnrecon",
  "dicomconversion",
  "bidsconversion",
] as const;

type ModuleKey = (typeof keys)[number];
type ModuleClass = new () => BaseModule;
type ModuleTable = Partial<Record<ModuleKey, ModuleClass>>;
/** Keeps keys out of the list that stand for no module. */
type UnknownKeys = Record<Exclude<keyof typeof modulelist, ModuleKey>, never>;

const modules: ModuleTable & UnknownKeys = modulelist;

/** Some modules call themselves otherwise; jobs know them by that name. */
function findByOwnName(name: string): ModuleKey | undefined {
  return keys.find((key) => {
    const Module = modules[key];
    return Module && new Module().name.toLowerCase() === name;
  });
}

/** A new module, or null for a name that is none. */
export function getModule(toolname?: string | null): BaseModule | null {
  const name = toolname?.toLowerCase() ?? "";
  const key = keys.find((candidate) => candidate === name) ?? findByOwnName(name);
  if (!key) return null;
  const Module = modules[key];
  if (!Module) throw new Error(`The module ${toolname} is not part of this version.`);
  return new Module();
}

/** The keys of a table of modules, each with the name of its class. */
export function createModuleNames(table: Record<string, ModuleClass>): Record<string, string> {
  return Object.fromEntries(Object.entries(table).map(([key, Module]) => [key, Module.name]));
}

const moduleNames = createModuleNames({ ...modulelist });

/** The keys of all modules that `getModule` can make. */
export function getModuleNames(): string[] {
  return Object.keys(moduleNames);
}
