/*
 * Runs two long workflows through the desktop application, from raw scanner files to saved jobs,
 * setups and studies. Each test gets a temporary folder, and open starts a desktop on one page
 * with that folder as its working folder. Files go in through the disk and through answers to the
 * file dialogs, and results are read back from the page and the disk. An answer has to be
 * registered before the click that opens its dialog. The steps within a test build on each other,
 * so they cannot be reordered or run alone.
 */
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import type { Page } from "playwright-core";
import { afterAll, afterEach, beforeEach, expect, test } from "vitest";
import { alertOf, asksBeforeClosing } from "./applications.js";
import { copyPages } from "./browser.js";
import { Desktop } from "./desktop/desktop.js";
import { press } from "./dock.js";
import { choose } from "./gallery.js";
import { counting, list, writeStudy } from "./paravisionstudy.js";

/** A copy of the pages, to which a test adds a program. */
const application = copyPages();
let folder: string;
let desktop: Desktop;
beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), "studies-"));
});
afterAll(() => fs.rmSync(application, { recursive: true }));
// The desktop works inside the folder, so it is closed before the folder is deleted.
afterEach(async () => {
  await desktop.close();
  fs.rmSync(folder, { recursive: true });
});

/**
 * Starts the desktop, then writes the preferences, because the home folder is known only from the
 * started desktop. The first message is clicked away here, since it would cover the controls that
 * the tests use.
 */
async function open(name: string): Promise<Page> {
  desktop = await Desktop.start({ application, words: [name], workingFolder: folder });
  // Some menu entries appear only with this preference.
  const preferences = { qivformat: "QivWebUserPreferences", internal: true };
  fs.writeFileSync(path.join(desktop.home, ".qivweb"), JSON.stringify(preferences));
  const page = await desktop.page(0);
  await page.getByRole("button", { name: "Do not show this next time" }).click();
  return page;
}

/** The dimensions of the image in a viewer, counted from 0. */
function dimensions(page: Page, viewer: number): Promise<number[] | undefined> {
  // The function runs inside the page and sees none of the test's variables, so the index is
  // passed in. A viewer without an image gives undefined, which lets a poll go on until the image
  // is there.
  return page.evaluate((i) => {
    const viewers = [...document.querySelectorAll("qivweb-orthogonalviewer")];
    return viewers[i].getimage()?.getDimensions().slice(0, 3);
  }, viewer);
}

