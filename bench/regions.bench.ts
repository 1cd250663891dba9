/*
 * Times two computations on regions with synthetic images: the mean of each region in each frame
 * of a series, and the table of clusters of a map. The images are made before the timing starts.
 * Results above one second are printed as slow, but fail nothing.
 */
import { test } from "vitest";
import { QivWebImage } from "../src/dataobjects/qivweb_image.js";
import { createClusterNumberImage } from "../src/algorithms/filters/clusters.js";
import { roimean } from "../src/algorithms/connectivity/qiv_fmrimatrixconnectivity.js";
import { listClusters } from "../src/webcomponents/regions/clustertable.js";
import { measure, tellIfSlow } from "./measure.js";

test("the means of 120 regions in a series", async () => {
  const dimensions = [64, 64, 36];
  // The series has 400 frames and the image of the regions a single one, both on the same grid.
  const [series, regions] = [400, 1].map((numframes) => {
    const image = new QivWebImage();
    image.createImage({ type: "short", dimensions, numframes });
    return image;
  });
  series.voxels.forEach((_, i, voxels) => (voxels[i] = (i * 7919) % 1000));
  // Labels run from 0 to 120 in blocks of 1000 voxels and then start again, so region 5 has the
  // voxels from 5000 and from 126,000.
  regions.voxels.forEach((_, i, voxels) => (voxels[i] = Math.floor(i / 1000) % 121));
  const { byteLength } = series.voxels;
  const { milliseconds } = await measure("means of 120 regions, 64² × 36 × 400", byteLength, () =>
    roimean(series, regions),
  );
  tellIfSlow("milliseconds for the means", milliseconds, 1000);
});

test("the clusters of a large map", async () => {
  const size = 256;
  const map = new QivWebImage();
  map.createImage({ type: "float", dimensions: [size, size, size] });
  // Crossing waves make some thousand clusters of each sign.
  const wave = Float32Array.from({ length: size }, (_, i) => Math.sin(i / 4) + Math.sin(i / 7));
  map.voxels.forEach((_, i, voxels) => {
    // The shifts divide by 256 and 256², which gives the second and third index. The last needs no
    // remainder, as i stays below 256³.
    voxels[i] = wave[i % size] + wave[(i >> 8) % size] + wave[i >> 16];
  });
  const { byteLength } = map.voxels;
  // Numbering the clusters and listing them count together in one figure.
  const { milliseconds } = await measure(`table of clusters, ${size}³ float`, byteLength, () =>
    listClusters(createClusterNumberImage(map, 3), map, 20, "Both"),
  );
  tellIfSlow("milliseconds for the clusters", milliseconds, 1000);
});
