/*
 * Tests the slicer's pictures and the geometry that places them in a 3D scene. Colours are checked
 * against the mapping function applied to one voxel at a time, and camera directions against the
 * patient's sides for every storage order. Other tests follow one slicer through several calls,
 * since it remembers the last slice and frame, a forced update and whether the slice was outside
 * the image.
 */
import { describe, expect, test } from "vitest";
import * as util from "../../core/qiv_util.js";
import type { Plane, Vec3, VoxelTypeName } from "../../core/types.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { QivImageSlicer } from "./qiv_imageslicer.js";

/** Makes an image with voxels of 2 × 3 × 4 mm. Each has its own value, from −40 on. */
function makeImage(type: VoxelTypeName = "sshort", dimensions = [5, 4, 3]): QivWebImage {
  const image = new QivWebImage();
  image.createImage({
    type,
    dimensions,
    spacing: [2, 3, 4, 1, 1],
    numframes: 3,
    numcomponents: 2,
  });
  // There are 60 voxels in each of 3 × 2 volumes, so the default image ends at 319. Types that
  // cannot hold a value store it wrapped around.
  image.voxels.forEach((_, i, voxels) => (voxels[i] = i - 40));
  return image;
}

/** The directions of the patient that point right and up on the screen. */
function arrangementOf(slicer: QivImageSlicer, invaxis: Vec3, invflip: Vec3): [string, string] {
  const [position, center, up] = [
    slicer.getcamerapos(),
    slicer.getslicecenter(),
    slicer.getcameraup(),
  ];
  // This points from the slice towards the camera. Its cross product with the camera's up vector,
  // taken below, gives the direction to the right.
  const back = position.map((value, axis) => Math.sign(value - center[axis]));
  const right = [0, 1, 2].map((axis) => {
    const [next, last] = [(axis + 1) % 3, (axis + 2) % 3];
    return up[next] * back[last] - up[last] * back[next];
  });
  // The frustum is upside down, and so `up` points to the lower edge.
  const top = up.map((value) => -value);
  const nameOf = (direction: number[]) => {
    const axis = direction.findIndex((value) => value !== 0);
    // A flipped axis runs against the patient's, which swaps the two letters. For an axis stored
    // along the first patient axis, a negative direction with a flip of 1 counts as along and
    // gives R.
    const isAlong = direction[axis] > 0 !== (invflip[axis] === 1);
    return ["LR", "PA", "IS"][invaxis[axis]][Number(isAlong)];
  };
  return [nameOf(right), nameOf(top)];
}

test("every storage order shows the patient from the same side", () => {
  const orders: Vec3[] = [
    [0, 1, 2],
    [0, 2, 1],
    [1, 0, 2],
    [1, 2, 0],
    [2, 0, 1],
    [2, 1, 0],
  ];
  // The rows are indexed by the patient axis that the slice cuts across, not by the image's own
  // plane, and name the sides at the right and at the top.
  const wanted = [
    ["P", "S"],
    ["L", "S"],
    ["L", "A"],
  ];
  const image = makeImage();
  const seen: unknown[] = [];
  const expected: unknown[] = [];
  for (const invaxis of orders) {
    for (let flips = 0; flips < 8; flips++) {
      // The three bits of `flips` become the flips of the three axes: 5 gives [1, 0, 1].
      const invflip = [flips & 1, (flips >> 1) & 1, flips >> 2] as Vec3;
      // The orientation is changed within the one image, so the slicers have to be created after
      // this and used before the next round.
      Object.assign(image.getOrientation(), { invaxis, invflip });
      for (const plane of [0, 1, 2] as Plane[]) {
        const slicer = new QivImageSlicer(image, { plane });
        seen.push([invaxis, invflip, plane, arrangementOf(slicer, invaxis, invflip)]);
        expected.push([invaxis, invflip, plane, wanted[invaxis[plane]]]);
      }
    }
  }
  expect(seen).toEqual(expected);
});

