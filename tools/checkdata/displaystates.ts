/**
 * Makes the states for the checks of displays. Their images differ on the left and on the right.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { stringifyInPieces } from "../../src/core/longjson.js";
import type { Vec3 } from "../../src/core/types.js";
import { QivWebImage } from "../../src/dataobjects/qivweb_image.js";
import { QivWebMatrix } from "../../src/dataobjects/qivweb_matrix.js";
import { fillImage, type Save } from "./inputs.js";

const width = 5;
const dimensions: Vec3 = [36, 43, 36];
const spacing: Vec3 = [width, width, width];

/** The cursor's voxel. It is off-centre in each direction. */
const data = { xcoord: 24, ycoord: 14, zcoord: 21 };

/** Snapshots have the size of the viewer, so that every machine draws them alike. */
const snapshotcontroller = { scale: 1, dowhite: false, crop: false };

async function load(images: string, name: string): Promise<QivWebImage> {
  const image = new QivWebImage();
  await image.load(join(images, name), "None");
  return image;
}

/** Reads the voxel of an image with 1 mm voxels at the centre of one of ours. */
function pickFrom(source: QivWebImage): (i: number, j: number, k: number) => number {
  const [x, y] = source.getDimensions();
  const { voxels } = source;
  const at = (n: number) => width * n + 2;
  return (i, j, k) => voxels[at(i) + x * (at(j) + y * at(k))];
}

/** The patient's left side is the darker one. */
const shade = (i: number) => (i < dimensions[0] / 2 ? 0.45 : 1);

const blob = (place: number[], centre: Vec3, radius: number) =>
  Math.exp(-centre.reduce((sum, c, axis) => sum + ((place[axis] - c) / radius) ** 2, 0));

function makeStates(brain: QivWebImage, labels: QivWebImage) {
  const grid = { dimensions, spacing };
  const valueAt = pickFrom(brain);
  const labelAt = pickFrom(labels);
  const anatomy = fillImage({ ...grid, type: "uchar" }, (i, j, k) => valueAt(i, j, k) * shade(i));
  const series = fillImage({ ...grid, type: "uchar", numframes: 3 }, (i, j, k, frame) =>
    Math.round(valueAt(i, j, k) * (j < 14 * (frame + 1) ? 1 : 0.3)),
  );
  const map = fillImage(grid, (...place) => {
    const activity = blob(place, [25, 12, 20], 7) - blob(place, [9, 28, 22], 6);
    return valueAt(place[0], place[1], place[2]) > 0 ? Math.round(100 * activity) : 0;
  });
  const areas = fillImage({ ...grid, type: "uchar" }, (i, j, k) =>
    i < 20 ? labelAt(i, j, k) % 12 : 0,
  );
  const viewer = (image: QivWebImage, overlay?: QivWebImage, colortype = "") => ({
    image: image.serializeToJSON(),
    overlay: overlay?.serializeToJSON() ?? "",
    colortype,
    snapshotcontroller,
    data,
  });
  return {
    viewer: viewer(anatomy),
    overlay: viewer(anatomy, map, "Overlay"),
    overlay2: viewer(anatomy, areas, "Objectmap"),
    "4d": viewer(series),
  };
}

/** Makes a matrix in which some nodes are connected with many others. */
function makeMatrix(hubs: number[], count: number) {
  const rows = Array.from({ length: count }, (_, i) =>
    Array.from({ length: count }, (_, j) => {
      const isHub = hubs.includes(i) || hubs.includes(j);
      return Number(isHub && i !== j && (i + j) % 7 === 0);
    }),
  );
  const matrix = new QivWebMatrix("matrix", rows);
  return { matrix: matrix.serializeToJSON(), info: [`${hubs.length} hubs`, 0] };
}

export async function makeDisplayStates(images: string, save: Save): Promise<void> {
  const brain = await load(images, "MNI_T1_1mm_stripped_ras.nii.gz");
  const labels = await load(images, "AAL_1mm_ras.nii.gz");
  const write = (name: string, params: object) => {
    const state = { app: "qivwebdisplaytest", params: { sidetools: {}, ...params } };
    save(`${name}.qivwebstate`, stringifyInPieces(state, 4).join(""));
  };
  const states = makeStates(brain, labels);
  for (const [name, viewer1] of Object.entries(states))
    write(name, { viewer1, viewer2: { snapshotcontroller } });

  const text = readFileSync(join(images, "tovan.json"), "utf8");
  const { numpoints } = JSON.parse(text) as { numpoints: string };
  // Connections are drawn on the template, which their application loads automatically.
  write("connstate", {
    viewer1: { snapshotcontroller: { ...snapshotcontroller, dowhite: true } },
    connectivity: {
      posmatrix: makeMatrix([12, 90, 150], Number(numpoints)),
      negmatrix: makeMatrix([60, 200], Number(numpoints)),
      parcellation: { text, filename: "tovan.json" },
    },
  });
}
