/*
 * Checks transformations built from others: combinations of a linear part with grids, and
 * collections that apply their members in turn. Small helpers build the samples and send a point
 * through them, so the order in which the parts act shows in the result. The first group covers
 * mapping, access by number, files, documents and comparison; the second takes samples through
 * library memory and back. The samples are shared by both groups, so a test that changed one would
 * alter the input of others.
 */
import { beforeAll, beforeEach, describe, expect, it } from "vitest";
import { startLibrary } from "../../dovozavadi/test/library.js";
import {
  get_array_view,
  get_collection_magic_code,
  get_combo_magic_code,
  release_memory,
} from "../core/qiv_wasmutils.js";
import type { LibraryModule } from "../core/types.js";
import type { QivWebBaseTransformation } from "./qivweb_basetransformation.js";
import { QivWebComboTransformation } from "./qivweb_combotransformation.js";
import { QivWebGridTransformation } from "./qivweb_gridtransformation.js";
import { QivWebLinearTransformation } from "./qivweb_lineartransformation.js";
import { QivWebTransformationCollection } from "./qivweb_transformationcollection.js";

/**
 * The list may be short: shift gives three parameters, and some calls below give none.
 */
function linear(...parameters: number[]): QivWebLinearTransformation {
  const transformation = new QivWebLinearTransformation();
  transformation.setParameterVector(parameters);
  return transformation;
}

/** A grid that moves points farther the farther they lie along x. */
function bent(spacing: number): QivWebGridTransformation {
  const grid = new QivWebGridTransformation([4, 5, 6], [spacing, 10, 10], [-5, 0, 0]);
  // The values run 0, 0.25, 0.5, 0.75 and start again, in step with the 4 points along x.
  grid.getDisplacementField().forEach((_, e, field) => (field[e] = (e % 4) / 4));
  return grid;
}

/** Makes a combination of a linear part and grids, as a file would hold it. */
function combo(start: QivWebLinearTransformation, ...grids: QivWebGridTransformation[]) {
  const result = new QivWebComboTransformation(start);
  // The linear part stays as the combination's own record has it, while the keys after the spread
  // replace its number and list of grids.
  result.parseFromDictionary({
    ...result.serializeToDictionary(),
    numgrids: grids.length,
    grids: grids.map((grid) => grid.serializeToDictionary()),
  });
  return result;
}

/**
 * Copying keeps the shared point unchanged. The same array is input and output, so a
 * transformation must read all it needs before overwriting it.
 */
function mapped(transformation: QivWebBaseTransformation, point: number[]): number[] {
  const result = [...point];
  transformation.transformPoint(result, result);
  return result;
}

/**
 * Serves as a fingerprint: equal strings before and after a refused read show that nothing was
 * changed.
 */
function contentOf(transformation: QivWebBaseTransformation): string {
  return transformation.getDescription() + transformation.computeHash();
}

const point = [7, 20, 13];
const turn = linear(1, 2, 3, 0, 0, 90);
const shift = linear(5, 0, 0);
/**
 * Both grids hold the same displacements, spaced 20 and 4 apart along x, so swapping them changes
 * where a point lands.
 */
const wide = bent(20);
const narrow = bent(4);

function chain(...members: QivWebBaseTransformation[]): QivWebTransformationCollection {
  const result = new QivWebTransformationCollection();
  members.forEach((member) => result.addTransformation(member));
  return result;
}

