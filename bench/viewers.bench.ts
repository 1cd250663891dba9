/*
 * Measures inside a browser page how long the viewers take to follow a cursor and to change their
 * colours. One browser serves both tests, and each test opens a page of its own, which is prepared
 * before anything is measured there. The functions given to `page.evaluate` run in that page and
 * work with its viewers.
 */
import type { Browser, Page } from "playwright-core";
import { afterAll, beforeAll, test } from "vitest";
import { launchBrowser, openPage } from "../test/browser.js";
import type { MosaicPage } from "../test/pages/mosaic.js";
import type { ViewerPage } from "../test/pages/orthogonal.js";
import { tellIfSlow } from "./measure.js";
import { prepareMeasuring } from "./pages.js";

/**
 * Declared for the types only. These objects live in the pages, `viewerPage` in the orthogonal one
 * and `mosaicPage` in the other, so only code inside `page.evaluate` can use them.
 */
declare const mosaicPage: MosaicPage;
declare const viewerPage: ViewerPage;

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());

async function openMeasuringPage(name: string): Promise<Page> {
  const page = await openPage(browser, `test/pages/${name}.html`);
  await prepareMeasuring(page);
  return page;
}

test("a cursor moves through a large image with an overlay", async () => {
  const page = await openMeasuringPage("orthogonal");
  const { milliseconds } = await page.evaluate(() => {
    const { viewers, layout, QivWebImage } = viewerPage;
    const [viewer] = viewers;
    const size = 512;
    const [image, overlay] = [0, -500].map((lowest) => {
      const made = new QivWebImage();
      made.createImage({ type: "short", dimensions: [size, size, size] });
      const { voxels } = made;
      for (let i = 0; i < voxels.length; i++) voxels[i] = ((i * 7919) % 1000) + lowest;
      return made;
    });
    viewer.setimage(image);
    viewer.setobjectmap(overlay);
    skipDrawing(layout.renderer);
    let step = 0;
    return measure(`move the cursor in ${size}³ short with an overlay`, 6 * 4 * size ** 2, () => {
      step = (step + 1) % 30;
      // All three coordinates change with each step, so no plane can keep its slice. Step 1 gives
      // (109, 391, 127) and step 29 (361, 139, 323), still inside the 512 voxels.
      viewer.setcoordinates([100 + 9 * step, 400 - 9 * step, 120 + 7 * step]);
      viewer.renderloop();
    });
  });
  tellIfSlow("milliseconds for a cursor move", milliseconds, 16);
  await page.close();
});

test("a mosaic of 64 slices takes other colours", async () => {
  const page = await openMeasuringPage("mosaic");
  await page.evaluate(async () => {
    const { mosaic, layout, loadImage } = mosaicPage;
    const image = await loadImage("MNI_T1_1mm_stripped_ras.nii.gz");
    mosaic.setimage(image);
    mosaic.setobjectmap(await loadImage("velmor_broadmann_ras.nii.gz"));
    mosaic.updateviewports(8, 8);
    mosaic.setslices(20, 2, 0);
    skipDrawing(layout.renderer);
    const [width, height] = image.getDimensions();
    const controller = mosaic.getColormapController()!;
    let maxintensity = 100;
    // 64 slices, each with its overlay, make 128 pictures of four bytes a pixel.
    return measure("colour 64 slices and their overlays", 128 * 4 * width * height, () => {
      // The value grows with each run, 100, 101 and so on, so that no run asks for the colours of
      // the one before.
      controller.setElementState({ maxintensity: maxintensity++ });
      controller.updateTransferFunctions(true);
      mosaic.renderloop();
    });
  });
  await page.close();
});
