/*
 * Checks in a real browser when the pages ask before unsaved images, painted regions, landmarks or
 * matrices are lost, and when they must stay quiet. The tests share one user and open pages of
 * their own. Most of them make some work, see whether closing the page would ask, then save, undo,
 * replace or decline, and look again. Held jobs let a test change the page while a module is
 * running. Small reusable acts, defined in the middle, are combined into the table of cases and
 * used again by the later tests.
 */
import { readFileSync } from "node:fs";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import {
  alertOf,
  asksBeforeClosing,
  chooseFile,
  declineLoss,
  dropFiles,
  startReturningUser,
} from "./applications.js";
import { openPage } from "./browser.js";
import { buttonOf, controlOf, openImages, panelOf, press } from "./dock.js";
import { drag, labelsOf, openEditor } from "./editor.js";
import { choose } from "./gallery.js";
import { sampleImage } from "./sampleimage.js";

/**
 * The page finds these paths by itself. Reading the files from disk, for a drop or a file chooser,
 * needs "src/" in front.
 */
const coarse = "images/MNI_T1_2mm_stripped_ras.nii.gz";
const atlas = "images/velmor_broadmann_2mm_ras.nii.gz";

const { user } = await startReturningUser();

/**
 * Names the image in the first viewer of the page, which tells results from loaded files. It needs
 * an image there and fails without one.
 */
const shownIn = (page: Page) =>
  page.evaluate(() => document.querySelector("qivweb-orthogonalviewer")!.getimage()!.getFilename());

/**
 * Opens the panel and starts the module without waiting for its result. The callers wait for the
 * message or the state that they need, and some of them act while the module is still running.
 */
async function smooth(page: Page): Promise<void> {
  await choose(page, "Image Processing", "Smooth Image");
  await press(page, "Smooth Image", "Smooth");
}

/** Lets the next job of the background worker wait until `go`. */
async function holdJobs(page: Page) {
  await page.evaluate(() => {
    const workers = document.querySelector("qivweb-webworkercontroller")!;
    // Bound to its controller, because the wrapper below calls it as a plain function. The wrapper
    // stays in place, so later jobs in this page are held too, and each needs its own release.
    const execute = workers.executeModule.bind(workers);
    workers.executeModule = async (...job) => {
      // Marks the page so that the test can see the waiting job. The listener is added in the same
      // turn, so once the mark is visible the release can't come too early. Removing the mark
      // before the job runs keeps the next wait from seeing an old one.
      document.body.dataset.job = "held";
      await new Promise((resolve) => window.addEventListener("release", resolve, { once: true }));
      delete document.body.dataset.job;
      return execute(...job);
    };
  });
  // Wait for isHeld before calling go. An event that is sent while no job is listening is lost,
  // and the job that comes later would wait for ever.
  return {
    isHeld: () => page.locator("[data-job=held]").waitFor(),
    go: () => page.evaluate(() => window.dispatchEvent(new Event("release"))),
  };
}