describe("colours", () => {
  const size = [5, 11, 10];
  const grey = util.mapstepcolormapfactory(-30, 300, 200);
  const halves = util.mapstepcolormapfactory(-40, 215, 63.75, 3);
  const signed = util.mapoverlayfactory(5, 30, 255);
  // Reversed voxels differ from the image's own nearly everywhere, so a slicer that ignored the
  // mapper's voxels would paint other colours.
  const otherVoxels = makeImage("float", size).voxels.toReversed();
  const masked = util.mapoverlayfactory(5, 30, 255, 3, false, otherVoxels);
  const labels = util.mapobjectmapfactory();

  test.each<[VoxelTypeName, string, util.ColorMapperFunction]>([
    ["sshort", "a window", grey],
    ["schar", "a signed map", signed],
    ["ushort", "labels", labels],
    ["uchar", "fractions of colours", halves],
    ["float", "fractions of colours", halves],
    ["double", "a signed map", signed],
    ["sint", "labels", labels],
    ["sshort", "other voxels", masked],
  ])("of %s voxels: %s", (type, _name, mapper) => {
    const image = makeImage(type, size);
    const [width, height, depth] = image.getDimensions();
    const color = new Uint8ClampedArray(4);
    // Frames are counted on through the components: with three frames in each, frame 4 is the
    // second one of the second component.
    const frame = 4;
    // Gives the voxel behind a pixel for each plane. The axis across the slice stays at 1, the
    // slice that is asked for below, and the first row of the picture has the lowest index.
    const voxelOf: Record<Plane, (row: number, column: number) => Vec3> = {
      0: (row, column) => [1, column, row],
      1: (row, column) => [column, 1, row],
      2: (row, column) => [column, row, 1],
    };
    const sizes = [
      [height, depth],
      [width, depth],
      [width, height],
    ];
    for (const plane of [0, 1, 2] as Plane[]) {
      const slicer = new QivImageSlicer(image, { plane });
      const expected: number[] = [];
      const [columns, rows] = sizes[plane];
      for (let row = 0; row < rows; row++) {
        for (let column = 0; column < columns; column++) {
          const [i, j, k] = voxelOf[plane](row, column);
          const index = i + width * (j + height * (k + depth * frame));
          // The mapper overwrites the same four bytes for each voxel, so they are copied into
          // `expected` at once.
          mapper(image.voxels, index, color);
          expected.push(...color);
        }
      }
      expect([...(slicer.getslice(1, frame, mapper) as Uint8ClampedArray)]).toEqual(expected);
    }
  });

  test("without a mapping function: a grey window over the image, or labels", () => {
    const image = makeImage("uchar", [2, 1, 1]);
    image.voxels.set([1, 3]);
    image.computeIntensityRange();
    const [low, high] = image.getIntensityRange();
    const [window, labelMap] = [false, true].map((objectmap) => {
      const slicer = new QivImageSlicer(image, { objectmap });
      return [...(slicer.getslice(0) as Uint8ClampedArray)];
    });
    // The window runs from the image's lowest to its highest intensity, so the grey level is the
    // share of that range at which 3 lies, on a scale to 255.
    const level = Math.round((255 * (3 - low)) / (high - low));
    expect(window.slice(4)).toEqual([level, level, level, 255]);
    expect(labelMap).toEqual([255, 0, 0, 255, 255, 255, 0, 255]);
  });
});

test("asks for a new picture when slice or frame change, always in frame 0, and when forced", () => {
  const slicer = new QivImageSlicer(makeImage());
  expect(slicer.doineedtoupdate(1, 2)).toBe(true);
  slicer.getslice(1, 9);
  // There are six frames, so 9 is clamped to 5. A later request for frame 7 means frame 5 as well
  // and needs no new picture.
  expect(slicer.getsliceframecoords()).toEqual([1, 5]);
  expect([
    slicer.doineedtoupdate(1, 5),
    slicer.doineedtoupdate(1, 7),
    slicer.doineedtoupdate(2, 5),
    slicer.doineedtoupdate(1, 4),
    slicer.doineedtoupdate(1, 0),
  ]).toEqual([false, false, true, true, true]);
  slicer.setnexttimeforce();
  expect(slicer.doineedtoupdate(1, 5)).toBe(true);
  // Painting uses up the forced update, even when slice and frame are the same as before.
  slicer.getslice(1, 5);
  expect(slicer.doineedtoupdate(1, 5)).toBe(false);
});

test("a slice outside the image is empty and keeps its place", () => {
  const slicer = new QivImageSlicer(makeImage());
  // The slicer paints into the same array each time, so `picture` also shows what later calls
  // leave there.
  const picture = slicer.getslice(2) as Uint8ClampedArray;
  expect(picture.some((byte) => byte > 0)).toBe(true);
  for (const slice of [-1, 3]) {
    slicer.getslice(slice, 2);
    expect(picture.every((byte) => byte === 0)).toBe(true);
    expect(slicer.getoutofrange()).toBe(true);
    // The offset still follows the slice at 4 mm each: −4 for slice −1 and 12 for slice 3.
    expect(slicer.getsliceoffset()).toEqual([0, 0, 4 * slice]);
    // Frame 2 is used because frame 0 would ask for a new picture in any case.
    expect(slicer.doineedtoupdate(slice, 2)).toBe(false);
  }
  slicer.getslice(0);
  expect(slicer.getoutofrange()).toBe(false);
});

test("places the picture, its outline and its cross-hairs in the scene", () => {
  const slicer = new QivImageSlicer(makeImage(), { plane: 1 });
  slicer.getslice(2);
  expect(slicer.getslicedims()).toEqual([5, 3]);
  expect(slicer.getsliceoffset()).toEqual([0, 6, 0]);
  expect(slicer.getslicecenter()).toEqual([4, 6, 4]);
  // The corners lie half a voxel outside the outermost centres: five voxels of 2 mm reach from −1
  // to 9, three of 4 mm from −2 to 10. The outline below adds another half voxel on each side. The
  // y values stay 0, as the slice's offset is kept apart.
  expect(slicer.getplanepoints()).toEqual([
    [-1, 0, -2],
    [-1, 0, 10],
    [9, 0, 10],
  ]);
  expect(slicer.getoutlineplanepoints()).toEqual([
    [-2, 0, -4],
    [-2, 0, 12],
    [10, 0, 12],
  ]);
  const [near, far] = [
    [0, -1.5, 0],
    [0, 1.5, 0],
  ];
  // Each cross-hair is a strip as wide as the slice is thick, 3 mm, and runs from the first
  // voxel's centre to the last one's: 4 × 2 mm along x and 2 × 4 mm along z.
  expect(slicer.getaxispoints()).toEqual([
    [near, far, [8, 1.5, 0]],
    [near, far, [0, 1.5, 8]],
  ]);
  expect(slicer.getcamerapos()).toEqual([4, -12, 4]);
});

test("refuses an image without voxels", () => {
  expect(() => new QivImageSlicer(new QivWebImage())).toThrow(
    "Cannot initialize slicer, bad image",
  );
});
