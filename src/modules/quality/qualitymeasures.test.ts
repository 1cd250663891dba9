/*
 * Tests the quality measures on hand-made lines of voxels with known results, on system images
 * that can't be loaded, and on a head that was moved on purpose. The last test makes its own
 * truth: the template and its brain mask go through the same transformation, so the moved mask
 * shows where the module should find the brain. The library is started once for the whole run,
 * while the console is silenced anew before each test.
 */
import { platform } from "#platform";
import { afterEach, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { startLibrary } from "../../../dovozavadi/test/library.js";
import { sampleImage } from "../../../test/sampleimage.js";
import { deriveImage } from "../../dataobjects/derivedimage.js";
import { createLinearTransformation } from "../../dataobjects/qiv_transformationutil.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { QivWebMatrix } from "../../dataobjects/qivweb_matrix.js";
import type { QivWebTextObject } from "../../dataobjects/qivweb_textobject.js";
import { resliceImage } from "../../algorithms/filters/imageresampling.js";
import { QualityMeasuresModule } from "./qualitymeasures.js";

// Vitest treats a function returned from this hook as its clean-up. The void makes sure that
// nothing is returned.
beforeAll(async () => void (await startLibrary()));
beforeEach(() => {
  vi.spyOn(console, "log").mockImplementation(() => {});
});
// This also undoes the mocked image path of the second test. Without it the third would look for
// its images in /nowhere.
afterEach(() => {
  vi.restoreAllMocks();
});

it("gives the same measures as NumPy, as numbers and as a report", () => {
  const line = (...values: number[]) => sampleImage((i) => values[i], { dimensions: [12, 1, 1] });
  const module = new QualityMeasuresModule();
  module.printQualityControl(
    line(0, 0, 0, 0, 40, 44, 50, 80, 90, 85, 120, 7),
    line(0, 0, 1, 0, 1, 1, 1, 1, 1, 1, 1, 0),
    line(0, 0, 0, 0, 1, 1, 1, 2, 2, 2, 2, 0),
  );
  const measures = (module.getOutputObject() as QivWebMatrix).getNumericMatrix();
  // In the order SNR, CNR, CJV, EFC. The matrix has a row for each measure and a single column.
  const expected = [23.937608, 0.929325, 1.437558, 2.516196];
  measures.forEach(([value], row) => expect(value).toBeCloseTo(expected[row], 5));
  // The report rounds to four decimals, so 0.929325 reads 0.9293. The exact match also needs a
  // build without an address for the explanation, as a link would follow the CNR.
  expect((module.getOutputObject("logoutput") as QivWebTextObject).data).toBe(
    "<p>  Image Quality Metrics</p><p>SNR= <b>23.9376</b></p><p>CNR= <b>0.9293</b></p>" +
      "<p>CJV= <b>1.4376</b></p><p>ECF= <b>2.5162</b></p>",
  );
});

it("says which of the system's images is missing", async () => {
  vi.spyOn(platform, "imagepath").mockReturnValue("/nowhere");
  // Not awaited here, so that the rejection reaches the expectation below. Both images are
  // missing, hence the pattern accepts either name.
  const run = new QualityMeasuresModule().execute({ input: sampleImage(() => 1) });
  await expect(run).rejects.toThrow(
    /^The system's own image (mean_reg2mean|brain_mask_for_qc)\.nii\.gz/,
  );
});

it("finds the brain of a head that moved", async () => {
  const load = async (name: string) => {
    const image = new QivWebImage();
    await image.load(`${platform.imagepath()}/${name}`, "RAS");
    return image;
  };
  const head = await load("mean_reg2mean.nii.gz");
  const brain = await load("brain_mask_for_qc.nii.gz");
  const moved = createLinearTransformation();
  // The new grid comes first: 90 x 108 x 90 voxels of 2 mm, which is 180 x 216 x 180 mm. The
  // head's own grid follows.
  moved.setShifts([90, 108, 90], [2, 2, 2], head.getDimensions(), head.getSpacing());
  moved.setParameterVector([5, -4, 3, 2, -3, 4]);
  const [scan, mask] = [head, brain].map((image) => {
    const result = deriveImage(image, { dimensions: [90, 108, 90], spacing: [2, 2, 2] });
    resliceImage(image, result, moved);
    return result;
  });

  const module = new QualityMeasuresModule();
  await module.execute({ input: scan }, { outputmask: true });
  const found = module.getOutputObject("segm") as QivWebImage;
  expect(found.getImageType()).toBe("uchar");
  expect(found.hasSameSizeAndOrientation(scan)).toBe(true);
  // Counts for the Dice overlap: the voxels in both masks, and the sizes of the two masks added
  // up. Two masks of 100 voxels that share 99 give 2 * 99 / 200 = 0.99, which passes.
  let [both, either] = [0, 0];
  found.voxels.forEach((value, voxel) => {
    both += Number(value === 1 && mask.voxels[voxel] >= 1);
    either += value + Number(mask.voxels[voxel] >= 1);
  });
  expect((2 * both) / either).toBeGreaterThan(0.98);

  // The same module runs again without the parameter. Now its image holds the tissue labels of the
  // brain, with three classes from 0 to 2, in place of the mask.
  await module.execute({ input: scan });
  const labels = module.getOutputObject("segm") as QivWebImage;
  expect(labels.getIntensityRange()).toEqual([0, 2]);
  const measures = (module.getOutputObject() as QivWebMatrix).getNumericMatrix().flat();
  const [snr, cnr, cjv, efc] = measures;
  // Typical values for a healthy brain. Noise, or a brain that was not found, gives quite different
  // ones.
  expect(snr).toBeGreaterThan(10);
  expect(cnr).toBeGreaterThan(1.5);
  expect(cjv).toBeLessThan(0.8);
  expect(Number.isFinite(efc)).toBe(true);
});
