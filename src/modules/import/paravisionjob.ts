/** Job files list the images of a converted study. Their names lie beside the job file. */
import { platform } from "#platform";
import type { JsonRecord } from "../../core/types.js";

export const jobFormat = "ParavisionJob";

export interface JobEntry {
  /** As lists show the image. */
  name: string;
  filename: string;
  /** The text file about the series, or an empty text. */
  details: string;
  /** What kind of image it is, once somebody has said so. */
  tag?: string;
}

export function formatJob(job: JobEntry[], indent?: number): string {
  return JSON.stringify({ qivformat: jobFormat, job }, null, indent);
}

/** The entries of a job, read one by one. */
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

/** Whether a name leads to its file by itself. */
export function isAbsolute(name: string): boolean {
  return platform.local?.path.isAbsolute(name) ?? name.startsWith("/");
}
