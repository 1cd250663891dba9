/*
 * Drives the pages with two viewers in a real browser and checks that the viewers stay in step
 * where they should and apart where they shouldn't. The tests share one user, made when the module
 * loads, and each opens a page of its own and closes it at the end. They act through menus, files
 * and the mouse, or call the elements in the page directly where no control gives the exact case.
 * What came of it is read with viewersOf, mostly by polling, because images load and modules run
 * after the click has returned.
 */
import { readFileSync } from "node:fs";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { alertOf, dropFiles, startReturningUser } from "./applications.js";
import { openPage } from "./browser.js";
import { choose } from "./gallery.js";

/**
 * The tests tell the two images apart by their first dimension: 181 voxels here, 91 in the coarse
 * one. The paths are relative to the page, so reading the same file from disk needs "src/" in
 * front.
 */
const fine = "images/MNI_T1_1mm_stripped_ras.nii.gz";
const coarse = "images/MNI_T1_2mm_stripped_ras.nii.gz";

const { user } = await startReturningUser();

/** Sizes and cursors of the images in both viewers. */
function viewersOf(page: Page) {
  // This runs in the page, so only plain values can come back, not the viewers or images. A viewer
  // without an image or overlay gives undefined for that entry, which tests use to check that
  // nothing is loaded. The cursor is joined to one string such as "20,30,40,0": three voxel
  // indices and then the frame.
  return page.evaluate(() =>
    (["#viewer", "#viewer2"] as const).map((selector) => {
      const viewer =
        document.querySelector<HTMLElementTagNameMap["qivweb-orthogonalviewer"]>(selector)!;
      return {
        size: viewer.getimage()?.getDimensions()[0],
        orientation: viewer.getimage()?.getOrientationName(),
        overlay: viewer.getobjectmap()?.getDimensions()[0],
        cursor: viewer.getViewerCrossHairs()?.join(),
      };
    }),
  );
}

