/**
 * Job files list the images of a converted study. File names in them start from the job file's
 * folder.
 */
import { platform } from "#platform";
import type { JsonRecord } from "../../core/types.js";

export const jobFormat = "ParavisionJob";

export interface JobEntry {
  /** Name of the image in lists. */
  name: string;
  filename: string;
  /** File with a text about the series; empty if there is none. */
  details: string;
  /** Kind of image, such as "3DAnatomical"; missing until a user has chosen it. */
  tag?: string;
}

export function formatJob(job: JobEntry[], indent?: number): string {
  return JSON.stringify({ qivformat: jobFormat, job }, null, indent);
}

/** Reads and checks the entries of a job. */
export function readEntries(document: JsonRecord): JobEntry[] {
  const list = Array.isArray(document.job) ? document.job : [];
  return list.map((item) => {
    const entry = (item ?? {}) as JsonRecord;
    const [name, filename, details, tag] = ["name", "filename", "details", "tag"].map((key) =>
      typeof entry[key] === "string" ? entry[key] : undefined,
    );
    if (name === undefined || filename === undefined || details === undefined) {
      throw new Error("An entry of the job has no name, filename or details.");
    }
    return { name, filename, details, ...(tag === undefined ? {} : { tag }) };
  });
}

/** Whether a file name is a whole path. */
export function isAbsolute(name: string): boolean {
  return platform.local?.path.isAbsolute(name) ?? name.startsWith("/");
}
