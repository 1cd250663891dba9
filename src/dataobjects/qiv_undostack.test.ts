/*
 * Checks the order in which an undo stack returns its records, and how additions, limits and
 * removals change it. Most tests fill a stack with letters, walk it with a string of steps and
 * compare the joined results. A walk leaves the stack where it ended, so later steps in a test
 * depend on earlier ones.
 */
import { expect, test } from "vitest";
import { UndoStack } from "./qiv_undostack.js";

function filled(records: Iterable<string>, ...options: number[]): UndoStack<string> {
  const stack = new UndoStack<string>(...options);
  for (const record of records) stack.addOperation(record);
  return stack;
}

/** The results of a sequence of undos (u) and redos (r); "-" means nothing. */
function walk(stack: UndoStack<string>, steps: string): string {
  // Steps run from left to right on the same stack. An empty record adds nothing to the result,
  // unlike a missing one.
  const records = Array.from(steps, (step) => (step === "u" ? stack.getUndo() : stack.getRedo()));
  return records.map((record) => record ?? "-").join("");
}

test("walks back and forth through the records", () => {
  expect(walk(filled("ABC"), "ruuuurrrru")).toBe("-CBA-ABC-C");
  // With an offset of 1, the first undo skips C, the current state, and gives B. A can't be
  // undone, as no state precedes it.
  expect(walk(filled("ABC", 10, 1, 1), "uuurrru")).toBe("BA-BC-B");
  // An empty text is a record like any other.
  expect(walk(filled(["A", "", "C"]), "uuuurrrr")).toBe("CA-AC-");
});

test("a new record takes the place of those undone", () => {
  const stack = filled("ABC");
  walk(stack, "uu");
  stack.addOperation("D");
  expect(walk(stack, "ruuurr")).toBe("-DA-AD");
});

// Sizes are limited to 10 to 200, and the shift to a third of the size. A shift of 50 becomes 33,
// so the 101st record leaves 100 - 33 + 1 = 68.
test.each([
  { size: 0, shift: 1, added: 11, kept: 10 },
  { size: 500, shift: 1, added: 201, kept: 200 },
  { size: 100, shift: 10, added: 101, kept: 91 },
  { size: 100, shift: 50, added: 101, kept: 68 },
])("$added records in a stack of $size leave $kept", ({ size, shift, added, kept }) => {
  const stack = filled(new Array<string>(added).fill("x"), size, shift);
  expect(walk(stack, "u".repeat(added))).toBe("x".repeat(kept).padEnd(added, "-"));
});

test("keeps copies, and lists and texts only", () => {
  const record = [1, 2];
  const stack = new UndoStack();
  stack.addOperation(record);
  record[0] = 5;
  // A refused record must leave the stack untouched, so the final undo still finds the first list.
  expect(() => stack.addOperation(0 as never)).toThrow(
    "bad item to stack :0 not a string or an array",
  );
  expect(() => stack.addOperation(undefined as never)).toThrow("bad item to stack :null");
  expect(stack.getUndo()).toEqual([1, 2]);
});

test("shows its records, drops the oldest and ends a walk when asked", () => {
  const stack = filled("ABC", 10, 2);
  expect(stack.getElementsAsString()).toBe("A,B,C,,,,,,,");
  stack.shuffle();
  expect([stack.getCopyOfElement(0), stack.getCopyOfElement(1)]).toEqual(["C", []]);
  expect(walk(stack, "u")).toBe("C");
  // C is still stored after its undo, but can't be redone once the walk has ended.
  stack.resetundoredoflags();
  expect(walk(stack, "r")).toBe("-");
});

test("exchanges the record that a walk has just given, in both directions", () => {
  const stack = filled("ABC");
  walk(stack, "uu");
  stack.replaceLastWalked("b");
  expect(walk(stack, "r")).toBe("b");
  stack.replaceLastWalked("x");
  expect(walk(stack, "uurrr")).toBe("xAAxC");
});

test("forgets records on both sides of where a walk stands", () => {
  const stack = filled("AxBxCx");
  walk(stack, "uuu");
  // The walk stands after A, x, B. Removal must lower that position from 3 to 2, or the redo would
  // miss C.
  stack.remove((record) => record === "x");
  expect(walk(stack, "ruuu")).toBe("CCBA");
});