test("two images of other sizes and directions show the same place", async () => {
  const page = await openPage(user, `dualviewer.html?image=${fine}&image2=${coarse}`);
  await expect.poll(() => viewersOf(page)).toMatchObject([{ size: 181 }, { size: 91 }]);
  // The wait for the download starts before the click. Started afterwards, it could miss a
  // download that comes at once.
  const saved = page.waitForEvent("download");
  await choose(page, "Image2", "Save Image");
  expect((await saved).suggestedFilename()).toBe("MNI_T1_2mm_stripped_ras.nii.gz");

  // The axial view of the first viewer is at the bottom left.
  await page.mouse.click(120, 640);
  // Turns the cursor strings back into numbers. It works only while both viewers have a cursor,
  // because a missing one has no split.
  const place = async () => {
    const [first, second] = await viewersOf(page);
    return [first, second].map(({ cursor }) => cursor!.split(",").map(Number));
  };
  // Index 90 is the middle of 181 voxels, so another value shows that the click has moved the
  // cursor. Reading the place earlier could compare two cursors that the click hasn't reached yet.
  await expect.poll(async () => (await place())[0][0]).not.toBe(90);
  const [first, second] = await place();
  // One coarse voxel spans two fine ones, so doubling the coarse index gives the fine one only up
  // to rounding. A fine index of 61 may become 30 or 31, which doubles to 60 or 62 and is off by
  // 1, below the limit of 2.
  second
    .slice(0, 3)
    .forEach((index, axis) => expect(Math.abs(2 * index - first[axis])).toBeLessThan(2));

  // Screen readers can also tell the viewers and their views apart.
  await page.getByRole("button", { name: "Next axial slice of viewer 2" }).click();
  // The step changes the third index alone. The other two must stay, or the button would have
  // moved another view.
  await expect
    .poll(() => page.getByRole("status", { name: "Cursor viewer 2" }).textContent())
    .toContain(`(${second[0]},${second[1]},${second[2] + 1})`);

  // A new image shows the place that the other viewer shows, which stays there.
  const before = await place();
  // A series of three frames, cloned from the coarse image, goes into both viewers in turn while
  // the first stands on frame 2. The frame is read before the old images return, since they would
  // replace the series. The result joins the place of the second viewer with that frame, so one
  // comparison shows that neither was disturbed.
  const kept = await page.evaluate(() => {
    const [viewer, other] = document.querySelectorAll("qivweb-orthogonalviewer");
    const images = [viewer, other].map((each) => each.getimage()!);
    const series = new globalThis.qivaraweb.QivWebImage();
    series.cloneImage(images[1], { numframes: 3 });
    viewer.setimage(series);
    viewer.setframe(2);
    other.setimage(series);
    const frame = viewer.getframe();
    other.setimage(images[1]);
    viewer.setimage(images[0]);
    return [...other.getViewerCrossHairs().slice(0, 3), frame].join();
  });
  expect(kept).toBe([...before[1].slice(0, 3), 2].join());
  // From coarse to fine there is no rounding: index 30 becomes exactly 60. So the first viewer
  // must have taken its place from the second one.
  expect((await place())[0].slice(0, 3)).toEqual(before[1].slice(0, 3).map((index) => 2 * index));

  // The same image again, stored from right to left and from front to back.
  await page.evaluate(() => {
    const { QivWebImage } = globalThis.qivaraweb;
    const [viewer, other] = document.querySelectorAll("qivweb-orthogonalviewer");
    const turned = new QivWebImage();
    // Writing the image out and parsing it as LPS mirrors the first two axes and leaves the third.
    // The place 20,30,40 then has the indices 180 - 20 = 160 and 216 - 30 = 186, with 40
    // unchanged. The coordinates are set last, so that the second viewer has to follow with the
    // turned image already in it.
    turned.parseNII(viewer.getimage()!.serializeToNII(), "LPS");
    other.setimage(turned);
    viewer.setcoordinates([20, 30, 40]);
  });
  expect(await viewersOf(page)).toMatchObject([
    { orientation: "RAS", cursor: "20,30,40,0" },
    { orientation: "LPS", cursor: "160,186,40,0" },
  ]);

  // A state restores the widths of both viewers, and a cursor that the other viewer can't follow.
  await page.evaluate(() => {
    const [viewer, other] = document.querySelectorAll("qivweb-orthogonalviewer");
    other.setDualViewerMode(0.3);
    const part = new globalThis.qivaraweb.QivWebImage();
    // With 40 voxels along each axis the indices end at 39, so the place 170,20,150 set below lies
    // outside this image.
    part.createImage({ type: "uchar", dimensions: [40, 40, 40], orientation: "RAS" });
    other.setimage(part);
    viewer.setcoordinates([170, 20, 150]);
  });
  const readout = (viewer: number) =>
    page.getByRole("status", { name: `Cursor viewer ${viewer}` }).textContent();
  await expect.poll(() => readout(2)).toMatch(/^V2: V1 points outside\. Img/);
  expect(await readout(1)).toMatch(/^V1: Img/);
  // Taken before saving and compared in full after the state is loaded, so sizes, directions,
  // overlays and both cursors must come back, even though the cursors don't agree.
  const apart = await viewersOf(page);
  const state = page.waitForEvent("download");
  await choose(page, "File", "Save Application State");
  const buffer = readFileSync(await (await state).path());
  // Without the query the page doesn't load the images named in the address, so whatever appears
  // afterwards comes from the dropped state.
  await page.goto(page.url().replace(/\?.*/, ""));
  await dropFiles(page, [{ name: "two.qivwebstate", buffer }]);
  // Reads the share of the page at which the first viewer ends: 0.3 as set above, 0 while only the
  // second viewer is shown, and 0.5 for an even division.
  const width = () =>
    page.evaluate(() => document.querySelector("qivweb-orthogonalviewer")!.cleararea[1]);
  await expect.poll(width).toBe(0.3);
  expect(await viewersOf(page)).toEqual(apart);
  await choose(page, "Display", "Viewer 2 Only");
  // Stored while the first viewer has no width. Both viewers are shown again before restoring, so
  // a width of 0 can only have come from the stored state.
  await page.evaluate(() => document.querySelector("qivweb-viewerapplication")!.storeState());
  await choose(page, "Display", "Both Viewers");
  await page.evaluate(() => document.querySelector("qivweb-viewerapplication")!.restoreState());
  await expect.poll(width).toBe(0);

  // A pasted viewer doesn't bring the division of the page from which it was copied.
  await choose(page, "Edit", "Copy Viewer 2");
  await alertOf(page, "info").filter({ hasText: "Viewer copied" }).waitFor();
  await choose(page, "Display", "Both Viewers");
  // Read after the layout has changed but before the cursor moves. Moving the cursor makes the
  // viewer differ from the copy, so the later match proves that the paste did something.
  const copied = (await viewersOf(page))[1];
  await page.evaluate(() => {
    const viewers = document.querySelectorAll("qivweb-orthogonalviewer");
    viewers[1].setcoordinates([3, 4, 5]);
  });
  expect((await viewersOf(page))[1]).not.toEqual(copied);
  await choose(page, "Edit", "Paste Viewer 2");
  await expect.poll(async () => (await viewersOf(page))[1]).toEqual(copied);
  // The copy was made while the second viewer had the page to itself. Storing and restoring once
  // more lays the page out from the stored state, which must still hold the even division.
  await page.evaluate(() => {
    const application = document.querySelector("qivweb-viewerapplication")!;
    application.storeState();
    application.restoreState();
  });
  await expect.poll(width).toBe(0.5);
  await page.close();
});

