/** What the caller gets when the running call fails. */
export let failureResult: f64 = 0;

/** Entries that give a count or a difference say first what stands for a failure. */
export function onFailure(result: f64): void {
  failureResult = result;
}

/** Failures that callers tell apart: they get the number beside the text. */
export const NOTHING_IN_COMMON: i32 = 1;

/** Of the failure that is about to be thrown; 0 for all that need no number. */
export let failureCode: i32 = 0;

export function numberFailure(code: i32): void {
  failureCode = code;
}
