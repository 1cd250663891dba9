/*
 * Drives the "Landmark Editor" panel in a real browser and checks its names, its saved files and
 * the colours on the screen. The long first test is one continuous story on one page: the points
 * set at its start are renamed, moved, saved, undone, loaded into other sets and finally restored
 * from a saved state, so its steps depend on their order. The second test builds a small image of
 * its own and looks at the volume rendering, once for an image stored in RAS order and once for
 * LPS. Places are given as voxels, while the files hold millimetres.
 */
import { readFileSync } from "node:fs";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { alertOf, dropFiles, returningUser, startReturningUser } from "./applications.js";
import { openPage } from "./browser.js";
import { controlOf, panelOf, press } from "./dock.js";
import { colorAt, colorsIn, drag, openEditor, placeOf } from "./editor.js";
import { choose } from "./gallery.js";

/**
 * The voxels are 2 mm wide, so the voxel [30, 20, 50] appears in a saved file as [60, 40, 100].
 */
const template = "images/MNI_T1_2mm_stripped_ras.nii.gz";
const editor = "Landmark Editor";

const { browser, user } = await startReturningUser();

const listOf = (page: Page) => panelOf(page, editor).getByLabel("Landmark: ");

/**
 * A set without points gives one option, "None", and not an empty list.
 */
async function namesOf(page: Page): Promise<string[]> {
  return listOf(page).locator("option").allTextContents();
}

/**
 * The wait for the file chooser starts before the button is pressed, because an event that comes
 * earlier than its listener is lost.
 */
async function choosePoints(page: Page, name: string, text: string): Promise<void> {
  const chooser = page.waitForEvent("filechooser");
  await press(page, editor, "Load");
  await (await chooser).setFiles({ name, mimeType: "", buffer: Buffer.from(text) });
}

