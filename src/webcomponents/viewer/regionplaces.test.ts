/*
 * Paints regions into the objectmap of one image, carries them to another grid through `mapVoxels`
 * and `carryRegions`, and checks where they arrive. The first test does so for each pair of head
 * files, with one voxel per mark; the second shifts or turns the target grid under a block of 1000
 * voxels. Painting and finding share one index order, with x running fastest, so both helpers must
 * change together.
 */
import { readFileSync } from "node:fs";
import { gunzipSync } from "node:zlib";
import { expect, test } from "vitest";
import type { Vec3 } from "../../core/types.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { mapVoxels } from "../../dataobjects/voxelmapping.js";
import { carryRegions, createObjectmap, hasRoomForRegions } from "./regionplaces.js";

/** One head in five files, with the voxels at which NiBabel finds its marks. */
const heads = "test/fixtures/heads";
const voxels = JSON.parse(readFileSync(`${heads}/voxels.json`, "utf8")) as Record<
  string,
  Record<string, Vec3>
>;
const names = Object.keys(voxels);

function loadHead(name: string): QivWebImage {
  const image = new QivWebImage();
  image.parseNII(gunzipSync(readFileSync(`${heads}/${name}.nii.gz`)), "None");
  return image;
}

/**
 * The label lands in the first volume. On a 40 x 40 x 20 grid, voxel [20, 15, 5] has index 20 + 40
 * * (15 + 40 * 5) = 8620.
 */
function paint(objectmap: QivWebImage, voxel: readonly number[], label: number): void {
  const [width, height] = objectmap.getDimensions();
  objectmap.voxels[voxel[0] + width * (voxel[1] + height * voxel[2])] = label;
}

/** The voxels with a label, as indices along x, y and z. */
function voxelsWith(objectmap: QivWebImage, label: number): number[][] {
  const [width, height] = objectmap.getDimensions();
  return [...objectmap.voxels].flatMap((value, n) =>
    value === label
      ? [[n % width, Math.floor(n / width) % height, Math.floor(n / width / height)]]
      : [],
  );
}

test("regions of a single voxel stay on their marks, whichever file shows the head", () => {
  for (const name of names) {
    const image = loadHead(name);
    const objectmap = createObjectmap(image);
    const marks = Object.keys(voxels[name]);
    // Labels start at 1, as 0 means unpainted. Places between voxels are rounded, as only whole
    // voxels can be painted.
    marks.forEach((mark, i) => paint(objectmap, voxels[name][mark].map(Math.round), i + 1));
    for (const other of names) {
      const carried = carryRegions(objectmap, mapVoxels(image, loadHead(other)));
      marks.forEach((mark, i) => {
        const found = voxelsWith(carried, i + 1);
        // A region that vanished would otherwise pass, as the loop below would have nothing to
        // check.
        expect(found.length, `${mark} from ${name} to ${other}`).toBeGreaterThan(0);
        for (const voxel of found) {
          const way = voxel.map((index, axis) => index - voxels[other][mark][axis]);
          expect(Math.max(...way.map(Math.abs)), `${mark} from ${name} to ${other}`).toBeLessThan(
            1.6,
          );
        }
      });
    }
  }
});

test("regions keep their size in a tilted image, which says whether it has room for them", () => {
  const make = (turn: number, shift: number) => {
    const image = new QivWebImage();
    image.createImage({ type: "uchar", dimensions: [40, 40, 20] });
    const [cos, sin] = [Math.cos(turn), Math.sin(turn)];
    Object.assign(image.getHeader().struct, {
      srow_x: [cos, -sin, 0, shift],
      srow_y: [sin, cos, 0, 0],
    });
    return image;
  };
  const image = make(0, 0);
  const objectmap = createObjectmap(image);
  for (let n = 0; n < 1000; n++) {
    paint(objectmap, [20 + (n % 10), 15 + (Math.floor(n / 10) % 10), 5 + Math.floor(n / 100)], 7);
  }
  const tilted = mapVoxels(image, make(0.2, 0));
  expect(hasRoomForRegions(objectmap, tilted)).toBe(true);
  const { length } = voxelsWith(carryRegions(objectmap, tilted), 7);
  // Turning keeps the volume, but rounding along the slanted edges gains or loses a few voxels.
  expect(Math.abs(length - 1000)).toBeLessThan(20);

  // The block spans x = 20 to 29. A shift of -11 moves it to 31 to 40, one column past the last
  // index 39, so 900 voxels remain. A shift of 23 moves it to -3 to 6, which costs three columns.
  for (const [shift, kept] of [
    [20, 1000],
    [-10, 1000],
    [-11, 900],
    [23, 700],
    [60, 0],
  ]) {
    const mapping = mapVoxels(image, make(0, shift));
    expect(hasRoomForRegions(objectmap, mapping), `moved by ${shift}`).toBe(kept === 1000);
    const found = voxelsWith(carryRegions(objectmap, mapping), 7);
    expect(found.length, `moved by ${shift}`).toBe(kept);
    if (kept === 1000) expect(found[0]).toEqual([20 - shift, 15, 5]);
  }
});
