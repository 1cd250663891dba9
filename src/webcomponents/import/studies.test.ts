/*
 * Checks how a list of paths becomes a tree, how a study is read from JSON, how trees are compared
 * and how names turn into labels. One list and its expected tree serve for building, reading and
 * comparing, so a change to either affects several tests. The last two tests stand apart: one
 * sends a point through combined matrices, the other writes a set-up and reads it again.
 */
import { describe, expect, it } from "vitest";
import { guessLabel } from "./imagekinds.js";
import { QivWebLinearTransformation } from "../../dataobjects/qivweb_lineartransformation.js";
import { combineLinear } from "../../dataobjects/transformationchain.js";
import { compositions, formatSetup, readSetup } from "./misacsetup.js";
import {
  asStudyFile,
  describeTree,
  formatSize,
  parseDate,
  readStudy,
  treeOfFiles,
} from "./studytree.js";

describe("the tree of a study", () => {
  const files = ["/data/a/t1.nii.gz", "/data/a/t2.nii", "/data/b/notes.txt", "/data/c.nii.gz"];
  const tree = [
    {
      text: "a",
      type: "directory",
      children: [
        { text: "t1.nii.gz", type: "picture" },
        { text: "t2.nii", type: "picture" },
      ],
    },
    { text: "b", type: "directory", children: [{ text: "notes.txt", type: "file" }] },
    { text: "c.nii.gz", type: "picture" },
  ];

  it("is made of names, or read from a file", () => {
    expect(treeOfFiles(files, "/data")).toEqual(tree);
    // Both forms must give one result: readStudy uses objects as nodes, but sends a list of
    // strings through treeOfFiles first. toEqual ignores undefined keys, which readNode leaves
    // where a tag or children are missing.
    for (const contents of [tree, files]) {
      const study = readStudy(JSON.stringify({ baseDirectory: "/data", contents }));
      expect(study).toEqual({ baseDirectory: "/data", contents: tree });
    }
  });

  it("is there at once for a folder of very many files", () => {
    const many = Array.from({ length: 50_000 }, (_, i) => `/data/a/${i}.nii.gz`);
    const start = performance.now();
    expect(treeOfFiles(many, "/data")[0].children).toHaveLength(many.length);
    // Comparing each file with all earlier ones would take half a minute.
    expect(performance.now() - start).toBeLessThan(3000);
  });

  it.each([
    ["another order", ["c.nii.gz", "a/t2.nii", "a/t1.nii.gz", "b/notes.txt"], "image", true],
    ["another folder", ["c.nii.gz", "b/t2.nii", "a/t1.nii.gz", "b/notes.txt"], "image", false],
    ["a tag", ["c.nii.gz", "a/t2.nii", "a/t1.nii.gz", "b/notes.txt"], "rest", false],
  ])("is the same or not with %s", (_change, names, tag, isSame) => {
    const changed = treeOfFiles(names, "");
    // Each row starts with c.nii.gz and treeOfFiles keeps that order, so this picture gets the
    // tag. With "rest", its line in describeTree ends in "/rest" instead of the default "/image".
    changed[0].tag = tag;
    expect(describeTree(changed) === describeTree(tree)).toBe(isSame);
  });

  // readNode calls itself for children, so deeper names are checked too. A list of paths is
  // checked once it is a tree: "/data/../../etc/passwd" loses "/data" and leaves a folder named
  // "..", which is refused.
  it.each([
    { baseDirectory: "/data", contents: [{ text: ".." }] },
    { baseDirectory: "/data", contents: [{ text: "a", children: [{ text: "b/../../c" }] }] },
    { baseDirectory: "/data", contents: [{ text: "a&&b" }] },
    { baseDirectory: "/data/../etc", contents: [] },
    { baseDirectory: "/data", contents: ["/data/../../etc/passwd"] },
    { baseDirectory: "/data" },
  ])("is refused when its names lead elsewhere: %j", (study) => {
    expect(() => readStudy(JSON.stringify(study))).toThrow();
  });

  it("has names for its files and sizes", () => {
    expect(parseDate(new Date(2019, 2, 5, 9, 4, 3))).toBe("2019-3-05T09_04_03");
    const names = ["/a.b/study1", "x.STUDY", "x.study", "a.json", "a.nii.gz", "C:\\d.e\\f"];
    const expected = ["/a.b/study1.study", "x.STUDY", "x.study", "a.study", "a.study.gz"];
    expect(names.map(asStudyFile)).toEqual([...expected, "C:\\d.e\\f.study"]);
    // KB is the smallest unit, so 999 bytes are 0.999KB and round to 1KB. 2.36e9 bytes round to
    // one decimal, 2.4GB.
    expect([4100, 12e6, 2.36e9, 999].map(formatSize)).toEqual(["4.1KB", "12MB", "2.4GB", "1KB"]);
  });
});

