/*
 * Takes synthetic scans of one patient through the SPECT viewer in a browser: loading,
 * registration, the difference map, and saving and reopening the case. The scans are made once
 * from atlas templates, each in another position, and only the ictal one has a brighter focus, so
 * a correct map must lead back to that place. The tests act through menus, dialogs and dropped
 * files, wait for alerts to know that a step is done, and then read the state of the page's
 * elements. Two tests share the context of a returning user, and the last opens one of its own.
 */
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { startLibrary } from "../dovozavadi/test/library.js";
import {
  alertOf,
  asksBeforeClosing,
  chooseFile,
  declineLoss,
  dropFiles,
  startReturningUser,
} from "./applications.js";
import { openPage } from "./browser.js";
import { choose } from "./gallery.js";
import { createScan, loadTemplate, type Focus } from "./spectpatient.js";

const { browser, user } = await startReturningUser();
const folder = mkdtempSync(join(tmpdir(), "spect-"));
/**
 * The name also becomes the file name that the page repeats in its alerts, such as "ictal.nii.gz".
 */
const scan = (name: string) => join(folder, `${name}.nii.gz`);

/** A focus in the left temporal lobe. In RAS order the left has the lower x. */
const focus: Focus = { voxel: [20, 52, 24], radiusInMm: 18, factor: 1.25 };

beforeAll(async () => {
  await startLibrary();
  const flow = await loadTemplate("ISAS_SPECT_Template.nii.gz");
  const brain = await loadTemplate("MNI_T1_2mm_stripped_ras.nii.gz");
  // Different seeds keep the noise of the two SPECT scans from cancelling out in their difference.
  // The noise has a deviation of 5 %, while the focus is 25 % brighter, so it stands out clearly.
  // Different orientations and moves mean that the voxels of the scans can't be compared without
  // registration.
  const scans = {
    interictal: createScan(flow, { seed: 1, move: [4, -6, 5, 5, -4, 6], orientation: "LPS" }),
    ictal: createScan(flow, {
      seed: 2,
      move: [-5, 3, -4, -6, 3, -5],
      orientation: "RAS",
      foci: [focus],
    }),
    mri: createScan(brain, { seed: 3, move: [2, 4, -7, 3, 6, -4], orientation: "LAS", spacing: 2 }),
  };
  for (const [name, image] of Object.entries(scans)) await (await image).save(scan(name));
});
afterAll(() => rmSync(folder, { recursive: true }));

const menu = "diff-SPECT";
const register = "Register Images using Linear Registration (fast,incaccurate)";
const compute = "Compute Diff Spect MAPS";

/** Waits for an alert. */
const says = (page: Page, text: string) =>
  page.locator(".alert", { hasText: text }).last().waitFor();

/**
 * Returns only when the viewer has its first image. Without this wait, onShow could read the file
 * name of an image that isn't there yet.
 */
async function openApplication(context = user) {
  const page = await openPage(context, "spectviewer.html");
  await page.waitForFunction(() => document.querySelector("qivweb-orthogonalviewer")?.getimage());
  return page;
}

/**
 * Waits for the alert of the first scan before it chooses the second, so the two loads don't
 * overlap.
 */
async function loadScans(page: Page): Promise<void> {
  await chooseFile(page, menu, "Load Patient Ictal Image", scan("ictal"));
  await says(page, "Loaded ictal: ictal.nii.gz");
  await chooseFile(page, menu, "Load Patient Inter-Ictal Image", scan("interictal"));
  await says(page, "Loaded interictal: interictal.nii.gz");
}

async function enterPatient(page: Page, name: string, number: string): Promise<void> {
  await choose(page, menu, "Enter Patient Info");
  await page.getByLabel("Patient Name:").fill(name);
  await page.getByLabel("Patient ID:").fill(number);
  await page.getByLabel("Patient ID:").press("Enter");
}

/**
 * Gives a plain snapshot of the page, so that two moments can be compared with toEqual. The
 * function runs inside the page and can't use variables of the test. The image's name is cut to
 * its last part, because the template's name may carry a path.
 */
