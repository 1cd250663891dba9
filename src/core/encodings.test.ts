/*
 * Checks the conversions between bytes, Base64, gzip, text and data URLs. Node's own Buffer and
 * gzipSync serve as the reference, so a mistake that packing and unpacking share would still show.
 * The Base64 and gzip tests cut their input from one generated array. They change only copies of
 * it, so their order doesn't matter.
 */
import { gzipSync } from "node:zlib";
import { expect, test } from "vitest";
import {
  binary2string,
  dataURLToBlob,
  escapeJSON,
  fromzbase64,
  string2binary,
  tozbase64,
} from "./encodings.js";
import { gunzip } from "./gzip.js";

/**
 * The length leaves two bytes after the last whole triple, so the longest case also needs padding.
 */
const sample = Buffer.from(Uint8Array.from({ length: 200_003 }, (_, i) => (i * i) >> 7));

test("bytes come back from their text, whatever their number", () => {
  for (const count of [0, 1, 2, 3, sample.length]) {
    const bytes = sample.subarray(0, count);
    expect(tozbase64(bytes, false)).toBe(bytes.toString("base64"));
    expect(bytes.equals(fromzbase64(tozbase64(bytes, false), false))).toBe(true);
    expect(bytes.equals(fromzbase64(tozbase64(bytes)))).toBe(true);
  }
});

test("several members unpack as one, and damage of any kind is told", () => {
  const members = Buffer.concat([gzipSync(sample), gzipSync(""), gzipSync(sample)]);
  expect(Buffer.concat([sample, sample]).equals(gunzip(members))).toBe(true);
  for (const size of [0, 1, 300, sample.length]) {
    const content = sample.subarray(0, size);
    // Packed empty content already ends in nine zeros: one from its data, eight for checksum and
    // size. The end must be found among further zeros that look the same.
    for (const zeros of [0, 1, 5, 512]) {
      const padded = Buffer.concat([gzipSync(content), Buffer.alloc(zeros)]);
      expect(content.equals(gunzip(padded)), `${size} and ${zeros}`).toBe(true);
    }
  }

  const packed = gzipSync(sample);
  const wrongSum = Buffer.from(packed);
  // The last eight bytes are the checksum, then the size, so this flips one bit of the checksum.
  wrongSum[packed.length - 6] ^= 1;
  const hasName = 8;
  // Well-formed, yet refused: byte 3 announces a name, and its 2 MiB exceed the 1 MiB that may
  // pass without data.
  const endlessName = Buffer.concat([
    Buffer.from(packed.subarray(0, 10)).fill(hasName, 3, 4),
    Buffer.alloc(2 ** 21, "a"),
    Buffer.alloc(1),
    packed.subarray(10),
  ]);
  const damaged = {
    wrongSum,
    endlessName,
    cutInside: packed.subarray(0, 900),
    cutTrailer: packed.subarray(0, -4),
    empty: Buffer.alloc(0),
    otherKind: sample,
  };
  for (const [kind, bytes] of Object.entries(damaged)) {
    expect(() => gunzip(bytes), kind).toThrow();
  }
  expect(() => fromzbase64("not base64!")).toThrow();
});

test("a text becomes an extension of a header: multiples of 16 bytes, blanks, then zeros", () => {
  const empty = new Uint8Array(32).fill(32, 8, 23);
  empty.set([32, 0, 0, 0, 4]);
  expect(string2binary("", true)).toEqual(empty);
  expect(string2binary("")).toEqual(Uint8Array.of(32, 0));
  // 13 characters fit into 32 bytes with two blanks; 14 already need 48, as (14 + 2) / 16 reaches
  // 1.
  for (const length of [13, 14, 15, 400]) {
    const text = "é".repeat(length);
    const bytes = string2binary(text, true);
    expect(new DataView(bytes.buffer).getUint32(0, true)).toBe(bytes.length);
    expect(bytes.length % 16).toBe(0);
    expect(bytes.subarray(-9).every((byte) => byte === 0)).toBe(true);
    expect(binary2string(bytes, true).trimEnd()).toBe(text);
  }
  // "ö" and "ß" stay single bytes, while the emoji becomes two escapes, one for each half of its
  // surrogate pair. JSON.parse ignores the blank added at the end.
  const json = JSON.stringify({ name: "Größe 脳 🧠" });
  expect(JSON.parse(binary2string(string2binary(escapeJSON(json))))).toEqual(JSON.parse(json));
});

test.each([
  ["data:image/png;base64,AAEC/w==", "image/png", [0, 1, 2, 255]],
  ["data:text/csv,a%20b,c", "text/csv", [...Buffer.from("a b,c")]],
])("%s becomes a blob", async (url, type, bytes) => {
  const blob = dataURLToBlob(url);
  expect(blob.type).toBe(type);
  expect([...new Uint8Array(await blob.arrayBuffer())]).toEqual(bytes);
});
