/*
 * Writes an image as JSON text and checks that `readImageText` restores the same one as the
 * class's own `parseFromJSON`. The tests share one generated image and compare hashes and comment
 * lists. The last cases alter the packed voxels and expect a matching error.
 */
import { gunzipSync, gzipSync } from "node:zlib";
import { expect, test, vi } from "vitest";
import { sampleImage } from "../../test/sampleimage.js";
import { readImageText, writeImageText } from "./imagetext.js";
import { QivWebImage } from "./qivweb_image.js";

/** This image is too large to be encoded in one piece, or to be read at once. */
const image = sampleImage((i, j, k) => (i * 7919 + j * 104729 + k * 1299709) % 30011, {
  dimensions: [120, 120, 40],
  spacing: [1, 2, 3],
});
image.setFilename('a "head".nii.gz');
// Both the key `data` and the quoted text resemble the record's own `data` field, which holds the
// voxels.
image.addComment({ data: "x", quoted: '"data":"' });

test("a text that is made beside the page is the same document", async () => {
  vi.spyOn(console, "log").mockImplementation(() => {});
  const text = (await writeImageText(image)).join("");
  const atOnce = new QivWebImage();
  expect(atOnce.parseFromJSON(text)).toBe(true);
  for (const read of [atOnce, await readImageText(text)]) {
    expect(read.computeHash()).toBe(image.computeHash());
    expect(read.getDescription()).toBe(image.getDescription());
    expect(read.getCommentList()).toEqual(image.getCommentList());
  }
  await expect(readImageText(text.replace("QivImage", "QivMatrix"))).rejects.toThrow(
    "does not hold an image",
  );
});

test("long comments are not taken for voxels", async () => {
  vi.spyOn(console, "log").mockImplementation(() => {});
  const commented = new QivWebImage();
  // The long comments go to a copy, so the shared image stays unchanged; "None" keeps the voxel
  // order.
  commented.parseNII(image.serializeToNII(), "None");
  // After trimming, these have 99,999 and 359,999 characters; JSON must also escape the 20,000
  // quotes in the second.
  for (const data of ["long ", 'long " and quoted '])
    commented.addComment({ data: data.repeat(20_000).trim() });
  const read = await readImageText((await writeImageText(commented)).join(""));
  expect(read.computeHash()).toBe(image.computeHash());
  expect(read.getCommentList()).toEqual(commented.getCommentList());
});

test.each<[string, (packed: Buffer) => Uint8Array, string]>([
  ["damaged", (packed) => packed.fill(0, 10_000, 10_008), "damaged or incomplete"], // prettier-ignore
  ["truncated", (packed) => packed.subarray(0, packed.length / 2), "failed to read"],
  ["longer than it says", (packed) => gzipSync(Buffer.concat([gunzipSync(packed), Buffer.alloc(1e6)])), "is longer than its header says"], // prettier-ignore
])("an image that is %s fails", async (_kind, damage, reason) => {
  vi.spyOn(console, "log").mockImplementation(() => {});
  const record = JSON.parse((await writeImageText(image)).join("")) as { data: string };
  // The damage is done to the decoded gzip bytes, so that the base64 and the JSON stay valid and
  // only unpacking can fail.
  const data = Buffer.from(damage(Buffer.from(record.data, "base64"))).toString("base64");
  await expect(readImageText(JSON.stringify({ ...record, data }))).rejects.toThrow(reason);
});