test("a result that is in no file is lost only if the user agrees", async () => {
  const page = await openImages(user, `viewer.html?image=${coarse}`);
  // The bytes of the atlas under another name, so the name alone tells whether this file has taken
  // the place of the result.
  const scan = { name: "patient.nii.gz", buffer: readFileSync(`src/${atlas}`) };
  const question = page.locator(".modal.show", { hasText: "has not been saved and would be lost" });
  // Waits until the question has left the page, so that a later answer can't hit the old dialog.
  const answer = async (name: string) => {
    await question.getByRole("button", { name, exact: true }).click();
    await question.waitFor({ state: "detached" });
  };
  await expect.poll(() => asksBeforeClosing(page)).toBe(false);
  await smooth(page);
  await alertOf(page, "info").filter({ hasText: "Module Smooth done" }).waitFor();
  const result = await shownIn(page);
  await expect.poll(() => asksBeforeClosing(page)).toBe(true);
  await dropFiles(page, [scan]);
  await answer("Cancel");
  // Cancel must leave the result where it is, not merely delay its replacement.
  expect(await shownIn(page)).toBe(result);

  // A browser without room for a file says so only when the file is read.
  const originals = await page.evaluateHandle(() => {
    const { arrayBuffer } = Blob.prototype;
    const { setTimeout } = globalThis;
    // Reading any blob now fails as it does for a file that can't be read. Timers lose their
    // delay, so a wait before the message doesn't slow the test. The replacement calls the
    // setTimeout taken out above. Through the global name it would call itself.
    Blob.prototype.arrayBuffer = () => Promise.reject(new DOMException("", "NotReadableError"));
    Object.assign(globalThis, { setTimeout: (callback: () => void) => setTimeout(callback) });
    return { arrayBuffer, setTimeout };
  });
  await choose(page, "File", "Save Image");
  await alertOf(page, "danger").filter({ hasText: "no room" }).waitFor();
  // A failed save must not count as saved, or the result could be lost without a question.
  await expect.poll(() => asksBeforeClosing(page)).toBe(true);
  await page.evaluate(({ arrayBuffer, setTimeout }) => {
    Object.assign(Blob.prototype, { arrayBuffer });
    Object.assign(globalThis, { setTimeout });
  }, originals);

  // The name of a loaded file must not turn the saved image into a web page.
  await page.evaluate(() =>
    document.querySelector("qivweb-orthogonalviewer")!.getimage()!.setFilename("report.html"),
  );
  const saved = page.waitForEvent("download");
  await choose(page, "File", "Save Image");
  // The download keeps the odd name and gets the image ending after it, so the file is no longer
  // taken for a web page by its last extension.
  expect((await saved).suggestedFilename()).toBe("report.html.nii.gz");
  await expect.poll(() => asksBeforeClosing(page)).toBe(false);

  await press(page, "Smooth Image", "Smooth");
  // The panel is still open, so pressing the button is enough. A changed name shows that the new
  // result has arrived, which is unsaved again although the one before it was saved.
  await expect.poll(() => shownIn(page)).not.toBe("report.html");
  await expect.poll(() => asksBeforeClosing(page)).toBe(true);
  await dropFiles(page, [scan]);
  await answer("Go on without saving");
  await expect.poll(() => shownIn(page)).toBe("patient.nii.gz");
  await expect.poll(() => asksBeforeClosing(page)).toBe(false);
  // Undo must not bring back the scan before, which may show another person.
  await press(page, "Smooth Image", "Undo");
  await alertOf(page, "danger").filter({ hasText: "undo no prior data available" }).waitFor();
  expect(await shownIn(page)).toBe("patient.nii.gz");
  await page.close();
});

test("a result that stands in two places is lost with the last of them", async () => {
  const page = await openImages(user, `dualviewer.html?image=${coarse}&image2=${coarse}`, 2);
  await smooth(page);
  await alertOf(page, "info").filter({ hasText: "Module Smooth done" }).waitFor();
  await choose(page, "Edit", "Advanced Transfer Tool");
  // The smoothed image now stands in both viewers. Loading another image into the first one
  // therefore loses nothing, and the test goes on without an answer.
  await press(page, "Advanced Transfer Tool", "V1 → V2");
  const shown = () =>
    page.evaluate(() =>
      [...document.querySelectorAll("qivweb-orthogonalviewer")].map(
        (viewer) => viewer.getimage()!.getDimensions()[0],
      ),
    );
  await choose(page, "File", "Load MNI T1 (1mm)");
  await expect.poll(shown).toEqual([181, 91]);
  // The second viewer holds the last copy, so this transfer asks. Cancel keeps the sizes 181 and
  // 91, and agreeing to the loss makes both 181.
  await press(page, "Advanced Transfer Tool", "V1 → V2");
  await page.getByRole("button", { name: "Cancel" }).click();
  expect(await shown()).toEqual([181, 91]);
  await press(page, "Advanced Transfer Tool", "V1 → V2");
  await page.getByRole("button", { name: "Go on without saving" }).click();
  await expect.poll(shown).toEqual([181, 181]);

  // An overlay that doesn't fit a new image is lost with the old one.
  await page.evaluate(async (coarse) => {
    const overlay = new globalThis.qivaraweb.QivWebImage();
    await overlay.load(coarse);
    const options = { viewername: "viewer2", viewersource: "overlay" };
    const controller = document.querySelector("qivweb-simplealgorithmcontrollerelement")!;
    // Delivers the overlay in the way a module delivers its result, so that it counts as unsaved
    // work of the second viewer.
    await controller.handleUpdate(overlay, options);
  }, coarse);
  await page.evaluate(() => {
    const [first] = document.querySelectorAll("qivweb-orthogonalviewer");
    const overlay = new globalThis.qivaraweb.QivWebImage();
    // An image made without options is far smaller than the one in the second viewer. As the new
    // image there, it couldn't keep the unsaved overlay, so the transfer has to ask.
    overlay.createImage();
    first.setobjectmap(overlay);
  });
  await press(page, "Advanced Transfer Tool", "V1 Ov → V2 Im");
  await page.getByRole("button", { name: "Cancel" }).click();
  expect(await shown()).toEqual([181, 181]);

  // A copy in another page still counts as unsaved.
  await choose(page, "Edit", "Copy Viewer 2");
  await page.getByText("Viewer copied").waitFor();
  const other = await openImages(user, `viewer.html?image=${coarse}`);
  await choose(other, "Edit", "Paste Viewer");
  await expect.poll(() => asksBeforeClosing(other)).toBe(true);
  await other.close();
  await page.close();
});

