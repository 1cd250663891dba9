/** Where modules are found by their names, in any case of letters. */
import type { BaseModule } from "./framework/basemodule.js";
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

/** The keys of all modules that `getModule` can make. */
export function getModuleNames(): string[] {
  return Object.keys(moduleNames);
}
