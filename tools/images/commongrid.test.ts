/*
 * Checks that the text fields in the header of each compressed image in the folder hold only
 * fixed, neutral values.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { gunzipSync } from "node:zlib";
import { expect, test } from "vitest";

test("no image of the system names folders or people of the machine that it came from", () => {
  const folder = "src/images";
  const names = readdirSync(folder).filter((name) => name.endsWith(".nii.gz"));
  const texts = names.map((name) => {
    // Latin-1 gives one character per byte, so the positions in the slices below are byte offsets
    // in the header.
    const header = gunzipSync(readFileSync(join(folder, name))).toString("latin1", 0, 348);
    // The fields for the type of data, the database, the description, and an auxiliary file.
    const fields = [header.slice(4, 32), header.slice(148, 228), header.slice(228, 252)];
    return [name, ...fields.map((field) => field.replace(/\0+$/, ""))];
  });
  expect(texts).toEqual(names.map((name) => [name, "", "default qivImageHeader", "none"]));
});
