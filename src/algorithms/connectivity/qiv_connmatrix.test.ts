/*
 * Feeds small matrices through ConnMatrix and compares degrees, line pairs and 3D geometry with
 * fixed numbers. Text enters through read, which stores the matrix and computes the degrees.
 * createFlagMatrix then marks nodes, and createLinePairs depends on those marks, whereas
 * draw3DLines takes its pairs directly and needs just the degrees. The parcellation is loaded once
 * and shared, while the matrix and the collected errors are new for each test.
 */
import { beforeEach, expect, test } from "vitest";
import { QivWebMatrix } from "../../dataobjects/qivweb_matrix.js";
import { ConnMatrix } from "./qiv_connmatrix.js";
import { QivParcellation } from "./qiv_parcellation.js";

/** Four nodes whose order on the circle differs from that of their file. */
const parcellation = new QivParcellation();
// The first number in attr decides the half of the brain: 14 and 11 reach the limit of 11 and
// count as left, 4 and 1 as right.
parcellation.loadrois(
  JSON.stringify({
    qivformat: "Parcellation",
    numpoints: 4,
    numattr: 4,
    rois: [
      { x: -30, y: 0, z: 0, attr: [14, 0, 5, 7] },
      { x: 30, y: 0, z: 10, attr: [4, 0, 5, 7] },
      { x: 30, y: 20, z: 0, attr: [1, 0, 8, 9] },
      { x: -30, y: 20, z: 0, attr: [11, 0, 8, 9] },
    ],
  }),
  "four.parc",
  (message) => {
    throw new Error(message);
  },
);

/**
 * Reading this gives 4 rows, so neither the heading nor the line after the blank one counts.
 */
const positive = "Name\n0 2 0 0\n2 0 1 0\n0 1 0 0.5\n0 0 0.5 0\n\n9 9 9 9";
const negative = "0,0,0,0.2\n0,0,0,0\n0,0,0,0\n0.2,0,0,0";

let matrix: ConnMatrix;
let errors: string[];
const read = (text: string, mode: number) =>
  matrix.parsematrix(text, mode, "m.txt", (message) => errors.push(message));

beforeEach(() => {
  matrix = new ConnMatrix();
  matrix.offset = 10;
  errors = [];
});

test("matrices are read, and refused, one after the other", () => {
  expect(read(negative, 1)).toBe(0);
  expect(read(positive, 0)).toBe(4);
  expect(read("1 2\n3 4", 1)).toBe(0);
  expect(matrix.hasnegMatrix).toBe(false);
  expect(read(negative, 1)).toBe(4);
  // Node 0 has degrees 2 and 0.2, hence the sum 2.2 and the difference 1.8.
  expect(matrix.statMatrix![0]).toEqual([2, 0.2, 2.2, 1.8]);
  expect([matrix.maxsum, matrix.maxsumnode]).toEqual([3, 1]);
  expect(read("1 2 3\n4 5 6", 0)).toBe(0);
  expect(read('1 "2"\n3 4O', 0)).toBe(0);
  // The two refused reads leave the earlier negative matrix in place, because setMatrices runs
  // after the checks have passed.
  expect(matrix.hasnegMatrix).toBe(true);
  expect(read(positive, 0)).toBe(4);
  expect(matrix.hasnegMatrix).toBe(false);
  expect(errors).toEqual([
    "Read Positive Matrix first before reading negative matrix",
    "Negative matrix read 2,2 has differnt dimensions from positive matrix 4,4",
    expect.stringContaining("not square"),
    'Row 2 of m.txt holds "4O", which is not a number.',
    "Reading a new positive matrix clears the old negative matrix from memory",
  ]);
});

