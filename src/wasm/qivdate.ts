/** Which build of the system this is. */
export interface BuildRecord {
  /** Local date, year/month/day. */
  date: string;
  /** Local time of day, hours:minutes:seconds. */
  time: string;
  /** The same instant in milliseconds since 1970; builds are ordered by it. */
  absolutetime: number;
  /** The source revision, 40 hexadecimal digits. */
  hash: string;
  version: string;
}

/** Written into the bundles when they are built. */
declare const BUILD_RECORD: BuildRecord | undefined;

/** Sources that run as they are, without a build, say so. */
export const qivdate: BuildRecord =
  typeof BUILD_RECORD === "undefined"
    ? { date: "", time: "", absolutetime: 0, hash: "0".repeat(40), version: "unbuilt" }
    : BUILD_RECORD;