test("whatever takes unsaved images away asks first", async () => {
  const page = await openImages(user, `viewer.html?image=${coarse}&overlay=${atlas}`);
  // The overlay may arrive after the image. Copying or saving before that would leave it out, and
  // the paste and the state below would then bring back too little.
  await page.waitForFunction(() =>
    document.querySelector("qivweb-orthogonalviewer")!.getobjectmap(),
  );
  await choose(page, "Edit", "Copy Viewer");
  await page.getByText("Viewer copied").waitFor();
  const saved = page.waitForEvent("download");
  await choose(page, "File", "Save Application State");
  // The copy and this state are made before the unsaved images exist, so using either later would
  // replace both of them with older ones.
  const state = { name: "case.qivwebstate", buffer: readFileSync(await (await saved).path()) };
  await page.evaluate(async () => {
    const viewer = document.querySelector("qivweb-orthogonalviewer")!;
    const controller = document.querySelector("qivweb-simplealgorithmcontrollerelement")!;
    for (const viewersource of ["image", "overlay"]) {
      // The loop hands over two clones as results, one for each place. Their names appear in the
      // question, so the test can check exactly what it says would be lost.
      const image = new globalThis.qivaraweb.QivWebImage();
      image.cloneImage(viewer.getimage()!);
      image.setFilename(`unsaved ${viewersource}`);
      await controller.handleUpdate(image, { viewersource });
    }
  });
  const shown = () =>
    page.evaluate(() => {
      const viewer = document.querySelector("qivweb-orthogonalviewer")!;
      return [viewer.getimage(), viewer.getobjectmap()].map((image) => image?.getFilename());
    });
  const tool = "Advanced Transfer Tool";
  await choose(page, "Edit", tool);
  const [image, overlay] = ["unsaved image", "unsaved overlay"];
  // A state of another application doesn't load in this page. The page offers a link that closes
  // it, and closing would lose both images.
  const other = { name: "other.state", buffer: Buffer.from('{ "app": "editor", "params": {} }') };
  // Each entry holds the names that the question must give and the act that leads to it. Acts that
  // fill one place name one image. A paste, a state or leaving the page names both, joined by a
  // comma.
  const acts: [lost: string, act: () => Promise<unknown>][] = [
    [image, () => choose(page, "File", "Load MNI T1 (2mm)")],
    [overlay, () => chooseFile(page, "Overlay", "Load Overlay", `src/${atlas}`)],
    [overlay, () => choose(page, "Overlay", "Clear Overlay")],
    [`${image}, ${overlay}`, () => choose(page, "Edit", "Paste Viewer")],
    [`${image}, ${overlay}`, () => dropFiles(page, [state])],
    [overlay, () => press(page, tool, "Copy Image → Overlay")],
    [image, () => press(page, tool, "Copy Overlay → Image")],
    [
      `${image}, ${overlay}`,
      async () => {
        await dropFiles(page, [other]);
        await page.getByRole("link", { name: "here to close this application" }).click();
      },
    ],
  ];
  // Each question is declined and both images are checked, so the next act starts from the same
  // two unsaved images.
  for (const [lost, act] of acts) {
    await act();
    await declineLoss(page, lost);
    expect(await shown()).toEqual([image, overlay]);
  }
  await page.close();
});

