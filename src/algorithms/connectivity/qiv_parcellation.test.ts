/*
 * Checks the way of a node file from its text to the sorted circle, the search for nodes on the
 * canvas and in the brain, and the making of node files from an atlas. The helpers build the text
 * in memory, load it into a new parcellation and collect the errors, so no test depends on
 * another. Results are mainly compared by file index, because loading changes the order of the
 * nodes. The canvas searches need a drawing first, since only drawing gives the dots their places.
 */
import { expect, test } from "vitest";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { QivParcellation } from "./qiv_parcellation.js";

/** The lobes of ten nodes in the order of their file. All have the same network and area. */
const lobes = [11, 2, 1, 1, 12, 2, 11, 3, 12, 2];

/**
 * Builds the JSON form with one node for each row of codes, at places that differ by node. The
 * entries of `changes` come last and so replace the regular ones, which lets a test break one
 * field and leave the rest valid.
 */
function nodeFile(codes: number[][], changes: object = {}): string {
  const rois = codes.map((attr, i) => ({ x: 10 * i, y: -i, z: 0.5, attr }));
  const counts = { numpoints: String(rois.length), numattr: "4" };
  return JSON.stringify({
    ...{ qivformat: "Parcellation", ...counts, description: "Ten", rois },
    ...changes,
  });
}

/**
 * Loads into a fresh parcellation and returns it with its errors. The ending of `name` chooses the
 * parser: "txt" means the older form, and other endings mean JSON.
 */
function load(text: string, name = "ten.parc"): [QivParcellation, string[]] {
  const errors: string[] = [];
  const parcellation = new QivParcellation();
  parcellation.loadrois(text, name, (message) => errors.push(message));
  return [parcellation, errors];
}

const ten = nodeFile(lobes.map((lobe) => [lobe, 0, 1, 4]));

test("nodes stand on the circle by lobe, the right half of the brain first", () => {
  const [nodes] = load(ten);
  // Within a lobe all codes are equal here, so the file index decides. Lobe 1 gives 2 and 3, lobe
  // 2 gives 1, 5 and 9, and the lobes from 11 on follow those of the right half.
  expect(nodes.rois.map(({ index }) => index)).toEqual([2, 3, 1, 5, 9, 7, 0, 6, 4, 8]);
  expect(nodes.indexmap.map((position) => nodes.rois[position].index)).toEqual(
    lobes.map((_, index) => index),
  );
  // Six nodes have lobes below 11 and take positions 0 to 5, so the other half runs from 6 to 9.
  expect([nodes.midpoint, nodes.maxpoint]).toEqual([5, 9]);
  expect(nodes.lobeStats[2]).toEqual([2, 4, 3]);
  expect(nodes.lobeStats[4]).toEqual([-1, -1, -1]);

  // The text is written in file order, so loading it must sort the nodes again to reach the same
  // circle.
  const [again] = load(nodes.serialize());
  expect(again.rois).toEqual(nodes.rois);
});

test("the older form gives the same nodes", () => {
  const lines = lobes.map((lobe, i) => `${10 * i} ${i ? -i : 0} 0.5 ${lobe} 0 1 4`);
  const text = ["#MapFile", "10 nodes", "4", "heading", ...lines, "", "Ten"].join("\r\n");
  const [nodes] = load(text, "ten.txt");
  expect(nodes.getNodesInFileOrder()).toEqual(load(ten)[0].getNodesInFileOrder());
  expect(nodes.description).toBe("Ten");
  // The header still announces ten nodes, but only nine lines follow.
  const short = lines.slice(0, 9);
  const [, errors] = load(["#MapFile", "10", "4", "", ...short].join("\n"), "ten.txt");
  expect(errors).toEqual(["ten.txt file is too short"]);
});

// Each row spoils one thing. The lobe code 1e9 matters because the lobe table gets a row for each
// number up to the highest code.
test.each([
  ["{", "not a valid JSON File"],
  ["null", "not a valid JSON File"],
  [nodeFile([], { qivformat: "Other" }), "qivformat does not equal"],
  [nodeFile([[1, 0, 0, 0]], { numpoints: 1e9 }), "announces 1000000000 nodes, and holds 1"],
  [nodeFile([[1, 0], [2, 0]]), "announces 4 codes a node"], // prettier-ignore
  [nodeFile([[1, 0, 0, 0], [1e9, 0, 0, 0]]), "no valid place and codes for node 2"], // prettier-ignore
  [nodeFile([[1, 0, 0, 0]]), "fewer than two nodes"],
])("%s is refused", (text, reason) => {
  const [nodes, errors] = load(text);
  expect(errors).toEqual([expect.stringContaining(reason)]);
  expect(nodes.rois).toEqual([]);
});

test("what only scripts take for a number is no place, code or count", () => {
  for (const value of ["null", '""', "[]", "true"]) {
    // Only the first match is replaced, and both matches belong to the node with index 1, which
    // the message counts as node 2. `Number` would turn these four values into 0, 0, 0 and 1.
    for (const text of [
      ten.replace('"y":-1,', `"y":${value},`),
      ten.replace("[2,0,", `[2,${value},`),
    ]) {
      expect(load(text)[1], value).toEqual(["ten.parc has no valid place and codes for node 2"]);
    }
  }
  const [, errors] = load(ten.replace('"numattr":"4"', '"numattr":true'));
  expect(errors).toEqual(["ten.parc announces true codes a node, and holds 4"]);
});

