import { expect, test } from "vitest";
import { string2binary } from "./encodings.js";
import { QivHeader } from "./qiv_header.js";
import type { JsonValue } from "./types.js";

function newHeader(change: (fields: QivHeader["struct"]) => void = () => {}): QivHeader {
  const header = new QivHeader();
  header.createNIFTIHeader();
  change(header.struct);
  return header;
}

test("comments travel in one extension, whatever characters they hold", () => {
  const header = newHeader();
  header.setExtensionsFromArray([{ a: "b" }]);
  const { length, data } = header.createHeaderRawData(true);
  expect(length).toBe(432);
  expect([...data.slice(348, 360)]).toEqual([1, 0, 0, 0, 80, 0, 0, 0, 4, 0, 0, 0]);

  // The low byte of this bullet is a quote.
  const comments: JsonValue[] = [
    { Operation: 'größer \u2022 "\\n" \u{1f9e0}' },
    "text",
    { n: [1, null] },
  ];
  header.setExtensionsFromArray(comments);
  const again = new QivHeader();
  const file = header.createHeaderRawData(true);
  again.parse(file.data, file.length);
  expect(again.parseExtensionsToArray()).toEqual(comments);
});

test("other programs find every axis that is in use", () => {
  const axes = (dim: number[]) => {
    const { data } = newHeader((fields) => (fields.dim = dim)).createHeaderRawData();
    return new DataView(data.buffer).getInt16(40, true);
  };
  expect(axes([3, 9, 9, 9, 1, 1, 0, 0])).toBe(3);
  expect(axes([3, 9, 9, 9, 7, 1, 0, 0])).toBe(4);
  expect(axes([3, 9, 9, 9, 1, 3, 0, 0])).toBe(5);
  expect(() => axes([3, 9, 9, 9, 70000, 1, 0, 0])).toThrow("70000");
});

test("a new spacing keeps the axes of a sagittal and a tilted image", () => {
  const rows = {
    srow_x: [0, 0, -4, 10],
    srow_y: [1.2, -1.6, 0, 20],
    srow_z: [1.6, 1.2, 0, 30],
  };
  const source = newHeader((fields) => Object.assign(fields, rows));
  const header = newHeader();
  header.copyOrientationInfo(source, [2, 2, 4]);
  expect(header.struct).toMatchObject(rows);
  header.copyOrientationInfo(source, [1, 2, 2]);
  expect(header.struct.srow_x).toEqual([0, 0, -2, 10]);
  expect(header.struct.srow_y).toEqual([0.6, -1.6, 0, 20]);
  expect(header.struct.srow_z).toEqual([0.8, 1.2, 0, 30]);
  expect(source.struct).toMatchObject(rows);
});

test("a new spacing leaves it to the matrix how much larger than the brain a template is", () => {
  const fields = { qform_code: 1, sform_code: 4, pixdim: [1, 2, 2, 2, 1, 1, 1, 1] };
  const rows = { srow_x: [2.2, 0, 0.5, 10], srow_y: [0, 1.8, 0, 20], srow_z: [0, 0, 2, 30] };
  const header = newHeader((struct) => Object.assign(struct, fields, rows));
  header.setSpacing([2, 2, 2]);
  expect(header.struct).toMatchObject(rows);
  const smaller = newHeader();
  smaller.copyOrientationInfo(header, [1, 2, 4]);
  expect(smaller.struct.srow_x).toEqual([1.1, 0, 1, 10]);
  expect(smaller.struct.srow_y).toEqual([0, 1.8, 0, 20]);
  expect(smaller.struct.srow_z).toEqual([0, 0, 4, 30]);
});

test("goes to JSON and back", () => {
  const header = newHeader((fields) => (fields.quatern_b = 0.25));
  const again = new QivHeader();
  expect(again.deserialize(header.serialize(), expect.unreachable)).toBe(true);
  expect(again.createHeaderRawData()).toEqual(header.createHeaderRawData());

  const messages: string[] = [];
  expect(again.deserialize("{", (message) => messages.push(message))).toBe(false);
  expect(again.deserialize('{"qivformat":"x"}', (message) => messages.push(message))).toBe(false);
  expect(messages).toEqual([
    "image header does not come from a valid JSON string",
    'Bad JSON File element qivformat does not equal "QivHeader"',
  ]);
  expect(again.struct).toEqual(header.struct);
});

test("what can't be read as an extension stays as it is", () => {
  const parse = (bytes: number[]) => {
    const header = newHeader();
    header.setExtensions(Uint8Array.from(bytes));
    return header;
  };
  const note = [10, 0, 0, 0, 6, 0, 0, 0, 104, 105];
  expect(parse([0, 0, 0, 0, 0, 0, 0, 0]).parseExtensionsToArray()).toEqual([]);
  expect(parse(note).parseExtensionsToArray()).toEqual([{ Legacy: "hi" }]);
  const empty = [8, 0, 0, 0, 6, 0, 0, 0];
  expect(parse(Array(1e6).fill(empty).flat()).parseExtensionsToArray()).toHaveLength(1000);

  // Some atlases store the names of their labels like this, with a flag that says there is no
  // extension.
  const names = Buffer.from("1\tFrontal Pole\n2\tInsular Cortex\n");
  const header = parse([...names]);
  expect(header.parseExtensionsToArray()).toEqual([]);
  const unchanged = header.createHeaderRawData(true).data;
  expect([...unchanged.subarray(348)]).toEqual([0, 0, 0, 0, ...names]);
  for (const comments of [["one"], ["one", "two"]]) {
    header.setExtensionsFromArray(comments);
    const { data, length } = header.createHeaderRawData(true);
    expect(Buffer.from(data).includes(names)).toBe(true);
    header.parse(data, length);
    expect(header.parseExtensionsToArray()).toEqual(comments);
    expect(header.struct.blank[0]).toBe(1);
  }
});

test("comments nested thousands deep are cut when they are read, so that they can be written", () => {
  const header = newHeader();
  const depth = 50_000;
  const text = `{"extensions":[{"a":1},${"[".repeat(depth)}${"]".repeat(depth)}]}`;
  header.setExtensions(string2binary(text, true));
  const comments = header.parseExtensionsToArray();
  expect(comments[0]).toEqual({ a: 1 });
  header.setExtensionsFromArray(comments);
  expect(header.parseExtensionsToArray()).toEqual(comments);
});
