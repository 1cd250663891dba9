/*
 * Runs modules from their panels and checks what reaches the viewers: the image, the overlay, the
 * transformation and the messages. The usual path is to open a page, choose a panel, press its
 * button, wait for the alert or dialog that ends the run, and then compare hashes or voxel indices
 * taken in the page. Undo and redo are checked against snapshots taken earlier on the same page,
 * so the order of steps matters. Small images with one or two marked voxels make it possible to
 * work out the expected index by hand.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { alertOf, startReturningUser } from "./applications.js";
import { buttonOf, controlOf, openImages, panelOf, press } from "./dock.js";
import { choose } from "./gallery.js";

const coarse = "images/MNI_T1_2mm_stripped_ras.nii.gz";
const atlas = "images/velmor_broadmann_2mm_ras.nii.gz";

const { user } = await startReturningUser();

/**
 * A snapshot of the first viewer in the page. Hashes stand for the voxel data, so two snapshots
 * can be compared with toEqual without moving images out of the browser; null means that the
 * viewer has no such image.
 */
function shownIn(page: Page) {
  return page.evaluate(() => {
    const viewer = document.querySelector("qivweb-orthogonalviewer")!;
    const hashOf = (image: { computeHash(): string } | null) => image?.computeHash() ?? null;
    return {
      image: hashOf(viewer.getimage()),
      overlay: hashOf(viewer.getobjectmap()),
      colors: viewer.getcolortype(),
    };
  });
}

test("modules work on the image on screen, and undo and redo exchange it with the one before", async () => {
  const page = await openImages(user, `viewer.html?image=${coarse}`);
  const original = await shownIn(page);
  await choose(page, "Image Processing", "Smooth Image");
  await press(page, "Smooth Image", "Smooth");
  // The snapshot below must wait for this message, or it could still catch the image from before
  // the run.
  await alertOf(page, "info").filter({ hasText: "Module Smooth done" }).waitFor();
  const smooth = await shownIn(page);

  await choose(page, "Image Processing", "Threshold Image");
  // The range is that of the smooth image.
  await controlOf(page, "Threshold Image", "Low Threshold").locator("input").fill("50");
  await press(page, "Threshold Image", "Threshold");
  await alertOf(page, "info").filter({ hasText: "Module Threshold done" }).waitFor();
  const cut = await shownIn(page);
  // All three images must differ. If a module had changed nothing, the undo steps below would pass
  // without proving anything.
  expect(new Set([original, smooth, cut].map(({ image }) => image)).size).toBe(3);

  await choose(page, "Edit", "Advanced Transfer Tool");
  // The snapshot follows the click without a wait, so the exchange must be finished when press
  // returns. The buttons belong to a third panel, yet they step through what the two modules
  // before it did.
  const step = async (button: string) => {
    await press(page, "Advanced Transfer Tool", button);
    return shownIn(page);
  };
  expect(await step("Undo Image")).toEqual(smooth);
  expect(await step("Undo Image")).toEqual(original);
  // At the oldest image a further undo changes nothing and reports why. Redo behaves likewise at
  // the newest one, and the last undo shows that the extra steps at either end were not counted.
  expect(await step("Undo Image")).toEqual(original);
  await alertOf(page, "danger").filter({ hasText: "undo no prior data available" }).waitFor();
  expect(await step("Redo Image")).toEqual(smooth);
  expect(await step("Redo Image")).toEqual(cut);
  expect(await step("Redo Image")).toEqual(cut);
  expect(await step("Undo Image")).toEqual(smooth);
  await page.close();
});

