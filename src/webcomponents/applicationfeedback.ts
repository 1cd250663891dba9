/** How an application tells its user of work that takes time or fails. */
import * as webutil from "../coreweb/qivweb_webutil.js";

export function reasonText(reason: unknown): string {
  return reason instanceof Error ? reason.message : String(reason);
}

/** Says what takes its time now, until the next alert. */
export function showProgress(text: string): void {
  webutil.createAlert(text, "progress", 30, 0, { makeLoadSpinner: true });
}

/** For work that tells the user of its failure itself. */
export function attempt(work: Promise<unknown>): void {
  work.catch(() => {});
}