test("painted regions and landmarks are lost only if the user agrees", async () => {
  const page = await openEditor(user, coarse);
  // Takes the way of saving as an argument and checks both sides of it: the page asks before the
  // save and stops asking once the download has come.
  const saveBy = async (save: () => Promise<unknown>) => {
    await expect.poll(() => asksBeforeClosing(page)).toBe(true);
    const saved = page.waitForEvent("download");
    await save();
    await saved;
    await expect.poll(() => asksBeforeClosing(page)).toBe(false);
  };
  const paint = panelOf(page, "Paint Tool").getByLabel("Enable");
  await paint.check();
  // Switching the tool on makes no work by itself, so the page must not ask yet.
  await expect.poll(() => asksBeforeClosing(page)).toBe(false);
  await drag(page, 2, [[40, 50, 45]]);
  // An image of another size would remove the painted regions.
  await choose(page, "File", "Load MNI T1 (1mm)");
  await page.getByRole("button", { name: "Cancel" }).click();
  // The one stroke covers nine voxels with label 1, and they are still there after Cancel.
  expect(await labelsOf(page)).toEqual({ 1: 9 });
  await saveBy(() => choose(page, "Objectmap", "Save Objectmap"));
  // With the paint tool off, the same drags below set landmarks and don't paint.
  await paint.uncheck();

  await choose(page, "Tools", "Landmark Editor");
  await controlOf(page, "Landmark Editor", "Enable Mouse").locator("input").check();
  await drag(page, 2, [[40, 60, 45]]);
  await saveBy(() => press(page, "Landmark Editor", "Save"));
  await drag(page, 2, [[30, 60, 45]]);
  // The application state holds the landmarks too, so saving it counts as much as saving them from
  // their own panel.
  await saveBy(() => choose(page, "File", "Save Application State"));

  // The last stored state can be retrieved, but the page asks before that removes anything.
  await drag(page, 2, [[20, 60, 45]]);
  await choose(page, "Edit", "App State Manager");
  await press(page, "App State Manager", "Retrieve State");
  const question = page.locator(".modal.show", { hasText: "has not been saved and would be lost" });
  await question.getByRole("button", { name: "Cancel" }).click();
  // The landmark set after the save is still there and still unsaved, because the retrieval was
  // cancelled.
  await expect.poll(() => asksBeforeClosing(page)).toBe(true);

  // Retrieving a state doesn't ask about landmarks that stay. They still count as unsaved.
  await press(page, "App State Manager", "Store State");
  // Called directly and awaited. A question would keep this from finishing, so its return shows
  // that none was asked.
  await page.evaluate(() =>
    document.querySelector("qivweb-viewerapplication")!.stateFiles.retrieve(),
  );
  await expect.poll(() => asksBeforeClosing(page)).toBe(true);

  // Painting after that doesn't change the stored state.
  const labels = await page.evaluate(() => {
    const app = document.querySelector("qivweb-viewerapplication")!;
    app.storeState("objects");
    // Restores twice and paints a voxel after each reading. If the restored overlay shared its
    // voxels with the stored state, the second reading would give 7 and not 0.
    return [1, 2].map(() => {
      app.restoreState();
      const { voxels } = document.querySelector("qivweb-orthogonalviewer")!.getobjectmap()!;
      const label = voxels[0];
      voxels[0] = 7;
      return label;
    });
  });
  expect(labels).toEqual([0, 0]);
  await page.close();
});

test("small work is unsaved while it differs from what was saved last", async () => {
  // Landmarks are tested in the editor and matrices in the dual viewer, each in a page of its own,
  // so work in one doesn't affect the answer of the other.
  const [editor, dual] = [await openEditor(user, coarse), await openPage(user, "dualviewer.html")];
  const [points, manager] = ["Landmark Editor", "Transformation Manager"];
  await choose(editor, "Tools", points);
  await controlOf(editor, points, "Enable Mouse").locator("input").check();
  await choose(dual, "Registration", manager);
  const setPoint = () => drag(editor, 2, [[40, 60, 45]]);
  const save = async (page: Page, panel: string) => {
    const saved = page.waitForEvent("download");
    await press(page, panel, "Save");
    await saved;
  };
  const addMatrix = async () => {
    // The wait for the file chooser starts before the press that opens it, or the chooser could be
    // missed.
    const chooser = dual.waitForEvent("filechooser");
    await press(dual, manager, "Add");
    // An affine matrix that changes under inversion. Its inverse has no round entries, so
    // inverting twice may leave tiny rounding errors, and these must not count as a change.
    const buffer = Buffer.from("0.9 0.1 0 5\n0.3 2 0 0\n0 0 0.7 0\n0 0 0 1\n");
    await (await chooser).setFiles({ name: "turn.matr", mimeType: "", buffer });
    // Waits for the name to be in the page, not to be visible, since it may stand in a closed
    // list.
    await panelOf(dual, manager).getByText("turn.matr").first().waitFor({ state: "attached" });
  };
  const turnScan = () =>
    editor.evaluate(async (file) => {
      const turned = new globalThis.qivaraweb.QivWebImage();
      // The same scan with its axes turned. The voxel indices of the point differ now although its
      // place doesn't, so it must still count as saved.
      await turned.load(file, "LPS");
      document.querySelector("qivweb-orthogonalviewer")!.setimage(turned);
    }, coarse);
  // The order matters, because each step builds on what the one before it left. After a save, a
  // second point differs and asks, and undoing it returns to the saved set. The inverse of a
  // loaded matrix asks, but inverting it again gives the matrix of the file, which needs no
  // saving.
  const steps: [page: Page, what: string, act: () => Promise<unknown>, asks: boolean][] = [
    [editor, "a point", setPoint, true],
    [editor, "an emptied set", () => press(editor, points, "Undo"), false],
    [editor, "a point again", setPoint, true],
    [editor, "a saved point", () => save(editor, points), false],
    [editor, "a second point", () => drag(editor, 2, [[30, 60, 45]]), true],
    [editor, "the saved point", () => press(editor, points, "Undo"), false],
    [editor, "the saved point, measured in another way", turnScan, false],
    [dual, "the identity inverted", () => press(dual, manager, "Invert"), false],
    [dual, "a matrix out of a file", addMatrix, false],
    [dual, "its inverse", () => press(dual, manager, "Invert"), true],
    [dual, "the inverse of that", () => press(dual, manager, "Invert"), false],
    [dual, "the inverse again", () => press(dual, manager, "Invert"), true],
    [dual, "a saved inverse", () => save(dual, manager), false],
  ];
  for (const [page, what, act, asks] of steps) {
    await act();
    // The message names the step, since the steps share this one check and a failure would not
    // tell which of them it was.
    await expect.poll(() => asksBeforeClosing(page), { message: what }).toBe(asks);
  }
  await Promise.all([editor, dual].map((page) => page.close()));
});

