/*
 * Measures how fast an image is loaded from a packed file and how fast its voxels are put in
 * another order. Both tests use one synthetic image, which is filled before they start, and the
 * file goes to a temporary folder that is removed at the end.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, test } from "vitest";
import * as genericio from "../src/core/qiv_genericio.js";
import { QivWebImage } from "../src/dataobjects/qivweb_image.js";
import { measure, measureInTurns, tellIfSlow } from "./measure.js";

const size = 256;
const image = new QivWebImage();

/** The image is a ball of waves and noise in an empty box. It packs about as well as a scan. */
beforeAll(() => {
  image.createImage({ type: "short", dimensions: [size, size, size], orientation: "LPS" });
  const { voxels } = image;
  // A fixed start gives the same noise in each run. The products stay below 2 ** 53, so they are
  // exact.
  let noise = 1;
  for (let i = 0; i < voxels.length; i++) {
    // The first axis runs fastest: i = 65,793 is 65,536 + 256 + 1, which is the place [1, 1, 1].
    const [x, y, z] = [i % size, Math.floor(i / size) % size, Math.floor(i / size ** 2)];
    noise = (noise * 48271) % 2147483647;
    const isInside = Math.hypot(x - size / 2, y - size / 2, z - size / 2) < 0.4 * size;
    const wave = 800 + 400 * Math.sin(x / 14) * Math.cos(y / 18);
    if (isInside) voxels[i] = wave + (noise % 40);
  }
});

const folder = mkdtempSync(join(tmpdir(), "qivbench"));
afterAll(() => rmSync(folder, { recursive: true }));

test("256³ voxels of 16 bits from a packed file", async () => {
  const path = join(folder, "ball.nii.gz");
  await image.save(path);
  const loaded = new QivWebImage();
  // Both works take turns in the same rounds, so that a busy machine slows both and their ratio
  // stays meaningful.
  const figures = await measureInTurns(image.getMemorySize(), {
    "unpack 256³ 16-bit": () => genericio.read(path, true),
    "load 256³ 16-bit": () => loaded.load(path, "None"),
  });
  const [unpack, load] = Object.values(figures);
  tellIfSlow("times the unpacking, to load", load.milliseconds / unpack.milliseconds, 1.3);
});

test("256³ voxels of 16 bits in another order", async () => {
  const { internal, voxels } = image;
  const output = voxels.slice();
  const { copies } = await measure("LPS to RAS, 256³ 16-bit", image.getMemorySize(), () => {
    // The target is chosen anew in each run from the order that `internal` names at that moment,
    // so a run doesn't ask for the order that is already there.
    const wanted = internal.orient.name === "LPS" ? "RAS" : "LPS";
    QivWebImage.permuteDataToMatchDesiredOrientation(internal, voxels, 0, output, wanted);
  });
  tellIfSlow("copies for another order", copies, 16);
});
