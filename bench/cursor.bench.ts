/*
 * Times 40 cursor moves through a large image with an overlay, and fails if the median is above 16
 * ms. The viewer comes from a test page, whose renderer is replaced so that no drawing is timed.
 * Each time covers the update of the scene and the frame after it.
 */
import type { Object3D, Scene } from "three";
import { expect, test } from "vitest";
import { launchBrowser, moduleUrl, openPage } from "../test/browser.js";
import type { ViewerPage } from "../test/pages/orthogonal.js";

declare const viewerpage: ViewerPage;

test("a cursor that moves through 512³ voxels of 16 bits with an overlay", async () => {
  const browser = await launchBrowser();
  const { page } = await openPage(browser, moduleUrl("test/pages/orthogonal.html"));
  await page.waitForFunction(() => "viewerpage" in globalThis);
  const times = await page.evaluate(() => {
    const { viewers, layout, makeImage } = viewerpage;
    const [viewer] = viewers;
    const dimensions = [512, 512, 512];
    const image = makeImage(dimensions);
    const overlay = makeImage(dimensions, [1, 1, 1], "uchar");
    for (const { voxels } of [image, overlay]) {
      // The values stay below 250, so they fit the bytes of the overlay as well as the 16 bits of
      // the image.
      for (let i = 0; i < voxels.length; i++) voxels[i] = (i * 7919) % 250;
    }
    viewer.setimage(image);
    viewer.setobjectmap(overlay, true);
    viewer.setRenderMode(4);

    // All that a frame does but what the graphics processor does for it.
    const { renderer } = layout;
    renderer.render = (scene) => {
      const prepare = (object: Object3D) => {
        const { onBeforeRender } = object as { onBeforeRender: (...shown: unknown[]) => void };
        // The hook was taken off its object, so `call` has to pass the object as `this`.
        onBeforeRender.call(object, renderer, scene);
      };
      (scene as Scene).traverseVisible(prepare);
    };
    return Array.from({ length: 40 }, (_, i) => {
      const start = performance.now();
      // All three coordinates change in each move. The last one, with i = 39, goes to [295, 344,
      // 393], which is still inside the image.
      viewer.updatescene([100 + 5 * i, 110 + 6 * i, 120 + 7 * i], 2, 1);
      viewer.renderloop();
      return performance.now() - start;
    });
  });
  await browser.close();
  // The slice of the 40 sorted times starts at index 20, so this is the upper of the two middle
  // ones.
  const [median] = times.sort((a, b) => a - b).slice(times.length / 2);
  console.log(
    `${median.toFixed(1).padStart(8)} ms     a cursor move in 512³ 16-bit with an overlay`,
  );
  expect(median).toBeLessThanOrEqual(16);
});