test("a result whose viewer got another scan meanwhile is not shown in its place", async () => {
  const page = await openImages(user, `viewer.html?image=${coarse}`);
  await page.locator(".navbar").getByText("Image Processing").waitFor();
  const jobs = await holdJobs(page);
  // Starts a module, holds it, loads another scan and only then lets the module finish. It returns
  // the dialog that should offer the homeless result, without waiting for it.
  const finishAfterNewScan = async (name: string) => {
    await smooth(page);
    await jobs.isHeld();
    // A running job counts as unsaved work even before it has a result. The new scan still loads
    // without a question, since the image that it replaces came from a file.
    await expect.poll(() => asksBeforeClosing(page)).toBe(true);
    await dropFiles(page, [{ name, buffer: readFileSync(`src/${atlas}`) }]);
    await expect.poll(() => shownIn(page)).toBe(name);
    await page.getByText("Image loaded from").waitFor();
    // The module must still be announced exactly once after the new scan has loaded, because it is
    // still running.
    expect(await page.getByText("Invoking Module smoothImage").count()).toBe(1);
    await jobs.go();
    return page.locator(".modal.show", { hasText: "its viewer shows another image by now" });
  };

  const first = await finishAfterNewScan("second.nii.gz");
  await first.waitFor();
  await expect.poll(() => asksBeforeClosing(page)).toBe(true);
  const saved = page.waitForEvent("download");
  await first.getByRole("button", { name: "Save" }).click();
  // The offered result is named after the scan that it was made from, not after the one shown now.
  expect((await saved).suggestedFilename()).toMatch(/^MNI_T1_2mm.*\.nii\.gz$/);
  await expect.poll(() => asksBeforeClosing(page)).toBe(false);
  await first.getByRole("button", { name: "Discard" }).click();
  // Discard closes the offer and leaves the new scan alone. It needs no further question, as the
  // result was saved just before.
  expect(await shownIn(page)).toBe("second.nii.gz");
  const second = await finishAfterNewScan("third.nii.gz");
  const savedToo = page.waitForEvent("download");
  await second.getByRole("button", { name: "Save" }).click();
  await savedToo;
  await expect.poll(() => asksBeforeClosing(page)).toBe(false);
  await second.getByRole("button", { name: "Show anyway" }).click();
  // This time the module ran on the second scan, so its name is in that of the result, which now
  // replaces the third scan. It was saved from the dialog and stays saved once it is shown.
  await expect.poll(() => shownIn(page)).toMatch(/second/);
  await expect.poll(() => asksBeforeClosing(page)).toBe(false);
  await page.close();
});

