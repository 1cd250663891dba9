/*
 * Checks how waiting requests are matched with answers, bytes and time-outs. Each request comes
 * from `ask`, whose list shows what it received and how often. Faked timers let the tests pass
 * long waits at once, while events and kept bytes live in module state that carries over between
 * tests.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  addEventTimeout,
  addServerEvent,
  checksumOf,
  rejectServerEvent,
  resolveBinaryData,
  resolveServerEvent,
  ServerSilence,
} from "./qiv_asyncutils.js";

const content = new Blob(["voxels"]);
let checksum: string;
beforeEach(async () => {
  checksum = await checksumOf(content);
  vi.spyOn(console, "log").mockImplementation(() => {});
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/** Starts a request, and collects its outcome. */
function ask() {
  const outcome: unknown[] = [];
  // Serves as both resolve and reject, so a second settlement would show up as an extra entry.
  const settle = (value: unknown) => outcome.push(value);
  return { id: addServerEvent(settle, settle).id, outcome };
}

test("bytes find the requests that wait for them, whichever comes first", async () => {
  const [first, second, third, fourth] = [ask(), ask(), ask(), ask()];
  // Announced in reverse, yet `first` gets the bytes: the search follows the order of
  // registration.
  for (const { id } of [second, first]) resolveServerEvent(id, { checksum });
  await resolveBinaryData(content);
  expect([first.outcome, second.outcome]).toEqual([[content], []]);
  await resolveBinaryData(content);
  expect(second.outcome).toEqual([content]);

  // If the same bytes come twice and nobody waits for them, they are kept once, and only for a
  // while.
  await resolveBinaryData(content);
  await resolveBinaryData(content);
  resolveServerEvent(third.id, { checksum });
  resolveServerEvent(fourth.id, { checksum });
  expect([third.outcome, fourth.outcome]).toEqual([[content], []]);
  // Otherwise `fourth` would take the next bytes and none would be kept.
  rejectServerEvent(fourth.id, "enough");
  await resolveBinaryData(content);
  // Just beyond `fileTimeout` (999,999), so the kept bytes are dropped.
  vi.advanceTimersByTime(1_000_000);
  const late = ask();
  resolveServerEvent(late.id, { checksum });
  expect(late.outcome).toEqual([]);
});

test("a request ends once: with its answer, or with the first of its time-outs", () => {
  const [answered, silent] = [ask(), ask()];
  expect(silent.id).toBe(answered.id + 1);
  for (const { id } of [answered, silent]) {
    addEventTimeout(id);
    // Replaces the stored timer, so the one of 10,000 still fires after an answer and must find
    // the event gone.
    addEventTimeout(id, 20_000);
  }
  // An empty checksum announces no bytes, so the record itself is the answer.
  resolveServerEvent(answered.id, { checksum: "", path: "/" });
  vi.advanceTimersByTime(10_000);
  vi.advanceTimersByTime(10_000);
  resolveServerEvent(silent.id, "late");
  expect([answered.outcome, silent.outcome]).toEqual([
    [{ checksum: "", path: "/" }],
    [new ServerSilence()],
  ]);
  expect(addEventTimeout(silent.id)).toBe(0);
});
