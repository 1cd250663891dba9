/*
 * Checks the warnings on doubtful sides and places against small images that differ only in a few
 * header fields and in size. Each case maps one image onto another, passes the mapping to
 * warnOfPlace or warnOfGuess, and matches the text with a pattern, where /^$/ demands that no
 * warning is given.
 */
import { expect, test } from "vitest";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { mapVoxels, mapVoxelOnVoxel } from "../../dataobjects/voxelmapping.js";
import { warnOfGuess, warnOfPlace } from "./placewarning.js";

/** Makes an image in RAS with these fields in its header, and reads it as from a file. */
function makeBox(fields: object = {}, count = 10): QivWebImage {
  const image = new QivWebImage();
  image.createImage({ type: "uchar", dimensions: [count, count, count], orientation: "RAS" });
  // Comes after createImage so that these fields replace what it wrote, and before serializing so
  // that the parsed copy is read from them.
  Object.assign(image.getHeader().struct, fields);
  const stored = new QivWebImage();
  stored.parseNII(image.serializeToNII(), "None");
  return stored;
}

/**
 * With both codes at 0, a NIfTI header gives no position in the scanner.
 */
const noPlace = { sform_code: 0, qform_code: 0 };
/** The quaternion agrees with the matrix, or differs by half a turn about the vertical axis. */
const [agreeing, turned] = [0, 1].map((quatern_d) => ({ qform_code: 1, quatern_d }));

// A case without an image gets a placed box of 10 voxels a side. One without an overlay tests only
// the image's directions, since the mapping is then null.
test.each([
  { of: "an overlay in its place", overlay: makeBox({}, 12), warning: /^$/ },
  {
    of: "an overlay without a place",
    overlay: makeBox(noPlace),
    warning: /^The header of the overlay .* centred .* left is unknown\.$/,
  },
  {
    of: "an image without a place",
    image: makeBox(noPlace),
    overlay: makeBox(),
    warning: /^The header of the image doesn't/,
  },
  {
    of: "an image and its result, both without a place",
    image: makeBox(noPlace),
    overlay: makeBox(noPlace),
    warning: /^$/,
  },
  {
    of: "an overlay elsewhere",
    overlay: makeBox({ srow_x: [1, 0, 0, 40] }),
    warning: /^According to their headers.* different places/,
  },
  { of: "two matrices that agree", image: makeBox(agreeing), warning: /^$/ },
  {
    of: "an image turned in two ways",
    image: makeBox(turned),
    warning: /^.* image .* LPS and RAS/,
  },
  {
    of: "an overlay turned in two ways",
    overlay: makeBox(turned, 12),
    warning: /^The header of the overlay .* LPS and RAS/,
  },
])("users are told if the place of $of is in doubt", ({ image = makeBox(), overlay, warning }) => {
  expect(warnOfPlace(image, overlay ? mapVoxels(image, overlay) : null)).toMatch(warning);
});

test("an overlay that a tool made on an image needs no place in its header", () => {
  const image = makeBox(noPlace);
  expect(warnOfPlace(image, mapVoxelOnVoxel(image, makeBox(noPlace)))).toBe("");
});

// Centring 10 voxels on 12 takes voxel 0 to index 1, over half a voxel from either end, so the
// boxes differ and the place is a guess.
test.each([
  { of: "two places", from: {}, to: {}, warning: /^$/ },
  { of: "no places in one box", from: noPlace, to: noPlace, warning: /^$/ },
  {
    of: "no places in two boxes",
    from: noPlace,
    to: noPlace,
    count: 12,
    warning: /^The header of/,
  },
  { of: "one place", from: {}, to: noPlace, warning: /^The header of .* The points .* side\.$/ },
])("the warning about points carried between images with $of", ({ from, to, count, warning }) => {
  // An undefined count falls back to 10, which gives both images the same box.
  expect(warnOfGuess("The points", mapVoxels(makeBox(from), makeBox(to, count)))).toMatch(warning);
});
