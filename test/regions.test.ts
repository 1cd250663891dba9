/*
 * Drives the overlay viewer in a browser and checks the two panels that tell where things lie in
 * the brain: the atlas table for the cursor and the list of clusters in an overlay. One user is
 * started when the module loads, and each test opens a page for that user and closes it at its
 * end. Images and cursor positions are set by code that runs inside the page, while the tables are
 * read from outside and mostly polled, because they fill in their own time.
 */
import { readFileSync } from "node:fs";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { alertOf, asksBeforeClosing, chooseFile, startReturningUser } from "./applications.js";
import { openImages, panelOf } from "./dock.js";
import { choose } from "./gallery.js";

const template = "images/MNI_T1_2mm_stripped_ras.nii.gz";

const { user } = await startReturningUser();

const rowsOf = (page: Page, panel: string) =>
  panelOf(page, panel).locator(".qivtbody tr").allInnerTexts();

/** Turns the viewer's image to another order of voxels, and moves the cursor. */
async function showAs(page: Page, orientation: string, voxel: number[]): Promise<void> {
  // The callback runs in the page and can't see the variables of this module, so both values are
  // handed over as an argument.
  await page.evaluate(
    ({ orientation, voxel }) => {
      const viewer = document.querySelector("qivweb-orthogonalviewer")!;
      const turned = new globalThis.qivaraweb.QivWebImage();
      turned.parseNII(viewer.getimage()!.serializeToNII(), orientation);
      viewer.setimage(turned);
      // The voxel is counted in the turned image, so that image has to be in the viewer first.
      viewer.setcoordinates(voxel);
    },
    { orientation, voxel },
  );
}

test("the atlas names the places under the cursor, on whichever side they are stored", async () => {
  const page = await openImages(user, `overlayviewer.html?image=${template}`);
  await choose(page, "Edit", "Atlas Tool");
  const table = () => rowsOf(page, "Atlas Tool");
  await expect.poll(table).toHaveLength(5);
  const places = [
    { orientation: "RAS", voxel: [64, 54, 64], mm: "128, 108, 128" },
    { orientation: "LPS", voxel: [26, 54, 64], mm: "52, 108, 128" },
  ];
  // Both entries are one place in the head. From RAS to LPS the first two axes are reversed: of 91
  // voxels, index 64 becomes 90 - 64 = 26, and of 109, index 54 is the middle one and stays. So
  // only the first row of the table differs.
  for (const { orientation, voxel, mm } of places) {
    await showAs(page, orientation, voxel);
    await expect
      .poll(table)
      .toEqual([
        `Coordinates (mm)\t${mm}`,
        "MNI Coordinates\t38, -18, 56",
        "Lobes\tRight MotorStrip",
        "Networks\tSomato-Motor",
        "Brodman Areas\tPrimMotor (4)",
      ]);
  }
  // When the panel opens again, it shows where the cursor is by then.
  const heading = panelOf(page, "Atlas Tool").locator(".accordion-button");
  // This click closes the panel and the next one opens it. The viewer still has the LPS image, in
  // which index 64 lies on the left, so the row of lobes must change.
  await heading.click();
  await page.evaluate(() =>
    document.querySelector("qivweb-orthogonalviewer")!.setcoordinates([64, 54, 64]),
  );
  await heading.click();
  expect((await table())[2]).toBe("Lobes\tLeft MotorStrip");

  await page.evaluate(() => {
    const other = new globalThis.qivaraweb.QivWebImage();
    other.createImage({ type: "short", dimensions: [20, 20, 10] });
    document.querySelector("qivweb-orthogonalviewer")!.setimage(other);
  });
  await panelOf(page, "Atlas Tool")
    .getByText("There is no suiteable atlas for this image.")
    .waitFor();
  await page.close();
});

