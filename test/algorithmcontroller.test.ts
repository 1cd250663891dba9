/*
 * Drives the viewer pages in a real browser to check the undo history, the warnings about unsaved
 * work, the exchange of images between viewers and the list of transformations. Tests of the
 * history run their steps inside page.evaluate and return names or flags, which are compared out
 * here. Such a function is sent to the page as text and can't reach the helpers of this file, so
 * each test builds its images with helpers of its own. The tests share one browser user, but each
 * opens and closes its own page.
 */
import { readFileSync } from "node:fs";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { JoinedGrids } from "../src/dataobjects/qivweb_basetransformation.js";
import { QivWebLinearTransformation } from "../src/dataobjects/qivweb_lineartransformation.js";
import { alertOf, startReturningUser } from "./applications.js";
import { openPage } from "./browser.js";
import { panelOf, press } from "./dock.js";
import { choose } from "./gallery.js";

/**
 * This is awaited before any test is declared, so the pages opened later don't meet the greeting.
 */
const { user } = await startReturningUser();

/** Opens a viewer without an image, and waits until its modules are ready. */
async function openViewer(): Promise<Page> {
  const page = await openPage(user, "viewer.html");
  await page.locator(".navbar").getByText("Image Processing").waitFor();
  return page;
}

test("the history keeps the last ten images, and ends at one that is too large", async () => {
  const page = await openViewer();
  const steps = await page.evaluate(async () => {
    const viewer = document.querySelector("qivweb-orthogonalviewer")!;
    const controller = document.querySelector("qivweb-simplealgorithmcontrollerelement")!;
    const show = async (name: string, dimensions = [4, 4, 4]) => {
      const image = new globalThis.qivaraweb.QivWebImage();
      image.createImage({ type: "uchar", dimensions, orientation: "RAS" });
      image.setFilename(name);
      await controller.handleUpdate(image, {});
    };
    // Steps back, or forward when undo is false, until undoImage refuses, and notes the image
    // shown after each step. Every walk therefore ends with one refused call.
    const walk = (undo: boolean) => {
      const names = [];
      while (controller.undoImage(undo)) names.push(viewer.getimage()!.getFilename());
      return names.join(" ");
    };
    // Twelve images make eleven possible steps back. The walk stops at image 1 after ten of them,
    // which shows that image 0 has dropped out; the walk forward then starts at 2 and ends at 11.
    for (let i = 0; i <= 11; i++) await show(String(i));
    const steps = [walk(true), walk(false)];
    // At 52,428,800 voxels this image isn't kept, and what came before it can't be reached past
    // it. So the walk back from "after" yields nothing, while "later" can again be undone to
    // "after".
    await show("large", [1024, 1024, 50]);
    await show("after");
    steps.push(walk(true));
    await show("later");
    steps.push(walk(true), walk(false));
    return steps;
  });
  expect(steps).toEqual(["10 9 8 7 6 5 4 3 2 1", "2 3 4 5 6 7 8 9 10 11", "", "after", "later"]);
  // This alert stems from the refused call that ended the last walk, which went forward.
  await alertOf(page, "danger").filter({ hasText: "redo no prior data available" }).waitFor();
  await page.getByText("Not adding image: large to undo stack. It is too large.").waitFor();
  await page.close();
});

test("an objectmap is kept whatever its size", async () => {
  const page = await openViewer();
  const kept = await page.evaluate(async () => {
    const viewer = document.querySelector("qivweb-orthogonalviewer")!;
    const controller = document.querySelector("qivweb-simplealgorithmcontrollerelement")!;
    const create = (name: string) => {
      const image = new globalThis.qivaraweb.QivWebImage();
      // With 51 slices this is even larger than the image that the test above finds too large for
      // the history.
      image.createImage({ type: "uchar", dimensions: [1024, 1024, 51], orientation: "LPS" });
      image.setFilename(name);
      return image;
    };
    viewer.setimage(create("head"));
    const painted = create("painted");
    // Marks just three voxels, as the end index is exclusive. They tell the painted map from the
    // empty mask that replaces it.
    painted.voxels.fill(7, 1_000_000, 1_000_003);
    viewer.setobjectmap(painted, true);
    await controller.handleUpdate(create("mask"), { viewersource: "overlay" });
    const isUndone = controller.undoImage();
    const { voxels } = viewer.getobjectmap()!;
    // The comparison is made in the page, so that only a flag and not some 53 million voxels has
    // to travel to the test.
    const isSame = voxels.every((label, i) => label === painted.voxels[i]);
    return [isUndone, viewer.getobjectmap()!.getDescription(), painted.getDescription(), isSame];
  });
  // The second entry is compared with the third: the map that undo brought back must have the same
  // description as the painted one, which names its orientation.
  expect(kept).toEqual([true, kept[2], expect.stringContaining("LPS"), true]);
  await page.close();
});

