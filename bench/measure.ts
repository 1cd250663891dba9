/**
 * A time that can be compared between machines. `copies` is the time as a multiple of copying the
 * same volume, in the same run, into memory that is already in use.
 */
export interface Figure {
  copies: number;
  milliseconds: number;
}

const rounds = 15;

/** Pages have coarse clocks, so faster work is repeated for this many milliseconds. */
const shortestTime = 5;

async function timeOf(work: () => unknown): Promise<number> {
  const start = performance.now();
  let elapsed = 0;
  let runs = 0;
  while (elapsed < shortestTime) {
    await work();
    runs++;
    elapsed = performance.now() - start;
  }
  return elapsed / runs;
}

/** Runs the measured code without its log, which would disturb the figures. */
async function quietly(run: () => Promise<void>): Promise<void> {
  const { log } = console;
  console.log = () => {};
  try {
    await run();
  } finally {
    console.log = log;
  }
}

/**
 * Measures works on a volume of `bytes`. Each is done once to warm up, then several times in turns
 * with the others and with the copy. The fastest run counts. Prints the figures and returns them,
 * so that a benchmark can compare them with its promise.
 */
export async function measureInTurns<Name extends string>(
  bytes: number,
  works: Record<Name, () => unknown>,
): Promise<Record<Name, Figure>> {
  const source = new Uint8Array(bytes).fill(1);
  const target = new Uint8Array(bytes).fill(2);
  const copy = () => target.set(source);
  const names = Object.keys(works) as Name[];
  const best = new Map(names.map((name) => [name, Infinity]));
  let bestCopy = Infinity;

  await quietly(async () => {
    for (const name of names) await works[name]();
    for (let round = 0; round < rounds; round++) {
      for (const name of names)
        best.set(name, Math.min(best.get(name)!, await timeOf(works[name])));
      // The first copy brings the memory back into the cache.
      copy();
      bestCopy = Math.min(bestCopy, await timeOf(copy));
    }
  });

  const figures = names.map((name) => {
    const milliseconds = best.get(name)!;
    const copies = milliseconds / bestCopy;
    console.log(`${copies.toFixed(1).padStart(8)} copies  ${name} (${milliseconds.toFixed(1)} ms)`);
    return [name, { copies, milliseconds }] as const;
  });
  return Object.fromEntries(figures) as Record<Name, Figure>;
}

/**
 * Says that a figure is above what was promised. No benchmark fails by its speed: another program may
 * have kept the machine busy.
 */
export function tellIfSlow(unit: string, figure: number, promised: number): void {
  if (figure <= promised) return;
  const found = `${figure.toFixed(1)} ${unit}, but at most ${promised} were promised`;
  console.log(`    SLOW  ${found}. Measure again when the machine has nothing else to do.`);
}

export async function measure(name: string, bytes: number, work: () => unknown): Promise<Figure> {
  const figures = await measureInTurns(bytes, { [name]: work });
  return figures[name];
}
