/*
 * Checks the stored nodes against the stored label image by working out each parcel's middle anew
 * from its voxels. The list's order matters throughout, as label 1 belongs to the first node.
 */
import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { QivWebImage } from "../../src/dataobjects/qivweb_image.js";

interface Node {
  x: number;
  y: number;
  z: number;
  attr: number[];
}

const folder = "src/images/";

test("the nodes stand for the parcels of the label image, the right side first", async () => {
  const { rois } = JSON.parse(readFileSync(folder + "tovan.json", "utf8")) as { rois: Node[] };
  const labels = new QivWebImage();
  await labels.load(folder + "Tovan_1mm_ras.nii.gz", "None");
  const [sizeX, sizeY] = labels.getDimensions();

  const sums = rois.map(() => [0, 0, 0, 0]);
  labels.voxels.forEach((label, place) => {
    if (label === 0) return;
    const sum = sums[label - 1];
    // Voxel indices become millimetres here: index 90 along x is the midline, x = 0.
    sum[0] += (place % sizeX) - 90;
    sum[1] += (Math.floor(place / sizeX) % sizeY) - 126;
    sum[2] += Math.floor(place / (sizeX * sizeY)) - 72;
    sum[3]++;
  });
  const middles = sums.map(([x, y, z, count]) => [x / count, y / count, z / count]);
  // The stored centres are rounded to hundredths, which moves them by less than 0.01 in all, so
  // 0.02 leaves some room.
  const isFar = ({ x, y, z }: Node, i: number) =>
    Math.hypot(x - middles[i][0], y - middles[i][1], z - middles[i][2]) > 0.02;
  expect(rois.filter(isFar)).toEqual([]);

  // Users' matrices refer to the nodes by their position in this order.
  const order = rois.map(({ x, y, z }) => [x, y, z].join(" ")).join("\n");
  expect(createHash("sha256").update(order).digest("hex")).toBe(
    "adbba61f9695fb25aa3f1870704ee8267c1094ec6744b2ff03ab8cb83989379a",
  );

  // The first 133 nodes must have a positive x, and exactly these a first code up to 10.
  const isOnWrongSide = ({ x, attr }: Node, i: number) =>
    x > 0 !== i < 133 || x > 0 !== attr[0] <= 10;
  expect(rois.filter(isOnWrongSide)).toEqual([]);
});
