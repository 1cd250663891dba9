/** System and version with which a result was made, for the comments in it. */
import { platform } from "#platform";
import type { JsonRecord } from "../../core/types.js";

export function getSystemInfo(library: { get_date(): string }): JsonRecord {
  return { ...platform.systeminfo(), qivwebversion: library.get_date() };
}

/** What started the module `name`: a script, a background worker, or a page by its address. */
export function getExecutableArguments(name: string): string | string[] {
  const caller = platform.caller();
  return typeof caller === "string" ? `${caller} ${name}` : [...caller, name];
}
