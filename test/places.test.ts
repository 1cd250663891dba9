import { readFileSync } from "node:fs";
import type { Browser } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Vec3 } from "../src/core/types.js";
import { launchBrowser, moduleUrl, openPage } from "./browser.js";
import { openViewer } from "./orthogonalpage.js";
import type { MosaicPage } from "./pages/mosaic.js";
import type { ViewerPage } from "./pages/orthogonal.js";

declare const viewerpage: ViewerPage;
declare const mosaicpage: MosaicPage;

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());

/** One head with marks on nose, left ear and crown, in five files; NiBabel says at which voxels. */
const heads = JSON.parse(readFileSync("test/fixtures/heads/voxels.json", "utf8")) as Record<
  string,
  Record<string, Vec3>
>;
const names = Object.keys(heads);
const urlOf = (name: string) => moduleUrl(`test/fixtures/heads/${name}.nii.gz`);

/** Half of the largest voxels. */
const tolerance = 2.5;

test("marks of an overlay show where the headers put them, however both images are stored", async () => {
  const { page, errors } = await openViewer(browser, "dual");
  const overlays = names.map((name) => [name, urlOf(name)] as const);
  for (const name of names) {
    const distances = await page.evaluate(
      async ({ url, marks, overlays }) => {
        const { layout, viewers, QivWebImage, distanceToSpot } = viewerpage;
        const load = async (address: string) => {
          const image = new QivWebImage();
          await image.load(address, "None");
          return image;
        };
        const [viewer, linked] = viewers;
        const image = await load(url);
        const size = image.getSpacing();
        const found: [string, number | null][] = [];
        const show = (overlay: typeof image) => {
          viewer.setobjectmap(overlay, false, "Red");
          const controller = viewer.getColormapController()!;
          controller.setElementState({ minth: 100, maxth: 250, opacity: 1 });
          controller.updateTransferFunctions(true);
        };
        const look = (what: string) => {
          for (const [mark, voxel] of Object.entries(marks)) {
            viewer.setcoordinates(voxel);
            for (const plane of [0, 1, 2]) {
              viewer.setRenderMode(1 + image.getOrientation().invaxis[plane]);
              viewer.renderloop();
              const place = voxel.map((index, axis) => index * size[axis]) as Vec3;
              const distance = distanceToSpot(layout.renderer, viewer.scenes.views[plane]!, place);
              found.push([`${what}, ${mark} in plane ${plane}`, distance]);
            }
          }
        };
        viewer.internal.showdecorations = false;
        viewer.setimage(image);
        for (const [other, address] of overlays) {
          const overlay = await load(address);
          show(overlay);
          look(other);
          // The second viewer's cursor goes with the first.
          linked.setimage(overlay);
          for (const [mark, voxel] of Object.entries(marks)) {
            viewer.setcoordinates(voxel);
            const value = overlay.getVoxel([...linked.getViewerCrossHairs()]);
            const isright = value === { nose: 250, leftear: 200, crown: 150 }[mark];
            found.push([`cursor of ${other} on ${mark}`, isright ? 0 : null]);
          }
        }
        const state = JSON.parse(JSON.stringify(viewer.getElementState(true))) as object;
        viewer.setimage(viewerpage.makeImage([9, 9, 9]));
        viewer.setElementState(state);
        look("after restoring");
        return found;
      },
      { url: urlOf(name), marks: heads[name], overlays },
    );
    const misplaced = distances.filter(([, distance]) => !(distance! < tolerance));
    expect(misplaced, name).toEqual([]);
    expect(distances.length).toBe(5 * 12 + 9);
  }
  expect(errors).toEqual([]);
  await page.close();
});

test.each([
  { image: "ras", overlay: "sagittal", cursor: [10, 26, 20], text: "Ovr: (26,19,9)=60" },
  { image: "lps", overlay: "coronal", cursor: [20, 12, 16], text: "Ovr: (19,20,16)=60" },
  { image: "sagittal", overlay: "lps", cursor: [25, 20, 12], text: "Ovr: (19,14,17)=60" },
  { image: "ras", overlay: "sagittal", cursor: [0, 0, 0], text: "Img (0,0,0) =0" },
])("below $image the read-out names the voxel of $overlay that NiBabel finds", async (place) => {
  const { page } = await openViewer(browser);
  const text = await page.evaluate(
    async ({ urls, cursor }) => {
      const { layout, viewers, QivWebImage } = viewerpage;
      const images = urls.map(() => new QivWebImage());
      for (const [i, image] of images.entries()) await image.load(urls[i], "None");
      const written: string[] = [];
      layout.context.fillText = (text) => written.push(text);
      viewers[0].setimage(images[0]);
      viewers[0].setobjectmap(images[1]);
      viewers[0].setcoordinates(cursor);
      return written.filter((line) => line.includes("Img")).at(-1)!;
    },
    { urls: [place.image, place.overlay].map(urlOf), cursor: place.cursor },
  );
  expect(text.endsWith(place.text)).toBe(true);
  await page.close();
});

test("a mosaic has marks where slices have them", async () => {
  const { page, errors } = await openPage(browser, moduleUrl("test/pages/mosaic.html"));
  await page.waitForFunction(() => "mosaicpage" in globalThis);
  const overlays = names.map((name) => [name, urlOf(name)] as const);
  const distances = await page.evaluate(
    async ({ url, marks, overlays }) => {
      const { layout, mosaic, QivWebImage, distanceToSpot } = mosaicpage;
      const load = async (address: string) => {
        const image = new QivWebImage();
        await image.load(address, "None");
        return image;
      };
      const image = await load(url);
      const size = image.getSpacing();
      const found: [string, number | null][] = [];
      mosaic.setimage(image);
      mosaic.internal.showdecorations = false;
      for (const [other, address] of overlays) {
        mosaic.setobjectmap(await load(address), false, "Red");
        const controller = mosaic.getColormapController()!;
        for (const plane of [0, 1, 2] as const) {
          mosaic.setimageplane(plane);
          mosaic.updateviewports(2, 2);
          controller.copyElementState({ funcmode: "Red", minth: 100, maxth: 250, opacity: 1 });
          controller.updateTransferFunctions(true);
          for (const [mark, voxel] of Object.entries(marks)) {
            // The mark's slice is the last of four.
            mosaic.setslices(Math.round(voxel[plane]) - 3, 1, 0);
            mosaic.renderloop();
            const place = voxel.map((index, axis) => index * size[axis]) as Vec3;
            const distance = distanceToSpot(layout.renderer, mosaic.scenes.views[3]!, place);
            found.push([`${other}, ${mark} in plane ${plane}`, distance]);
          }
        }
      }
      return found;
    },
    { url: urlOf("coronal"), marks: heads.coronal, overlays },
  );
  expect(distances.filter(([, distance]) => !(distance! < tolerance))).toEqual([]);
  expect(distances.length).toBe(45);
  expect(errors).toEqual([]);
  await page.close();
});
