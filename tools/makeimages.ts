import { join } from "node:path";
import type { Vec3 } from "../src/core/types.js";
import { QivWebImage } from "../src/dataobjects/qivweb_image.js";
import { makeSampleState } from "./samplestate.js";

type Sampler = (i: number, j: number, k: number) => number;

/** Where millimetre 0 lies from the first voxel. The templates have it 1 mm further back and down. */
const origin: Vec3 = [90, 126, 72];

/** The voxels of a template on the system's grid of 1 mm; 0 outside of it. */
async function readTemplate(path: string): Promise<{ template: QivWebImage; at: Sampler }> {
  const template = new QivWebImage();
  await template.load(path, "None");
  const { voxels } = template;
  const [x, y, z] = template.getDimensions();
  const at: Sampler = (i, j, k) =>
    i < 0 || i >= x || j < 1 || j > y || k < 1 || k > z ? 0 : voxels[i + x * (j - 1 + y * (k - 1))];
  return { template, at };
}

/** `valueAt` gets places on the grid of 1 mm, whatever the `spacing` of the new image. */
function makeImage(template: QivWebImage, spacing: 1 | 2, valueAt: Sampler): QivWebImage {
  const [x, y, z] = template.getDimensions().map((count) => Math.ceil(count / spacing));
  const image = new QivWebImage();
  image.cloneImage(template, { dimensions: [x, y, z], spacing: [spacing, spacing, spacing] });
  const { srow_x, srow_y, srow_z } = image.getHeader().struct;
  [srow_x[3], srow_y[3], srow_z[3]] = origin.map((offset) => -offset);
  const { voxels } = image;
  let place = 0;
  for (let k = 0; k < z; k++) {
    for (let j = 0; j < y; j++) {
      for (let i = 0; i < x; i++) {
        voxels[place++] = valueAt(i * spacing, j * spacing, k * spacing);
      }
    }
  }
  return image;
}

/** The mean of a voxel and its neighbours, which count the less the further away they are. */
function smoothed(at: Sampler): Sampler {
  const weights = [1, 2, 1];
  return (i, j, k) => {
    let sum = 0;
    for (let c = 0; c < 3; c++)
      for (let b = 0; b < 3; b++)
        for (let a = 0; a < 3; a++)
          sum += weights[a] * weights[b] * weights[c] * at(i + a - 1, j + b - 1, k + c - 1);
    return Math.round(sum / 64);
  };
}

export async function makeImages(templates: string, target: string): Promise<void> {
  const save = async (image: QivWebImage, name: string, history: string) => {
    image.setCommentList([{ Import: history }]);
    await image.save(join(target, name));
  };
  const brain = await readTemplate(join(templates, "ch2bet.nii.gz"));
  const t1 = "ch2bet of the package mricron-data";
  await save(makeImage(brain.template, 1, brain.at), "MNI_T1_1mm_stripped_ras.nii.gz", t1);
  const coarse = makeImage(brain.template, 2, smoothed(brain.at));
  await save(coarse, "MNI_T1_2mm_stripped_ras.nii.gz", `${t1}, smoothed and sampled at 2 mm`);
  const mask = makeImage(brain.template, 1, (i, j, k) => (brain.at(i, j, k) > 0 ? 2 : 0));
  await save(mask, "brain_mask_for_qc.nii.gz", `2 inside the brain of ${t1}`);

  const head = await readTemplate(join(templates, "ch2.nii.gz"));
  const wholeHead = makeImage(head.template, 1, head.at);
  await save(wholeHead, "mean_reg2mean.nii.gz", "ch2 of the package mricron-data");

  const areas = await readTemplate(join(templates, "brodmann.nii.gz"));
  const areaAt: Sampler = (i, j, k) => {
    const area = areas.at(i, j, k);
    return area > 0 && i > origin[0] ? 100 + area : area;
  };
  const history = "brodmann of the package mricron-data, 100 added to the areas on the right";
  await save(makeImage(areas.template, 1, areaAt), "velmor_broadmann_ras.nii.gz", history);
  await save(makeImage(areas.template, 2, areaAt), "velmor_broadmann_2mm_ras.nii.gz", history);

  await makeSampleState(target);
}
