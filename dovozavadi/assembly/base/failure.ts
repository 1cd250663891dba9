/** What the caller gets when the running call fails. */
export let failureResult: f64 = 0;

/** Entries that give a count or a difference say first what stands for a failure. */
export function onFailure(result: f64): void {
  failureResult = result;
}
