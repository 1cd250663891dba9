/**
 * Figures that compare from machine to machine: each time is given in copies, that is as a multiple
 * of copying the same volume into memory that is already in use, in the same run.
 */
export interface Figure {
  copies: number;
  milliseconds: number;
}

const rounds = 15;

/** Pages have coarse clocks: what takes less is repeated for so many milliseconds. */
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

/** Lets the code under measurement log what it likes without disturbing the figures. */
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
 * Does each work on a volume of `bytes` several times, in turns with the others and with the copy,
 * after doing it once to warm up. The run that was disturbed least counts. Prints the figures and
 * gives them back, so that a benchmark can hold them against what was promised.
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
      // The first copy brings the memory back into use after the works.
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

export async function measure(name: string, bytes: number, work: () => unknown): Promise<Figure> {
  const figures = await measureInTurns(bytes, { [name]: work });
  return figures[name];
}