test("files fall into the viewer below the pointer, and each viewer has its menus", async () => {
  const page = await openPage(user, "dualviewer.html");
  // Only the file name after the folder is given to the page, because the list of shown files is
  // compared with these names further down.
  const files = [coarse, "images/velmor_broadmann_2mm_ras.nii.gz"].map((name) => ({
    name: name.split("/")[1],
    buffer: readFileSync(`src/${name}`),
  }));
  // The last argument sets where the files land. At 800 the pointer is over the second viewer,
  // which takes the first file as its image and the next one as its overlay, while the first
  // viewer stays empty.
  await dropFiles(page, files, 800);
  await alertOf(page, "info").filter({ hasText: "Objectmap loaded from" }).waitFor();
  expect(await viewersOf(page)).toMatchObject([{ size: undefined }, { size: 91, overlay: 91 }]);
  const names = page.locator(".qivshownfiles").last();
  const [image, overlay] = files.map(({ name }) => name);
  expect(await names.locator("div").allTextContents()).toEqual([image, `Overlay: ${overlay}`]);
  await choose(page, "Overlay2", "Clear Overlay");
  expect(await names.locator("div").allTextContents()).toEqual([image]);
  // The plain File menu belongs to the first viewer. The second one must keep its cleared overlay
  // meanwhile.
  await choose(page, "File", "Load MNI T1 (1mm)");
  await expect.poll(() => viewersOf(page)).toMatchObject([{ size: 181 }, { overlay: undefined }]);

  await choose(page, "Display", "Viewer 1 Only");
  // With only the first viewer shown, a drop far to the right still belongs to it. Its size goes
  // from 181 to 91, which proves that it got the file, as the second viewer already had 91.
  await dropFiles(page, [files[0]], 1300);
  await expect.poll(() => viewersOf(page)).toMatchObject([{ size: 91 }, { size: 91 }]);
  await choose(page, "Display", "Both Viewers");

  // More than one controller may contain the word Mode, so the first match is taken.
  const mode = page.locator(".lil-controller", { hasText: "Mode" }).locator("select").first();
  await mode.selectOption("Axial");
  await choose(page, "Edit", "Advanced Transfer Tool");
  await page.getByRole("button", { name: "Store State" }).click();
  await mode.selectOption("Coronal");
  // Loaded after the state was stored. Retrieving the state brings the first viewer's mode back to
  // Axial, but this newer image in the second viewer stays.
  await choose(page, "Image2", "Load MNI T1 (1mm)");
  await expect.poll(() => viewersOf(page)).toMatchObject([{}, { size: 181 }]);
  await page.getByRole("button", { name: "Retrieve State" }).click();
  await expect.poll(() => mode.inputValue()).toBe("Axial");
  expect(await viewersOf(page)).toMatchObject([{ size: 91 }, { size: 181 }]);
  await page.close();
});

