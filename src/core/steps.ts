/**
 * Long work in steps. It yields wherever it may pause, so that a page can draw and react in
 * between.
 */
export type Steps<Result> = Generator<void, Result>;

/** How many milliseconds a page may be blocked. Reactions within 100 ms feel immediate. */
const longestHold = 30;

/** Does all steps without a pause: for callers that can't wait, or that block nobody. */
export function takeAtOnce<Result>(steps: Steps<Result>): Result {
  for (;;) {
    const step = steps.next();
    if (step.done) return step.value;
  }
}

/** Lets the page draw and react. Browsers slow down timers in hidden pages, but not messages. */
function pause(): Promise<void> {
  return new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => {
      port1.close();
      resolve();
    };
    port2.postMessage(null);
  });
}

/** Does all steps, and lets the page draw and react in between. */
export async function takeWithPauses<Result>(steps: Steps<Result>): Promise<Result> {
  let start = performance.now();
  for (;;) {
    const step = steps.next();
    if (step.done) return step.value;
    if (performance.now() - start < longestHold) continue;
    await pause();
    start = performance.now();
  }
}