test("hand-made corrections are not swept away by a module", async () => {
  const page = await openEditor(user, coarse);
  const question = page.locator(".modal.show");
  const answer = async (text: string, name: string) => {
    // Picks the dialog by its text, because the same button name, Discard, appears in two
    // different questions of this test.
    const dialog = question.filter({ hasText: text });
    await dialog.getByRole("button", { name, exact: true }).click();
    await dialog.waitFor({ state: "detached" });
  };
  const paint = panelOf(page, "Paint Tool").getByLabel("Enable");
  // The number of voxels with label 1. The test follows the corrections by this count alone.
  const labels = async () => (await labelsOf(page))[1];
  const show = (panel: string) => panelOf(page, panel).locator(".accordion-button").click();
  // Opens the paint panel, makes one stroke and goes back to the module's panel, where the next
  // press is expected. Strokes at 5 and 10 don't overlap, so they add up to 9 + 9 = 18 voxels.
  const paintAt = async (i: number) => {
    await show("Paint Tool");
    await paint.check();
    await drag(page, 2, [[i, 5, 45]]);
    await show("Create Objectmap");
  };
  await choose(page, "Tools", "Create Objectmap");
  await paintAt(5);
  expect(await labels()).toBe(9);

  // Somebody goes on painting while the module runs.
  const jobs = await holdJobs(page);
  // Runs the module up to the hold, does something meanwhile, and lets it finish. Without an
  // argument nothing happens in between.
  const create = async (meanwhile = async () => {}) => {
    await press(page, "Create Objectmap", "Create");
    await jobs.isHeld();
    await meanwhile();
    await jobs.go();
  };
  await create(() => paintAt(10));
  await answer("the overlay that it would replace has changed since the module started", "Discard");
  // Discard refers to the new result. Both strokes stay, including the one made during the run.
  expect(await labels()).toBe(18);

  // Undo keeps a correction for Redo, until the next result would take its place.
  await create();
  // The mask is far larger than the strokes. It replaces them without a question, because Undo can
  // bring them back, as the step below shows.
  await expect.poll(labels).toBeGreaterThan(1000);
  const made = await labels();
  await press(page, "Create Objectmap", "Undo");
  await expect.poll(labels).toBe(18);
  await create();
  await expect.poll(labels).toBe(made);
  await paintAt(5);
  // The stroke lies outside the mask, so all nine voxels add to the count, and the corrected mask
  // can be told from the plain one.
  expect(await labels()).toBe(made + 9);
  await press(page, "Create Objectmap", "Undo");
  await expect.poll(labels).toBe(18);
  await create();
  // The corrected mask is now kept only for Redo, and a new result would end that. Discarding the
  // new result keeps it, so Redo brings back the mask together with the nine painted voxels.
  await answer("has not been saved and would be lost", "Discard");
  await press(page, "Create Objectmap", "More");
  await panelOf(page, "Create Objectmap").getByRole("menuitem", { name: "Redo" }).click();
  await expect.poll(labels).toBe(made + 9);
  await page.close();
});

/** A bright cube in a dark one, as a file. */
function cube(name: string, size: number, frames = 1): { name: string; buffer: Buffer } {
  // Both limits are left out. A size of 20 gives the indices 6 to 14, and a size of 16 gives 5 to
  // 11.
  const isBright = (index: number) => index > size / 4 && index < (3 * size) / 4;
  // Adds 100 inside the cube, and the first index and the frame everywhere. In a cube of 20, voxel
  // 10,10,10 of frame 1 is 100 + 10 + 1 = 111, and voxel 0,0,0 of frame 0 is 0.
  const valueAt = (i: number, j: number, k: number, frame: number) =>
    100 * Number([i, j, k].every(isBright)) + i + frame;
  const image = sampleImage(valueAt, { dimensions: [size, size, size, frames] });
  return { name, buffer: Buffer.from(image.serializeToNII()) };
}

/**
 * One step on a page. As functions of the page, steps can be listed in a table before a page
 * exists, and combined freely.
 */
type Act = (page: Page) => Promise<unknown>;

/**
 * Returns once the page has reported this very file, so the next act finds the image in place.
 */
const show =
  (file: { name: string; buffer: Buffer }): Act =>
  async (page) => {
    await dropFiles(page, [file]);
    await page.getByText(`Image loaded from`).filter({ hasText: file.name }).waitFor();
  };

/** Opens the panel of a module and runs it. */
const run =
  (menu: string, module: string, button: string): Act =>
  async (page) => {
    await choose(page, menu, module);
    await press(page, module, button);
    // A trial click only waits until the button could be clicked and doesn't press it. The button
    // takes clicks again when the module is done, so the next act doesn't start too early.
    await buttonOf(page, module, button).click({ trial: true });
  };

/**
 * Doesn't wait for a change, because in some cases there is nothing to undo.
 */
const undo =
  (panel: string): Act =>
  (page) =>
    press(page, panel, "Undo");

const save =
  (menu: string, kind: string): Act =>
  async (page) => {
    const saved = page.waitForEvent("download");
    await choose(page, menu, `Save ${kind}`);
    await saved;
    // The download may begin before the page has finished its own part of the save, so this also
    // waits until the notice is gone.
    await page.getByText(`Saving ${kind}`).waitFor({ state: "detached" });
  };

const paint: Act = async (page) => {
  const panel = panelOf(page, "Paint Tool");
  // The button opens a closed panel but would close an open one, so it is pressed only if the
  // checkbox can't be seen.
  if (!(await panel.getByLabel("Enable").isVisible())) {
    await panel.locator(".accordion-button").click();
  }
  await panel.getByLabel("Enable").check();
  // The stroke is centred on index 5, just outside the bright cube that begins at 6 for a size of
  // 20. The check after it makes sure that something was painted, or the cases below would test
  // nothing.
  await drag(page, 2, [[5, 5, 10]]);
  expect(await labelsOf(page)).not.toEqual({});
};