test("one menu takes the entries of two, and those for insiders follow when they are asked for", async () => {
  const page = await openImages(user, `viewer.html?image=${coarse}`);
  const entries = await page.evaluate(async () => {
    // Set before the manager exists, so that it finds the preference when it builds its menus.
    globalThis.qivaraweb.userPreferences.setItem("internal", true);
    const manager = document.createElement("qivweb-modulemanager");
    manager.setAttribute("qiv-mode", "paravision");
    manager.setAttribute("qiv-algorithmcontrollerid", "#algorithms");
    document.body.append(manager);
    const menubar = document.querySelector("qivweb-topmenubar")!.getMenuBar()!;
    // The first element is skipped. In this mode the next two are one and the same menu.
    const [, processing, segmentation] = await manager.initializeElements(menubar);
    // The menu is read only once the preference has resolved, as the entries for insiders depend
    // on it.
    await globalThis.qivaraweb.userPreferences.safeGetItem("internal");
    // An empty list makes both expectations below fail if there are two separate menus.
    if (processing !== segmentation) return [];
    return Array.from(processing!.children, (entry) => entry.textContent!.trim());
  });
  // The empty text is the separator between the entries of the two menus; a second one precedes
  // those for insiders.
  const border = entries.indexOf("Process 4D Image");
  expect(entries.slice(border, border + 3)).toEqual(["Process 4D Image", "", "Create Mask"]);
  expect(entries.slice(-5)).toEqual([
    ...["Mask Image", ""],
    ...["Quality Measures", "Change Header Spacing", "Fix Zebra Fish Images"],
  ]);
  await page.close();
});

test("two images are registered in the background as on the page, which answers meanwhile", async () => {
  // Does the whole registration on a fresh page, with or without the worker, and returns what can
  // be compared between the two ways.
  const register = async (hasWorker: boolean) => {
    const address = `dualviewer.html?image=${coarse}&image2=${coarse}&overlay=${atlas}`;
    const page = await openImages(user, address, 2);
    // The overlay must have arrived before the snapshot, as undo has to bring it back.
    await alertOf(page, "info").filter({ hasText: "Objectmap loaded from" }).waitFor();
    const before = await shownIn(page);
    await page.evaluate((hasWorker) => {
      // Without this element the page has no worker to hand the job to and does the work itself.
      if (!hasWorker) document.querySelector("qivweb-webworkercontroller")!.remove();
      const [, viewer] = document.querySelectorAll("qivweb-orthogonalviewer");
      const moved = new globalThis.qivaraweb.QivWebImage();
      // Writing the image out and parsing it again gives a separate copy, so the shift leaves the
      // original alone.
      moved.parseNII(viewer.getimage()!.serializeToNII(), "None");
      // Moves the data three places up, so that voxel 0 lands at index 3, which is a shift by
      // three voxels along the first axis.
      moved.voxels.copyWithin(3, 0);
      viewer.setimage(moved);
    }, hasWorker);

    await choose(page, "Registration", "Linear Registration");
    await press(page, "Linear Registration", "Run");
    const busy = panelOf(page, "Linear Registration").locator(".qivwebactive");
    if (hasWorker) {
      // Only once the job has been handed over does moving the cursor say anything about a page
      // that is busy.
      await page.getByText("Invoking Module linearRegistration").waitFor();
      const cursor = panelOf(page, "Viewer 1 Controls").locator(".lil-number input").first();
      await cursor.fill("30");
      await cursor.press("Enter");
      await page.waitForFunction(() => {
        const viewer = document.querySelector("qivweb-orthogonalviewer")!;
        return viewer.getViewerCrossHairs()[0] === 30;
      });
      // Checked after the cursor has moved: the job is still running, so the page answered during
      // it and not after it.
      expect(await busy.count()).toBe(1);
    }
    await alertOf(page, "info").filter({ hasText: "Module Linear Registration done" }).waitFor();
    expect(await busy.count()).toBe(0);
    const registered = await shownIn(page);
    // The hashes cover the image and the overlay, so the transformation that was found is compared
    // separately, by its text.
    const matrix = await page.evaluate(() => {
      const controller = document.querySelector("qivweb-simplealgorithmcontrollerelement")!;
      return controller.getTransform("current").getDescription();
    });
    await press(page, "Linear Registration", "Undo");
    // One undo restores the overlay from before the run together with its colors.
    expect(await shownIn(page)).toEqual(before);
    await page.close();
    return { registered, matrix };
  };
  const inBackground = await register(true);
  // The second run starts after the first has ended. Image, overlay, colors and matrix must all
  // agree.
  expect(inBackground).toEqual(await register(false));
  expect(inBackground.registered.colors).toBe("Orange");
  // Three voxels of two millimetres.
  const shift = Number(inBackground.matrix.split(";")[0].trim().split(/\s+/)[3]);
  expect(shift).toBeCloseTo(6, 0);
});

