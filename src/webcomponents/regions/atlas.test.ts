/*
 * Checks how an atlas names places, which images it accepts by size, and whether a header puts an
 * image where the atlas lies. The lookups and the header check use a tiny atlas built in memory,
 * anew for each case, while the size check needs only a JSON list.
 */
import { expect, test } from "vitest";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { Atlas, compareDimensions, readAtlasDescription, readAtlasList } from "./atlas.js";

const stored = {
  labels: {
    filename: "../labels.nii.gz",
    description: "Small Atlas",
    coordinates: { name: "Own Coordinates", offsets: [2, 1, 1] },
    data: [
      { name: "Sides", labels: { 1: "Right", 2: "Left" } as object },
      { name: "" },
      { name: "Heights", labels: { 3: "<b>Top</b>", constructor: "None of these" } },
    ],
  },
};

/** 5 × 4 × 3 voxels of 1 mm, whose right half holds 1 and left half 2. */
function createAtlas(): Atlas {
  const image = new QivWebImage();
  image.createImage({ type: "uchar", dimensions: [5, 4, 3], numframes: 3, orientation: "RAS" });
  // A frame has 60 voxels and a slice 20, with x running fastest. Index 160 is 120 + 2 × 20, so
  // the third frame holds 3 in its top slice alone. The second frame gets no values, since its
  // layer has no name and is skipped.
  image.voxels.forEach((_, i, voxels) => {
    if (i < 60) voxels[i] = i % 5 > 2 ? 1 : 2;
    if (i >= 160) voxels[i] = 3;
  });
  return new Atlas(readAtlasDescription(JSON.stringify(stored)), image);
}

// In the LPS case x and y run against the atlas's RAS, so voxel 4, 1, 2 becomes 4 − 4, 3 − 1, 2 =
// 0, 2, 2. Less the offsets 2, 1, 1 this reads "-2, 1, 1", and x = 0 is in the left half.
test.each([
  { mm: [4, 1, 2], orientation: "RAS", texts: ["2, 0, 1", "Right", "<b>Top</b>"] },
  { mm: [4, 1, 2], orientation: "LPS", texts: ["-2, 1, 1", "Left", "<b>Top</b>"] },
  { mm: [0, 0, 0], orientation: "LAS", texts: ["2, -1, -1", "Right", "None"] },
  // A place between voxels takes the nearest one, and a place outside the atlas the nearest at its
  // border.
  { mm: [2.4, 0.3, 0], orientation: "RAS", texts: ["0.4, -0.7, -1", "Left", "None"] },
  { mm: [2.6, 9, -3], orientation: "RAS", texts: ["0.6, 2, -1", "Right", "None"] },
])("an atlas tells of $mm in an $orientation image", ({ mm, orientation, texts }) => {
  const { coords, data } = createAtlas().query(mm, orientation);
  // The answer repeats the place as asked, even where the lookup was clamped to the border.
  expect(coords).toEqual(mm);
  expect(data.map(({ name }) => name)).toEqual(["Own Coordinates", "Sides", "Heights"]);
  expect(data.map(({ desc }) => desc)).toEqual(texts);
});

test("an atlas fits images of its own extent, whatever their voxels", () => {
  const text = JSON.stringify({
    humanmni: { filename: "humanmni.json", dimensions: [181, 217, 181], spacing: [1, 1, 1] },
    broken: { filename: "broken.json", dimensions: [1, 2] },
  });
  const [atlas, ...others] = readAtlasList(text);
  expect(others).toEqual([]);
  const fits = (dimensions: number[], size: number) =>
    compareDimensions({ dimensions, spacing: [size, size, size] }, atlas);
  // Extents may differ by 2 mm here: 91 × 2 = 182 passes against 181, but 220 against 217 doesn't.
  expect([
    fits([181, 217, 181], 1),
    fits([91, 109, 91], 2),
    fits([181, 220, 181], 1),
    fits([91, 109, 91], 1),
  ]).toEqual([true, true, false, false]);
});

test("an image of the atlas's size is only trusted where its header puts it there", () => {
  const atlas = createAtlas();
  const fits = (orientation: "RAS" | "LPS", fields: object) => {
    const image = new QivWebImage();
    image.createImage({ dimensions: [5, 4, 3], orientation });
    Object.assign(image.getHeader().struct, fields);
    return atlas.isBelow(image);
  };
  // The LPS rows start at x = 4 and y = 3 and run backwards, so they cover the atlas's own box. A
  // shift of 3 voxels exceeds the tolerance of 2.
  expect([
    fits("RAS", {}),
    fits("LPS", { srow_x: [-1, 0, 0, 4], srow_y: [0, -1, 0, 3] }),
    fits("RAS", { srow_x: [1, 0, 0, 3] }),
    fits("RAS", { sform_code: 0 }),
  ]).toEqual([true, true, false, false]);
});
