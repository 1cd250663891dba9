/*
 * Checks the comparison of seizure and resting scans on synthetic patients made from the
 * templates, so that the right answer is known. Scans differ in seed, position and storage order,
 * and a focus is a sphere made brighter by a factor. The tests cover whole runs, the warning about
 * a poor fit, and the errors of single steps.
 */
import { beforeAll, beforeEach, expect, it, vi } from "vitest";
import { startLibrary } from "../../../dovozavadi/test/library.js";
import { createScan, loadTemplate, type Focus } from "../../../test/spectpatient.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { QivWebTextObject } from "../../dataobjects/qivweb_textobject.js";
import { diffSpectModule, type SpectAlertKind } from "./diffspect.js";

beforeAll(async () => void (await startLibrary()));
beforeEach(() => {
  vi.spyOn(console, "log").mockImplementation(() => {});
});

/**
 * A focus in the left temporal lobe, and a weaker one on the right. In RAS order the left has the
 * lower x.
 */
const strong: Focus = { voxel: [20, 52, 24], radiusInMm: 18, factor: 1.25 };
/**
 * Gives the comparison a second candidate, so that the test also shows that the stronger focus
 * ranks first.
 */
const weak: Focus = { voxel: [68, 30, 55], radiusInMm: 14, factor: 1.15 };

it("finds the place and the side of a seizure in scans that are placed and stored differently", async () => {
  const template = await loadTemplate("ISAS_SPECT_Template.nii.gz");
  const interictal = await createScan(template, {
    seed: 1,
    move: [4, -6, 5, 5, -4, 6],
    orientation: "LPS",
  });
  const ictal = await createScan(template, {
    seed: 2,
    move: [-5, 3, -4, -6, 3, -5],
    orientation: "RAS",
    foci: [strong, weak],
  });
  const mri = await createScan(await loadTemplate("MNI_T1_2mm_stripped_ras.nii.gz"), {
    seed: 3,
    move: [2, 4, -7, 3, 6, -4],
    orientation: "LAS",
    spacing: 2,
  });
  const module = new diffSpectModule();
  const alerts: SpectAlertKind[] = [];
  module.alertCallback = (_, kind) => alerts.push(kind);
  // The same module runs with the MRI and then without it, so the second run must also cope with
  // the state that the first one left.
  for (const usemri of [true, false]) {
    await module.execute({ ictal, interictal, mri }, { usemri });
    const [strongest] = module.app_state.hyper!.toSorted((a, b) => b.maxt - a.maxt);
    // Counts 2 mm for each voxel. Being off by 3 voxels along one axis and 2 along another gives
    // about 7.2 mm, which passes.
    const offsets = strongest.coords.map((index, axis) => 2 * (index - strong.voxel[axis]));
    expect(Math.hypot(...offsets)).toBeLessThan(10);
  }
  // A poor fit or a mismatch in size would add the kind `true`, so this also shows that the scans
  // matched the template.
  expect(new Set(alerts)).toEqual(new Set(["progress"]));
  const [strongest] = module.app_state.hyper!;
  const table = module.getOutputObject("logoutput") as QivWebTextObject;
  // The line breaks at both ends make sure that the cluster fills a whole line of the table.
  expect(table.getText()).toContain(`\nhyper,${strongest.string.trim().replaceAll("\t", ",")}\n`);
  expect((module.getOutputObject() as QivWebImage).getDimensions()).toEqual(
    template.getDimensions(),
  );
});

it("warns of a scan that its registration left back to front", async () => {
  const template = await loadTemplate("ISAS_SPECT_Template.nii.gz");
  const [interictal, ictal] = await Promise.all(
    [1, 2].map((seed) => createScan(template, { seed, move: [], orientation: "RAS" })),
  );
  const [columns, rows] = ictal.getDimensions();
  // The header still tells the old directions.
  for (let start = 0; start < ictal.voxels.length; start += columns * rows) {
    // Reversing a whole slice in place flips both of its axes, which turns it by half a circle: in
    // a slice of 3 x 2 voxels, (0, 0) changes places with (2, 1).
    ictal.voxels.subarray(start, start + columns * rows).reverse();
  }
  const module = new diffSpectModule();
  const failures: string[] = [];
  module.alertCallback = (message, kind) => kind === true && failures.push(message);
  await module.execute({ ictal, interictal });
  expect(failures).toEqual([expect.stringMatching(/^The ictal image hardly matches the template/)]);
});

// Each stage supplies what the one before lacked, so the order matters: first nothing is there,
// then the images without transformations, then a patient who should have an MRI but has none.
it("says which image or transformation a step misses", async () => {
  const module = new diffSpectModule();
  const scan = await loadTemplate("ISAS_SPECT_Mask.nii.gz");
  const images = "Can not execute registration";
  await expect(module.registerImages("interictal2ictal")).rejects.toThrow(
    `No images in memore (either interictal or ictal). ${images}`,
  );
  await expect(module.computeSpect()).rejects.toThrow(
    "Missing images in reslice ictal2Atlas. ictal=null ATLAS_spect=null",
  );
  await module.loadAtlasData();
  Object.assign(module.app_state, { ictal: scan, interictal: scan });
  await expect(module.computeSpect()).rejects.toThrow(
    "Missing Transformation atlastointer_xform in reslice ictal2Atlas",
  );
  module.app_state.does_have_mri = true;
  await expect(module.computeAllRegistrations()).rejects.toThrow("ATLAS_spect or mri");
  await expect(module.execute({ ictal: scan })).rejects.toThrow(
    "No/empty Interictal Image specified.",
  );
});
