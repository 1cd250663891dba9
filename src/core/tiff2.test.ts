/*
 * Checks the TIFF decoder on small microscope fixtures and on files built in memory. The built
 * files start from a valid one-page layout, in which a test replaces directory fields by tag
 * number or patches single bytes, so that each refusal has one known cause. The expected messages
 * are parts of the full error texts. Several tests depend on exact byte positions in that layout,
 * so a change to it has to be checked against them.
 */
import { readFileSync } from "node:fs";
import { describe, expect, test } from "vitest";
import * as tiff2 from "./tiff2.js";

/** 4 × 3 pixels, written by another program: 1000 · page + 10 · row + column. */
const fixture = (name: string) => readFileSync(`test/fixtures/microscope/${name}`);
const firstPage = [0, 1, 2, 3, 10, 11, 12, 13, 20, 21, 22, 23];

/** A file of one little-endian page of 2 × 4 pixels; `fields` replace the usual ones. */
function makeFile(samples: number[], fields: Record<number, number[]> = {}): Uint8Array {
  const sampleStart = 8;
  // Integer-like keys come out in ascending order, so the tags are sorted as TIFF requires,
  // wherever `fields` adds one.
  const entries = Object.entries({
    256: [2],
    257: [4],
    258: [16],
    262: [1],
    273: [sampleStart],
    279: [2 * samples.length],
    ...fields,
  });
  // With eight samples the directory starts at byte 24.
  const directory = sampleStart + 2 * samples.length;
  const view = new DataView(new ArrayBuffer(1000));
  // Written big-endian to give the bytes 49 49 2a 00: "II" for little-endian, then the number 42.
  view.setUint32(0, 0x49492a00);
  view.setUint32(4, directory, true);
  samples.forEach((sample, i) => view.setUint16(sampleStart + 2 * i, sample, true));
  view.setUint16(directory, entries.length, true);
  // Longer values follow the directory: a 2-byte count, 12 bytes per entry and a 4-byte offset of
  // the next directory. That offset stays 0, which ends the file's chain of pages.
  let values = directory + 2 + 12 * entries.length + 4;
  entries.forEach(([tag, numbers], i) => {
    const entry = directory + 2 + 12 * i;
    view.setUint16(entry, Number(tag), true);
    view.setUint16(entry + 2, 4, true);
    view.setUint32(entry + 4, numbers.length, true);
    // A single 32-bit number fits into the entry itself. Several go to `values`, and the entry
    // holds their offset.
    const start = numbers.length === 1 ? entry + 8 : values;
    if (numbers.length > 1) view.setUint32(entry + 8, values, true);
    numbers.forEach((number, n) => view.setUint32(start + 4 * n, number, true));
    values += 4 * numbers.length;
  });
  return new Uint8Array(view.buffer, 0, values);
}

