/*
 * Checks how nodes, matrices and line sets depend on one another in `ConnectivityData`. Before
 * each test a fresh object takes three nodes and then both matrices, so a test can add line sets
 * at once and change the shared `data` freely. Where a call must change nothing or bring
 * everything back, whole states are compared.
 */
import { beforeEach, expect, test } from "vitest";
import { ConnectivityData } from "./connectivitydata.js";
import { defaultParameters } from "./connectivityparameters.js";
import { createLineSet } from "./linesets.js";

/** Three nodes in a row, of which the second one is in the left half of the brain. */
const nodes = {
  filename: "three.parc",
  text: JSON.stringify({
    qivformat: "Parcellation",
    numpoints: 3,
    numattr: 4,
    description: "Three",
    rois: [1, 11, 1].map((lobe, i) => ({ x: 10 * i, y: 0, z: 0, attr: [lobe, 0, 1, 4] })),
  }),
};
/**
 * The two matrices join different pairs, 0 with 1 here and 0 with 2 below, so a pair in a result
 * tells which matrix it came from.
 */
const positive = { filename: "p.csv", text: "0,1,0\n1,0,0\n0,0,0" };
const negative = { filename: "n.csv", text: "0,0,0.5\n0,0,0\n0.5,0,0" };
/**
 * `node` counts from 1, but the pairs in the results count from 0: `linesOf(1)` gives [0, 1] and
 * [0, 2].
 */
const linesOf = (node: number) =>
  createLineSet({ ...defaultParameters, mode: "Single Node", node, linestodraw: "Both" });

let data: ConnectivityData;
const shownNodes = () => data.lines.getAll().map(({ node }) => node);

beforeEach(() => {
  data = new ConnectivityData();
  // Nodes come first, because a matrix is checked against their number. The positive matrix
  // precedes the negative one, whose file entry it would reset.
  data.takeNodes(nodes);
  data.takeMatrix(0, positive);
  data.takeMatrix(1, negative);
});

test("what doesn't fit is refused, and changes nothing", () => {
  data.lines.add(linesOf(1));
  const before = data.getState();
  const small = { filename: "small.csv", text: "0,1\n1,0" };
  expect(() => data.takeMatrix(0, small)).toThrow("Matrix has 2 rows, while parcellation has 3");
  expect(() => data.takeMatrix(1, { ...small, text: "0,1\n1" })).toThrow("not square");
  expect(() => data.takeNodes({ filename: "x.parc", text: "{}" })).toThrow("Bad JSON File x.parc");
  expect(data.getState()).toEqual(before);
  expect(() => new ConnectivityData().takeMatrix(0, positive)).toThrow("Load parcellation before");
});

test("a line set joins its node with others, each sign in its own list", () => {
  data.lines.add(linesOf(1));
  data.lines.add({ ...linesOf(1), linestodraw: "Negative" });
  expect(data.getConnections()).toMatchObject([
    { positive: [[0, 1]], negative: [[0, 2]] },
    { positive: [], negative: [[0, 2]] },
  ]);
});

test("line sets are taken back as far as the first one, and brought again", () => {
  for (const node of [1, 2, 3]) data.lines.add(linesOf(node));
  // The third call gives false, because the first set has no earlier one to go back to.
  expect([data.lines.undo(), data.lines.undo(), data.lines.undo()]).toEqual([true, true, false]);
  expect(shownNodes()).toEqual([1]);
  data.lines.redo();
  data.lines.redo();
  expect(shownNodes()).toEqual([1, 2, 3]);
  data.lines.clear();
  data.lines.undo();
  expect(shownNodes()).toEqual([1, 2, 3]);
  // A new matrix drops the line sets together with their history, so nothing is left to undo.
  data.takeMatrix(0, positive);
  expect([data.lines.undo(), shownNodes()]).toEqual([false, []]);
});

test("a state whose matrix is of another size is refused before it is unpacked", () => {
  const state = data.getState();
  // The text in `matrix` is no packed data. The error about the size shows that the dimensions are
  // compared first.
  const matrix = JSON.stringify({ dimensions: [30_000, 30_000], matrix: "never read" });
  const bad = { ...state, posmatrix: { matrix, info: ["p.csv", 3] } };
  expect(() => data.restore(bad)).toThrow("does not fit the 3 nodes");
  expect(data.getState()).toEqual(state);
});

test("a state brings everything back", () => {
  data.lines.add(linesOf(2));
  const state = JSON.parse(JSON.stringify(data.getState()));
  const restored = new ConnectivityData();
  restored.restore(state);
  expect(restored.getState()).toEqual(state);
});
