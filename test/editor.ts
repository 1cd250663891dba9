import type { BrowserContext, Page } from "playwright-core";
import { moduleUrl } from "./browser.js";
import { openImages } from "./dock.js";
import type * as viewpixels from "./pages/viewpixels.js";

/** Opens the image editor with an image. */
export function openEditor(user: BrowserContext, image: string): Promise<Page> {
  return openImages(user, `editor.html?image=${image}`);
}

type Voxel = [i: number, j: number, k: number];

/** Place in the window where the view of a plane shows the middle of a voxel, in pixels. */
export function placeOf(page: Page, plane: 0 | 1 | 2, voxel: Voxel): Promise<[number, number]> {
  const script = moduleUrl("test/pages/viewpixels.ts");
  return page.evaluate(
    async ({ script, plane, voxel }) => {
      const { pixelOf } = (await import(/* @vite-ignore */ script)) as typeof viewpixels;
      const viewer = document.querySelector("qivweb-orthogonalviewer")!;
      const spacing = viewer.getimage()!.getSpacing();
      const place = voxel.map((index, axis) => index * spacing[axis]) as Voxel;
      const [x, y] = pixelOf(viewer.scenes.views[plane]!, place);
      const { left, top } = viewer
        .getLayoutController()!
        .renderer.domElement.getBoundingClientRect();
      return [left + x, top + y] as [number, number];
    },
    { script, plane, voxel },
  );
}

/** Draws with the mouse from voxel to voxel. */
export async function drag(page: Page, plane: 0 | 1 | 2, voxels: Voxel[]): Promise<void> {
  for (const [n, voxel] of voxels.entries()) {
    await page.mouse.move(...(await placeOf(page, plane, voxel)));
    if (n === 0) await page.mouse.down();
  }
  await page.mouse.up();
}

interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** Red, green and blue of each pixel in a part of the window, as people see it, row by row. */
export async function colorsIn(page: Page, clip: Box): Promise<number[][]> {
  const picture = (await page.screenshot({ clip })).toString("base64");
  const bytes = await page.evaluate(async (picture) => {
    const image = new Image();
    image.src = `data:image/png;base64,${picture}`;
    await image.decode();
    const { width, height } = image;
    const canvas = Object.assign(document.createElement("canvas"), { width, height });
    const context = canvas.getContext("2d")!;
    context.drawImage(image, 0, 0);
    return [...context.getImageData(0, 0, width, height).data];
  }, picture);
  return Array.from({ length: bytes.length / 4 }, (_, i) => bytes.slice(4 * i, 4 * i + 3));
}

export async function colorAt(page: Page, [x, y]: [number, number]): Promise<number[]> {
  const clip = { x: Math.floor(x), y: Math.floor(y), width: 1, height: 1 };
  return (await colorsIn(page, clip))[0];
}

/** Number of voxels that have each label of the objectmap. */
export function labelsOf(page: Page): Promise<Record<number, number>> {
  return page.evaluate(() => {
    const counts: Record<number, number> = {};
    const overlay = document.querySelector("qivweb-orthogonalviewer")!.getobjectmap();
    for (const label of overlay?.voxels ?? []) {
      if (label !== 0) counts[label] = (counts[label] ?? 0) + 1;
    }
    return counts;
  });
}