test("both tabs show the same image, overlay, colours and frame", async () => {
  const page = await openPage(user, "overlayviewer.html");
  await choose(page, "Help", "Load Sample Data");
  await alertOf(page, "info").filter({ hasText: "Application state loaded" }).waitFor();
  // Gives one string for each colour controller in the page, such as "2,6,Overlay,Both" for the
  // two thresholds, the function mode and the output mode. Equal strings mean that the tabs agree.
  const colors = () =>
    page.evaluate(() =>
      [...document.querySelectorAll("qivweb-colormapcontrollerelement")].map((controller) => {
        const { minth, maxth, funcmode, outmode } = controller.getElementState();
        return [minth, maxth, funcmode, outmode].join();
      }),
    );
  expect(await viewersOf(page)).toMatchObject([
    { size: 91, overlay: 91 },
    { size: 91, overlay: 91 },
  ]);
  expect(await colors()).toEqual(["2,6,Overlay,Both", "2,6,Overlay,Both"]);

  await page.getByRole("tab", { name: "Mosaic" }).click();
  const mosaic = page.locator("#mosaic");
  await mosaic.getByRole("button", { name: "Overlay Color Mapping" }).click();
  await mosaic
    .locator(".lil-controller", { hasText: "Overlay Show" })
    .locator("select")
    .selectOption("Negative");
  await mosaic
    .locator(".lil-controller", { hasText: "Plane" })
    .locator("select")
    .selectOption("Coronal");
  expect(await colors()).toEqual(["2,6,Overlay,Negative", "2,6,Overlay,Negative"]);

  // The width that the camera of the first mosaic view takes in. Zooming in makes it smaller: one
  // press of Z+ leaves 0.9 of it, so 200 would become 180.
  const shownWidth = () =>
    page.evaluate(() => {
      const { camera } = document.querySelector("qivweb-mosaicviewer")!.scenes.views[0]!;
      return camera.right - camera.left;
    });
  const before = await shownWidth();
  await mosaic.getByRole("button", { name: "Z+" }).click();
  await expect.poll(shownWidth).toBeCloseTo(0.9 * before, 1);
  // Leaving the tab and changing the window size may lay the mosaic out anew. The zoom has to
  // survive both, so the same 0.9 is expected again and not a second reduction.
  await page.getByRole("tab", { name: "Orthogonal" }).click();
  await page.getByRole("tab", { name: "Mosaic" }).click();
  await page.setViewportSize({ width: 1300, height: 850 });
  await mosaic.locator("canvas").first().waitFor();
  await expect.poll(shownWidth).toBeCloseTo(0.9 * before, 1);

  const state = page.waitForEvent("download");
  await choose(page, "File", "Save Application State");
  const text = readFileSync(await (await state).path(), "utf8");
  expect(JSON.parse(text).params).toMatchObject({ activeViewer: 2, viewer2: { image: "" } });
  // The reload drops what the page held, so the colours and the open Mosaic tab must come from the
  // file.
  await page.reload();
  await dropFiles(page, [{ name: "tab.qivwebstate", buffer: Buffer.from(text) }]);
  await mosaic.locator("canvas").first().waitFor();
  expect(await colors()).toEqual(["2,6,Overlay,Negative", "2,6,Overlay,Negative"]);
  await page.close();
});