test("a run too long to be shown upon its head is registered all the same", async () => {
  const fine = "images/MNI_T1_1mm_stripped_ras.nii.gz";
  const page = await openImages(user, `dualviewer.html?image=${fine}&image2=${coarse}`, 2);
  await page.evaluate(() => {
    const [, viewer] = document.querySelectorAll("qivweb-orthogonalviewer");
    // Builds a run of 4000 small frames from the head in the second viewer. Every fourth voxel of
    // 2 mm is taken, hence the spacing of 8 mm, and 23 samples reach index 22 * 4 = 88 of 90 along
    // the first axis.
    const head = viewer.getimage()!;
    const [nx, ny] = head.getDimensions();
    const [dimensions, step] = [[23, 28, 23], 4];
    const volume = 23 * 28 * 23;
    const run = new globalThis.qivaraweb.QivWebImage();
    run.createImage({ type: "uchar", dimensions, spacing: [8, 8, 8], numframes: 4000 });
    for (let n = 0; n < volume; n++) {
      // Splits the running index into coordinates, the first axis being the fastest: n = 24 gives
      // i = 1, j = 1, k = 0, which is read from voxel (4, 4, 0) of the head.
      const [i, j, k] = [n % 23, Math.floor(n / 23) % 28, Math.floor(n / 23 / 28)];
      run.voxels[n] = head.voxels[step * (i + nx * (j + ny * k))];
    }
    // Frame 0 is already filled and is copied into each later one.
    for (let frame = 1; frame < 4000; frame++) run.voxels.copyWithin(frame * volume, 0, volume);
    viewer.setimage(run);
  });
  await choose(page, "Registration", "Linear Registration");
  await press(page, "Linear Registration", "Run");
  const dialog = page.locator(".modal.show", { hasText: "The transformation was found" });
  // The result would have the grid of the reference and all frames of the run: 181 * 217 * 181 *
  // 4000 is about 28.4 billion voxels of one byte each.
  await dialog.getByText("181 × 217 × 181 voxels in 4000 frames, which takes 28.4 GB").waitFor();
  // Although no overlay is made, the transformation is kept as the current one under the name of a
  // registration result.
  const name = await page.evaluate(() => {
    const controller = document.querySelector("qivweb-simplealgorithmcontrollerelement")!;
    return controller.getTransform("current").getFilename();
  });
  expect(name).toMatch(/__lrg\.qivxform$/);
  await page.close();
});