test("a ParaVision study is converted, tagged, looked at, and found again by its job", async () => {
  const study = path.join(folder, "mouse");
  const output = path.join(folder, "images");
  fs.mkdirSync(output);
  // Scan 5 has 5 × 4 × 3 = 60 voxels, which tells it apart from the others by its dimensions. Scan
  // 6 names two slice orientations and is the one that must be reported as failed.
  writeStudy(study, [
    { scan: 4, voxels: counting(24) },
    { scan: 5, voxels: counting(60), size: [5, 4, 3], method: { Method: "<Bruker:EPI>" } },
    {
      scan: 6,
      voxels: counting(24),
      method: { PVM_SPackArrSliceOrient: list("axial", "coronal") },
    },
  ]);
  const page = await open("paravision");
  // The import asks for the study first and the output folder second, so the second answer is
  // registered only after the first was used. Awaiting the chain here would block the test,
  // because the click that opens the dialogs comes later.
  void desktop.answerDialog(study).then(() => void desktop.answerDialog(output));
  await page.getByRole("button", { name: "Import Images from Paravision Study" }).click();
  const report = alertOf(page, "danger").filter({ hasText: "mouse/6/pdata/1/2dseq" });
  await report.getByText("Job saved in").waitFor();

  const kinds = page.getByLabel("What the image shows");
  const chosen = () =>
    kinds.evaluateAll((menus) => menus.map((menu) => (menu as HTMLSelectElement).value));
  // There are two menus for three scans, as the failed one yields no image. The second image was
  // recognised as EPI from the method of its scan.
  expect(await chosen()).toEqual(["AngioAnatomical", "EPI"]);
  await kinds.first().selectOption("3DAnatomical");
  await page.getByRole("button", { name: "Show2" }).last().click();
  // The last button belongs to scan 5, whose size must now appear in the second viewer.
  await expect.poll(() => dimensions(page, 1)).toEqual([5, 4, 3]);
  await page.getByRole("button", { name: "Info" }).first().click();
  await page.getByText("#Image Header Info").waitFor();
  await page.keyboard.press("Escape");

  const job = path.join(output, "tagged.json");
  // The promise is kept because it also tells which name the page proposed: job.json in the output
  // folder, although the answer then picks tagged.json.
  const proposal = desktop.answerDialog(job);
  await page.getByRole("button", { name: "Save", exact: true }).click();
  expect((await proposal).filename).toBe(path.join(output, "job.json"));
  await expect.poll(() => fs.existsSync(job)).toBe(true);
  void desktop.answerDialog(path.join(folder, "elsewhere.json"));
  await page.getByRole("button", { name: "Save", exact: true }).click();
  await page.getByText("A job only finds images in its own folder").waitFor();
  // This change is left unsaved. It makes the page ask before it loads the job, and it lets the
  // return of 3DAnatomical prove that the tag came from the file.
  await kinds.first().selectOption("None");
  void desktop.answerDialog(job);
  await page.getByRole("button", { name: "Load Existing Job" }).click();
  await page.getByRole("button", { name: "Go on without saving" }).click();
  await expect.poll(chosen).toEqual(["3DAnatomical", "EPI"]);
  for (const [tag, asks] of [
    ["None", true],
    ["3DAnatomical", false],
  ] as const) {
    // prettier-ignore
    await kinds.first().selectOption(tag);
    // What counts is the difference from the saved job, not that something was touched: None
    // differs from it, while going back to 3DAnatomical makes the question disappear.
    await expect.poll(() => asksBeforeClosing(page)).toBe(asks);
  }

  await choose(page, "Registration", "MISAC Tool");
  const slot = (name: string) =>
    page.locator(".qivslot").filter({ has: page.getByRole("heading", { name, exact: true }) });
  // The answer has no ending, and the slot shows optical.nii.gz, so the ending is added on the
  // way.
  void desktop.answerDialog(path.join(folder, "optical"));
  await slot("Optical").getByRole("button", { name: "Grab2" }).click();
  await slot("Optical").getByText("optical.nii.gz").waitFor();
  const setup = path.join(folder, "setup.misac");
  void desktop.answerDialog(setup);
  await page.getByRole("button", { name: "Save Setup" }).click();
  await expect.poll(() => fs.existsSync(setup)).toBe(true);
  void desktop.answerDialog(setup);
  await page.getByRole("button", { name: "Load Setup" }).click();
  await page.getByText("Read setup from").waitFor();
  // The combination needs two transformations, and neither is loaded yet, so this must end in a
  // message.
  await page.getByRole("button", { name: "Angio->Optical" }).click();
  await alertOf(page, "danger").filter({ hasText: "RotOptical2Optical must exist" }).waitFor();

  // The page asks before an unsaved combination is lost.
  const matrix = path.join(folder, "shift.matr");
  // The identity with a shift of 5 along the first axis, one row of the matrix per line.
  fs.writeFileSync(matrix, "1 0 0 5\n0 1 0 0\n0 0 1 0\n0 0 0 1\n");
  for (const name of ["Angio2RotOptical", "RotOptical2Optical"]) {
    void desktop.answerDialog(matrix);
    await slot(name).getByRole("button", { name: "Load" }).click();
    // Waiting until the slot is filled keeps the next answer from meeting the dialog of this one.
    await expect.poll(() => slot(name).getByText("Empty").count()).toBe(0);
  }
  // A transformation that was inverted elsewhere is no longer the one in its slot's file.
  const saveSetup = async () => {
    void desktop.answerDialog(setup);
    await page.getByRole("button", { name: "Save Setup" }).click();
  };
  await expect.poll(() => asksBeforeClosing(page)).toBe(true);
  await saveSetup();
  await expect.poll(() => asksBeforeClosing(page)).toBe(false);
  const invert = () => press(page, "Transformation Manager", "Invert");
  await choose(page, "Registration", "Transformation Manager");
  await slot("RotOptical2Optical").getByRole("button", { name: "Send to Manager" }).click();
  // The slot now holds a shift of -5 while its file still says 5. Saving the setup does not settle
  // that, so the page goes on asking. The second inversion brings back 5, which equals the file,
  // and the question ends.
  await invert();
  await expect.poll(() => asksBeforeClosing(page)).toBe(true);
  await saveSetup();
  await page.getByText("does not include unsaved changes in RotOptical2Optical.").waitFor();
  await expect.poll(() => asksBeforeClosing(page)).toBe(true);
  await invert();
  await expect.poll(() => asksBeforeClosing(page)).toBe(false);

  // No file is chosen for the combination, yet its slot must be filled. From here on it exists
  // only in the page, which the following questions rely on.
  void desktop.answerDialog(null);
  await page.getByRole("button", { name: "Angio->Optical" }).click();
  await expect.poll(() => slot("Angio2Optical").getByText("Empty").count()).toBe(0);
  const question = page.locator(".modal.show", { hasText: "combined_angio_optical.matr" });
  // Two ways to overwrite the combination: loading a whole setup, or loading a file into its slot.
  // Cancel must keep it each time, or the next round would find nothing to ask about.
  for (const [file, button] of [
    [setup, page.getByRole("button", { name: "Load Setup" })],
    [matrix, slot("Angio2Optical").getByRole("button", { name: "Load" })],
  ] as const) {
    void desktop.answerDialog(file);
    await button.click();
    await question.getByRole("button", { name: "Cancel" }).click();
    await question.waitFor({ state: "detached" });
  }

  // A setup of another animal, some of whose images are missing.
  const images = {
    Anatomical: path.join(folder, "optical.nii.gz"),
    Optical: path.join(folder, "b"),
  };
  const other = { qivformat: "MISAC", setup: { images, transforms: {} } };
  fs.writeFileSync(setup, JSON.stringify(other));
  void desktop.answerDialog(setup);
  await page.getByRole("button", { name: "Load Setup" }).click();
  // Nothing of the setup is taken when an image is missing: Anatomical stays empty although its
  // file exists, and Optical keeps the image it had.
  await alertOf(page, "danger").filter({ hasText: "Failed to load setup" }).waitFor();
  await slot("Optical").getByText("optical.nii.gz").waitFor();
  await slot("Anatomical").getByText("Empty").waitFor();

  // A name of only two characters leaves its slot as it is.
  images.Optical = "..";
  // The object other refers to images, so the changed name is written without building the setup
  // again.
  fs.writeFileSync(setup, JSON.stringify(other));
  void desktop.answerDialog(setup);
  await page.getByRole("button", { name: "Load Setup" }).click();
  // This time the setup is accepted. Anatomical is filled, and the combination is gone because the
  // setup lists no transformations.
  await question.getByRole("button", { name: "Go on without saving" }).click();
  await slot("Anatomical").getByText("optical.nii.gz").waitFor();
  await slot("Optical").getByText("optical.nii.gz").waitFor();
  await slot("Angio2Optical").getByText("Empty").waitFor();
});

