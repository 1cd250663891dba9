/** Makes networks that are small enough for the checks and the example page. */
import { join } from "node:path";
import type { Vec3 } from "../../src/core/types.js";
import { QivWebImage } from "../../src/dataobjects/qivweb_image.js";
import { tinyModel } from "../../test/tinymodel.js";
import { fillImage, packImage, type Save } from "./inputs.js";

/** The weights of a voxel and its neighbours in a slice. The voxel itself has the largest. */
const blur = [1, 2, 1, 2, 4, 2, 1, 2, 1].map((weight) => weight / 16);

export function makeNetworks(save: Save): void {
  const networks = {
    edges: tinyModel({ size: 8, slices: 1, kernel: [0, -1, 0, -1, 5, -1, 0, -1, 0] }),
    slices: tinyModel({
      size: 16,
      slices: 3,
      kernel: blur.flatMap((weight) => [0.25 * weight, 0.5 * weight, 0.25 * weight]),
    }),
  };
  for (const [network, files] of Object.entries(networks))
    for (const [name, content] of Object.entries(files))
      save(`networks/${network}/${name}`, content);
}

/**
 * Makes a network that distinguishes fluid, grey and white matter by their brightness, and images
 * to try it on.
 */
export async function makeExample(images: string, save: Save): Promise<void> {
  const files = tinyModel({ size: 64, slices: 1, kernel: blur, thresholds: [15, 62, 98] });
  for (const [name, content] of Object.entries(files)) save(name, content);

  const brain = new QivWebImage();
  await brain.load(join(images, "MNI_T1_2mm_stripped_ras.nii.gz"), "None");
  const [x, y, z] = brain.getDimensions();
  const take = (dimensions: Vec3, spacing: Vec3, first: number, step: number) =>
    fillImage({ dimensions, spacing, type: "uchar" }, (i, j, k) => {
      const place = step * i + x * (step * j + y * (first + step * k));
      return brain.voxels[place];
    });
  save("sample1.nii.gz", packImage(take([x, y, 1], [2, 2, 2], 50, 1)));
  const half = [x, y, z].map((count) => Math.ceil(count / 2)) as Vec3;
  save("sample3d.nii.gz", packImage(take(half, [4, 4, 4], 0, 2)));
}