describe("transformations made of others", () => {
  it("apply a combination's last grid first and its linear part last", () => {
    const both = combo(turn, wide, narrow);
    const expected = mapped(turn, mapped(wide, mapped(narrow, point)));
    expect(mapped(both, point)).toEqual(expected);
    // Without this check the two orders might agree at this point, and the one above would say
    // nothing about order.
    expect(mapped(both, point)).not.toEqual(mapped(combo(turn, narrow, wide), point));
    const voxel = [0, 0, 0];
    // The size prepared here is the one that counts: the result is divided by 2, 4 and 5, although
    // the later call passes [1, 1, 1].
    both.optimize([2, 4, 5]);
    both.transformPointToVoxel(point, voxel, [1, 1, 1]);
    expect(voxel).toEqual(expected.map((place, axis) => place / [2, 4, 5][axis]));
    expect(mapped(chain(turn, shift), point)).toEqual(mapped(shift, mapped(turn, point)));
    expect(mapped(chain(), point)).toEqual(point);
  });

  it("reach the nearest member by number", () => {
    const members = chain();
    expect(members.getTransformation(2)).toBeNull();
    // Number 5 in an empty collection lands at place 0, and shift follows at place 1. Reading then
    // clamps: -3 gives the first member and 9 the last.
    members.setTransformation(5, turn);
    members.addTransformation(shift);
    expect([-3, 0, 1, 9].map((i) => members.getTransformation(i))).toEqual([
      turn,
      turn,
      shift,
      shift,
    ]);
    expect(combo(turn).getGridTransformation(0)).toBeNull();
    // Compared by what it does to a point, since the combination built its own grid from a record
    // and does not hold narrow itself.
    expect(mapped(combo(turn, wide, narrow).getGridTransformation(5)!, point)).toEqual(
      mapped(narrow, point),
    );
  });

  it.each([
    { name: "no grid", original: combo(turn), title: "#tamvoMultiComboTransform File\n" },
    { name: "one grid", original: combo(turn, wide), title: "#tamvoNewComboTransform File\n" },
    { name: "two", original: combo(turn, wide, narrow), title: "#tamvoMultiComboTransform File\n" },
    { name: "a bare grid", original: wide, title: "#tamvoBaseGridTransform2 File\n" },
  ])("come back from .grd files with $name", ({ original, title }) => {
    const text = original.serializeToText("x.grd");
    expect(text.startsWith(title)).toBe(true);
    // Starts with another linear part and another grid, so anything left over from them would show
    // in the text below.
    const reread = combo(shift, narrow);
    expect(reread.parseFromText(text, "x.grd")).toBe(true);
    // A bare grid has no linear part, so it comes back as a combination with linear() and its text
    // differs from the one read.
    expect(reread.legacySerialize()).toBe(
      original === wide ? combo(linear(), wide).legacySerialize() : text,
    );
    expect(reread.parseFromText(text.slice(0, text.length / 2), "x.grd")).toBe(false);
  });

  it("come back from documents behind what is there already", () => {
    const original = chain(turn, wide, combo(shift, narrow), chain(shift));
    const reread = chain(shift);
    const record = JSON.parse(original.serializeToJSON());
    // Reading adds to the members already there: 1 + 4 makes 5, the nested chain counting as one,
    // and the old shift still acts first.
    reread.parseFromDictionary(record);
    expect(reread.getNumberOfTransformations()).toBe(5);
    expect(mapped(reread, point)).toEqual(mapped(original, mapped(shift, point)));

    const before = contentOf(reread);
    const [first, ...others] = record.transformations;
    // The first record announces 5 members but holds 4. The other two keep the right count and
    // spoil the last entry, so the good ones before it must not stay behind either.
    for (const wrong of [
      { ...record, numtransformations: 5 },
      { ...record, transformations: [...others, null] },
      { ...record, transformations: [...others, { ...first, qivformat: "QivMatrix" }] },
    ]) {
      expect(() => reread.parseFromDictionary(wrong)).toThrow();
    }
    expect(contentOf(reread)).toBe(before);
  });

  it("add up the differences of their members, and fail where there is none to take", () => {
    const moved = chain(shift, linear(5, 0.004), combo(linear(0, 0.004), wide));
    const other = chain(shift, shift, combo(linear(), wide));
    // Two members differ by 0.004 each, so 0.008 is their sum and not the largest difference. That
    // sum is also what is held against the threshold: 0.004 alone would pass the limit of 0.008
    // below.
    expect(moved.compareWithOther(other).value).toBeCloseTo(0.008, 10);
    expect(moved.compareWithOther(other).testresult).toBe(true);
    expect(moved.compareWithOther(other, "ssd", 0.008).testresult).toBe(false);
    const failed = { testresult: false, value: null };
    // A grid facing a linear member, unequal numbers of grids and unequal numbers of members all
    // leave no difference to take. Two empty chains pass, yet have no value either.
    expect(chain(turn, wide).compareWithOther(chain(turn, turn))).toMatchObject(failed);
    expect(combo(turn, wide).compareWithOther(combo(turn))).toMatchObject(failed);
    expect(chain(turn).compareWithOther(chain())).toMatchObject(failed);
    expect(chain().compareWithOther(chain())).toMatchObject({ testresult: true, value: null });
  });
});