test("DICOM files become a tree of images, which keeps order on the disk", async () => {
  const [input, output] = ["dicom", "My Study"].map((name) => path.join(folder, name));
  for (const place of [input, output]) fs.mkdirSync(place);
  // Stands in for the converter that is shipped beside the pages.
  const converter = path.join(application, "dcm2nii_binaries/linux/dcm2niix");
  fs.mkdirSync(path.dirname(converter), { recursive: true });
  const image = path.join(application, "images/MNI_T1_2mm_stripped_ras.nii.gz");
  // The script copies one image under three names into the folder given as its fourth argument.
  // The backslash leaves the name to the shell's loop, whereas the path of the image is filled in
  // here.
  const script = `#!/bin/sh
for name in t1 rest_bold t2; do cp "${image}" "$4/\${name}_20190305140709.nii.gz"; done
`;
  // Without the permission to execute, the script could not be started as a program.
  fs.writeFileSync(converter, script, { mode: 0o755 });

  const page = await open("viewer");
  await choose(page, "File", "Import DICOM");
  void desktop.answerDialog(input).then(() => void desktop.answerDialog(output));
  await page.getByRole("button", { name: "Import DICOM Images as BIDS" }).click();
  const node = (name: string) => page.getByRole("treeitem").filter({ hasText: name });
  await node("t1_2019").dblclick();
  await expect.poll(() => dimensions(page, 0)).toEqual([91, 109, 91]);
  // The tree stands below the viewer in a window of this size.
  await expect.poll(() => page.evaluate(() => scrollY)).toBe(0);

  await node("rest_bold").click({ button: "right" });
  await page.getByRole("menuitem", { name: "Set Tag" }).click();
  await page.locator(".popover select").selectOption("Rest Run");
  await page.keyboard.press("Escape");
  expect(await page.getByLabel("Tag Selected Element").inputValue()).toBe("2");

  // A file of the same name is already there, so the second one stays where it is.
  const source = path.join(output, "source");
  // This copy is made behind the page's back, so the tree does not know of it. With rest_bold and
  // the t1 image that is moved next, the folder holds three files.
  fs.copyFileSync(image, path.join(source, "func/t2_20190305140709.nii.gz"));
  await node("t1_2019").dragTo(node("func"));
  await expect.poll(() => fs.readdirSync(path.join(source, "func")).length).toBe(3);
  await expect.poll(() => asksBeforeClosing(page)).toBe(true);
  await node("t2_2019").dragTo(node("func"));
  await alertOf(page, "danger").filter({ hasText: "t2_2019" }).waitFor();
  // The move of t1 really took its file out of anat, while the refused t2 is still there.
  expect(fs.readdirSync(path.join(source, "anat"))).toEqual(["t2_20190305140709.nii.gz"]);

  const file = path.join(folder, "study.study");
  fs.writeFileSync(file, "");
  // The chosen name lacks the ending, so only the page can notice that study.study exists. The
  // file must stay empty until OK is pressed.
  void desktop.answerDialog(path.join(folder, "study"));
  await page.getByRole("button", { name: "Export study" }).click();
  await page.getByText("study.study exists already").waitFor();
  expect(fs.statSync(file).size).toBe(0);
  await page.getByRole("button", { name: "OK", exact: true }).click();
  await expect.poll(() => fs.statSync(file).size).toBeGreaterThan(0);
  const { baseDirectory, contents } = JSON.parse(fs.readFileSync(file, "utf8"));
  expect(baseDirectory).toBe(source);
  // The list follows the tree and not the disk: the t2 file copied into func is missing from it. A
  // tag is written only for the image that has one.
  expect(contents).toEqual([
    { text: "anat", type: "directory", children: [{ text: "t2_20190305140709.nii.gz", type: "picture" }] }, // prettier-ignore
    {
      text: "func",
      type: "directory",
      children: [
        { text: "rest_bold_20190305140709.nii.gz", type: "picture", tag: "rest" },
        { text: "t1_20190305140709.nii.gz", type: "picture" },
      ],
    },
  ]);

  await expect.poll(() => asksBeforeClosing(page)).toBe(false);
  // Moving the image away and back restores the saved list, so the page stops asking, just as it
  // does for tags.
  await node("t1_2019").dragTo(node("anat"));
  await expect.poll(() => asksBeforeClosing(page)).toBe(true);
  await node("t1_2019").dragTo(node("func"));
  await expect.poll(() => asksBeforeClosing(page)).toBe(false);

  await node("rest_bold").click();
  // Any other tag will do here; it makes the list differ from its file, so that the import has
  // something to ask about.
  await page.getByLabel("Tag Selected Element").selectOption({ index: 1 });
  void desktop.answerDialog(file);
  await page.getByRole("button", { name: "Import study", exact: true }).click();
  await page.getByText("The list of the study has not been saved").waitFor();
  await page.getByRole("button", { name: "Cancel" }).click();
});