test("points are set, named, moved, saved, and found again", async () => {
  const page = await openEditor(user, template);
  await choose(page, "Tools", editor);
  // As long as the mouse is not enabled in the panel, dragging in a slice must leave the set
  // empty.
  await drag(page, 2, [[30, 60, 45]]);
  expect(await namesOf(page)).toEqual(["None"]);
  await controlOf(page, editor, "Enable Mouse").locator("input").check();
  // A cursor that moves without the mouse has only its own lines, which are a little darker.
  await page.evaluate(() =>
    document.querySelector("qivweb-orthogonalviewer")!.setcoordinates([60, 30, 45]),
  );
  const [left, top] = (await placeOf(page, 2, [60, 30, 45])).map((place) => Math.round(place) - 10);
  const around = await colorsIn(page, { x: left, y: top, width: 20, height: 20 });
  // No pure red may be here before a point is set. This is what lets the colour test further down
  // recognise the marker.
  expect(around.filter((color) => color.join() === "255,0,0")).toEqual([]);
  // A drag through two places sets one point, at the place where it ends.
  await drag(page, 2, [
    [40, 60, 45],
    [30, 60, 45],
  ]);
  await drag(page, 0, [[30, 20, 50]]);
  expect(await namesOf(page)).toEqual(["Point.1", "Point.2"]);
  // The marker appears in the slice, beside the cross-hairs.
  const [x, y] = await placeOf(page, 2, [30, 60, 45]);
  // The cursor goes elsewhere first, so that the red found next belongs to the marker and not to
  // the lines of the cross-hairs.
  await page.evaluate(() =>
    document.querySelector("qivweb-orthogonalviewer")!.setcoordinates([60, 30, 45]),
  );
  await expect.poll(() => colorAt(page, [x + 2, y])).toEqual([255, 0, 0]);

  // The new name goes to the point that was set last. It looks like markup on purpose: the list
  // must show it as plain text.
  await press(page, editor, "Rename");
  const field = page.locator(".modal.show input");
  await field.fill("<b>left</b>");
  await field.press("Enter");
  await expect.poll(() => namesOf(page)).toEqual(["Point.1", "<b>left</b>.2"]);

  // Once a point is selected and "Release" is offered, the next drag moves this point instead of
  // adding one.
  await listOf(page).selectOption("Point.1");
  await expect
    .poll(() => panelOf(page, editor).getByRole("button", { name: "Release" }).count())
    .toBe(1);
  await drag(page, 2, [[50, 70, 45]]);
  const stored = page.waitForEvent("download");
  await press(page, editor, "Save");
  expect((await stored).suggestedFilename()).toBe("landmarks.ljson");
  const text = readFileSync(await (await stored).path(), "utf8");
  // The selection ended with the move, so this drag adds a third point. It also leaves the set
  // with a change that is not in the saved file.
  await drag(page, 2, [[45, 75, 45]]);
  // A file that cannot be read is reported at once; the question about unsaved changes comes with
  // the readable file that follows.
  await choosePoints(page, "broken.ljson", '{"qivformat":"Nothing"}');
  await alertOf(page, "danger").filter({ hasText: "broken.ljson" }).waitFor();
  await choosePoints(page, "other.ljson", text);
  await page.getByText("PointSet1.ljson has not been saved and would be lost").waitFor();
  await page.getByRole("button", { name: "Cancel" }).click();
  expect(await namesOf(page)).toHaveLength(3);
  await press(page, editor, "Undo");
  // The moved point was dropped at the voxel [50, 70, 45], which is [100, 140, 90] in millimetres.
  // The third point came after the saving and is missing here.
  expect(JSON.parse(text)).toMatchObject({
    names: ["Point", "<b>left</b>"],
    points: [
      [100, 140, 90],
      [60, 40, 100],
    ],
  });
  // The first undo took away the third point. These two take back the move and then the new name.
  await press(page, editor, "Undo");
  await press(page, editor, "Undo");
  expect(await namesOf(page)).toEqual(["Point.1", "Point.2"]);

  await controlOf(page, editor, "CurrentSet").locator("select").selectOption("Point Set 3");
  expect(await namesOf(page)).toEqual(["None"]);
  await choosePoints(page, "landmarks.ljson", text);
  await expect.poll(() => namesOf(page)).toEqual(["Point.1", "<b>left</b>.2"]);
  // This older text format carries no names, so its one point is listed under the name "Pt".
  const old = ["#Landmark Data", "", "1 0", "", "0 0 0", "", "1 1 1", "", "10 20 30.5", ""];
  await choosePoints(page, "old.land", old.join("\n"));
  await expect.poll(() => namesOf(page)).toEqual(["Pt.1"]);

  // The same head, stored from left to right and from the front to the back.
  const turned = await page.evaluate(async (template) => {
    // Loading with "LPS" turns the voxels around. The editor has to turn the points that it holds
    // as well, or they would mark other places in the head.
    const viewer = document.querySelector("qivweb-orthogonalviewer")!;
    const image = new globalThis.qivaraweb.QivWebImage();
    await image.load(template, "LPS");
    viewer.setimage(image);
    const editor = document.querySelector("qivweb-landmarkcontrolelement")!;
    return editor.getPointSets().map(({ points }) => points);
  }, template);
  // Both axes are mirrored about their last voxel, at 180 and 216 mm: [60, 120, 90] becomes [120,
  // 96, 90]. The z axis runs the same way in both orders.
  const turn = ([x, y, z]: number[]) => [180 - x, 216 - y, z];
  expect(turned[0]).toEqual([turn([60, 120, 90]), turn([60, 40, 100])]);
  await controlOf(page, editor, "CurrentSet").locator("select").selectOption("Point Set 2");
  // The file was saved from the RAS image, so its points must be turned while they are loaded into
  // the LPS one.
  await choosePoints(page, "landmarks.ljson", text);
  await expect.poll(() => namesOf(page)).toEqual(["Point.1", "<b>left</b>.2"]);
  const again = page.waitForEvent("download");
  await press(page, editor, "Save");
  expect(JSON.parse(readFileSync(await (await again).path(), "utf8"))).toMatchObject({
    orientation: "LPS",
    points: [turn([100, 140, 90]), turn([60, 40, 100])],
  });

  await controlOf(page, editor, "CurrentSet").locator("select").selectOption("Point Set 3");
  const state = page.waitForEvent("download");
  await choose(page, "File", "Save Application State");
  const buffer = readFileSync(await (await state).path());
  await page.reload();
  // Wait for the image that the address names, or it would replace that of the state.
  await page.waitForFunction(() => document.querySelector("qivweb-orthogonalviewer")!.getimage());
  await dropFiles(page, [{ name: "monday.qivwebstate", buffer }]);
  await expect.poll(() => namesOf(page)).toEqual(["Pt.1"]);
  // The state holds all sets, not just the one that was current when it was saved.
  await controlOf(page, editor, "CurrentSet").locator("select").selectOption("Point Set 1");
  expect(await namesOf(page)).toEqual(["Point.1", "Point.2"]);
  await page.close();
});