const onShow = (page: Page) =>
  page.evaluate(() => {
    const viewer = document.querySelector("qivweb-orthogonalviewer")!;
    return {
      image: viewer.getimage()!.getFilename().split("/").at(-1),
      hasOverlay: viewer.getobjectmap() !== null,
      brightest: viewer.getColormapController()!.getElementState().maxintensity,
      results: document.querySelector("qivweb-diffspectelementtwo")!.resultsToolsDiv.innerText,
    };
  });

/** Saves the case, and gives its file. */
async function saveCase(page: Page, filename: string) {
  // Starts to wait before the click, since a download that begins earlier would be missed. The
  // result has the form that dropFiles takes, so a saved case can be dropped on the page again.
  const download = page.waitForEvent("download");
  await choose(page, "File", "Save Application State");
  expect((await download).suggestedFilename()).toBe(filename);
  return { name: filename, buffer: readFileSync(await (await download).path()) };
}

const template = { image: "MNI_T1_2mm_stripped_ras.nii.gz" };

test("leads from scans to the place of the seizure, and keeps patients apart", async () => {
  const page = await openApplication();
  // Kept as the state without results. Opening a case that holds only scans must lead back to
  // exactly this.
  const nothing = await onShow(page);
  expect(nothing).toMatchObject({ ...template, hasOverlay: false, results: "No results yet." });
  await enterPatient(page, "John Roe", "13");
  await choose(page, menu, register);
  await says(page, "Load the interictal image first.");
  await loadScans(page);
  await choose(page, menu, compute);
  await says(page, "Register the images first.");
  // Failures stay on show, above the results.
  await page.evaluate(() => document.querySelectorAll(".alert").forEach((old) => old.remove()));
  // The scans are in their files already.
  await expect.poll(() => asksBeforeClosing(page)).toBe(false);
  // This case holds scans but neither a registration nor a map. It serves below to check that
  // nothing of another patient's results stays behind.
  const scans = await saveCase(page, "John_Roe_13.diffspect");
  await enterPatient(page, "Jane Doe", "12");
  await choose(page, menu, register);
  await says(page, "Displaying resliced ictal image over atlas SPECT image");
  await expect.poll(() => asksBeforeClosing(page)).toBe(true);
  await choose(page, menu, compute);
  await says(page, "Displaying diff-spect TMAP over atlas MRI image");

  // A locator is looked up anew at each use, so this one also fits later states of the table. Rows
  // without a td, such as a heading made of th cells, don't count.
  const rows = page.locator("tr", { has: page.locator("td") });
  expect(await rows.count()).toBe(1);
  // The table names places in the map. So a click there shows the map again, and not the scan.
  await page.getByRole("treeitem", { name: "Interictal", exact: true }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "Show Image" }).click();
  expect(await onShow(page)).toMatchObject({ image: "interictal.nii.gz", hasOverlay: false });
  await rows.getByRole("button").click();
  expect(await onShow(page)).toMatchObject({ ...template, hasOverlay: true });
  const cursor = await page.evaluate(() =>
    document.querySelector("qivweb-orthogonalviewer")!.getViewerCrossHairs().slice(0, 3),
  );
  // Voxels are 2 mm wide, so the factor 2 gives millimetres. A cursor that is off by 3, 2 and 1
  // voxels lies hypot(6, 4, 2), about 7.5 mm, from the centre of the focus and passes.
  const distance = Math.hypot(...cursor.map((index, axis) => 2 * (index - focus.voxel[axis])));
  expect(distance).toBeLessThan(10);

  // A scan of another person, on the same grid as the map.
  const other = readFileSync("src/images/ISAS_SPECT_Template.nii.gz");
  await dropFiles(page, [{ name: "other.nii.gz", buffer: other }]);
  await says(page, "Displaying other.nii.gz, which is no part of the data of Jane Doe : 12");
  expect(await onShow(page)).toMatchObject({ image: "other.nii.gz", hasOverlay: false });

  const [table] = await Promise.all([
    page.waitForEvent("download"),
    choose(page, menu, "Save diff SPECT Text Results"),
  ]);
  expect(table.suggestedFilename()).toBe("Jane_Doe_12.csv");
  // The first cluster is on the third line of the file. Its first five fields are the kind, the
  // number and the three coordinates, so slice(5) begins at the size.
  const [, , result] = readFileSync(await table.path(), "utf8").split("\n");
  const [size, clusterP, correctedP, highestT] = result.split(",").slice(5);
  expect(result).toContain(`Hyper,1,${cursor.join()},`);
  // The page rounds the two probabilities to four decimals, while the file may hold more, so they
  // are rounded here before the comparison. The other cells must match the file's text.
  expect(await rows.locator("td").allInnerTexts()).toEqual([
    ...["1", cursor.join(), size],
    ...[clusterP, correctedP].map((p) => Number(p).toFixed(4)),
    highestT,
  ]);
  const jane = await saveCase(page, "Jane_Doe_12.diffspect");
  await expect.poll(() => asksBeforeClosing(page)).toBe(false);
  const { results } = await onShow(page);
  // A new name changes the heading but keeps the results. Going back to the saved name makes the
  // page stop asking, so what counts is the difference from the saved case, not that something was
  // edited.
  for (const name of ["Jane Dow", "Jane Doe"]) {
    await enterPatient(page, name, "12");
    expect((await onShow(page)).results).toBe(results.replace("Jane Doe", name));
    await expect.poll(() => asksBeforeClosing(page)).toBe(name !== "Jane Doe");
  }
  // The next patient's name and scan take the place of a saved case without a question.
  await enterPatient(page, "Ann Poe", "14");
  // The new scan clears the results, but the interictal scan of the patient before stays in the
  // case, and the page has to say so.
  await chooseFile(page, menu, "Load Patient Ictal Image", scan("ictal"));
  await says(page, "interictal.nii.gz stays in the case.");
  await expect.poll(async () => (await onShow(page)).results).toBe("No results yet.");

  await dropFiles(page, [scans]);
  await expect.poll(() => onShow(page)).toEqual(nothing);
  await dropFiles(page, [jane]);
  await says(page, "Application state loaded from Jane_Doe_12.diffspect");
  expect(await onShow(page)).toMatchObject({ ...template, hasOverlay: true });
  expect((await onShow(page)).results).toContain("Results for Jane Doe : 12");
  // Used with two cases: one that holds the registration, where the image appears, and one with
  // scans only, where the missing transformation must be named.
  const showRegistration = async () => {
    await page.getByRole("treeitem", { name: "ATLAS to Ictal" }).click({ button: "right" });
    await page.getByRole("menuitem", { name: "Show Registration" }).click();
  };
  await page.getByRole("treeitem", { name: "Registrations" }).dblclick();
  await showRegistration();
  await says(page, "Displaying resliced ictal image over atlas SPECT image");
  await dropFiles(page, [scans]);
  await expect.poll(() => onShow(page)).toEqual(nothing);
  await showRegistration();
  await says(page, "Missing Transformation atlastointer_xform in reslice ictal2Atlas");
  await page.close();
});

