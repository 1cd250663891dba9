/*
 * Paints with a large brush in the editor and reports the time of one stroke, from the mouse event
 * to the end of `renderloop`. The small image that opens the editor is replaced by a synthetic one
 * of 512³ voxels, then the brush is set up and mouse events are sent from inside the page. The
 * drawing itself is skipped. All tests here would share one browser, so a test closes just its own
 * user.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Browser } from "playwright-core";
import { returningUser } from "../test/applications.js";
import { launchBrowser } from "../test/browser.js";
import { panelOf } from "../test/dock.js";
import { labelsOf, openEditor, placeOf } from "../test/editor.js";
import { tellIfSlow } from "./measure.js";
import { prepareMeasuring } from "./pages.js";

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());

const size = 512;

test("a large brush paints in a large image", async () => {
  const user = await returningUser(browser);
  const page = await openEditor(user, "images/MNI_T1_2mm_stripped_ras.nii.gz");
  await prepareMeasuring(page);
  await page.evaluate((size) => {
    const image = new globalThis.qivaraweb.QivWebImage();
    image.createImage({ type: "short", dimensions: [size, size, size] });
    const { voxels } = image;
    for (let i = 0; i < voxels.length; i++) voxels[i] = (i * 7919) % 1000;
    document.querySelector("qivweb-orthogonalviewer")!.setimage(image);
  }, size);
  // Painting must wait until the viewer has an object map of the new size. Before that, it can
  // still give none or the one of the first image.
  await page.waitForFunction(
    (size) =>
      document.querySelector("qivweb-orthogonalviewer")!.getobjectmap()?.getDimensions()[0] ===
      size,
    size,
  );
  const panel = panelOf(page, "Paint Tool");
  for (const name of ["Enable", "3D Brush"]) await panel.getByLabel(name).check();
  const brushsize = panel.locator(".lil-controller", { hasText: "Brush Size" }).locator("input");
  await brushsize.fill("21");
  await brushsize.press("Enter");

  // The strokes lie between voxels 60 and 452. A 25th of that way is about 15.7 voxels, less than
  // the brush is wide, so neighbouring strokes overlap without gaps.
  const margin = 60;
  const corners = [
    await placeOf(page, 2, [margin, margin, size / 2]),
    await placeOf(page, 2, [size - margin, size - margin, size / 2]),
  ];
  const { milliseconds } = await page.evaluate(
    ({ corners: [[x0, y0], [x1, y1]], size }) => {
      const viewer = document.querySelector("qivweb-orthogonalviewer")!;
      const { renderer } = viewer.getLayoutController()!;
      skipDrawing(renderer);
      const send = (type: string, target: EventTarget, clientX: number, clientY: number) =>
        target.dispatchEvent(new MouseEvent(type, { bubbles: true, buttons: 1, clientX, clientY }));
      // The brush goes up and down in columns, so that each stroke finds unpainted voxels.
      const [columns, rows] = [25, 25];
      // The count goes on through the warm-up and all rounds, so a new run continues the path
      // instead of painting the same place again.
      let step = 0;
      send("mousedown", renderer.domElement, x0, y0);
      return measure(`paint with 21³ voxels in ${size}³ short`, 6 * 4 * size ** 2, () => {
        step++;
        const column = Math.floor(step / rows) % columns;
        // Odd columns run backwards, so the brush never jumps between columns: step 24 is column
        // 0, row 24, and step 25 is column 1, also row 24. After 625 steps the path starts again.
        const row = column % 2 ? rows - 1 - (step % rows) : step % rows;
        const x = x0 + ((x1 - x0) * column) / columns;
        send("mousemove", document, x, y0 + ((y1 - y0) * row) / rows);
        viewer.renderloop();
      });
    },
    { corners, size },
  );
  // This proves that the events really painted. Without it, a brush that does nothing would look
  // very fast. The limit is 10 × 9261 = 92,610.
  expect((await labelsOf(page))[1]).toBeGreaterThan(10 * 21 ** 3);
  tellIfSlow("milliseconds for a stroke", milliseconds, 16);
  await user.close();
});
