import type { BuildRecord } from "../../wasm/qivdate.js";

/** Whether a build comes before a release: 1.1.0a9 does, 1.1.0 doesn't. */
export function isPreRelease({ version }: BuildRecord): boolean {
  return version.indexOf("a") > 1 || version.indexOf("b") > 1;
}

export function describeVersion(build: BuildRecord): string {
  const { version, date, time } = build;
  return `Version:  ${version} (${date}${isPreRelease(build) ? `, ${time}` : ""})`;
}