test("a result doesn't sweep away an overlay that can't be brought back", async () => {
  const page = await openViewer();
  const objections = await page.evaluate(async () => {
    const viewer = document.querySelector("qivweb-orthogonalviewer")!;
    const controller = document.querySelector("qivweb-simplealgorithmcontrollerelement")!;
    const create = (name: string, slices: number) => {
      const image = new globalThis.qivaraweb.QivWebImage();
      image.createImage({ type: "uchar", dimensions: [1024, 1024, slices], orientation: "RAS" });
      image.setFilename(name);
      return image;
    };
    // Taken while the viewer is still without an image, so that it is out of date once "head" is
    // shown.
    const before = controller.lookAt("viewer1");
    viewer.setimage(create("head", 50));
    await controller.handleUpdate(create("mask", 50), { viewersource: "overlay" });
    const now = controller.lookAt("viewer1");
    // The whole image has the dimensions of "head", so the mask can stay upon it. The part has
    // only 5 of the 50 slices, and the mask would have to go.
    const [part, whole] = [create("part", 5), create("whole", 50)];
    const objections = [
      controller.objectionTo(whole, {}, now),
      controller.objectionTo(part, {}, now),
      controller.objectionTo(part, {}, before),
    ];
    // This overlay is in no file, and would be lost with the next result.
    await controller.handleUpdate(whole, {});
    // Here it is the image itself that would be lost. It has the size that the first test finds
    // too large for the history, so undo couldn't bring it back.
    return [...objections, controller.objectionTo(whole, {}, controller.lookAt("viewer1"))];
  });
  const loss = "the earlier mask has not been saved and would be lost";
  expect(objections).toEqual([
    "",
    loss,
    `its viewer shows another image by now, and ${loss}`,
    "the earlier whole has not been saved and would be lost",
  ]);
  await page.close();
});

test("undo takes a first overlay away, and brings back one that was lost to an image of another size", async () => {
  const page = await openViewer();
  const steps = await page.evaluate(async () => {
    const viewer = document.querySelector("qivweb-orthogonalviewer")!;
    const controller = document.querySelector("qivweb-simplealgorithmcontrollerelement")!;
    const show = async (name: string, size: number, options = {}) => {
      const image = new globalThis.qivaraweb.QivWebImage();
      image.createImage({ type: "uchar", dimensions: [size, size, size], orientation: "RAS" });
      image.setFilename(name);
      await controller.handleUpdate(image, options);
    };
    // Notes image and overlay after each step, with "-" where there is none.
    const walk = (undo: boolean) => {
      const steps = [];
      while (controller.undoImage(undo)) {
        const shown = [viewer.getimage(), viewer.getobjectmap()];
        steps.push(shown.map((image) => image?.getFilename() ?? "-").join(" "));
      }
      return steps;
    };
    await show("head", 4);
    await show("smooth", 4);
    await show("mask", 4, { viewersource: "overlay", colortype: "Red" });
    // The other size makes the viewer drop the mask. The states are thus "head -", "smooth -",
    // "smooth mask" and "fine -", and the walks have to pass through them in both directions.
    await show("fine", 8);
    return [walk(true), walk(false)];
  });
  expect(steps).toEqual([
    ["smooth mask", "smooth -", "head -"],
    ["smooth -", "smooth mask", "fine -"],
  ]);
  await page.close();
});