test.each(["RAS", "LPS"])(
  "in a volume a point stands on its own side, also in %s",
  async (order) => {
    const context = await returningUser(browser);
    await context.route(/editor\.html/, async (route) => {
      const answer = await route.fetch();
      const text = await answer.text();
      // The attribute has to be in the page before its scripts run, so it is added to the HTML on
      // its way to the browser.
      const body = text.replace('id="viewer"', 'id="viewer" qiv-volumerendering="1"');
      await route.fulfill({ response: answer, body });
    });
    const page = await openPage(context, "editor.html");
    // Only a block at the patient's right, which a point marks, is bright.
    await page.evaluate((order) => {
      const image = new globalThis.qivaraweb.QivWebImage();
      image.createImage({ type: "uchar", dimensions: [30, 30, 30], orientation: order as "RAS" });
      // Along the first axis RAS counts towards the patient's right and LPS away from it: voxel 26
      // of 30 in one order is voxel 29 - 26 = 3 in the other.
      const right = order === "RAS" ? 26 : 3;
      // Counts through a cube of 7 voxels a side by reading n as three digits in base 7. For RAS,
      // n = 0 gives the voxel [23, 12, 12] and n = 342 gives [29, 18, 18].
      for (let n = 0; n < 7 ** 3; n++) {
        const offsets = [n % 7, Math.floor(n / 7) % 7, Math.floor(n / 49)];
        const [i, j, k] = offsets.map((offset, axis) => offset - 3 + (axis === 0 ? right : 15));
        image.voxels[i + 30 * (j + 30 * k)] = 200;
      }
      const viewer = document.querySelector("qivweb-orthogonalviewer")!;
      viewer.setimage(image);
      // The point shares its first two coordinates with the middle of the block but lies higher,
      // so marker and block should appear one above the other.
      const points = [[right, 15, 26]];
      const set = { qivformat: "Landmarks", points, names: ["right"], color: "#ff0000", size: 4 };
      document
        .querySelector("qivweb-landmarkcontrolelement")!
        .setElementState({ sets: [JSON.stringify(set)] });
      viewer.setShow3DImage(true);
      viewer.setRenderMode(7);
    }, order);

    // Look at the upper half of the image, where nothing else is as bright.
    const clip = { x: 665, y: 180, width: 430, height: 300 };
    // The mean column of the pixels that match. Without a match this is 0 / 0, and NaN is not
    // greater than 0, so the poll below goes on until the marker has been drawn.
    const columnOf = async (isit: (red: number, green: number) => boolean) => {
      const colors = await colorsIn(page, clip);
      const columns = colors.flatMap(([r, g], i) => (isit(r, g) ? [i % clip.width] : []));
      return columns.reduce((sum, column) => sum + column, 0) / columns.length;
    };
    const isRed = (red: number, green: number) => red > 200 && green < 50;
    await expect.poll(() => columnOf(isRed)).toBeGreaterThan(0);
    const block = await columnOf((red, green) => red > 150 && green > 150);
    // A marker on the wrong side would be much farther than 20 pixels from the block.
    expect(Math.abs((await columnOf(isRed)) - block)).toBeLessThan(20);
    await page.close();
  },
);