test("an overlay on another grid is put on that of the image, and looks as before", async () => {
  const page = await openPage(user, `overlayviewer.html?image=${fine}`);
  await alertOf(page, "info").filter({ hasText: "Image loaded from" }).waitFor();
  await choose(page, "Overlay", "Reslice Overlay To Match Image");
  await alertOf(page, "danger").filter({ hasText: "No Overlay in memory!" }).waitFor();
  await choose(page, "Overlay", "Load Velmor Brodmann Atlas (2mm)");
  await expect.poll(() => viewersOf(page)).toMatchObject([{ overlay: 91 }, { overlay: 91 }]);
  // Lists the distinct values of the overlay in numeric order. Without the comparison function,
  // sort would order numbers as text and put 10 before 9.
  const labels = () =>
    page.evaluate(() => {
      const overlay = document.querySelector("qivweb-orthogonalviewer")!.getobjectmap()!;
      return [...new Set(overlay.voxels)].sort((a, b) => a - b);
    });
  const before = await labels();
  // Guards the comparison below, which would prove little for an overlay with hardly any labels.
  expect(before.length).toBeGreaterThan(50);
  await choose(page, "Overlay", "Reslice Overlay To Match Image");
  await expect.poll(() => viewersOf(page)).toMatchObject([{ overlay: 181 }, { overlay: 181 }]);
  // Mixing neighbouring voxels would create values between two labels, and these would show up
  // here as new entries.
  expect(await labels()).toEqual(before);

  // Each value tells its place, in millimetres from the left.
  const { places, looks } = await page.evaluate(async () => {
    const viewer = document.querySelector("qivweb-orthogonalviewer")!;
    // Makes a cube whose voxels hold their distance along the first axis. That index runs fastest,
    // so it is i % count. With 21 voxels of 1 mm and 11 of 2 mm, both cubes run from 0 to 20.
    const create = (count: number, size: number) => {
      const image = new globalThis.qivaraweb.QivWebImage();
      const [dimensions, spacing] = [count, size].map((value) => [value, value, value]);
      image.createImage({ type: "float", dimensions, spacing, orientation: "RAS" });
      image.voxels.forEach((_, i) => (image.voxels[i] = size * (i % count)));
      return image;
    };
    viewer.setimage(create(21, 1));
    viewer.setobjectmap(create(11, 2), false, "Overlay");
    const controller = viewer.getColormapController()!;
    const look = { outmode: "Positive", minth: 4, maxth: 15, opacity: 0.3, clustersize: 10 };
    controller.setElementState(look);
    controller.updateTransferFunctions(true);
    await document.querySelector("qivweb-dualviewerapplication")!.resliceOverlay();
    const controllers = [...document.querySelectorAll("qivweb-colormapcontrollerelement")];
    return {
      places: [7, 8, 9, 12].map((i) => viewer.getobjectmap()!.getVoxel([i, 10, 10])),
      looks: controllers.map((controller) => controller.getElementState()),
    };
  });
  // Clusters of ten voxels of 2 mm.
  const look = { outmode: "Positive", minth: 4, maxth: 15, opacity: 0.3, clustersize: 80 };
  // A 2 mm voxel holds eight voxels of 1 mm, so a cluster size of 10 becomes 80 to mean the same
  // volume. The other settings stay, in the controllers of both tabs.
  expect(looks).toMatchObject([look, look].map((each) => ({ ...each, funcmode: "Overlay" })));
  // Unlike labels, these values are interpolated. Position 7 lies between the old voxels 6 and 8
  // and must give 7, where taking the nearest one would give 6 or 8.
  places.forEach((place, i) => expect(place).toBeCloseTo([7, 8, 9, 12][i], 1));

  // A result that comes too late waits until the user finds a place for it.
  await page.evaluate(async () => {
    const viewer = document.querySelector("qivweb-orthogonalviewer")!;
    // The promise isn't awaited yet, and the new image is set in the same turn, so the result is
    // bound to find another image than the one it was made for.
    const done = document.querySelector("qivweb-dualviewerapplication")!.resliceOverlay();
    const next = new globalThis.qivaraweb.QivWebImage();
    next.createImage();
    viewer.setimage(next);
    await done;
  });
  await page.getByText("its viewer shows other images by now").waitFor();
  await page.getByRole("button", { name: "Discard" }).click();
  expect(await viewersOf(page)).toMatchObject([{ size: 10 }, { size: 10 }]);
  expect((await viewersOf(page))[0].overlay).toBeUndefined();
  await page.close();
});
