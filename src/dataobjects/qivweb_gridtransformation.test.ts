/*
 * Tests a grid of control points as a mapping of points, as a document or .grd text, and as the
 * unknown in a fit to a displacement field. The first group shares one filled grid. Its refusal
 * tests compare the grid's text before and after, because a refused input must not change it. The
 * second group shares an image whose voxels hold their own index, so a value in a grid tells which
 * voxel it came from.
 */
import { gzipSync } from "fflate";
import { describe, expect, it } from "vitest";
import { QivWebGridTransformation } from "./qivweb_gridtransformation.js";
import { QivWebImage } from "./qivweb_image.js";

/** Fills a grid with irregular displacements between -5 and 5 mm. */
function fill(grid: QivWebGridTransformation): QivWebGridTransformation {
  // 7919 % 101 is 41, so the remainders run 0, 41, 82, 22 and give -5, -0.9, 3.2, -2.8. As 101 is
  // prime, no value repeats within 101 elements.
  grid.getDisplacementField().forEach((_, e, field) => (field[e] = (((e * 7919) % 101) - 50) / 10));
  return grid;
}

function displacement(grid: QivWebGridTransformation, point: number[]): number[] {
  const result = [0, 0, 0];
  grid.computeDisplacement(point, result);
  return result;
}

describe("a grid transformation", () => {
  // The control points span -4 to 36, 2 to 62 and 1 to 49 mm. There are 5 * 6 * 7 = 210 of them,
  // so the field holds 630 values: first all x displacements, then all y, then all z.
  const grid = fill(new QivWebGridTransformation([5, 6, 7], [10, 12, 8], [-4, 2, 1]));

  // Expected displacements: SciPy's basis splines over the same control points.
  it.each([
    { point: [13.7, 31.2, 22.9], expected: [-1.136493, -0.174856, 1.636426] },
    { point: [6, 14, 9], expected: [-0.015741, 0.894444, -1.094444] },
    { point: [35.9, 61.5, 48.6], expected: [2.392243, -1.859894, -0.973248] },
    { point: [-3.9, 2.1, 1.2], expected: [-3.921644, -1.42165, 0.767086] },
  ])("moves $point along a cubic B-spline", ({ point, expected }) => {
    displacement(grid, point).forEach((value, i) => expect(value).toBeCloseTo(expected[i], 5));
    // One array serves as input and output, which the combined transformation relies on when it
    // chains its grids.
    const inPlace = [...point];
    grid.transformPoint(inPlace, inPlace);
    inPlace.forEach((value, i) => expect(value - point[i]).toBeCloseTo(expected[i], 5));
  });

  it("can go straight from one control point to the next, and repeats the border's beyond", () => {
    const linear = fill(
      new QivWebGridTransformation([5, 6, 7], [10, 12, 8], [-4, 2, 1], false, true),
    );
    // The point [6, 50, 17] is control point (1, 4, 2), at element 1 + 5 * 4 + 30 * 2 = 81, the
    // same number as this sum. Element 82 is its neighbor along x.
    const [atPoint, next] = [6 + 5 * 3 + 30 * 2, 7 + 5 * 3 + 30 * 2];
    const field = linear.getDisplacementField();
    expect(displacement(linear, [6, 50, 17])[0]).toBeCloseTo(field[atPoint], 5);
    // 8.5 mm lies a quarter of the 10 mm spacing beyond the control point at 6 mm, hence the
    // weights 0.75 and 0.25.
    expect(displacement(linear, [8.5, 50, 17])[0]).toBeCloseTo(
      0.75 * field[atPoint] + 0.25 * field[next],
      5,
    );
    // Far outside, the last control point counts: element 209 of each component, and the
    // components are 210 elements apart.
    const corner = displacement(linear, [999, 999, 999]);
    [209, 419, 629].forEach((e, c) => expect(corner[c]).toBeCloseTo(field[e], 4));
  });

  it("comes back whole from documents and with four decimals from .grd files", () => {
    grid.setFilename("some.json");
    const reread = new QivWebGridTransformation();
    expect(reread.parseFromText(grid.serializeToText("x.json"), "x.json")).toBe(true);
    expect(reread.getGridInfo()).toEqual(grid.getGridInfo());
    expect(reread.getDisplacementField()).toEqual(grid.getDisplacementField());
    // The name comes from the document, not from the x.json given to parseFromText.
    expect(reread.getFilename()).toBe("some.json");

    const linear = new QivWebGridTransformation([4, 5, 6], [1.25, 2, 3], [0, -1, 7], false, true);
    // Too small for four decimals. The text keeps the sign, as -0.0000, and the reader has to cope
    // with it. Element 3 is the x displacement of point 3.
    fill(linear).getDisplacementField()[3] = -0.00001;
    const text = linear.serializeToText("x.grd");
    // Ten head lines, 4 * 5 * 6 = 120 points, and the empty text after the last line break.
    expect(text.split("\n")).toHaveLength(10 + 120 + 1);
    expect(text).toContain("\n3 -0.0000 ");
    // The 1 is the line where the grid starts, after the added first line. The line ends are
    // changed to those of Windows.
    expect(reread.legacyParseFromText(`before\n${text.replaceAll("\n", "\r\n")}`, "x.grd", 1)).toBe(
      true,
    );
    expect(reread.linearinterpmode).toBe(true);
    expect(reread.getGridInfo()).toEqual(linear.getGridInfo());
    // Rounding to four decimals moves a value by at most 0.00005.
    expect(reread.compareWithOther(linear, "maxabs", 0.00006).testresult).toBe(true);
  });

  it("refuses texts that end early or claim another size", () => {
    const text = grid.legacySerialize();
    // In turn: a text cut short, 240 points claimed instead of 210, a huge size, a size that also
    // gives 210 points and so can't be caught by counting, a value that is no number, and nothing
    // at all.
    const refused = [
      text.slice(0, text.length - 40),
      text.replace("\n5 6 7\n", "\n5 6 8\n"),
      text.replace("\n5 6 7\n", "\n1000 1000 1000\n"),
      text.replace("\n5 6 7\n", "\n3 10 7\n"),
      text.replace("\n7 ", "\n7 x"),
      "",
    ];
    for (const wrong of refused) expect(grid.parseFromText(wrong, "x.grd")).toBe(false);
    expect(grid.legacySerialize()).toBe(text);
  });

  it("refuses documents whose field doesn't fit", () => {
    const record = grid.serializeToDictionary();
    // Zero bytes, packed like a real field. Each control point takes 12 bytes, three values of
    // four, so 211 points are one too many for this grid.
    const packed = (bytes: number) =>
      Buffer.from(gzipSync(new Uint8Array(bytes))).toString("base64");
    const before = grid.legacySerialize();
    for (const wrong of [
      { ...record, dimensions: [1000, 1000, 1000] },
      { ...record, dimensions: [5, 6] },
      { ...record, dimensions: ["5", "6", "7"] },
      { ...record, dispfield: packed(12 * 211) },
      { ...record, dispfield: "" },
      { ...record, dispfield: undefined },
    ]) {
      expect(() => grid.parseFromDictionary(wrong)).toThrow();
    }
    expect(grid.legacySerialize()).toBe(before);
  });

  it("refuses a field in which a bit has changed", () => {
    const record = grid.serializeToDictionary();
    const packed = Buffer.from(String(record.dispfield), "base64");
    const moved: number[] = [];
    // The first ten bytes say when and where the data were packed.
    for (let bit = 80; bit < 8 * packed.length; bit++) {
      const changed = Buffer.from(packed);
      // The upper part of the number picks the byte and the lowest three bits the place in it: bit
      // 83 is in byte 10, with the mask 8.
      changed[bit >> 3] ^= 1 << (bit & 7);
      const copy = new QivWebGridTransformation();
      try {
        copy.parseFromDictionary({ ...record, dispfield: changed.toString("base64") });
      } catch {
        continue;
      }
      // A changed text may still be readable, but then it must give the same field. Collecting the
      // bits makes a failure list all places that got through.
      if (copy.computeHash() !== grid.computeHash()) moved.push(bit);
    }
    expect(moved).toEqual([]);
  });
});

