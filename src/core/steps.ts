/**
 * Long work in steps. A page that did it in one go would neither draw nor answer meanwhile; it yields
 * wherever it may pause.
 */
export type Steps<Result> = Generator<void, Result>;

/** In milliseconds; people take what answers within a tenth of a second for immediate. */
const longestHold = 30;

/** For those who can't wait, and where nobody else is kept waiting. */
export function takeAtOnce<Result>(steps: Steps<Result>): Result {
  for (;;) {
    const step = steps.next();
    if (step.done) return step.value;
  }
}

/** Timers would do as well, but browsers slow them down in pages that nobody looks at. */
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

/** Lets the page live between the steps. */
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