test("undo brings an overlay back as it was shown", async () => {
  const page = await openViewer();
  const looks = await page.evaluate(async () => {
    const viewer = document.querySelector("qivweb-orthogonalviewer")!;
    const controller = document.querySelector("qivweb-simplealgorithmcontrollerelement")!;
    const show = async (type: string, options = {}) => {
      const image = new globalThis.qivaraweb.QivWebImage();
      image.createImage({ type, dimensions: [9, 9, 9], orientation: "RAS" });
      // Of the 729 voxels, 100 get the value 9 and 40 get -9; the rest stay 0. The end indexes are
      // exclusive, and fill returns the array, so the calls can be chained.
      image.voxels.fill(9, 100, 200).fill(-9, 300, 340);
      await controller.handleUpdate(image, options);
    };
    // Collects what decides how the overlay looks, along with the largest cluster found, so that
    // the clusters are compared too and not only the settings.
    const look = () => {
      const colors = viewer.getColormapController()!;
      const { minth, maxth, clustersize, outmode, opacity } = colors.getElementState();
      const clusters = colors.getClusterInfoData()?.maxsize;
      return { minth, maxth, clustersize, outmode, opacity, clusters };
    };
    await show("short");
    await show("float", { viewersource: "overlay" });
    // The thresholds lie below the value 9, and the cluster size of 50 lies between the two runs
    // of 100 and 40 voxels.
    const settings = { minth: 3, maxth: 8, clustersize: 50, outmode: "Positive", opacity: 0.4 };
    viewer.getColormapController()!.changeSettings(settings as object);
    const before = look();
    // This overlay has the same voxels as the one before, so a difference between the looks can't
    // come from the data.
    await show("float", { viewersource: "overlay" });
    const next = look();
    controller.undoImage();
    const undone = look();
    controller.undoImage(false);
    return { before, next, undone, redone: look() };
  });
  // Makes sure that the settings took hold. Otherwise the next comparison could succeed with an
  // overlay that was never changed.
  expect(looks.before).toMatchObject({ minth: 3, clustersize: 50, outmode: "Positive" });
  expect(looks.undone).toEqual(looks.before);
  expect(looks.next).not.toEqual(looks.before);
  expect(looks.redone).toEqual(looks.next);
  await page.close();
});

test("a viewer's observer that fails, or answers with an image of its own, blocks nothing", async () => {
  const page = await openViewer();
  const results = await page.evaluate(async () => {
    const viewer = document.querySelector("qivweb-orthogonalviewer")!;
    const controller = document.querySelector("qivweb-simplealgorithmcontrollerelement")!;
    const [first, second, third] = ["first", "second", "third"].map((name) => {
      const image = new globalThis.qivaraweb.QivWebImage();
      image.createImage({ type: "uchar", dimensions: [4, 4, 4], orientation: "RAS" });
      image.setFilename(name);
      return image;
    });
    const results: (string | boolean)[] = [];
    // Turns a rejection into its message, so that answers and failures go into the same list in
    // the order in which they come.
    const show = (image: typeof first) =>
      controller.handleUpdate(image, {}).catch((error: Error) => error.message);
    results.push(await show(first));
    const observer = {
      // Runs while the update with "second" is still under way. It asks for another update, which
      // has to be refused, and then throws, which makes the outer update fail.
      handleViewerImageChanged() {
        void show(third).then((answer) => results.push(answer));
        throw new Error("observer fails");
      },
    };
    viewer.addImageChangedObserver(observer);
    results.push(await show(second));
    // Without this the observer would also throw at the undo and at the last update, which are to
    // show that the controller works again.
    viewer.removeImageChangedObserver(observer);
    results.push(viewer.getimage()!.getFilename(), controller.undoImage());
    results.push(viewer.getimage()!.getFilename(), await show(third));
    return results;
  });
  const refusal = "either null input, blockUpdates=true";
  // The refusal precedes "observer fails" because the inner answer arrives before the outer update
  // has rejected. The second image is shown in spite of the failure, undo leads from it to the
  // first, and the third is then accepted.
  expect(results).toEqual([
    ...["Added object", refusal, "observer fails", "second"],
    ...[true, "first", "Added object"],
  ]);
  await page.close();
});

