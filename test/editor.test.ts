/*
 * Paints regions in the editor page, mostly with the mouse, and checks what becomes of them when
 * they are undone, saved, loaded, moved to another scan, handed to a module or charted. Results
 * are mostly read through labelsOf, which gives the number of voxels for each label, so {} means
 * that nothing is painted. A click with the brush marks 3 by 3 voxels of one slice, and the
 * expected counts follow from that. The tests share one user, but each opens an editor page of its
 * own and closes it at the end.
 */
import { readFileSync } from "node:fs";
import { gunzipSync } from "node:zlib";
import { expect, test, vi } from "vitest";
import { QivWebImage } from "../src/dataobjects/qivweb_image.js";
import {
  alertOf,
  asksBeforeClosing,
  chooseFile,
  dropFiles,
  startReturningUser,
} from "./applications.js";
import { openImages, panelOf, press } from "./dock.js";
import { colorAt, drag, labelsOf, openEditor, placeOf } from "./editor.js";
import { choose } from "./gallery.js";
import { placesOf } from "./painted.js";

const template = "images/MNI_T1_2mm_stripped_ras.nii.gz";

const { user } = await startReturningUser();

test("a region is painted, corrected, saved, and loaded again", async () => {
  const page = await openEditor(user, template);
  const panel = panelOf(page, "Paint Tool");
  // Without the tool a click only moves the cursor.
  await drag(page, 2, [[40, 50, 45]]);
  expect(await labelsOf(page)).toEqual({});

  await panel.getByLabel("Enable").check();
  // This stroke runs wholly beside the image, at x = -6, so it must leave no label at the edge.
  await drag(page, 2, [
    [-6, 50, 45],
    [-6, 90, 45],
  ]);
  expect(await labelsOf(page)).toEqual({});
  // Collects the readout that the viewer draws on its canvas, and still draws it. The handle
  // refers to the list in the page, so each jsonValue gives the lines drawn up to then.
  const readout = await page.evaluateHandle(() => {
    const lines: string[] = [];
    const { fillText } = CanvasRenderingContext2D.prototype;
    CanvasRenderingContext2D.prototype.fillText = function (text, ...place) {
      if (text.includes("Img")) lines.push(text);
      fillText.call(this, text, ...place);
    };
    return lines;
  });
  await page.mouse.move(...(await placeOf(page, 2, [40, 50, 45])));
  await page.mouse.down();
  await expect.poll(async () => (await readout.jsonValue()).at(-1)).toMatch(/Ovr:1$/);
  const end = await placeOf(page, 2, [49, 50, 45]);
  // The mouse jumps to the end in a single move, so the tool itself has to fill the voxels in
  // between.
  await page.mouse.move(...end);
  // The colour is there before the mouse is released.
  await expect
    .poll(async () => (await colorAt(page, [end[0] + 3, end[1] + 3]))[0])
    .toBeGreaterThan(180);
  await page.mouse.up();
  // From x = 40 to 49 the brush covers the columns 39 to 50, which makes 12 columns of 3 voxels,
  // or 36.
  expect(await labelsOf(page)).toEqual({ 1: 36 });

  await panel.getByRole("button", { name: "..", exact: true }).click();
  const dialog = page.locator(".modal.show");
  await dialog.getByRole("button", { name: "[ 12]" }).click();
  await dialog.getByRole("button", { name: "Close" }).last().click();
  // Slice 60 is far from the first stroke in slice 45, so the new label takes none of its 36
  // voxels.
  await drag(page, 0, [[49, 50, 60]]);
  expect(await labelsOf(page)).toEqual({ 1: 36, 12: 9 });
  await press(page, "Paint Tool", "Undo");
  await press(page, "Paint Tool", "Undo");
  expect(await labelsOf(page)).toEqual({});
  // The two undos took back label 12 and then label 1, so one redo restores the older stroke
  // alone.
  await press(page, "Paint Tool", "Redo");
  expect(await labelsOf(page)).toEqual({ 1: 36 });

  // The wait begins before the click, because a download that starts earlier would be missed. It
  // can be awaited repeatedly and gives the same download.
  const map = page.waitForEvent("download");
  await choose(page, "Objectmap", "Save Objectmap");
  expect((await map).suggestedFilename()).toBe("objectmap.nii.gz");
  const painted = readFileSync(await (await map).path());
  vi.spyOn(console, "log").mockImplementation(() => {});
  const saved = new QivWebImage();
  saved.parseNII(gunzipSync(painted), "None");
  // This voxel lies between the two ends of the stroke, where the mouse never stopped.
  expect(saved.getVoxel([45, 50, 45])).toBe(1);

  const state = page.waitForEvent("download");
  await choose(page, "File", "Save Application State");
  const buffer = readFileSync(await (await state).path());
  // Reloading drops the painted map, so the labels that appear next can come only from the state
  // file.
  await page.reload();
  await dropFiles(page, [{ name: "monday.qivwebstate", buffer }]);
  await expect.poll(() => labelsOf(page)).toEqual({ 1: 36 });
  await panel.getByLabel("Enable").check();
  await drag(page, 2, [[30, 50, 45]]);
  // The click covers the columns 29 to 31, clear of the restored stroke, so 9 voxels are added to
  // 36.
  expect(await labelsOf(page)).toEqual({ 1: 45 });
  await page.close();
});