test("goes through the MRI of a patient who has one, one step at a time", async () => {
  const page = await openApplication();
  const text = { name: "notes.nii", mimeType: "text/plain", buffer: Buffer.from("no image") };
  await chooseFile(page, menu, "Load Patient MRI Image", text);
  await alertOf(page, "danger").waitFor();
  // Only ictal and hypo are broken here: one is an object without content, the other has an entry
  // with nothing but an index. The empty tmap and hyper are valid and must not be named in the
  // message.
  const spect = { name: "Jane Doe", ictal: "{}", tmap: "", hyper: [], hypo: [{ index: 1 }] };
  const damaged = JSON.stringify({ app: "spectviewer", params: { spect } });
  await dropFiles(page, [{ name: "jane.diffspect", buffer: Buffer.from(damaged) }]);
  await says(page, "These parts of the case can't be read: ictal, hypo");
  await loadScans(page);
  await chooseFile(page, menu, "Load Patient MRI Image", scan("mri"));
  await says(page, "Loaded mri: mri.nii.gz");
  await choose(page, menu, register);
  await says(page, "Computing atlas2mri registration, using affine linear registration");
  // The alert above shows that the registration is under way, so this click surely comes while it
  // runs and has to be refused.
  await choose(page, menu, compute);
  await says(page, "Another step is still running.");
  await says(page, "Displaying resliced ictal image over atlas SPECT image");
  await choose(page, menu, compute);
  const place = page.locator(".qivplacetable button").first();
  await place.waitFor();
  const voxel = (await place.innerText()).split(",").map(Number);
  expect(Math.hypot(...voxel.map((index, axis) => 2 * (index - focus.voxel[axis])))).toBeLessThan(
    10,
  );
  const isShown = await onShow(page);
  // Each act would discard results, and the text lists what the question must name. A new
  // registration costs only the map, while a new MRI or another case costs the registration too.
  // After a refusal the page must look just as before.
  const acts: [lost: string, act: () => Promise<unknown>][] = [
    ["The diff SPECT map", () => choose(page, menu, register)],
    [
      "The registration, The diff SPECT map",
      () => chooseFile(page, menu, "Load Patient MRI Image", scan("mri")),
    ],
    [
      "The registration, The diff SPECT map",
      () => dropFiles(page, [{ name: "jane.diffspect", buffer: Buffer.from(damaged) }]),
    ],
  ];
  for (const [lost, act] of acts) {
    await act();
    await declineLoss(page, lost);
    expect(await onShow(page)).toEqual(isShown);
  }
  // With the new scan the results are gone, and the next registration doesn't ask about them again.
  await chooseFile(page, menu, "Load Patient MRI Image", scan("mri"));
  await page.getByRole("button", { name: "Go on without saving" }).click();
  await expect.poll(() => asksBeforeClosing(page)).toBe(false);
  // A new registration removes the map that was made with the old one.
  await choose(page, menu, register);
  // The case can't be replaced while a registration runs, so the page asks nothing.
  await dropFiles(page, [{ name: "jane.diffspect", buffer: Buffer.from(damaged) }]);
  await expect.poll(async () => (await onShow(page)).results).toBe("No results yet.");
  expect(await page.locator(".modal.show").count()).toBe(0);
  // Looks into the module's state as well, since an empty results panel alone doesn't prove that
  // the old map is gone.
  const hasMap = await page.evaluate(() => {
    return (
      document.querySelector("qivweb-diffspectelementtwo")!.spectModule.app_state.tmap !== null
    );
  });
  expect(hasMap).toBe(false);
  await page.close();
});