describe("TIFF decoder", () => {
  test.each([
    ["big-endian.tif", Uint16Array.from(firstPage)],
    ["float.tif", Float32Array.from(firstPage, (value) => -1.5 * value)],
    ["rgb.tif", Uint8Array.from(firstPage)],
  ])("gives the first sample of every pixel of %s", (name, samples) => {
    expect(tiff2.decode(fixture(name)).map((page) => page.data)).toEqual([samples]);
  });

  test("reads a stack page by page, also from a window onto a larger buffer", () => {
    const file = fixture("three-pages.tif");
    const larger = new Uint8Array(file.length + 7);
    // The odd shift gives the view a byte offset of 7, so offsets in the file must be counted from
    // the view's start, not the buffer's.
    larger.set(file, 7);
    const decoder = tiff2.newobject(larger.subarray(7));
    decoder.decodeHeader();
    // Each decodeIFD() goes on to the next page; after the last one, nextIFD is 0.
    for (const page of [0, 1, 2])
      expect(decoder.decodeIFD().data).toEqual(
        Uint16Array.from(firstPage, (value) => 1000 * page + value),
      );
    expect(decoder.nextIFD).toBe(0);
    expect([tiff2.pageCount(file), tiff2.isMultiPage(file)]).toEqual([3, true]);
    expect(tiff2.isMultiPage(fixture("rgb.tif"))).toBe(false);
  });

  test("names the fields of a page and of its sub-directories", () => {
    const [page] = tiff2.decode(fixture("big-endian.tif"), { ignoreImageData: true });
    expect(page.map).toMatchObject({ ImageWidth: 4, DateTime: "2021:03:04 05:06:07" });
    // Months count from 0 in a Date, so 2 is March.
    expect(page.date).toEqual(new Date(2021, 2, 4, 5, 6, 7));
    expect(page.exif?.get("ExposureTime")).toBe(0.5);
    // Under this kind none of the page's own fields gets a name, but they can still be looked up
    // by number.
    const options = { ignoreImageData: true, kind: "gps" } as const;
    const [other] = tiff2.decode(fixture("big-endian.tif"), options);
    expect([other.map, other.get(256)]).toEqual([{}, 4]);
  });

  test("reads signed samples from strips in any order; rows without a strip stay 0", () => {
    // Each strip is one row of two 16-bit samples. The first row is read from byte 12, which holds
    // 1 and 0xffff, or -1 when signed; the second comes from byte 8. No strip covers the fourth
    // row.
    const strips = { 273: [12, 8, 16], 278: [1], 279: [4, 4, 4], 339: [2] };
    const [page] = tiff2.decode(makeFile([3, 4, 1, 0xffff, 5, 6], strips));
    expect(page.data).toEqual(Int16Array.of(1, -1, 3, 4, 5, 6, 0, 0));
  });

  const samples = [1, 2, 3, 4, 5, 6, 7, 8];
  // A page needs 2 × 4 × 2 = 16 bytes, so a strip of 15 is cut off. The sub-directory offset 24 is
  // the page's own directory, which closes the circle.
  test.each([
    [{ 274: [3] }, "Unsupported orientation: 3"],
    [{ 262: [0] }, "Unsupported image type: 0"],
    [{ 258: [8, 16, 8] }, "Unsupported bit depth: 8,16,8"],
    [{ 258: [12], 259: [5] }, "Unsupported bit depth / sample format: 12 / 1"],
    [{ 256: [5000], 259: [5] }, "save the image uncompressed"],
    [{ 259: [7] }, "invalid compression: 7"],
    [{ 277: [0] }, "can't have 0 samples per pixel"],
    [{ 277: [60000] }, "can't have 60000 samples per pixel"],
    [{ 324: [8] }, "Tiled TIFF files can't be read"],
    [{ 279: [15] }, "Strip 1 of the TIFF page is cut off."],
    [{ 273: [5000] }, "Strip 1 of the TIFF page is cut off."],
    [{ 256: [4e9], 257: [4e9] }, "The TIFF page is larger than its file."],
    [{ 34665: [24] }, "The TIFF file's directories form a circle."],
  ])("refuses a page with the fields %j", (fields, message) => {
    expect(() => tiff2.decode(makeFile(samples, fields))).toThrow(message);
  });

  test("refuses fields that share their bytes to ask for more memory than the file has", () => {
    const file = makeFile(samples, { 700: [0], 701: [0] });
    const view = new DataView(file.buffer);
    // The six usual fields have lower tags, so 700 and 701 are entries 6 and 7.
    for (const entry of [6, 7]) {
      const start = 8 + 2 * samples.length + 2 + 12 * entry;
      // The file has 158 bytes, and 39.5 is stored as 39. Each field thus takes 156 bytes and fits
      // alone, but the two together don't.
      view.setUint32(start + 4, file.length / 4, true);
      view.setUint32(start + 8, 0, true);
    }
    expect(() => tiff2.pageCount(file)).toThrow("fields of the TIFF page are larger than its file");
  });

  test("refuses pages that share a long field to keep the reader busy", () => {
    // A count, one entry and the offset of the next page: 2 + 12 + 4 bytes.
    const pageBytes = 18;
    const view = new DataView(new ArrayBuffer(8 + 20 * pageBytes));
    view.setUint32(0, 0x4d4d002a);
    view.setUint32(4, 8);
    for (let page = 8; page < view.byteLength; page += pageBytes) {
      view.setUint16(page, 1);
      view.setUint16(page + 4, 1);
      // The field's offset stays 0, so each of the 20 pages claims all 368 bytes of the file, 7360
      // in total.
      view.setUint32(page + 6, view.byteLength);
      const next = page + pageBytes;
      view.setUint32(page + 14, next < view.byteLength ? next : 0);
    }
    const file = new Uint8Array(view.buffer);
    expect(() => tiff2.pageCount(file)).toThrow("fields of the TIFF page are larger than its file");
  });

  test("refuses what is no TIFF file, or only the beginning of one", () => {
    const file = makeFile(samples);
    // Byte 40 lies inside the directory, which runs from 24 to 102.
    expect(() => tiff2.pageCount(file.subarray(0, 40))).toThrow("The TIFF file is cut off.");
    expect(() => tiff2.pageCount(file.with(0, 0x50))).toThrow("invalid byte order: 0x5049");
    expect(() => tiff2.pageCount(file.with(2, 43))).toThrow("not a TIFF file");
    // Byte 4 holds the whole value of the first directory's offset, 24, so this sets the offset to
    // 0. with() returns a copy, so the changes don't add up.
    expect(() => tiff2.pageCount(file.with(4, 0))).toThrow("Unsupported ifdCount: 0");
  });
});
