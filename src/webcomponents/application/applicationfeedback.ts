/** How an application tells its user of work that takes time or fails. */
import * as webutil from "../../coreweb/qiv_webutil.js";

/** Says what takes its time now, until the next alert. */
export function showProgress(text: string): void {
  webutil.createAlert(text, "progress", 30, 0, { makeLoadSpinner: true });
}

/** Says it and waits until the user can read it, before work that leaves the page no time to draw. */
export async function announce(text: string): Promise<void> {
  showProgress(text);
  await new Promise((resolve) => setTimeout(resolve, 20));
}

/** For work that tells the user of its failure itself. */
export function attempt(work: Promise<unknown>): void {
  work.catch(() => {});
}