test("two viewers exchange their images with the overlays upon them", async () => {
  const page = await openPage(user, "dualviewer.html");
  await choose(page, "Edit", "Advanced Transfer Tool");
  await page.evaluate(() => {
    const [first, second] = document.querySelectorAll("qivweb-orthogonalviewer");
    const [head, brain, activation] = ["head", "brain", "activation"].map((name) => {
      const image = new globalThis.qivaraweb.QivWebImage();
      image.createImage({ type: "short", dimensions: [4, 4, 4], orientation: "RAS" });
      image.voxels.fill(7, 20);
      image.setFilename(name);
      return image;
    });
    first.setimage(head);
    first.setobjectmap(activation, false, "Red");
    second.setimage(brain);
  });
  const shown = () =>
    page.evaluate(() =>
      [...document.querySelectorAll("qivweb-orthogonalviewer")].map((viewer) => {
        const overlay = viewer.getobjectmap();
        // Stays null without an overlay, which the expectations below rely on.
        const colors = overlay && `${overlay.getFilename()} ${viewer.getcolortype()}`;
        return [viewer.getimage()!.getFilename(), colors];
      }),
    );
  await press(page, "Advanced Transfer Tool", "V1 ↔ V2");
  // The overlay and its color went along with "head", and the viewer that now shows "brain" has
  // none left.
  expect(await shown()).toEqual([
    ["brain", null],
    ["head", "activation Red"],
  ]);
  await press(page, "Advanced Transfer Tool", "V2 → V1");
  // Only the image of the first viewer is replaced here. Its overlay stays, so "activation" then
  // lies upon itself.
  await press(page, "Advanced Transfer Tool", "V2 Ov → V1 Im");
  expect(await shown()).toEqual([
    ["activation", "activation Red"],
    ["head", "activation Red"],
  ]);
  // The order matters: the first viewer takes "head" as its overlay while its image stays
  // "activation", which the next press then lays upon the second viewer.
  await press(page, "Advanced Transfer Tool", "V2 Im → V1 Ov");
  await press(page, "Advanced Transfer Tool", "V1 Im → V2 Ov");
  // Compares only the names of the overlays and leaves out the color type that follows the space.
  expect((await shown()).map(([image, overlay]) => [image, overlay?.split(" ")[0]])).toEqual([
    ["activation", "head"],
    ["head", "activation"],
  ]);
  await page.close();
});

test("the history goes with the images from viewer to viewer, and from the page", async () => {
  const page = await openPage(user, "dualviewer.html");
  const steps = await page.evaluate(async () => {
    const viewers = [...document.querySelectorAll("qivweb-orthogonalviewer")];
    const controller = document.querySelector("qivweb-simplealgorithmcontrollerelement")!;
    const manager = document.querySelector("qivweb-modulemanager")!;
    const create = (name: string) => {
      const image = new globalThis.qivaraweb.QivWebImage();
      image.createImage({ type: "uchar", dimensions: [4, 4, 4], orientation: "RAS" });
      image.setFilename(name);
      return image;
    };
    const steps: string[] = [];
    // Writes down what both viewers show together with the answer of undoImage, as in "smooth
    // other true".
    const note = (isDone: unknown) =>
      steps.push(
        `${viewers.map((viewer) => viewer.getimage()!.getFilename()).join(" ")} ${String(isDone)}`,
      );
    const [first, second] = viewers;
    first.setimage(create("head"));
    second.setimage(create("other"));
    for (const name of ["smooth", "sharp"]) await controller.handleUpdate(create(name), {});
    // Two swaps bring the images back to where they were. The undo after them shows that the
    // history has followed both ways.
    manager.swapImages();
    manager.swapImages();
    note(controller.undoImage());
    // After this single swap the history belongs to the second viewer, so the next undo changes
    // "smooth" to "head" there and leaves "other" alone.
    manager.swapImages();
    note(controller.undoImage());
    note(controller.undoImage(false));
    // An image that is set directly, and not through the controller, ends the history of its
    // viewer. The undo is refused and "new" stays.
    second.setimage(create("new"));
    note(controller.undoImage());
    return steps;
  });
  expect(steps).toEqual([
    "smooth other true",
    "other head true",
    "other smooth true",
    "other new false",
  ]);
  await page.close();
});

/**
 * Builds a file in memory for the file chooser. The name is the same each time, so the entries
 * differ only by the number that the manager puts in front.
 */