/** A drawing context that only knows its canvas and ignores all drawing. */
function contextOf(width: number, height: number): CanvasRenderingContext2D {
  const known = { canvas: { width, height }, getTransform: () => ({ a: 1, d: 1 }) };
  // Other names read as functions that do nothing. The `set` trap must return true, or assignments
  // such as that of `fillStyle` would throw in a module.
  return new Proxy({} as CanvasRenderingContext2D, {
    get: (_, name) => known[name as keyof typeof known] ?? (() => {}),
    set: () => true,
  });
}

test("the right half of the brain is drawn at the left, and each dot is found where it is", () => {
  const [nodes] = load(ten);
  const context = contextOf(710, 472);
  nodes.setViewport(0, 0, 1, 1);
  // Drawing fits the circle to the viewport and stores the place and angle of each dot, which
  // `findPoint` then compares.
  nodes.drawCircles(context);
  expect(nodes.scalefactor).toBeCloseTo(388 / 400);
  for (const { attr, cx, cy, index } of nodes.rois) {
    expect(cx < 355).toBe(attr[0] < 11);
    expect(nodes.findPoint(cx, cy, context)).toBe(index);
  }
  expect(nodes.findPoint(355, 5, context)).toBe(-1);
  // The middle one of three nodes lies exactly at the side, where angles begin again at 0.
  const [six] = load(nodeFile([1, 1, 1, 11, 11, 11].map((lobe) => [lobe, 0, 0, 0])));
  six.drawCircles(context);
  const { cx, cy } = six.rois[1];
  // A pixel above the dot has an angle just below 0, and a pixel below it one just above 0. Both
  // must count as close to the node's own angle.
  expect([-1, 0, 1].map((dy) => six.findPoint(cx, cy + dy, context))).toEqual([1, 1, 1]);
});

test("a place in the brain belongs to the nearest node within a centimetre", () => {
  const [nodes] = load(ten);
  // Node 3 at (30, -3, 0.5) is about 4 mm away and node 4 about 6 mm. The second point is 11.5 mm
  // from node 3, beyond the limit of 10.
  expect(nodes.findMNIPoint(34, -3, 0)).toBe(3);
  expect(nodes.findMNIPoint(30, -3, 12)).toBe(-1);
});

/** An image on the template's grid in which only a few voxels are set. */
function gridImage(frames: number, values: [voxel: number[], codes: number[]][]): QivWebImage {
  const image = new QivWebImage();
  image.createImage({
    type: "short",
    dimensions: [181, 217, 181],
    numframes: frames,
    spacing: [1, 1, 1],
  });
  // The index runs fastest along x and slowest over the frames, so the codes of one voxel lie a
  // whole volume apart.
  const data = image.getImageData()!;
  for (const [[i, j, k], codes] of values) {
    codes.forEach((code, frame) => {
      data[i + 181 * (j + 217 * (k + 181 * frame))] = code;
    });
  }
  return image;
}

test("regions and points get their codes from the atlas", () => {
  const atlas = gridImage(4, [
    [[90, 126, 72], [9, 1, 10, 50]], // prettier-ignore
    [[91, 126, 72], [9, 1, 10, 50]], // prettier-ignore
    [[92, 126, 72], [2, 1, 1, 4]], // prettier-ignore
    [[60, 100, 80], [14, 2, 1, 7]], // prettier-ignore
  ]);
  // The labels 2, 5 and 7 leave gaps, and only labels that occur become nodes. Region 2 has its
  // middle at x index 91, which is 1 mm, and two of its three voxels carry the codes expected for
  // it.
  const labels = gridImage(1, [
    [[90, 126, 72], [2]],
    [[91, 126, 72], [2]],
    [[92, 126, 72], [2]],
    [[60, 100, 80], [5]],
    [[58, 100, 80], [7]],
  ]);
  const maker = new QivParcellation();
  const fromImage = JSON.parse(maker.createParcellationFromImage(labels, atlas, "Mine"));
  expect(fromImage).toMatchObject({ numpoints: 3, numattr: 4, description: "Mine" });
  expect(fromImage.rois).toEqual([
    { x: 1, y: 0, z: 0, attr: [9, 1, 10, 50] },
    { x: -30, y: -26, z: 8, attr: [14, 2, 1, 7] },
    // This node lies outside all lobes, so it gets its neighbour's codes.
    { x: -32, y: -26, z: 8, attr: [14, 2, 1, 7] },
  ]);

  // The heading is skipped, and commas and blanks both separate numbers. The node keeps x = -30.2,
  // though its codes come from the voxel at -30.
  const text = "# x y z\n0, 0, 0\n-30.2 -26 8\n";
  const fromText = JSON.parse(maker.createParcellationFromText(text, "p.txt", atlas, ""));
  expect(fromText.description).toBe("unknown");
  expect(fromText.rois).toEqual([
    { x: 0, y: 0, z: 0, attr: [9, 1, 10, 50] },
    { x: -30.2, y: -26, z: 8, attr: [14, 2, 1, 7] },
  ]);
  expect(() => maker.createParcellationFromText("a b c", "p.txt", atlas, "")).toThrow(
    "no three numbers in point 1",
  );
});