describe("transformations in library memory", () => {
  let library: LibraryModule;
  beforeAll(async () => {
    library = await startLibrary();
  });
  // The counts of blocks and bytes cover the whole library memory, so each test has to start with
  // none in use.
  beforeEach(() => {
    library.call("delete_all_memory");
  });

  // A grid takes 56 bytes plus 12 for each of its 4 * 5 * 6 = 120 points, 1496 in all. The
  // combination needs 108 + 2 * 1496 = 3100, and the chain 20 + 88 + 1496 + 108 + 1496 = 3208.
  it.each([
    { name: "linear", original: turn, empty: new QivWebLinearTransformation(3), bytes: 88 },
    { name: "grid", original: wide, empty: new QivWebGridTransformation(), bytes: 56 + 12 * 120 },
    {
      name: "combination",
      original: combo(turn, wide, narrow),
      empty: combo(shift, wide),
      bytes: 108 + 2 * (56 + 12 * 120),
    },
    {
      name: "chain",
      original: chain(turn, wide, combo(shift, narrow)),
      empty: chain(shift),
      bytes: 20 + 88 + (56 + 12 * 120) + 108 + (56 + 12 * 120),
    },
  ])("a $name crosses both ways", ({ original, empty, bytes }) => {
    const address = original.serializeWasm(library);
    expect(original.getWASMNumberOfBytes()).toBe(bytes);
    // An exact match also shows that no helper block is left behind by the writing.
    expect(library.call("countBytes")).toBe(bytes);
    expect(empty.deserializeWasmAndDelete(library, address)).toBe(1);
    expect(library.call("countBlocks")).toBe(0);
    expect(empty.compareWithOther(original, "maxabs", 1e-6).testresult).toBe(true);
    const expected = mapped(original, point);
    mapped(empty, point).forEach((place, i) => expect(place).toBeCloseTo(expected[i], 4));
  });

  it("tell their kind, their size and the number of their parts", () => {
    for (const [original, kind, count] of [
      [combo(turn, wide, narrow), get_combo_magic_code(library), 2],
      [chain(turn, shift, wide), get_collection_magic_code(library), 3],
    ] as const) {
      const address = original.serializeWasm(library);
      // Of the first five 32-bit numbers, the first is the kind, the fourth the size of the whole
      // block and the fifth the number of parts. Spreading copies them out of library memory.
      const head = [...get_array_view(library, Int32Array, address, 5)];
      expect(head).toEqual([kind, 16, 4, original.getWASMNumberOfBytes(), count]);
      // Nothing reads this block back, so it has to be released by hand.
      release_memory(library, address);
    }
  });

  it("refuse blocks of another kind and stay as they were", () => {
    const samples = [turn, wide, combo(turn, wide), chain(turn)];
    // Each of the four samples is offered the blocks of the other three, which makes twelve
    // refusals.
    for (const reader of samples) {
      const before = contentOf(reader);
      for (const other of samples.filter((sample) => sample !== reader)) {
        expect(reader.deserializeWasmAndDelete(library, other.serializeWasm(library))).toBe(0);
      }
      expect(contentOf(reader)).toBe(before);
    }
    // A collection inside a collection can be written but not read back, and this case throws
    // instead of returning 0.
    const nested = chain(chain()).serializeWasm(library);
    const message = `bad transformation magic code${get_collection_magic_code(library)} can not deserializeWasm`;
    expect(() => chain().deserializeWasmAndDelete(library, nested)).toThrow(message);
    // The block must be released even when reading it throws.
    expect(library.call("countBlocks")).toBe(0);
  });
});
