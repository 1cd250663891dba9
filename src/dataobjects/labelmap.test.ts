/*
 * Loads four image files from disk and checks that `holdsLabels` accepts the two maps of regions
 * and refuses the two with intensities.
 */
import { expect, test } from "vitest";
import { holdsLabels } from "./labelmap.js";
import { QivWebImage } from "./qivweb_image.js";

const images = "src/images";

test.each([
  ["Tovan_1mm_ras.nii.gz", true],
  ["velmor_broadmann_2mm_ras.nii.gz", true],
  ["MNI_T1_2mm_stripped_ras.nii.gz", false],
  ["ISAS_SPECT_Template.nii.gz", false],
])("%s holds labels: %s", async (name, expected) => {
  const image = new QivWebImage();
  await image.load(`${images}/${name}`);
  expect(holdsLabels(image)).toBe(expected);
});