const dilate: Act = async (page) => {
  await choose(page, "Tools", "Morphology Operations");
  const operation = controlOf(page, "Morphology Operations", "Operation").locator("select");
  await operation.selectOption("dilate");
  // The count is read before the module runs, and growth beyond it shows that the result has
  // arrived. It needs some painted voxels to start from.
  const [painted] = Object.values(await labelsOf(page));
  await press(page, "Morphology Operations", "Execute");
  await expect.poll(async () => Object.values(await labelsOf(page))[0]).toBeGreaterThan(painted);
};

const turn: Act = async (page) => {
  await choose(page, "Image Processing", "Reorient Image");
  await controlOf(page, "Reorient Image", "Orientation").locator("select").selectOption("LPS");
  await press(page, "Reorient Image", "Execute");
  // The module leaves a dialog open, which would cover the page for the next act.
  await page.locator(".modal.show").getByRole("button", { name: "Close" }).last().click();
};

/**
 * The series has the grid of the first cube but two frames. The last cube is smaller, so no
 * overlay of the others fits it, and loading it puts images and overlays at stake alike.
 */
const [volume, series, other] = [cube("a.nii", 20), cube("b.nii", 20, 2), cube("c.nii", 16)];
/**
 * Equal in size to the first cube but of another name, for the case where a second patient's scan
 * follows and the old result must not be taken for the new one.
 */
const next = cube("d.nii", 20);
const atlasFile = { ...cube("atlas.nii", 20), mimeType: "" };
const segmentation = run("Segmentation", "Segment Image", "Segment");
const smoothing = run("Image Processing", "Smooth Image", "Smooth");

// Each row gives a title, the page, the acts in their order and the file that the question must
// name. A row that names none expects no question. The rows turn on whether saving covers earlier
// work: a result made out of painted regions covers them once it is saved, but a mask that merely
// stands in their place doesn't, and neither does a result that left nothing of them. Results that
// were undone still count, while a stroke that was taken back doesn't.
test.each<[name: string, page: string, acts: Act[], lost: string]>([
  [
    "painted regions that a masked series has swept away",
    "editor",
    [show(series), paint, run("Tools", "Mask Image", "Mask"), save("File", "Image")],
    "objectmap.nii.gz",
  ],
  [
    "painted regions in whose place stands a mask",
    "editor",
    [
      show(volume),
      paint,
      run("Tools", "Create Objectmap", "Create"),
      save("Objectmap", "Objectmap"),
    ],
    "objectmap.nii.gz",
  ],
  [
    "painted regions of which a module made those that were saved",
    "editor",
    [show(volume), paint, dilate, save("Objectmap", "Objectmap")],
    "",
  ],
  [
    "painted regions of which a module left nothing",
    "editor",
    [
      show(volume),
      paint,
      run("Tools", "Regularize Objectmap", "Smooth"),
      save("Objectmap", "Objectmap"),
    ],
    "objectmap.nii.gz",
  ],
  ["nothing painted, nothing undone", "editor", [show(volume), undo("Paint Tool")], ""],
  [
    "an atlas that nobody has changed",
    "editor",
    [
      show(volume),
      (page) => chooseFile(page, "Objectmap", "Load Objectmap", atlasFile),
      undo("Paint Tool"),
    ],
    "",
  ],
  ["a stroke that was taken back", "editor", [show(volume), paint, undo("Paint Tool")], ""],
  [
    "regions that a turned image has swept away",
    "viewer",
    [show(volume), segmentation, turn, save("File", "Image")],
    "a__sgm.nii.gz",
  ],
  [
    "a result that was taken back",
    "viewer",
    [show(volume), smoothing, undo("Smooth Image")],
    "a__sm.nii.gz",
  ],
  [
    "the result of an earlier patient, in whose place stands the next one",
    "viewer",
    [show(volume), segmentation, show(next), segmentation, save("Overlay", "Overlay")],
    "a__sgm.nii.gz",
  ],
  [
    "a result of which another one was made",
    "viewer",
    [show(volume), smoothing, smoothing, save("File", "Image")],
    "",
  ],
])("what is lost with the image: %s", async (_name, application, acts, lost) => {
  const page = await openPage(user, `${application}.html`);
  // The acts run one after the other, since each needs what the one before it left in the page.
  for (const act of acts) await act(page);
  await expect.poll(() => asksBeforeClosing(page)).toBe(lost !== "");
  await dropFiles(page, [other]);
  if (lost) {
    const question = page.locator(".modal.show", { hasText: "has not been saved and would be" });
    // The text must match exactly, so a second name or an intermediate result in the question
    // would fail the case.
    expect(await question.locator("strong").textContent()).toBe(lost);
    await question.getByRole("button", { name: "Go on without saving" }).click();
  }
  await expect.poll(() => shownIn(page)).toBe(other.name);
  // After the user has agreed, nothing may be left over that still counts as unsaved, and the new
  // image comes from a file.
  await expect.poll(() => asksBeforeClosing(page)).toBe(false);
  await page.close();
});

