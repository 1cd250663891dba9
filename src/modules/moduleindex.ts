/** Finds modules by their names. Capital and small letters count as the same. */
import type { BaseModule, InputItem, ParameterItem } from "./framework/basemodule.js";
import { choicesOf } from "./framework/parametercheck.js";
import * as modulelist from "./modulelist.js";

type ModuleClass = new () => BaseModule;
export type ModuleKey = keyof typeof modulelist;

const modules: Readonly<Record<ModuleKey, ModuleClass>> = modulelist;
const keys = Object.keys(modules) as ModuleKey[];

/** Finds the key of a module by the module's own name, which jobs use and which may differ. */
function findByOwnName(name: string): ModuleKey | undefined {
  return keys.find((key) => new modules[key]().name.toLowerCase() === name);
}

/** Makes a new module by its name; null when there is none of that name. */
export function getModule(toolname?: string | null): BaseModule | null {
  const name = toolname?.toLowerCase() ?? "";
  const key = keys.find((candidate) => candidate === name) ?? findByOwnName(name);
  return key ? new modules[key]() : null;
}

/** The keys of a table of modules, each with the name of its class. */
export function createModuleNames(table: Record<string, ModuleClass>): Record<string, string> {
  return Object.fromEntries(Object.entries(table).map(([key, Module]) => [key, Module.name]));
}

const moduleNames = createModuleNames(modules);

/**
 * The keys of all modules that `getModule` can make.
 * @public
 */
export function getModuleNames(): string[] {
  return Object.keys(moduleNames);
}

/** Summary of a module for people who write scripts. */
export interface ModuleSummary {
  description: string;
  /** Type of each input, by its name. */
  inputs: Record<string, string>;
  outputs: Record<string, string>;
  /** Default and choices of each parameter, by its name. */
  parameters: Record<string, string>;
}

function describeObjects(items: InputItem[]): Record<string, string> {
  return Object.fromEntries(
    items.map(({ varname, type, required }) => [
      varname,
      required === false ? `${type}, optional` : type,
    ]),
  );
}

function describeParameter(param: ParameterItem): string {
  const choices = choicesOf(param);
  return choices ? `${param.default} (${choices.join(", ")})` : String(param.default);
}

/** The name to show: the module's own, such as "smoothImage", if it differs from the key only in case. */
function nameOf(key: ModuleKey): string {
  const { name } = new modules[key]();
  return name.toLowerCase() === key ? name : key;
}

/**
 * Summaries of all modules by their names, as texts that the console shows in full.
 * @public
 */
export function listModules(): Record<string, ModuleSummary> {
  const summaries = keys.map((key): [string, ModuleSummary] => {
    const module = new modules[key]();
    const { description, inputs, outputs, params } = module.getDescription();
    const summary = {
      description,
      inputs: describeObjects(inputs),
      outputs: describeObjects(outputs),
      parameters: Object.fromEntries(params.map((item) => [item.varname, describeParameter(item)])),
    };
    return [nameOf(key), summary];
  });
  return Object.fromEntries(summaries);
}

/** The name of the module that shares most pairs of neighbouring letters with a word. */
export function findNearestName(word: string): string {
  const pairsOf = (name: string) => {
    const letters = [...name.toLowerCase()];
    return new Set(letters.slice(1).map((letter, i) => letters[i] + letter));
  };
  const wanted = pairsOf(word);
  const likeness = (name: string) => {
    const pairs = pairsOf(name);
    return [...wanted].filter((pair) => pairs.has(pair)).length / (wanted.size + pairs.size);
  };
  return keys.map(nameOf).reduce((best, name) => (likeness(name) > likeness(best) ? name : best));
}