test("only a map that fits the image becomes the objectmap, or else the painted one stays", async () => {
  const page = await openEditor(user, template);
  await panelOf(page, "Paint Tool").getByLabel("Enable").check();
  await drag(page, 2, [[40, 50, 45]]);
  // Waits for the message and checks that the painted map is unchanged. The alerts are removed so
  // that a later check can't be met by an old one.
  const refused = async (text: string) => {
    await alertOf(page, "danger").filter({ hasText: text }).waitFor();
    await page.evaluate(() =>
      document.querySelectorAll(".alert").forEach((alert) => alert.remove()),
    );
    expect(await labelsOf(page)).toEqual({ 1: 9 });
  };
  await choose(page, "Objectmap", "Load Velmor Brodmann Atlas (1mm)");
  await refused("has different dimensions or spacing (91,109,91,1,1 vs181,217,181,1,1)");
  const broken = { name: "broken.nii", mimeType: "", buffer: Buffer.from("no image") };
  await chooseFile(page, "Objectmap", "Load Objectmap", broken);
  await refused("broken.nii");

  /** The painted map as a file, in another order and from a box that begins further to the right. */
  const load = async (order: string, voxels: number) => {
    const map = await page.evaluate(
      ({ order, voxels }) => {
        const image = new globalThis.qivaraweb.QivWebImage();
        const painted = document.querySelector("qivweb-orthogonalviewer")!.getobjectmap()!;
        image.parseNII(painted.serializeToNII(), "None");
        const { struct } = image.getHeader();
        // Voxels are 2 mm wide, so a box that begins 10 voxels further to the right is moved by 20
        // mm. The header holds the position in two forms, and both must be moved to agree.
        struct.qoffset_x += 2 * voxels;
        struct.srow_x[3] += 2 * voxels;
        // Writing the image out and parsing it again applies the changed header, and this time
        // also brings the voxels into the wanted order.
        image.parseNII(image.serializeToNII(), order);
        return [...image.serializeToNII()];
      },
      { order, voxels },
    );
    const file = { name: `${order}${voxels}.nii`, mimeType: "", buffer: Buffer.from(map) };
    await chooseFile(page, "Objectmap", "Load Objectmap", file);
  };
  await page.evaluate(() => globalThis.qivaraweb.setPref("orientationOnLoad", "None"));
  // The image is 91 voxels wide, so a shift by 200 leaves no overlap at all.
  await load("LPS", 200);
  await refused("Objectmap LPS200.nii lies at another place");
  const labelAt = (i: number) =>
    page.evaluate((i) => {
      return document
        .querySelector("qivweb-orthogonalviewer")!
        .getobjectmap()!
        .getVoxel([i, 50, 45]);
    }, i);
  await load("LPS", 10);
  await page.getByRole("button", { name: "Go on without saving" }).click();
  // Voxel 40 of a box that begins 10 voxels further on is voxel 50 of the image, whatever order
  // the file has.
  await expect.poll(() => labelAt(50)).toBe(1);
  expect(await labelsOf(page)).toEqual({ 1: 9 });
  await load("LAS", 40);
  await alertOf(page, "danger").filter({ hasText: "lie beyond the image" }).waitFor();
  // The region around 50 moves on by 40 to the columns 89 to 91. The last column of the image is
  // 90, so two columns of 3 voxels remain.
  expect(await labelsOf(page)).toEqual({ 1: 6 });

  await choose(page, "Tools", "Create Objectmap");
  await press(page, "Create Objectmap", "Create");
  await expect.poll(async () => (await labelsOf(page))[1]).toBeGreaterThan(100_000);
  await page.close();
});

