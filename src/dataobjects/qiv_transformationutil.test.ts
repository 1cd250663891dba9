/*
 * Checks that transformations survive being written to files and read back, and that two image
 * headers give the right linear transformation between their images. The file tests save into one
 * temporary folder, mostly look at what comes back from `loadTransformation`, and compare it with
 * the object that was saved. The header tests build small images with known orientations and
 * compare mapped points with positions worked out by hand or straight from the header rows. Both
 * groups make their linear transformations from parameter vectors with the same helper.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import * as transformationutil from "./qiv_transformationutil.js";
import { QivWebComboTransformation } from "./qivweb_combotransformation.js";
import { QivWebImage } from "./qivweb_image.js";
import { QivWebLinearTransformation } from "./qivweb_lineartransformation.js";
import { QivWebTransformationCollection } from "./qivweb_transformationcollection.js";

/**
 * Has no value until the hook runs, which is after the `describe` bodies. Paths must therefore be
 * joined inside the tests, not in the table of cases.
 */
let folder: string;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), "transformations-"));
});
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * The first parameter shifts along x in millimetres and the sixth turns about z in degrees. Those
 * left out change nothing, so `linear(1)` is a pure shift.
 */
function linear(...parameters: number[]): QivWebLinearTransformation {
  const transformation = transformationutil.createLinearTransformation();
  transformation.setParameterVector(parameters);
  return transformation;
}