test("the first form of the application keeps the record itself, and how it was made", async () => {
  // A new context has no stored settings, so the opening message appears and has to be closed
  // below.
  const visitor = await browser.newContext();
  // Swaps the element's name in the HTML on its way to the browser, so the same page starts with
  // the other element. The route must be in place before the page opens.
  await visitor.route("**/spectviewer.html", async (route) => {
    const response = await route.fetch();
    const body = (await response.text()).replaceAll("diffspectelementtwo", "diffspectelement");
    await route.fulfill({ response, body });
  });
  const page = await openApplication(visitor);
  await page.getByRole("button", { name: "Do not show this next time" }).click();
  await choose(page, menu, register);
  await says(page, "Load the interictal image first.");
  expect(await alertOf(page, "danger").count()).toBe(0);
  await loadScans(page);
  await choose(page, menu, register);
  await says(page, "Displaying resliced ictal image over atlas SPECT image");
  await choose(page, menu, compute);
  await says(page, "Displaying diff-spect TMAP over atlas MRI image");
  const record = await page.evaluate(() => {
    const element = document.querySelector("qivweb-diffspectelement")!;
    const { app_state, allList } = element;
    const { atlastointer_xform } = element.getElementState(true).spect as Record<string, string>;
    // The transformation is stored as a string in the saved state, so a pattern searches it for
    // the comment that names the module. The empty slots keep the order of allList, which the
    // expected list must follow.
    return {
      empty: allList.filter((slot) => !app_state[slot]),
      saysHow: /"comments":\[.*linearRegistration/.test(atlastointer_xform),
    };
  });
  expect(record).toEqual({
    empty: [
      ...["mri", "atlastomri_xform", "mritointerictal_xform"],
      ...["atlastomri_reslice", "mritointerictal_reslice"],
    ],
    saysHow: true,
  });
  await visitor.close();
});