test("a matrix that a module has saved is read, and values below 0 are told of", () => {
  const correlations = new QivWebMatrix("matrix", [
    [0, 0.5, -0.25],
    [0.5, 0, 0],
    [-0.25, 0, 0],
  ]);
  expect(read(correlations.serializeToText("cor.qivmatr"), 0)).toBe(3);
  // Degrees add absolute values, so the first row gives 0.5 + 0.25 = 0.75.
  expect(matrix.statMatrix!.map(([positive]) => positive)).toEqual([0.75, 0.5, 0.25]);
  const column = new QivWebMatrix("matrix", [[1], [2]]);
  expect(read(column.serializeToJSON(), 0)).toBe(0);
  expect(read('{"qivformat": "QivImage"}', 0)).toBe(0);
  expect(errors).toEqual([
    "m.txt has negative values, which are drawn as positive connections.",
    "Cannot parse matrix from m.txt as it is not square 2*1",
    "m.txt does not hold a matrix",
  ]);
});

test("what is no number joins nothing", () => {
  read("0 NaN\nNaN 0", 0);
  expect(matrix.statMatrix).toEqual([
    [0, 0, 0, 0],
    [0, 0, 0, 0],
  ]);
  // A node must exceed the running maximum, which starts at 0, so degrees of 0 leave the index at
  // -1.
  expect(matrix.maxsumnode).toBe(-1);
});

/** For each mode, value, attribute and threshold: the expected positive and negative pairs. */
test.each([
  [
    "a node",
    1,
    1,
    0,
    10,
    [
      [0, 1],
      [1, 2],
    ],
    [],
  ],
  ["one lobe", 2, 14, 0, 0, [[0, 1]], [[0, 3]]],
  [
    "one network",
    2,
    8,
    2,
    0,
    [
      [1, 2],
      [2, 3],
    ],
    [[0, 3]],
  ],
  [
    "the second label stands for the area",
    2,
    9,
    1,
    0,
    [
      [1, 2],
      [2, 3],
    ],
    [[0, 3]],
  ],
  [
    "all above the largest degree: those with it",
    0,
    -1,
    0,
    99,
    [
      [0, 1],
      [1, 2],
    ],
    [],
  ],
])("lines of %s", (_, mode, value, attribute, threshold, expectedPositive, expectedNegative) => {
  // prettier-ignore
  read(positive, 0);
  read(negative, 1);
  expect(matrix.createFlagMatrix(parcellation, mode, value, attribute, threshold)).toBe(1);
  // A pair needs flags that add up to more than 2, so one end must be selected and the other at
  // least connected. For one network, nodes 1 and 3 reach 1 + 2 = 3, but their value 0 is below
  // 0.1 and drops them.
  expect(matrix.createLinePairs(0, 0.1)).toEqual(expectedPositive);
  expect(matrix.createLinePairs(1, 0.1)).toEqual(expectedNegative);
});

test("in 3D the left half of the brain stands at larger x, and busy nodes are larger", () => {
  read(positive, 0);
  const {
    positive: lines,
    negative: none,
    spheres,
  } = matrix.draw3DLines(parcellation, [[0, 1]], []);
  // Node 0 at x = -30 is mirrored and moved by the offset: 90 + 30 + 10 = 130. Node 1 gets 90 - 30
  // - 10 = 50.
  expect([...lines!.vertices]).toEqual([130, 126, 72, 50, 126, 82]);
  expect(none).toBeNull();
  const shown = spheres.filter(({ positions }) => positions.length > 0);
  // Groups for the right half come first, whatever the order in the pair. Node 1 has the largest
  // sum, 3, so its scale is 2 * 3 / (3 / 4) = 8.
  expect(shown).toEqual([
    { ispositive: true, isRight: true, positions: [[50, 126, 82]], scales: [8] },
    { ispositive: true, isRight: false, positions: [[130, 126, 72]], scales: [16 / 3] },
  ]);
});

test("more lines than 16 bits can count keep their corners apart", () => {
  read(positive, 0);
  const pairs = Array.from({ length: 33_000 }, (): [number, number] => [0, 1]);
  const { indices } = matrix.draw3DLines(parcellation, pairs, []).positive!;
  // The 33,000 pairs have 66,000 ends; in 16 bits this last index would wrap to 463.
  expect(indices[65_999]).toBe(65_999);
});
