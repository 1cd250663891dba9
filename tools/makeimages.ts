/*
 * Builds the images, tables and surfaces that come with the system from a few brain templates.
 * Each step uses earlier ones: the head and a brain mask give the stripped brain, the mask and
 * three label templates give the atlas, and brain and atlas give the blood flow, parcels, matrices
 * and mosaics. Everything is written into one target folder, which must already hold tovan.json.
 * The sample state is made last.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { codeAreas, makeAtlas } from "./images/atlas.js";
import {
  fillGrid,
  halved,
  readTemplate,
  saveImage,
  size,
  voxelCount,
} from "./images/commongrid.js";
import { makeNegativeMatrix, makePositiveMatrix } from "./images/connections.js";
import { describeParcels, labelParcels, makeParcels, readCentres } from "./images/parcels.js";
import { makeFaceMask } from "./images/facemask.js";
import { close, fillHoles, grow } from "./images/masks.js";
import { makeMosaics } from "./images/mosaics.js";
import { makeDeviation, makeFlow } from "./images/spect.js";
import { findHemisphere } from "./images/surface.js";
import { makeSampleState } from "./samplestate.js";

/**
 * Replaces each voxel by the weighted mean of itself and its neighbours. Nearer ones count more.
 */
function smooth(voxels: Uint8Array): Uint8Array {
  const result = new Uint8Array(voxels.length);
  // The weights add up to 4 along each axis and to 4 * 4 * 4 = 64 in all, hence the division
  // below. The voxel itself counts 8, a corner 1, and an even area of 100 stays 100.
  const weights = [1, 2, 1];
  const [x, y, z] = size;
  // The outermost voxels are left out, as they lack neighbours. They stay 0 in the result.
  for (let k = 1; k < z - 1; k++)
    for (let j = 1; j < y - 1; j++)
      for (let i = 1; i < x - 1; i++) {
        // x runs fastest, then y, then z, so a step in y is x places and a step in z is x * y
        // places.
        const place = i + x * (j + y * k);
        let sum = 0;
        for (let c = 0; c < 3; c++)
          for (let b = 0; b < 3; b++)
            for (let a = 0; a < 3; a++)
              sum +=
                weights[a] *
                weights[b] *
                weights[c] *
                voxels[place + a - 1 + x * (b - 1 + y * (c - 1))];
        result[place] = Math.round(sum / 64);
      }
  return result;
}

export async function makeImages(templates: string, target: string): Promise<void> {
  const read = (name: string) => readTemplate(join(templates, `${name}.nii.gz`));

  const head = fillGrid(await read("ch2"));
  await saveImage(target, "mean_reg2mean.nii.gz", head, "ch2 of the package mricron-data");

  // The brain of ch2better has clean borders. It is shifted by half a millimetre against that of
  // ch2.
  const better = await read("ch2better");
  // A template is read as a function of a position, so the shift is made by asking for another
  // position. The result is 1 in the brain and 0 elsewhere.
  const core = fillGrid((x, y, z) => (better(x - 0.5, y + 0.5, z) > 0 ? 1 : 0));
  const inside = grow(fillHoles(close(core, 6)), 1);
  const brain = head.map((value, place) => (inside[place] ? value : 0));
  const history = "ch2 inside the brain of ch2better, both of the package mricron-data";
  await saveImage(target, "MNI_T1_1mm_stripped_ras.nii.gz", brain, history);
  // Smoothing first lets the neighbours count in the coarse image. Masks and area codes are halved
  // without it, since the mean of the codes 4 and 8 would name a different area.
  const coarse = halved(smooth(brain));
  await saveImage(target, "MNI_T1_2mm_stripped_ras.nii.gz", coarse, `${history}, smoothed`);
  const mask = inside.map((value) => 2 * value);
  await saveImage(target, "brain_mask_for_qc.nii.gz", mask, `2 inside the brain: ${history}`);

  const face = makeFaceMask(inside);
  await saveImage(target, "facemask_char.nii.gz", face, "100 where heads keep their voxels");

  const atlas = makeAtlas(await read("aal"), await read("jhu189"), await read("brodmann"), inside);
  const frames = [atlas.lobes, atlas.regions, atlas.networks, atlas.areas];
  const atlasVoxels = new Uint8Array(4 * voxelCount);
  // Puts the four frames one after another: lobes from 0, regions from voxelCount, and so on.
  frames.forEach((frame, i) => atlasVoxels.set(frame, i * voxelCount));
  const atlasHistory = "aal, jhu189 and brodmann of the package mricron-data";
  await saveImage(target, "Reorder_Atlas.nii.gz", atlasVoxels, atlasHistory);
  const areaCodes = codeAreas(atlas);
  await saveImage(target, "velmor_broadmann_ras.nii.gz", areaCodes, atlasHistory);
  await saveImage(target, "velmor_broadmann_2mm_ras.nii.gz", halved(areaCodes), atlasHistory);
  const labels = fillGrid(await read("aal"));
  await saveImage(target, "AAL_1mm_ras.nii.gz", labels, "aal of the package mricron-data");

  const flow = makeFlow(brain, atlas);
  const flowHistory = `a made-up picture of blood flow, after ${history}`;
  // Bytes wrap round, so the flow has to stay below 255.5: a rounded 256 would be stored as 0.
  const roundedFlow = halved(Uint8Array.from(flow, Math.round));
  await saveImage(target, "ISAS_SPECT_Template.nii.gz", roundedFlow, flowHistory);
  // Keeps steps of 1/64: 0.3 becomes 19/64 = 0.296875.
  const deviation = halved(makeDeviation(flow, inside)).map((value) => Math.round(64 * value) / 64);
  await saveImage(target, "ISASHN_Standard_Deviation.nii.gz", deviation, flowHistory);
  await saveImage(target, "ISAS_SPECT_Mask.nii.gz", halved(inside), flowHistory);

  const nodes = join(target, "tovan.json");
  // The centres come from the same tovan.json that is overwritten below with the new description,
  // so it has to be read first.
  const parcels = makeParcels(atlas, readCentres(readFileSync(nodes, "utf8")));
  const parcelLabels = labelParcels(parcels);
  await saveImage(target, "Tovan_1mm_ras.nii.gz", parcelLabels, `parcels of ${atlasHistory}`);
  writeFileSync(nodes, describeParcels(parcels));
  writeFileSync(join(target, "pos_mat.txt"), makePositiveMatrix(parcels));
  writeFileSync(join(target, "neg_mat.txt"), makeNegativeMatrix(parcels));

  const right = findHemisphere(brain, (x) => x > 0);
  // Positions with x = 0 belong to the left side, so the two halves neither overlap nor leave a
  // gap.
  const left = findHemisphere(brain, (x) => x <= 0);
  writeFileSync(join(target, "lobes_right.json"), JSON.stringify(right));
  writeFileSync(join(target, "lobes_left.json"), JSON.stringify(left));

  for (const [name, file] of Object.entries(makeMosaics(brain, atlas)))
    writeFileSync(join(target, name), file);

  await makeSampleState(target);
}