test("regions go with the head to the next scan, but not to one that is pasted", async () => {
  const page = await openEditor(user, template);
  await panelOf(page, "Paint Tool").getByLabel("Enable").check();
  await drag(page, 2, [[40, 50, 45]]);
  /** Loads the same head in a box that begins so many voxels further to the right. */
  const load = async (voxels: number) => {
    const scan = await page.evaluate(async (voxels) => {
      const image = new globalThis.qivaraweb.QivWebImage();
      await image.load("images/MNI_T1_2mm_stripped_ras.nii.gz");
      const { struct } = image.getHeader();
      struct.qoffset_x += 2 * voxels;
      struct.srow_x[3] += 2 * voxels;
      return [...image.serializeToNII()];
    }, voxels);
    const file = { name: `moved${voxels}.nii`, mimeType: "", buffer: Buffer.from(scan) };
    await chooseFile(page, "File", "Load Image", file);
  };
  /**
   * Labels of the viewer's objectmap in the middle of the region, and two voxels to each side along
   * x.
   */
  const labelsAround = (i: number) =>
    page.evaluate((i) => {
      const overlay = document.querySelector("qivweb-orthogonalviewer")!.getobjectmap();
      // Gives null or undefined as long as there is no objectmap, which differs from five zeros
      // for an empty one.
      return overlay && [-2, -1, 0, 1, 2].map((step) => overlay.getVoxel([i + step, 50, 45]));
    }, i);
  await load(10);
  // The next scan may be another person's.
  await page.getByText("The overlay objectmap.nii.gz is still shown on it.").waitFor();
  // The box begins 10 voxels further to the right, so the region around 40 is now around 30, and
  // nothing of it is cut off.
  await expect.poll(() => labelsAround(30)).toEqual([0, 1, 1, 1, 0]);
  expect(await labelsOf(page)).toEqual({ 1: 9 });

  const question = page.locator(".modal.show", { hasText: "has not been saved and would be lost" });
  await load(40);
  await question.getByRole("button", { name: "Cancel" }).click();
  // After the refusal both the scan and its regions must be the ones from before.
  expect(await labelsAround(30)).toEqual([0, 1, 1, 1, 0]);
  await load(40);
  await question.getByRole("button", { name: "Go on without saving" }).click();
  // Each load shifts the original scan, not the one shown, so the centre is now at 40 - 40 = 0.
  // The column at -1 lies outside and is lost, which is why the page asks first.
  await expect.poll(() => labelsAround(0)).toEqual([0, 0, 1, 1, 0]);

  const viewer = await openImages(user, `viewer.html?image=${template}`);
  await choose(viewer, "Edit", "Copy Viewer");
  await viewer.getByText("Viewer copied").waitFor();
  await viewer.close();
  await choose(page, "Edit", "Paste Viewer");
  await question.getByRole("button", { name: "Go on without saving" }).click();
  await expect.poll(() => labelsAround(0)).toEqual([0, 0, 0, 0, 0]);
  expect(await labelsOf(page)).toEqual({});

  // Once no region is left, there is nothing to lose.
  await drag(page, 2, [[40, 50, 45]]);
  // At 40 - 80 = -40 the whole region lies outside the new scan.
  await load(80);
  await question.getByRole("button", { name: "Go on without saving" }).click();
  // The voxels around 0 were empty before this load too, so the check below means something only
  // after this message.
  await alertOf(page, "info").filter({ hasText: "loaded from moved80.nii" }).waitFor();
  await expect.poll(() => labelsAround(0)).toEqual([0, 0, 0, 0, 0]);
  await expect.poll(() => asksBeforeClosing(page)).toBe(false);
  await page.close();
});

test("a module gets the objectmap as it was when it started, whoever goes on painting", async () => {
  const page = await openEditor(user, template);
  await panelOf(page, "Paint Tool").getByLabel("Enable").check();
  const labels = await page.evaluate(async () => {
    const viewer = document.querySelector("qivweb-orthogonalviewer")!;
    const large = new globalThis.qivaraweb.QivWebImage();
    large.createImage({ type: "short", dimensions: [200, 200, 110], orientation: "RAS" });
    viewer.setimage(large);
    const tool = document.querySelector("qivweb-painttoolelement")!;
    // The viewer gets an objectmap of the new size some time after the image, and painting or
    // reading earlier would meet the old one.
    while (viewer.getobjectmap()?.voxels.length !== large.voxels.length)
      await new Promise((resolve) => setTimeout(resolve, 50));
    const input = viewer.getobjectmap()!;
    // This is the voxel [0, 0, 109], the first of the last slice: 200 * 200 voxels for each of the
    // 109 slices before it.
    const label = (image = input) => image.voxels[200 * 200 * 109];
    // By this clock the page always waits too long, so copying pauses as often as it can.
    const { now } = performance;
    let time = 0;
    performance.now = () => (time += 100);
    // Not awaited yet, so that the painting below happens while the input is still being copied.
    const job = document
      .querySelector("qivweb-webworkercontroller")!
      .executeModule("shiftScaleImage", { input }, { shift: 0, scale: 1 });
    tool.updatemousecoordinates([0, 0, 109, 0], 2, 0);
    tool.updatemousecoordinates([0, 0, 109, 0], 2, 2);
    performance.now = now;
    const labels = [label()];
    const { output } = await job;
    return [...labels, label(output as typeof input), label()];
  });
  // The stroke isn't in the map right after painting, nor in the module's output, which a shift of
  // 0 and a scale of 1 leave equal to the input. It is in the map once the module has finished.
  expect(labels).toEqual([0, 0, 1]);
  await page.close();
});