describe("transformation files", () => {
  const grid = transformationutil.createGridTransformation([4, 4, 5], [9, 9, 9], [1, 2, 3]);
  const collection = new QivWebTransformationCollection();
  collection.addTransformation(linear(1, 2, 3));

  // The older text form needs the extension that belongs to the saved kind, in lower case:
  // `a.matr` for a linear transformation, `c.grd` for a combination. A linear transformation in
  // `b.grd` becomes JSON instead.
  it.each([
    { name: "a.matr", saved: linear(1, 2, 3, 4), form: /^1\.000 0\.000/ },
    { name: "a.MATR", saved: linear(1, 2, 3, 4), form: /^\{"qivformat":"QivLinear/ },
    { name: "a.matr.gz", saved: linear(1, 2, 3, 4), form: /^\{"qivformat":"QivLinear/ },
    { name: "b.grd", saved: linear(1), form: /^\{"qivformat":"QivLinear/ },
    { name: "b.matr", saved: grid, form: /^\{"qivformat":"QivGrid/ },
    {
      name: "c.grd",
      saved: transformationutil.createComboTransformation(linear(7)),
      form: /^#tamvoMulti/,
    },
    { name: "d.qivxform", saved: grid, form: /^\{"qivformat":"QivGrid/ },
    { name: "e.json", saved: collection, form: /^\{"qivformat":"QivTransformationColl/ },
  ])("$name", async ({ name, saved, form }) => {
    const file = join(folder, name);
    await transformationutil.saveTransformation(file, saved);
    // The raw text is checked as well, because loading goes by content and would hide a wrong
    // form.
    expect(readFileSync(file, "utf8")).toMatch(form);
    const { data, filename } = await transformationutil.loadTransformation(file);
    expect(filename).toBe(file);
    expect(data.getFilename()).toBe(file);
    expect(data.constructor).toBe(saved.constructor);
    // The text form has three decimals, so rounding moves a number by up to 0.0005. The tolerance
    // lies just above that.
    expect(data.compareWithOther(saved, "maxabs", 0.0006).testresult).toBe(true);
    // People rename files, so the extension may be another one.
    const otherName = name.endsWith(".matr") ? "other.grd" : "other.matr";
    // Without a leading brace, the title decides: `1.000 0.000` stays linear under `other.grd`,
    // and `#tamvoMulti` stays a combination under `other.matr`.
    const text = readFileSync(file, "utf8");
    const renamed = transformationutil.parseTransformationFromText(text, otherName);
    expect(renamed && renamed.constructor).toBe(saved.constructor);
  });

  it("of a bare grid become a combination", async () => {
    const file = join(folder, "grid.grd");
    // This writes the older form, whose title makes the parser create a combination, whatever was
    // saved.
    await grid.save(file);
    const { data } = await transformationutil.loadTransformation(file);
    expect(data).toBeInstanceOf(QivWebComboTransformation);
    expect((data as QivWebComboTransformation).getGridTransformation()?.getGridInfo()).toEqual(
      grid.getGridInfo(),
    );
  });

  it("of another kind leave the loading object as it was", async () => {
    const file = join(folder, "matrix.json");
    writeFileSync(file, '{"qivformat":"QivMatrix"}');
    const message = `Failed to read transformation from the file:${file}`;
    await expect(transformationutil.loadTransformation(file)).rejects.toThrow(message);
    const loader = new QivWebTransformationCollection();
    loader.addTransformation(linear(1));
    loader.setFilename("mine");
    const before = loader.getDescription();
    await expect(loader.load(file)).rejects.toThrow(message);
    // Fails earlier than the matrix document, as the text isn't JSON at all, but callers get the
    // same message.
    writeFileSync(file, "no document");
    await expect(transformationutil.loadTransformation(file)).rejects.toThrow(message);
    expect([loader.getDescription(), loader.getFilename()]).toEqual([before, "mine"]);

    await collection.save(file);
    // A successful load replaces the contents: the loader's own `linear(1)` must be gone, not
    // joined by the loaded one.
    await loader.load(file);
    expect(loader.getDescription()).toBe(collection.getDescription());
    expect(loader.getFilename()).toBe(file);
  });

  it("leave the mode and the centring of a loading linear transformation", async () => {
    const file = join(folder, "centred.matr");
    await linear(1).save(file);
    const affine = new QivWebLinearTransformation(3);
    // The centres lie at (11 - 1) / 2 = 5 and (21 - 1) / 2 = 10, so parameters of zero give a
    // shift of 10 - 5 = 5.
    affine.setShifts([11, 11, 11], [1, 1, 1], [21, 21, 21], [1, 1, 1]);
    await affine.load(file);
    expect(affine.getMatrix()).toEqual(linear(1).getMatrix());
    // Loading copies all fields of a fresh object over this one. If that object lacked the
    // centring, the shift here would be 0.
    affine.setParameterVector([0]);
    expect(affine.getMatrix()[0][3]).toBe(5);
    expect(affine.getNumberOfDOF()).toBe(12);
  });
});

describe("the transformation that two headers imply", () => {
  function image(dimensions: number[], spacing: number[], rows: number[][]): QivWebImage {
    const result = new QivWebImage();
    result.createImage({ type: "uchar", dimensions, spacing });
    const header = result.getHeader().struct;
    [header.srow_x, header.srow_y, header.srow_z] = rows;
    return result;
  }

  // Columns of the rows are steps of one voxel, so their lengths must equal the spacing. The first
  // column of `tilted`, (0, 3.2, -2.4), has length 4.
  const upright = image([20, 30, 10], [2, 2, 2], [[2, 0, 0, -9], [0, 2, 0, 4], [0, 0, 2, 6]]); // prettier-ignore
  // The slices are stacked along x and tilted by the angle of a 3-4-5 triangle; y runs backwards.
  const tilted = image([12, 24, 40], [4, 1, 2], [[0, 0, 2, 3], [3.2, -0.6, 0, 5], [-2.4, -0.8, 0, 8]]); // prettier-ignore

  function mapped(transformation: QivWebLinearTransformation, point: number[]): number[] {
    const result = [0, 0, 0];
    transformation.transformPoint(point, result);
    return result;
  }

  // Takes the header's path without any matrix inversion, as an independent check. For `upright`,
  // [10, 20, 30] is voxel [5, 10, 15], which lies at [1, 24, 36].
  function inScanner(of: QivWebImage, positionInMm: number[]): number[] {
    const { srow_x, srow_y, srow_z } = of.getHeader().struct;
    const voxel = positionInMm.map((position, axis) => position / of.getSpacing()[axis]);
    return [srow_x, srow_y, srow_z].map(
      (row) => row[0] * voxel[0] + row[1] * voxel[1] + row[2] * voxel[2] + row[3],
    );
  }

  it("keeps every point at its place in the scanner", () => {
    const header = transformationutil.computeHeaderTransformation(upright, tilted, true);
    for (const point of [
      [0, 0, 0],
      [10, 20, 30],
      [-5, 3, 8],
    ]) {
      // prettier-ignore
      const expected = inScanner(upright, point);
      inScanner(tilted, mapped(header, point)).forEach((place, i) =>
        expect(place).toBeCloseTo(expected[i], 4),
      );
    }
  });

  it("or only turns, and brings centre to centre", () => {
    const header = transformationutil.computeHeaderTransformation(upright, tilted);
    // A centre is (dimension - 1) * spacing / 2: 19 * 2 / 2 = 19 in the reference, and 11 * 4 / 2
    // = 22 in the target.
    const centre = mapped(header, [19, 29, 9]);
    [22, 11.5, 39].forEach((place, i) => expect(centre[i]).toBeCloseTo(place, 4));
    // Subtracting the centre leaves the rotation alone. Scanner x is the third axis of `tilted`,
    // so a step along x becomes one along z.
    const step = mapped(header, [20, 29, 9]).map((place, i) => place - centre[i]);
    [0, 0, 1].forEach((place, i) => expect(step[i]).toBeCloseTo(place, 5));
    expect(transformationutil.isTransformIdentityOrNULL(header)).toBe(false);
    const none = transformationutil.computeHeaderTransformation(tilted, tilted);
    expect(transformationutil.isTransformIdentityOrNULL(none)).toBe(true);
  });

  it("fails on a header without a volume", () => {
    // The third column is zero, so the determinant is 0 and the matrix is refused before it is
    // inverted.
    const flat = image([4, 4, 4], [1, 1, 1], [[1, 0, 0, 0], [0, 1, 0, 0], [1, 1, 0, 0]]); // prettier-ignore
    expect(() => transformationutil.computeHeaderTransformation(upright, flat)).toThrow(
      "orientation",
    );
  });

  it("comes after a registration that it is combined with", () => {
    const turned = linear(0, 0, 0, 0, 0, -90);
    // The shift takes the origin to [1, 0, 0], and the turn takes that to [0, 1, 0]. In the
    // opposite order the result would be [1, 0, 0].
    const both = transformationutil.computeCombinedTransformation(linear(1), turned);
    expect(mapped(both, [0, 0, 0])).toEqual([0, 1, 0]);
  });

  it("is worth keeping from a hundredth of a millimetre on", () => {
    const isNone = transformationutil.isTransformIdentityOrNULL;
    expect([linear(0.009), linear(0.0101), null, 0 as const].map(isNone)).toEqual([
      true,
      false,
      true,
      true,
    ]);
    // Anything that isn't linear counts as worth keeping, without a look at its contents.
    expect(isNone(transformationutil.createGridTransformation())).toBe(false);
  });
});