test("nobody is asked about work that stays", async () => {
  const viewer = await openPage(user, "viewer.html");
  for (const act of [show(volume), smoothing]) await act(viewer);
  const result = await shownIn(viewer);
  // The image in this state breaks off in the middle, so it can't be read. The page must find that
  // out before it asks about the unsaved result or removes it.
  const params = { viewer1: { image: '{"qivformat":"QivImage"' } };
  const buffer = Buffer.from(JSON.stringify({ app: "viewer", params }));
  await dropFiles(viewer, [{ name: "broken.qivwebstate", buffer }]);
  await alertOf(viewer, "danger").filter({ hasText: "can't be shown again" }).waitFor();
  await choose(viewer, "Edit", "Copy Viewer");
  await viewer.getByText("Viewer copied").waitFor();
  /** Pastes the copied viewer. A question would keep this from returning. */
  const paste = (page: Page) =>
    page.evaluate(() => document.querySelector("qivweb-viewerapplication")!.pasteViewer());
  // The viewer gets back the images that it already shows, so nothing would be lost and no
  // question may come.
  await paste(viewer);
  // The history has stayed with the image.
  await undo("Smooth Image")(viewer);
  await expect.poll(() => shownIn(viewer)).toBe("a.nii");
  const editor = await openPage(user, "editor.html");
  await paste(editor);
  // The first paste brings the unsaved result into the empty editor. The second replaces it with
  // the same result, which must not raise a question, but the result stays unsaved.
  await paste(editor);
  expect(await shownIn(editor)).toBe(result);
  await expect.poll(() => asksBeforeClosing(editor)).toBe(true);

  await editor.close();
  await viewer.close();

  const page = await openPage(user, "editor.html");
  for (const act of [show(volume), paint]) await act(page);
  const painted = await labelsOf(page);
  // Of two dropped files, the first is the image and the second its overlay. The overlay has 16
  // voxels along each axis and the image 20, so the drop is refused and the painted regions must
  // stay.
  await dropFiles(page, [volume, other]);
  await alertOf(page, "danger").filter({ hasText: "has different dimensions" }).waitFor();
  expect(await labelsOf(page)).toEqual(painted);
  await page.close();
});

test("a result that doesn't fit the next image stays on offer", async () => {
  const page = await openPage(user, "editor.html");
  await show(volume)(page);
  const jobs = await holdJobs(page);
  await choose(page, "Tools", "Create Objectmap");
  await press(page, "Create Objectmap", "Create");
  await jobs.isHeld();
  // The mask being made has the grid of the larger cube, which this smaller one doesn't share.
  await show(other)(page);
  await jobs.go();
  const offer = page.locator(".modal.show", { hasText: "its viewer shows another image by now" });
  await offer.getByRole("button", { name: "Show anyway" }).click();
  // Showing the result fails, but the dialog must not close on that, or the only copy would be
  // gone. Save and Discard are used afterwards to prove that it is still on offer.
  await alertOf(page, "danger").filter({ hasText: "has different dimensions" }).waitFor();
  const saved = page.waitForEvent("download");
  await offer.getByRole("button", { name: "Save" }).click();
  await saved;
  await offer.getByRole("button", { name: "Discard" }).click();
  await offer.waitFor({ state: "detached" });
  await page.close();
});

test("undoing brings back what was painted on a series, step by step", async () => {
  const page = await openPage(user, "editor.html");
  await show(series)(page);
  await paint(page);
  // Kept from before the dilation, as the state to which the two undo steps must lead back.
  const painted = await labelsOf(page);
  await dilate(page);
  await run("Tools", "Mask Image", "Mask")(page);
  // The masked series has swept the regions away. Waiting for that makes sure that the undo steps
  // start from the finished module.
  await expect.poll(() => labelsOf(page)).toEqual({});
  // The first step takes back the mask and the second the dilation, so both modules share one
  // history, whichever panel the button is in.
  await undo("Mask Image")(page);
  await undo("Mask Image")(page);
  expect(await labelsOf(page)).toEqual(painted);
  await page.close();
});