test("panels take the transformation, the place and the seed that their forms name", async () => {
  const page = await openImages(user, `dualviewer.html?image=${coarse}&image2=${coarse}`, 2);
  // Voxel (5, 6, 7) in a cube of 12: 5 + 12 * (6 + 12 * 7) = 1085.
  const marked = 5 + 12 * (6 + 12 * 7);
  await page.evaluate((marked) => {
    const { QivWebImage, QivWebLinearTransformation } = globalThis.qivaraweb;
    const viewers = [...document.querySelectorAll("qivweb-orthogonalviewer")];
    const [, head] = viewers.map((viewer) => {
      const image = new QivWebImage();
      image.createImage({ type: "short", dimensions: [12, 12, 12], orientation: "RAS" });
      viewer.setimage(image);
      return image;
    });
    head.voxels[marked] = 100;
    // Set a second time, because the voxel was marked after the viewer had received the image.
    viewers[1].setimage(head);
    viewers[0].setcoordinates([3, 4, 8]);
    const shift = new QivWebLinearTransformation();
    // A shift by 2 along the first axis.
    shift.setParameterVector([2, 0, 0]);
    document.querySelector("qivweb-collectionelement")!.addItem(shift, "shift");
  }, marked);
  /** Index of the marked voxel in the overlays of both viewers. */
  const marks = () =>
    page.evaluate(() =>
      [...document.querySelectorAll("qivweb-orthogonalviewer")].map(
        (viewer) => viewer.getobjectmap()?.voxels.findIndex((value) => value > 50) ?? null,
      ),
    );
  const panel = "Reslice Image";
  await choose(page, "Registration", panel);
  await press(page, panel, "Reslice");
  // Without any choice in the form, the added shift is used and the result goes to the first
  // viewer. An output voxel takes its value from two voxels further on, so the mark at 1085
  // appears at 1083.
  await expect.poll(marks).toEqual([marked - 2, null]);
  await controlOf(page, panel, "Reslice Transform").locator("select").selectOption("identity");
  // The folder of the output is closed at first, and its select has to be visible to be used.
  await panelOf(page, panel).locator(".lil-title", { hasText: "Output Image" }).click();
  await controlOf(page, panel, "Output Viewer").locator("select").selectOption("viewer2");
  await press(page, panel, "Reslice");
  // The identity leaves the mark at 1085, now in the second viewer; the overlay of the first one
  // must not change.
  await expect.poll(marks).toEqual([marked - 2, marked]);

  // Undo takes back a change of the second image there, and leaves the first one alone.
  const shown = () =>
    page.evaluate(() =>
      [...document.querySelectorAll("qivweb-orthogonalviewer")].map((viewer) =>
        viewer.getimage()!.computeHash(),
      ),
    );
  const before = await shown();
  await choose(page, "Image Processing", "Smooth Image");
  // Both ends have to point to the second viewer: the input decides what is smoothed, the output
  // where the result is shown.
  for (const kind of ["Input", "Output"]) {
    await panelOf(page, "Smooth Image").getByText(`${kind} Image`, { exact: true }).click();
    const choice = controlOf(page, "Smooth Image", `${kind} Viewer`).locator("select");
    await choice.selectOption("viewer2");
  }
  await press(page, "Smooth Image", "Smooth");
  // Waits until the second hash is a different one while the first stays the same.
  await expect.poll(shown).toEqual([before[0], expect.not.stringMatching(before[1])]);
  await press(page, "Smooth Image", "Undo");
  await expect.poll(shown).toEqual(before);

  const filter = "Morphology Filter";
  await choose(page, "Segmentation", filter);
  const fields = controlOf(page, filter, "seed").locator("input");
  const seeds = () =>
    fields.evaluateAll((all) => all.map((one) => (one as HTMLInputElement).value).join());
  // The seed starts out as the position of the cross hairs set in the first viewer above.
  expect(await seeds()).toBe("3,4,8");
  /**
   * Two voxels of a mask whose voxels are twice as large as the head's. The filter keeps the one
   * from which it starts.
   */
  const [one, other] = [4 + 6 * (1 + 6 * 2), 1 + 6 * (4 + 6 * 4)];
  const showMask = () =>
    page.evaluate(
      (marks) => {
        const mask = new globalThis.qivaraweb.QivWebImage();
        mask.createImage({ type: "uchar", dimensions: [6, 6, 6], spacing: [2, 2, 2] });
        for (const voxel of marks) mask.voxels[voxel] = 1;
        const [viewer] = document.querySelectorAll("qivweb-orthogonalviewer");
        viewer.setobjectmap(mask);
        // Voxel (8, 2, 4) of the head lies in voxel (4, 1, 2) of the mask, as the mask has half as
        // many voxels along each axis.
        viewer.setcoordinates([8, 2, 4]);
      },
      [one, other],
    );
  const kept = () =>
    page.evaluate(() => {
      const { voxels } = document.querySelector("qivweb-orthogonalviewer")!.getobjectmap()!;
      // Filtering the voxels themselves would give their values, so the filter runs over the
      // indices.
      return [...voxels.keys()].filter((voxel) => voxels[voxel] > 0);
    });
  await showMask();
  await controlOf(page, filter, "Operation").locator("select").selectOption("connect");
  await press(page, filter, "Execute");
  await expect.poll(kept).toEqual([one]);
  // The seed is given in voxels of the mask, which halves 8, 2, 4.
  expect(await seeds()).toBe("4,1,2");
  // The first run left one voxel only, so the mask is put back. This also sets the cross hairs
  // again, which is why the seed is typed afterwards.
  await showMask();
  await panelOf(page, filter).locator(".lil-title", { hasText: "Advanced" }).click();
  // Pairs each field with its number: axis 0 takes 1, and axes 1 and 2 take 4. The typed seed now
  // counts in place of the cross hairs, so the other voxel is kept.
  for (const [axis, index] of [1, 4, 4].entries()) await fields.nth(axis).fill(`${index}`);
  await press(page, filter, "Execute");
  await expect.poll(kept).toEqual([other]);
  await page.close();
});

