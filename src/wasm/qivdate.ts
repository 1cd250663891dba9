/** Identifies a build of the system. */
export interface BuildRecord {
  /** The local date as year/month/day. */
  date: string;
  /** The local time as hours:minutes:seconds. */
  time: string;
  /** The time in milliseconds since 1970. Builds are ordered by it. */
  absolutetime: number;
  /** The source revision: 40 hexadecimal digits. */
  hash: string;
  version: string;
}

/** Set when bundles are built. */
declare const BUILD_RECORD: BuildRecord | undefined;

/** The record of this build. When the sources run without a build, its version is "unbuilt". */
export const qivdate: BuildRecord =
  typeof BUILD_RECORD === "undefined"
    ? { date: "", time: "", absolutetime: 0, hash: "0".repeat(40), version: "unbuilt" }
    : BUILD_RECORD;
