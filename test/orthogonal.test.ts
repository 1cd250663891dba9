import type { Browser, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { launchBrowser, moduleUrl, openPage } from "./browser.js";
import type { ViewerPage } from "./pages/orthogonal.js";

declare const viewerpage: ViewerPage;

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());

async function openViewer(
  options = "",
  size?: { width: number; height: number },
): Promise<{ page: Page; errors: string[] }> {
  const address = `${moduleUrl("test/pages/orthogonal.html")}?${options}`;
  const opened = await openPage(browser, address, size);
  await opened.page.waitForFunction(() => "viewerpage" in globalThis);
  return opened;
}

test.each(["RAS", "LPS", "LAS", "RSP", "LIA", "ASL"])(
  "the patient's left is on the right and the front on top, also when stored as %s",
  async (name) => {
    const { page, errors } = await openViewer();
    const seen = await page.evaluate((stored) => {
      const { layout, viewers, storeOctants, colorsAt } = viewerpage;
      const [viewer] = viewers;
      viewer.setimage(storeOctants(stored));
      const controller = viewer.getColormapController()!;
      controller.setElementState({ interpolate: false, minintensity: 0, maxintensity: 255 });
      controller.updateTransferFunctions(true);
      const letters = (value: number) => {
        const octant = (value - 40) / 25;
        return [octant & 1 ? "R" : "L", octant & 2 ? "A" : "P", octant & 4 ? "S" : "I"];
      };
      const [sagittal, coronal, axial] = [1, 2, 3].map((mode) => {
        viewer.setRenderMode(mode);
        viewer.renderloop();
        const [width, height] = viewer.getViewerDimensions();
        const step = 0.07 * Math.min(width, height);
        // The single view stands in the middle of the canvas, a little above its centre.
        const [x, y] = [0.5 * width, 0.46 * height];
        const corners = [-step, step].flatMap((down) =>
          [-step, step].map((across): [number, number] => [x + across, y + down]),
        );
        return colorsAt(layout.renderer, corners).map(([grey]) => letters(grey));
      });
      return {
        sagittal: sagittal.map(([, a, s]) => a + s).join(" "),
        coronal: coronal.map(([r, , s]) => r + s).join(" "),
        axial: axial.map(([r, a]) => r + a).join(" "),
      };
    }, name);
    expect(seen).toEqual({
      sagittal: "AS PS AI PI",
      coronal: "RS LS RI LI",
      axial: "RA LA RP LP",
    });
    expect(errors).toEqual([]);
    await page.close();
  },
);
