/** For work that tells the user of its failure itself. */
export function attempt(work: Promise<unknown>): void {
  work.catch(() => {});
}
