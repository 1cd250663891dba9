import { readFileSync } from "node:fs";
import { expect, test, vi } from "vitest";
import type { Plane, Vec3 } from "../../core/types.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { followCursor } from "./linkedcursor.js";

test("images in the same order share their places, whatever their size", () => {
  const [large, small] = [181, 60].map((size) => {
    const image = new QivWebImage();
    image.createImage({ type: "uchar", dimensions: [size, size, size], spacing: [1, 1, 1] });
    return image;
  });
  expect(followCursor([30, 40, 50, 2], 1, large, small)).toEqual({ mm: [30, 40, 50, 2], plane: 1 });
});

test.each(["uchar-little-lps.nii", "sshort-big-coronal.nii", "schar-little-sagittal.nii"])(
  "a place is the same voxel when %s is put into another order",
  (name) => {
    vi.spyOn(console, "log").mockImplementation(() => {});
    const bytes = new Uint8Array(readFileSync(`test/fixtures/images/${name}`));
    const [stored, turned] = ["None", "RAS"].map((order) => {
      const image = new QivWebImage();
      image.parseNII(bytes, order);
      return image;
    });
    expect(stored.getOrientationName()).not.toBe("RAS");
    const placeOf = (image: QivWebImage, voxel: Vec3) =>
      voxel.map((index, axis) => index * image.getSpacing()[axis]) as Vec3;
    const voxelAt = (image: QivWebImage, mm: number[]) =>
      image
        .getSpacing()
        .slice(0, 3)
        .map((size, axis) => Math.round(mm[axis] / size)) as Vec3;

    const [x, y, z] = stored.getDimensions();
    for (const voxel of [
      [0, 0, 0],
      [x - 1, 1, 2],
      [1, y - 1, z - 2],
    ] as Vec3[]) {
      for (const plane of [0, 1, 2] as const) {
        const there = followCursor([...placeOf(stored, voxel), 0], plane, stored, turned);
        const reached = voxelAt(turned, there.mm);
        expect(turned.getVoxel([...reached, 0])).toBe(stored.getVoxel([...voxel, 0]));
        const back = followCursor(there.mm, there.plane, turned, stored);
        expect(voxelAt(stored, back.mm)).toEqual(voxel);
        expect(back.plane).toBe(plane);
        expect(turned.getDimensions()[there.plane as Plane]).toBe(stored.getDimensions()[plane]);
      }
    }
  },
);
