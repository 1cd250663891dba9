/** The result that the caller gets if the running call fails. */
export let failureResult: f64 = 0;

/**
 * Sets the result that stands for a failure. Entries for which 0 would mean success call it first.
 */
export function onFailure(result: f64): void {
  failureResult = result;
}

/** Codes of the failures that callers must tell apart. They get the code beside the text. */
export const NOTHING_IN_COMMON: i32 = 1;

/** The code of the running call's failure; 0 for a failure that needs none. */
export let failureCode: i32 = 0;

export function numberFailure(code: i32): void {
  failureCode = code;
}
