import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { stringifyInPieces } from "../src/core/longjson.js";
import { QivWebImage } from "../src/dataobjects/qivweb_image.js";
import { SmoothImageModule } from "../src/modules/intensity/smoothimage.js";

/**
 * The results of a made-up experiment for some Brodmann areas. The areas on the right are 100
 * higher.
 */
const findings = new Map([
  [17, 9],
  [117, 8],
  [18, 5],
  [118, 5],
  [4, 8],
  [31, -7],
  [131, -7],
  [39, -6],
  [139, -5],
]);

/** Values are rounded to this step. It can't be seen, and the file packs well. */
const step = 1 / 16;

async function load(folder: string, name: string): Promise<QivWebImage> {
  const image = new QivWebImage();
  await image.load(join(folder, name), "None");
  image.setFilename(name);
  return image;
}

/** Makes a map like those of experiments, with positive and negative values. */
async function makeMap(areas: QivWebImage): Promise<QivWebImage> {
  const input = new QivWebImage();
  input.cloneImage(areas, { type: "float" });
  areas.voxels.forEach((area, i) => (input.voxels[i] = findings.get(area) ?? 0));
  const module = new SmoothImageModule();
  await module.execute({ input }, { sigma: 4, inmm: true, radiusfactor: 3 });
  const map = module.getOutputObject("output") as QivWebImage;
  const { voxels } = map;
  for (let i = 0; i < voxels.length; i++) voxels[i] = Math.round(voxels[i] / step) * step;
  map.setFilename("sample_map.nii.gz");
  map.setCommentList([{ Made: "up, out of Brodmann areas: these are no measurements" }]);
  return map;
}

/** Makes the sample data of the overlay viewer: a map with thresholds on the 2 mm template. */
export async function makeSampleState(folder: string): Promise<void> {
  const image = await load(folder, "MNI_T1_2mm_stripped_ras.nii.gz");
  const overlay = await makeMap(await load(folder, "velmor_broadmann_2mm_ras.nii.gz"));
  const viewer1 = {
    image: image.serializeToJSON(),
    overlay: overlay.serializeToJSON(),
    colortype: "Overlay",
    colormap: { funcmode: "Overlay", minth: 2, maxth: 6 },
    data: { displaymode: "Slices", xcoord: 30, ycoord: 50, zcoord: 62 },
  };
  const state = { app: "overlayviewer", params: { viewer1, sidetools: {} } };
  writeFileSync(join(folder, "viewer.qivwebstate"), stringifyInPieces(state, 4).join(""));
}