describe("fitting a grid to a displacement field", () => {
  const field = new QivWebImage();
  field.createImage({ dimensions: [8, 9, 10], numframes: 3, spacing: [5, 5, 5], type: "float" });
  field.voxels.forEach((_, i, voxels) => (voxels[i] = i));

  it("starts from the nearest voxels", () => {
    const grid = new QivWebGridTransformation([4, 4, 4], [10, 10, 10], [-20, 2.5, 0]);
    grid.initializeFromDisplacementField(field, true);
    const values = grid.getDisplacementField();
    // The first control points lie outside the image. A place halfway between two voxels takes the
    // upper one.
    const voxel = (i: number, j: number, k: number, c: number) => i + 8 * (j + 9 * (k + 10 * c));
    // Control point (3, 1, 2) lies at 10, 12.5 and 20 mm, which is voxel 2, 2.5 and 4. The half
    // goes up to 3. The sign is reversed because of the true above.
    expect(values[3 + 4 * 1 + 16 * 2]).toBe(-voxel(2, 3, 4, 0));
    // Control point (0, 3, 3) lies at -20, 32.5 and 30 mm, which is voxel -4, 6.5 and 6, so x is
    // held at 0 and y goes up to 7. Component 2 starts at element 128.
    expect(values[0 + 4 * 3 + 16 * 3 + 128]).toBe(-voxel(0, 7, 6, 2));
  });

  it("lays out another lattice over the same extent", () => {
    const coarse = new QivWebGridTransformation([4, 4, 4], [1, 1, 1], [0, 0, 0], false, true);
    const fine = new QivWebGridTransformation([10, 4, 10], [20, 2, 20], [7, 7, 7]);
    coarse.initializeFromOtherGrid(fine, field, 40);
    const { dimensions, spacing, origin } = coarse.getGridInfo();
    expect(dimensions).toEqual([6, 4, 6]);
    // The fine grid spans 9 * 20 = 180 mm. Six points at 180 / 4.95 = 36.36 mm span 181.82 mm, and
    // half of the excess, 0.91, lies before zero. The origin 7 of the fine grid has no part in
    // this.
    expect(spacing[0]).toBeCloseTo(180 / 4.95, 10);
    expect(spacing[1]).toBeCloseTo(6 / 2.95, 10);
    expect(origin).toEqual([-0.91, -0.05, -0.91]);
    expect(coarse.linearinterpmode).toBe(false);

    const flat = new QivWebImage();
    flat.createImage({ dimensions: [4, 4, 4], type: "float" });
    const before = coarse.legacySerialize();
    expect(() => coarse.initializeFromOtherGrid(fine, flat, 20)).toThrow("3 components");
    expect(coarse.legacySerialize()).toBe(before);
  });

  it("finds the steepest direction of a cost", () => {
    const grid = new QivWebGridTransformation([4, 4, 4], [10, 10, 10]);
    // Rounded to single precision, so that the values read back from the field can be compared
    // exactly.
    const params = Array.from({ length: 192 }, (_, e) => Math.fround(Math.sin(e)));
    const grad = new Float64Array(192);
    const regions: number[][] = [];
    const norm = grid.computeGradientForOptimization(
      params,
      grad,
      0.25,
      [0, 7, 1, 8, 0, 9],
      [5, 5, 5],
      1.5,
      (moved, bounds) => {
        // The bounds are copied, so the record stays right even if the caller reuses its array.
        regions.push([...bounds]);
        return moved.getDisplacementField().reduce((sum, value) => sum + value * value, 0);
      },
    );
    const length = Math.hypot(...params);
    // The cost is a sum of squares, so its slope is twice the values. The gradient comes back
    // divided by its length, which leaves value / length.
    expect(norm).toBeCloseTo(2 * length, 3);
    params.forEach((value, e) => expect(grad[e]).toBeCloseTo(value / length, 3));
    // The values shifted during the search must be back in place afterwards.
    expect([...grid.getDisplacementField()]).toEqual(params);
    // Two evaluations for each of the 192 values.
    expect(regions).toHaveLength(6 * 64);
    // A window of 1.5 * 10 mm is 3 voxels to either side. Around voxel 0 that is -3 to 3, cut off
    // at the given bounds. The last control point is at voxel 6, which gives 3 to 9 before the
    // cut.
    expect(regions[0]).toEqual([0, 3, 1, 3, 0, 3]);
    expect(regions.at(-1)).toEqual([3, 7, 3, 8, 3, 9]);
  });
});