test("clusters of an overlay are listed, found, and kept in a file and in the state", async () => {
  const fine = "images/MNI_T1_1mm_stripped_ras.nii.gz";
  const page = await openImages(user, `overlayviewer.html?image=${fine}`);
  await choose(page, "Edit", "Cluster Info Tool");
  const panel = page.locator(".qivlayoutsidebar");
  await panel.getByText("No Clusters to Examine.").waitFor();
  // A block of 8 voxels on the right, one of 27 with negative values on the left, and a single
  // voxel.
  await page.evaluate(async (template) => {
    const viewer = document.querySelector("qivweb-orthogonalviewer")!;
    const coarse = new globalThis.qivaraweb.QivWebImage();
    await coarse.load(template);
    const map = new globalThis.qivaraweb.QivWebImage();
    map.cloneImage(coarse, { type: "float" });
    map.setFilename("contrast.nii.gz");
    const { voxels } = map;
    const [width, height] = map.getDimensions();
    const fill = ([x, y, z]: number[], size: number, value: number) => {
      for (let n = 0; n < size ** 3; n++) {
        // Splits n into steps along x, y and z. With size 3, n = 13 gives 1, 1, 1, the centre of
        // the block.
        const [i, j, k] = [n % size, Math.floor(n / size) % size, Math.floor(n / size ** 2)];
        voxels[x + i + width * (y + j + height * (z + k))] = value;
      }
    };
    fill([64, 54, 64], 2, 4);
    fill([26, 54, 64], 3, -5);
    // Has to follow the block of 27, which would overwrite it. It gives that cluster a single peak
    // at its centre.
    fill([27, 55, 65], 1, -5.25);
    fill([45, 30, 30], 1, 6);
    viewer.setobjectmap(map, false, "Overlay");
    const controller = viewer.getColormapController()!;
    // Both blocks pass the threshold of 3 by their absolute values, and so does the single voxel
    // with 6, but a cluster of one is smaller than 5 and must not be listed.
    controller.setElementState({ minth: 3, maxth: 6, clustersize: 5 });
    controller.updateTransferFunctions(true);
  }, template);
  const table = () => panel.locator(".qivtbody tr").allInnerTexts();
  const rows = ["1\tMNI: -36, -16, 58\t27\t-5.250", "2\tMNI: 38, -18, 56\t8\t4.000"];
  await expect.poll(table).toEqual(rows);

  await panel.getByRole("button", { name: "MNI: -36, -16, 58" }).click();
  const cursor = () =>
    page.evaluate(() =>
      document.querySelector("qivweb-orthogonalviewer")!.getViewerCrossHairs().slice(0, 3),
    );
  // The overlay has voxels of 2 mm and the image has voxels of 1 mm, so the peak at 27, 55, 65 is
  // voxel 54, 110, 130 of the image.
  expect(await cursor()).toEqual([54, 110, 130]);

  // The wait starts before the click, so that the download can't be missed.
  const download = page.waitForEvent("download");
  await panel.getByRole("button", { name: "Save Table" }).click();
  expect((await download).suggestedFilename()).toBe("results.csv");
  await alertOf(page, "info").filter({ hasText: "Results saved in results.csv" }).waitFor();
  expect(readFileSync(await (await download).path(), "utf8").split("\n")).toEqual([
    expect.stringMatching(/^,contrast.nii.gz dim=91,109,91/),
    "#, ,Coordinates of Peak, , Size (voxels), Value at Peak",
    "1,-36, -16, 58,27,-5.25",
    "2,38, -18, 56,8,4",
  ]);

  const saved = page.waitForEvent("download");
  await choose(page, "File", "Save Application State");
  const file = {
    name: "clusters.qivwebstate",
    mimeType: "",
    buffer: readFileSync(await (await saved).path()),
  };
  // Reloading drops the overlay and its settings, so the rows found afterwards can only come from
  // the state file.
  await page.reload();
  await chooseFile(page, "File", "Load Application State", file);
  await alertOf(page, "info").filter({ hasText: "Application state loaded" }).waitFor();
  await expect.poll(table).toEqual(rows);
  await page.close();
});

test("clusters are found in a frame of a series of maps", async () => {
  const page = await openImages(user, `overlayviewer.html?image=${template}`);
  await choose(page, "Edit", "Cluster Info Tool");
  await page.evaluate(() => {
    const viewer = document.querySelector("qivweb-orthogonalviewer")!;
    const maps = new globalThis.qivaraweb.QivWebImage();
    maps.cloneImage(viewer.getimage()!, { type: "float", numframes: 3 });
    const [width, height, depth] = maps.getDimensions();
    // Frames are stored one after another, so the voxel count of one frame is also the index at
    // which the second begins. Twelve neighbours along x are filled there.
    const second = width * height * depth;
    maps.voxels.fill(-4, second, second + 12);
    viewer.setobjectmap(maps);
    // The fourth coordinate is the frame, counted from 0, so this is the one with the cluster.
    viewer.setcoordinates([20, 20, 20, 1]);
  });
  const panel = page.locator(".qivlayoutsidebar");
  await panel.getByRole("button", { name: "Show This Frame Alone" }).click();
  await panel.getByText("Cluster the functional overlay by setting the Cluster Size").waitFor();
  await page.locator(".lil-title", { hasText: "Overlay Color Mapping" }).first().click();
  const size = page.locator(".lil-controller", { hasText: "Cluster Size" }).first();
  await size.locator("input").fill("5");
  await size.locator("input").press("Enter");
  const table = panel.locator(".qivtbody tr");
  await expect.poll(() => table.allInnerTexts()).toEqual([expect.stringMatching(/\t12\t-4.000$/)]);
  // One click makes the frame again.
  await expect.poll(() => asksBeforeClosing(page)).toBe(false);
  await page.close();
});
