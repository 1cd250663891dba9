/**
 * The fields of a package's entry in a lock file that decide about an installation.
 */
interface Package {
  version?: string;
  optional?: boolean;
  os?: string[];
  cpu?: string[];
  libc?: string[];
}

export function isAnyMissing(
  wanted: Record<string, Package>,
  present: Record<string, Package>,
  machine: { os: string; cpu: string; libc: string },
): boolean;
