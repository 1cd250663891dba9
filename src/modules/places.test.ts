import { readFileSync } from "node:fs";
import { gunzipSync } from "node:zlib";
import { beforeAll, beforeEach, expect, it, vi } from "vitest";
import { startLibrary } from "../../dovozavadi/test/library.js";
import type { Vec3 } from "../core/types.js";
import { deriveImage } from "../dataobjects/derivedimage.js";
import { QivWebImage } from "../dataobjects/qivweb_image.js";
import type { QivWebMatrix } from "../dataobjects/qivweb_matrix.js";
import type { NamedObjects, ParameterValues } from "./framework/basemodule.js";
import * as moduleindex from "./moduleindex.js";

/** One head, stored in five orders, grids and tilts; NiBabel says at which voxel its left ear lies. */
const folder = "test/fixtures/heads";
const ears = Object.entries(
  JSON.parse(readFileSync(`${folder}/voxels.json`, "utf8")) as Record<string, { leftear: Vec3 }>,
);
const valueOfEar = 200;

async function run(name: string, inputs: NamedObjects, parameters: ParameterValues = {}) {
  const module = moduleindex.getModule(name)!;
  await module.execute(inputs, parameters);
  return module.getOutputObject();
}

function loadHead(name: string): QivWebImage {
  const image = new QivWebImage();
  image.parseNII(gunzipSync(readFileSync(`${folder}/${name}.nii.gz`)), "None");
  return image;
}

/** 1 in the left ear, and 0 elsewhere. */
function markEar(head: QivWebImage): QivWebImage {
  const mark = deriveImage(head);
  head.voxels.forEach((value, i) => (mark.voxels[i] = Number(value === valueOfEar)));
  return mark;
}

/** The middle of what an image shows, in voxels. */
function middleOf(image: QivWebImage): Vec3 {
  const [x, y] = image.getDimensions();
  const sums = [0, 0, 0, 0];
  image.voxels.forEach((value, i) => {
    const voxel = [i % x, Math.floor(i / x) % y, Math.floor(i / (x * y)), 1];
    voxel.forEach((index, n) => (sums[n] += value * index));
  });
  return sums.slice(0, 3).map((sum) => sum / sums[3]) as Vec3;
}

/** Each lets a mark of one scan of the head arrive in another one, of which nothing else is left. */
const roads: Record<string, (head: QivWebImage, mark: QivWebImage) => Promise<unknown>> = {
  "a mask": (input, mask) => run("maskImage", { input, mask }, { threshold: 1 }),
  "a factor": (input, second) => run("combineImages", { input, second }, { mode: "multiply" }),
};

beforeAll(async () => void (await startLibrary()));
beforeEach(() => {
  vi.spyOn(console, "log").mockImplementation(() => {});
});

it.each(Object.keys(roads))(
  "%s stays on the left ear, however the head is stored",
  async (road) => {
    for (const [name, { leftear }] of ears) {
      const head = loadHead(name);
      for (const [other] of ears) {
        const whole = loadHead(other);
        const [x, y, z] = whole.getDimensions();
        const box = { i0: 1, i1: x - 1, j0: 4, j1: y - 2, k0: 1, k1: z - 4 };
        const part = (await run("cropImage", { input: whole }, box)) as QivWebImage;
        for (const scan of [whole, part]) {
          const arrived = (await roads[road](head, markEar(scan))) as QivWebImage;
          expect(arrived.getDimensions().slice(0, 3)).toEqual(head.getDimensions().slice(0, 3));
          const distance = middleOf(arrived).map((index, axis) => Math.abs(index - leftear[axis]));
          expect(Math.max(...distance), `${other} on ${name}`).toBeLessThan(1);
        }
      }
    }
  },
);

it("averages the same region, however its image is stored", async () => {
  const input = loadHead("ras");
  for (const [other] of ears) {
    const roi = markEar(loadHead(other));
    const means = (await run("computeROI", { input, roi })) as QivWebMatrix;
    expect(means.getNumericMatrix()[0][0], other).toBeGreaterThan(0.8 * valueOfEar);
  }
});

it("refuses second images that can't be brought to the place of the first", async () => {
  const input = loadHead("ras");
  const elsewhere = loadHead("ras");
  const unplaced = loadHead("las");
  const sameBox = loadHead("ras");
  elsewhere.getHeader().struct.qoffset_x += 200;
  elsewhere.getHeader().struct.srow_x[3] += 200;
  for (const { struct } of [unplaced, sameBox].map((image) => image.getHeader()))
    Object.assign(struct, { qform_code: 0, sform_code: 0 });
  const mask = (image: QivWebImage) => run("maskImage", { input, mask: image });
  await expect(mask(elsewhere)).rejects.toThrow("show different places of the head");
  await expect(mask(unplaced)).rejects.toThrow(
    "different sizes or directions (30 × 38 × 40 RAS, mask 24 × 30 × 38 LAS)",
  );
  const masked = (await mask(sameBox)) as QivWebImage;
  expect(masked.voxels).toEqual(input.voxels);
});
