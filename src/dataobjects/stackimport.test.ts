/*
 * Checks both importers on small inputs whose voxels can be worked out by hand. The TIFF tests
 * load fixtures and overwrite single bytes or samples in memory, while the NRRD test builds its
 * files from text and twelve data bytes.
 */
import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { importNRRD, importTIFF } from "./stackimport.js";

/**
 * Each call reads the file anew, so bytes patched by one test don't reach another. The path is
 * relative to the working directory.
 */
const fixture = (name: string) => readFileSync(`test/fixtures/microscope/${name}`);
/**
 * Tens give the row and units the column of a page 4 wide and 3 high; later pages add 1000 and
 * 2000.
 */
const firstPage = [0, 1, 2, 3, 10, 11, 12, 13, 20, 21, 22, 23];

test("pages of a TIFF file become frames, turned in their plane for RAS", () => {
  const pages = [0, 1000, 2000].map((first) => firstPage.map((value) => first + value));
  const file = fixture("three-pages.tif");
  expect(importTIFF(file, "None")).toEqual({
    dimensions: [4, 3, 1, 3, 1],
    type: "ushort",
    affine: [
      [-0.5, 0, 0, 0],
      [0, -0.25, 0, 0],
      [0, 0, 1, 0],
    ],
    voxels: Uint16Array.from(pages.flat()),
  });
  const { affine, voxels } = importTIFF(file, "RAS");
  expect([affine[0][0], affine[1][1]]).toEqual([0.5, 0.25]);
  // Reversing a page stored row by row turns it by 180 degrees: the first one now begins 23, 22,
  // 21, 20, 13. The order of the pages stays.
  expect(voxels).toEqual(Uint16Array.from(pages.flatMap((page) => page.toReversed())));
});

test("other samples become 16-bit voxels of the usual pixel size", () => {
  const importValues = (...values: number[]) => {
    const file = fixture("float.tif");
    values.forEach((value, i) => file.writeFloatLE(value, file.length - 48 + 4 * i));
    // The last 48 bytes are treated as 12 floats. Those not given become 0 and still count towards
    // the range, hence "-1.5 to 0" below.
    file.fill(0, file.length - 48 + 4 * values.length);
    return importTIFF(file, "LPS");
  };
  const { type, affine, voxels } = importValues(0, 0.5, 1, 0.25);
  expect([type, affine[0][0]]).toEqual(["ushort", -0.025]);
  // With a maximum of 1 the values are scaled: 0.5 × 65535 = 32767.5 rounds to 32768, and 0.25
  // gives 16383.75, so 16384.
  expect([...voxels.subarray(0, 4)]).toEqual([0, 32768, 65535, 16384]);
  // A maximum above 1 turns scaling off, so 1 stays 1 and 2.6 is only rounded.
  expect([...importValues(0, 1, 65535, 2.6).voxels.subarray(0, 4)]).toEqual([0, 1, 65535, 3]);
  expect(() => importValues(0, -1.5)).toThrow("values of this TIFF file, -1.5 to 0, don't fit");
  expect(() => importValues(70000)).toThrow("don't fit into 16 bits");
});

test.each([
  ["ImageWidth", [0, 1, 4, 0, 1, 0, 0, 0, 4], 3, "differs in size from the first"],
  ["BitsPerSample", [2, 1, 3, 0, 1, 0, 0, 0, 16], 8, "has another number format than the first"],
])("refuses a stack whose pages differ in their %s", (_name, field, value, reason) => {
  const file = fixture("three-pages.tif");
  // A directory entry has its tag, type and count in 8 bytes, followed by the value. The search
  // starts at byte 200 to reach the entry of a later page than the first.
  file[file.indexOf(Buffer.from(field), 200) + 8] = value;
  expect(() => importTIFF(file, "None")).toThrow(`Page 2 of this TIFF file ${reason}`);
});

function nrrd(changes: Record<string, string> = {}, magic = "NRRD0004"): Uint8Array {
  const fields = {
    type: "unsigned char",
    dimension: "3",
    sizes: "3 2 2",
    "space directions": "(0.5,0,0) (0,0.7,0) (0,0,2)",
    encoding: "raw",
    ...changes,
  };
  const lines = Object.entries(fields).map(([name, value]) => `${name}: ${value}`);
  // The two empty strings at the end produce the blank line that closes the header.
  const header = [magic, "# a comment", ...lines, "key:=value", "", ""].join("\n");
  return Buffer.concat([Buffer.from(header), Buffer.from(Array.from({ length: 12 }, (_, i) => i))]);
}

test("reads the NRRD files of microscopes and refuses others", () => {
  expect(importNRRD(nrrd())).toEqual({
    dimensions: [3, 2, 2, 1, 1],
    type: "uchar",
    affine: [
      [0, -0.5, 0, 0],
      [0.7, 0, 0, 0],
      [0, 0, -2, 0],
    ],
    voxels: Uint8Array.from({ length: 12 }, (_, i) => i),
  });
  // Each variant departs from the accepted file in one respect: version, sample type or encoding.
  for (const other of [nrrd({}, "NRRD0005"), nrrd({ type: "ushort" }), nrrd({ encoding: "gzip" })])
    expect(() => importNRRD(other)).toThrow("Not Microscope NRRD ");
  expect(() => importNRRD(nrrd({ sizes: "3000 2000 2000" }))).toThrow("12 of its 12000000000");
  expect(() => importNRRD(nrrd({ "space directions": "none" }))).toThrow("three axes in space");
  expect(() => importNRRD(Buffer.from("NIFTI"))).toThrow("not an NRRD file");
});