// Two pairs of rows differ by one in a single number, which fixes the limits: 200 against 199 in
// the first place, 128 against 127 in the third.
it.each([
  ["5_EPI_FLASH_1", "EPI"],
  ["FLASH_1", "None"],
  ["5_FLASH_1 (200,200,1,1,1)", "Angio"],
  ["5_FLASH_1 (199,200,1,1,1)", "AngioAnatomical"],
  ["5_MSME_1 (256,256,127,1,1)", "2DAnatomical"],
  ["5_MSME_1 (256,256,128,1,1)", "3DAnatomical"],
  ["5_MSME_1", "3DAnatomical"],
])("takes %s for %s", (name, label) => {
  expect(guessLabel(name)).toBe(label);
});

it("leads a point through all transformations of a composition", () => {
  // Turns and moves: in the wrong order they lead elsewhere.
  const toConv = [[0, -1, 0, 5], [1, 0, 0, 0], [0, 0, 1, 0], [0, 0, 0, 1]]; // prettier-ignore
  const toFunctional = [[1, 0, 0, 0], [0, 0, -1, 2], [0, 1, 0, 0], [0, 0, 0, 1]]; // prettier-ignore
  const toAngio = [[1, 0, 0, 10], [0, 1, 0, 0], [0, 0, 1, 0], [0, 0, 0, 1]]; // prettier-ignore
  const known: Record<string, number[][]> = {
    Anat2Conv: toConv,
    Conv2fMRI: toFunctional,
    Anat2Angio: toAngio,
    Angio2RotOptical: toConv,
    RotOptical2Optical: toFunctional,
  };
  const map = (matrix: number[][], point: number[]) =>
    matrix.slice(0, 3).map((row) => row[0] * point[0] + row[1] * point[1] + row[2] * point[2] + row[3]); // prettier-ignore
  const anatomical = [1, 2, 3];
  // [1, 2, 3] becomes [3, 1, 3] by toConv and then [3, -1, 1] by toFunctional. The other order
  // would give [6, 1, 2].
  const functional = map(toFunctional, map(toConv, anatomical));
  // The starts are chosen so that each composition ends at the same point. Angio2fMRI starts at
  // [11, 2, 3] and so has to undo toAngio. A new composition needs an entry here, or map fails on
  // an undefined point.
  const starts: Record<string, number[]> = {
    Angio2fMRI: map(toAngio, anatomical),
    "3D2fMRI": anatomical,
    Angio2Optical: anatomical,
  };
  for (const composition of compositions) {
    const parts = composition.needs.map((name) => {
      const part = new QivWebLinearTransformation();
      part.setMatrix(known[name]);
      return part;
    });
    const matrix = combineLinear(composition.steps(...parts)).getMatrix();
    // toEqual compares numbers exactly, so tiny floating-point errors are rounded away first.
    const end = map(matrix, starts[composition.slot]).map((value) => Math.round(value * 1e6) / 1e6);
    expect(end, composition.slot).toEqual(functional);
  }
});

it("keeps the files of a set-up", () => {
  const files = readSetup(JSON.parse(formatSetup({ Angio: "/a.nii.gz", Ref2Anat: "/b.matr" })));
  // Only two files went in, so slots without a file are listed too. Adding a slot changes this
  // number.
  expect(Object.keys(files)).toHaveLength(22);
  expect(files).toMatchObject({ Angio: "/a.nii.gz", Ref2Anat: "/b.matr", Optical: "" });
  expect(() => readSetup({ setup: { images: {} } })).toThrow("transforms");
});
