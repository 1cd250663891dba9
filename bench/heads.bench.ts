/**
 * How well the brains of real heads are laid on each other. The figures in heads.json are to be kept
 * or bettered. Those that were measured last stand in build/heads.json, to take their place.
 */
import { fork } from "node:child_process";
import { once } from "node:events";
import { readFileSync, writeFileSync } from "node:fs";
import { availableParallelism } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { listHeads } from "./headpairs.js";

type Rows = Record<string, Record<string, number>>;

const here = import.meta.dirname;
const heads = listHeads();
const pairs = heads.flatMap((reference) =>
  heads.filter((target) => target !== reference).map((target) => [reference, target]),
);

const meanOf = (values: number[]) => values.reduce((sum, value) => sum + value, 0) / values.length;

/** Measures all pairs, as many at a time as there are cores. */
async function measurePairs(): Promise<Rows> {
  const rows: Rows = Object.fromEntries(pairs.map((pair) => [pair.join(" < "), {}]));
  const waiting = [...pairs];
  const work = async () => {
    const worker = fork(join(here, "headworker.mjs"), { stdio: ["ignore", "ignore", "inherit", "ipc"] }); // prettier-ignore
    // If a worker dies, the wait for its message must fail.
    worker.on(
      "exit",
      (code) => code && worker.emit("error", new Error("A pair can't be measured.")),
    );
    for (let pair = waiting.shift(); pair; pair = waiting.shift()) {
      worker.send(pair);
      const [row] = await once(worker, "message");
      rows[pair.join(" < ")] = row as Rows[string];
    }
    worker.kill();
  };
  await Promise.all(Array.from({ length: Math.min(availableParallelism(), pairs.length) }, work));
  return rows;
}

test("the brains of real heads lie on each other", async () => {
  const found = await measurePairs();
  const before = JSON.parse(readFileSync(join(here, "heads.json"), "utf8")) as Rows;
  writeFileSync(join(here, "../build/heads.json"), `${JSON.stringify(found, null, 2)}\n`);

  const columns = Object.keys(Object.values(found)[0]);
  const line = (name: string, cells: string[]) =>
    console.log(name.padEnd(36) + cells.map((cell) => cell.padStart(9)).join(""));
  line("reference < target", [...columns, "mean", "before"]);
  for (const [pair, row] of Object.entries(found)) {
    const values = Object.values(row);
    const means = [meanOf(values), pair in before ? meanOf(Object.values(before[pair])) : NaN];
    line(
      pair,
      [...values, ...means].map((value) => value.toFixed(3)),
    );
    expect.soft(means[0], pair).not.toBeLessThan(means[1] - 0.01);
  }
  const known = Object.keys(before).filter((pair) => pair in found);
  const total = (rows: Rows) => meanOf(known.flatMap((pair) => Object.values(rows[pair])));
  console.log(`Mean ${total(found).toFixed(4)}, before ${total(before).toFixed(4)}`);
  expect(total(found)).not.toBeLessThan(total(before));
});
