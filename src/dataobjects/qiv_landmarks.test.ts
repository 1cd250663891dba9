/*
 * Drives LandmarkSet through its edits, its undo history and both file forms, and compares whole
 * sets rather than single values. `state` turns points and names into one line of text, which
 * leaves out colour and size. `sample` builds an equal set at each call, so a set that went
 * through a test can be held against a fresh one.
 */
import { describe, expect, test } from "vitest";
import { LandmarkSet } from "./qiv_landmarks.js";

function state({ points, names }: LandmarkSet): string {
  return points.map((point, i) => `${names[i]}:${point.join()}`).join(" ");
}

describe("editing", () => {
  test("undo leads back through every edit, redo forth again", () => {
    const set = new LandmarkSet(20);
    const edits: (() => void)[] = [
      () => set.addpoint([1, 1, 1]),
      () => set.addpoint([2, 2, 2]),
      () => set.renamepoint(-1, "B"),
      () => set.insertpoint(-1, [3, 3, 3], "C"),
      () => set.movepoint(0, [9, 8, 7]),
      () => set.deletepoint(1),
      () => set.deletepoint(-1),
    ];
    // Entry i is the set after i edits, beginning with the empty text of an empty set. The
    // insertion at -1 puts C before the last point, B, not behind it.
    const states = [""];
    for (const edit of edits) {
      edit();
      states.push(state(set));
    }
    expect(states[5]).toBe("Point:9,8,7 C:3,3,3 B:2,2,2");
    expect(states[7]).toBe("Point:9,8,7");
    for (const before of states.slice(0, -1).toReversed()) {
      expect(set.undo()).toBe(true);
      expect(state(set)).toBe(before);
    }
    expect(set.undo()).toBe(false);
    for (const after of states.slice(1)) {
      expect(set.redo()).toBe(true);
      expect(state(set)).toBe(after);
    }
  });

  test("an index without a point changes and records nothing", () => {
    // In an empty set -1 finds no last point. Index 2 is refused as well, since only 0, the number
    // of points, would append.
    const set = new LandmarkSet(20);
    set.movepoint(-1, [1, 2, 3]);
    set.deletepoint(-1);
    set.insertpoint(2, [1, 2, 3]);
    expect([set.getnumpoints(), set.undo()]).toEqual([0, false]);
  });
});

describe("files", () => {
  function sample(): LandmarkSet {
    const set = new LandmarkSet(20);
    set.addpoint([1.234, -5.678, 10]);
    set.addpoint([0.125, -0.125, 0]);
    set.renamepoint(0, "Nasion");
    set.color = "#00ff7f";
    set.size = 0.5;
    return set;
  }

  test("a set comes back from its document", () => {
    const copy = new LandmarkSet(20);
    copy.addpoint([0, 0, 0]);
    copy.deserialize(sample().serialize(), "head.ljson");
    // The undo stacks are left out because the sample's still holds its edits, while reading a
    // document empties the copy's.
    expect({ ...copy, undostack: null }).toEqual({
      ...sample(),
      filename: "head.ljson",
      undostack: null,
    });
    expect(copy.undo()).toBe(false);
  });

  test("the older form keeps hundredths, and is read with its origin and spacing", () => {
    const text = sample().legacyserialize();
    // Halves are rounded upwards: 12.5 hundredths become 13, but -12.5 become -12.
    expect(text).toMatch(/\n2 0\n[^]*#Landmarks\n1\.23 -5\.68 10\n0\.13 -0\.12 0\n$/);
    const copy = new LandmarkSet();
    // The first x is then read as 1.23 * 2 + 10 = 12.46. Names are not written, so each point
    // comes back as "Pt".
    const moved = text.replace(" 0.0 0.0 0.0", " 10 20 30").replace(" 1.0 1.0 1.0", " 2 2 2");
    copy.deserialize(moved.replaceAll("\n", "\r\n"), "head.land");
    expect(state(copy)).toBe("Pt:12.46,8.64,50 Pt:10.26,19.76,30");
  });

  const points = [[1, 2, 3]];
  test.each([
    ["a.json", "no json", "a.json is not a valid JSON File --pick something with a .json ext"],
    ["a.json", { qivformat: "QivText" }, 'a.json element qivformat does not equal "Landmarks"'],
    ["a.ljson", { qivformat: "Landmarks", points: [[1, 2]], names: ["a"] }, "three numbers"],
    ["a.ljson", { qivformat: "Landmarks", points, names: [{}] }, "do not all have names"],
    ["a.land", "{}", "a.land is not a valid legacy .land file"],
    ["a.land", sample().legacyserialize().replace("2 0", "3 0"), "3 points of three numbers"],
  ])("refuses %s with %j and stays as it was", (filename, content, message) => {
    const set = sample();
    const text = typeof content === "string" ? content : JSON.stringify(content);
    expect(() => set.deserialize(text, filename)).toThrow(message);
    // Holds only if a file is checked completely before anything in the set is replaced.
    expect(set.serialize()).toBe(sample().serialize());
  });

  test("takes no colour or size that could not be shown", () => {
    const set = new LandmarkSet();
    const hostile = { color: "red;background:url(x)", size: -1 };
    set.deserialize(
      JSON.stringify({ qivformat: "Landmarks", points, names: ["a"], ...hostile }),
      "a.ljson",
    );
    expect([set.color, set.size, state(set)]).toEqual(["#ffff00", 2, "a:1,2,3"]);
  });
});
