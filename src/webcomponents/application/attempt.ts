/** Ignores the failure of work that has told the user about it itself. */
export function attempt(work: Promise<unknown>): void {
  work.catch(() => {});
}