test("regions of a series are charted, and kept as a table and as a picture", async () => {
  const page = await openEditor(user, template);
  await choose(page, "Objectmap", "VOI Analysis");
  await alertOf(page, "danger").filter({ hasText: "No  objecmap in memory" }).waitFor();
  // Values left and right of the middle change in different ways.
  await page.evaluate(() => {
    const series = new globalThis.qivaraweb.QivWebImage();
    series.createImage({ type: "short", dimensions: [20, 20, 10], numframes: 3 });
    const { voxels } = series;
    for (let i = 0; i < voxels.length; i++) {
      // A frame has 20 * 20 * 10 = 4000 voxels, and i % 20 is the column. In frame 2 the left half
      // is therefore 102 and the right half 48.
      const frame = Math.floor(i / 4000);
      voxels[i] = i % 20 < 10 ? 100 + frame : 50 - frame;
    }
    document.querySelector("qivweb-orthogonalviewer")!.setimage(series);
  });
  const panel = panelOf(page, "Paint Tool");
  await panel.getByLabel("Enable").check();
  await expect
    .poll(() =>
      page.evaluate(() =>
        Boolean(document.querySelector("qivweb-orthogonalviewer")!.getobjectmap()),
      ),
    )
    .toBe(true);
  await drag(page, 2, [[4, 5, 5]]);
  await panel.getByRole("button", { name: "3", exact: true }).click();
  // Columns 13 to 15 lie in the right half, as 3 to 5 of the first region lie in the left, so each
  // region has one value per frame.
  await drag(page, 2, [[14, 5, 5]]);

  await choose(page, "Objectmap", "VOI Analysis");
  const chart = page.getByRole("img", { name: "Average Intensity in each Region vs Time" });
  await chart.waitFor();
  const drawing = '[aria-label="Average Intensity in each Region vs Time"]';
  const paintedShare = async () => (await placesOf(page, drawing))[drawing][0].painted;
  // The chart must still be drawn after the window has changed its width.
  for (const width of [1400, 1100]) {
    await page.setViewportSize({ width, height: 800 });
    await expect.poll(paintedShare).toBeGreaterThan(0.01);
  }
  const table = page.waitForEvent("download");
  await page.getByRole("button", { name: "Export as CSV" }).click();
  expect((await table).suggestedFilename()).toBe("voidata.csv");
  // The first line of the table is left out of the comparison. Both volumes are the 9 voxels of
  // one click, and the last empty entry comes from the final line break.
  expect(
    readFileSync(await (await table).path(), "utf8")
      .split("\n")
      .slice(1),
  ).toEqual([
    "Volume,9,9",
    "",
    "Frame,Region 1,Region 3",
    "0, 100,50",
    "1, 101,49",
    "2, 102,48",
    "",
  ]);
  await page.getByRole("button", { name: "Plot VOI Volumes" }).click();
  await page.getByRole("img", { name: "Volume of each Region" }).waitFor();
  await page.getByRole("button", { name: "Save Snapshot" }).click();
  const picture = page.waitForEvent("download");
  await page.getByRole("button", { name: "Save To File" }).click();
  expect((await picture).suggestedFilename()).toBe("snapshot.png");
  // The chart closes with another image, to which it doesn't belong.
  await page.evaluate(async (template) => {
    const image = new globalThis.qivaraweb.QivWebImage();
    await image.load(template);
    document.querySelector("qivweb-orthogonalviewer")!.setimage(image);
  }, template);
  await page.getByRole("img", { name: "Volume of each Region" }).waitFor({ state: "hidden" });
  await page.close();
});