const matrixFile = (text: string) => ({
  name: "reg.matr",
  mimeType: "",
  buffer: Buffer.from(text),
});

test("transformations are added, renamed, inverted, saved and removed", async () => {
  const page = await openPage(user, "dualviewer.html");
  const manager = "Transformation Manager";
  await choose(page, "Registration", manager);
  const panel = panelOf(page, manager);
  const list = async () => {
    const select = panel.locator("select");
    const texts = await select.locator("option").allInnerTexts();
    // The value of the select is the index of the chosen entry as text, so it also serves to look
    // up the name.
    return { texts, current: texts[Number(await select.inputValue())] };
  };
  const add = async (text: string) => {
    // The wait starts before the press, as the event could otherwise be missed. The same goes for
    // the download further down.
    const chooser = page.waitForEvent("filechooser");
    await press(page, manager, "Add");
    await (await chooser).setFiles(matrixFile(text));
  };
  // Looks for the dialog by its text, so it also checks the message. Waiting until it is gone
  // keeps it from covering the next button.
  const answer = async (text: string, button = "OK") => {
    const dialog = page.locator(".modal.show", { hasText: text });
    await dialog.getByRole("button", { name: button }).click();
    await dialog.waitFor({ state: "detached" });
  };

  await press(page, manager, "Delete");
  await answer("The only transformation may not be deleted.");
  await press(page, manager, "Rename");
  await answer("The first item may not be changed.");
  // A matrix of three rows and two columns can be read but is no transformation, so the list has
  // to stay as it was.
  await add("#vtkpxMatrixTextFile\n3 2\n1 2\n3 4\n5 6\n");
  await alertOf(page, "danger").filter({ hasText: "general (non 4x4) matrix file." }).waitFor();
  expect(await list()).toEqual({ texts: ["0.identity"], current: "0.identity" });

  await add("1 0 0 5\n0 2 0 0\n0 0 1 0\n0 0 0 1\n");
  await expect.poll(list).toEqual({ texts: ["0.identity", "1.reg.matr"], current: "1.reg.matr" });
  await press(page, manager, "Rename");
  await answer("Enter new name for object");
  await press(page, manager, "Invert");
  // Renaming and inverting have each used up a number, which leads from 1 to 3. Both replace the
  // current entry, as the single Delete below leaves just the identity.
  expect((await list()).current).toBe("3.reg_inverse.matr");

  const download = page.waitForEvent("download");
  await press(page, manager, "Save");
  expect((await download).suggestedFilename()).toBe("reg_inverse.matr");
  const rows = readFileSync(await (await download).path(), "utf8")
    .trim()
    .split("\n");
  // The shift of 5 along the first axis turns into -5, and the factor 2 on the second into 0.5.
  expect(rows.map((row) => row.trim().split(/\s+/).map(Number))).toEqual([
    ...[[1, 0, 0, -5], [0, 0.5, 0, 0], [0, 0, 1, 0], [0, 0, 0, 1]], // prettier-ignore
  ]);

  await press(page, manager, "Delete");
  await answer("delete the current transformation (3.reg_inverse.matr)");
  await expect.poll(list).toEqual({ texts: ["0.identity"], current: "0.identity" });

  // The third row is all zeros, so the determinant is 0. Its number is 4, since numbers of deleted
  // entries aren't used again.
  await add("1 0 0 0\n0 1 0 0\n0 0 0 0\n0 0 0 1\n");
  await expect.poll(list).toMatchObject({ current: "4.reg.matr" });
  await press(page, manager, "Invert");
  await answer("The transformation has no inverse");
  // The failed inversion has used no number and left the entry in place.
  expect((await list()).current).toBe("4.reg.matr");

  // Others can read such a file, but it doesn't know the images any more.
  const head = { orientation: "LAS", dimensions: [9, 9, 9], spacing: [1, 1, 1], place: null };
  const registered = new QivWebLinearTransformation();
  registered.joinedGrids = { reference: head, target: head } as JoinedGrids;
  await add(registered.serializeToJSON());
  await expect.poll(list).toMatchObject({ current: "5.reg.matr" });
  await press(page, manager, "Save");
  await alertOf(page, "info").filter({ hasText: "can't tell which images" }).waitFor();
  await page.close();
});
