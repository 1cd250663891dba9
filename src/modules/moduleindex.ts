/** Where modules are found by their names, in any case of letters. */
import type { BaseModule, InputItem, ParameterItem } from "./framework/basemodule.js";
import { choicesOf } from "./framework/parametercheck.js";
import * as modulelist from "./modulelist.js";

type ModuleClass = new () => BaseModule;
export type ModuleKey = keyof typeof modulelist;

const modules: Readonly<Record<ModuleKey, ModuleClass>> = modulelist;
const keys = Object.keys(modules) as ModuleKey[];

/** Some modules call themselves otherwise; jobs know them by that name. */
function findByOwnName(name: string): ModuleKey | undefined {
  return keys.find((key) => new modules[key]().name.toLowerCase() === name);
}

/** A new module, or null for a name that is none. */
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

/** What a script needs to know to run a module. */
export interface ModuleSummary {
  description: string;
  /** Kinds of objects, by the names of the inputs. */
  inputs: Record<string, string>;
  outputs: Record<string, string>;
  /** Defaults and choices, by the names of the parameters. */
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

/** A key with the capitals of the module's own name, unless that name is another one. */
function nameOf(key: ModuleKey): string {
  const { name } = new modules[key]();
  return name.toLowerCase() === key ? name : key;
}

/**
 * All modules by their names, in texts that the console shows whole.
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