test("a run that fails says why, and its panel can be used again", async () => {
  const page = await openImages(user, `dualviewer.html?image=${coarse}&image2=${coarse}`, 2);
  const before = await shownIn(page);
  // Checks every trace of a failed run: the dialog gives the reason, nothing is marked as active,
  // no success is announced, and the button can be pressed again.
  const fails = async (menu: string, panel: string, button: string, reason: string) => {
    await choose(page, menu, panel);
    await press(page, panel, button);
    const dialog = page.locator(".modal.show", { hasText: reason });
    await dialog.getByRole("button", { name: "OK" }).click();
    await dialog.waitFor({ state: "detached" });
    await expect.poll(() => page.locator(".qivwebactive, .alert-success").count()).toBe(0);
    expect(await buttonOf(page, panel, button).isEnabled()).toBe(true);
  };
  // There is no overlay on this page, so the module has no mask to work with.
  await fails("Segmentation", "Mask Image", "Mask", "No/empty Mask Image specified.");
  await page.evaluate(() => {
    const worker = document.querySelector("qivweb-webworkercontroller")!.getWorker()!;
    // Shadows the method on this one worker: the start still goes through the prototype, since
    // calling the shadowed method would recurse, while any other message raises an error event as
    // a worker that breaks down would.
    worker.postMessage = (text: string) => {
      if (text === "initialize") Worker.prototype.postMessage.call(worker, text);
      else worker.dispatchEvent(new ErrorEvent("error", { message: "Gone." }));
    };
  });
  await fails("Registration", "Linear Registration", "Run", "worker has stopped. Gone.");
  // Neither failure has touched what is on screen.
  expect(await shownIn(page)).toEqual(before);

  // The replaced method belongs to the worker that stopped, so this run succeeds only if it is not
  // sent there.
  await press(page, "Linear Registration", "Run");
  await alertOf(page, "info").filter({ hasText: "Module Linear Registration done" }).waitFor();
  await page.close();
});

test("people are told that the face is still in the image below a defaced head", async () => {
  const page = await openImages(user, `viewer.html?image=${coarse}`);
  await choose(page, "Segmentation", "Deface Head Image");
  const notice = page.locator(".modal.show", { hasText: "The image still shows the face." });
  // By default the result becomes the overlay and the image below stays as it was, which is what
  // the notice is about.
  await press(page, "Deface Head Image", "Deface");
  await notice.getByText("the overlay, images/MNI_T1_2mm_stripped_ras__defaced.nii.gz").waitFor();
  await notice.getByRole("button", { name: "OK" }).click();
  // The dialog must be gone before the second run, or it would be counted at the end.
  await notice.waitFor({ state: "detached" });

  await panelOf(page, "Deface Head Image").locator(".lil-title", { hasText: "Outputs" }).click();
  const place = controlOf(page, "Deface Head Image", "Output Image").locator("select");
  await place.selectOption("image");
  await press(page, "Deface Head Image", "Deface");
  // The original name does not contain the word, so this waits until the defaced image has
  // replaced it. Only then does the absence of a notice mean something.
  await page.waitForFunction(() =>
    document.querySelector("qivweb-orthogonalviewer")!.getimage()!.getFilename().includes("deface"),
  );
  expect(await notice.count()).toBe(0);
  await page.close();
});
