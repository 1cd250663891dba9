/*
 * Measures where a page shows things and how much is painted there. It takes a screenshot, hands
 * it back to the page, finds the boxes of the named things and compares the pixels inside each
 * box. The page should be at rest when this is called, because the boxes are measured after the
 * picture was taken.
 */
import type { Page } from "playwright-core";

export interface Place {
  /** Distance from the window's edges in pixels. */
  left: number;
  top: number;
  width: number;
  height: number;
  /** Fraction of the place whose colour differs from its most common one. */
  painted: number;
}

/**
 * Finds where the page shows things. A name is "slices", "brain in 3D", "circle" or "mosaic" for
 * what its viewers draw, or else a selector of elements.
 */
export async function placesOf<Name extends string>(
  page: Page,
  ...names: Name[]
): Promise<Record<Name, Place[]>> {
  // Arguments of `evaluate` are serialised, so the picture travels as base64 text.
  const picture = (await page.screenshot()).toString("base64");
  return page.evaluate(
    async ({ picture, names }) => {
      const shown = <Kind extends keyof HTMLElementTagNameMap>(tag: Kind) =>
        [...document.querySelectorAll(tag)].filter((element) => element.checkVisibility());
      const canvasOf = (viewer: { getLayoutController(): { canvas: HTMLElement } | null }) =>
        viewer.getLayoutController()!.canvas;
      const views = () =>
        [...document.querySelectorAll("qivweb-orthogonalviewer")]
          .filter((viewer) => canvasOf(viewer).checkVisibility())
          .map((viewer) => {
            const { left, top, width, height } = canvasOf(viewer).getBoundingClientRect();
            return viewer.getPlacedViewports().map(({ x0, x1, y0, y1 }) => {
              // Viewports count from below and the window from above: with y1 at 0.75 on a canvas
              // 400 pixels high, the box starts 100 pixels below the canvas's top.
              const [x, y] = [left + x0 * width, top + (1 - y1) * height];
              return new DOMRect(x, y, (x1 - x0) * width, (y1 - y0) * height);
            });
          });
      const drawn: Record<string, () => DOMRect[]> = {
        slices: () => views().flatMap((boxes) => boxes.slice(0, 3)),
        "brain in 3D": () => views().map((boxes) => boxes[3]),
        mosaic: () =>
          [...document.querySelectorAll("qivweb-mosaicviewer")].map((viewer) =>
            canvasOf(viewer).getBoundingClientRect(),
          ),
        circle: () =>
          shown("qivweb-viewerlayoutelement").map(({ canvas }) => {
            const { left, top, width, height } = canvas.getBoundingClientRect();
            return new DOMRect(left + 0.1 * width, top + 0.1 * height, 0.15 * width, 0.5 * height);
          }),
      };
      // Names that are not in `drawn` are used as selectors. Hidden elements are found as well and
      // have a box of size 0.
      const find = (name: string) =>
        drawn[name]?.() ??
        [...document.querySelectorAll(name)].map((element) => element.getBoundingClientRect());

      const image = await createImageBitmap(
        await (await fetch(`data:image/png;base64,${picture}`)).blob(),
      );
      const context = new OffscreenCanvas(image.width, image.height).getContext("2d")!;
      // Boxes are in CSS pixels, so they fit the picture only at a device scale factor of 1.
      context.drawImage(image, 0, 0);
      const look = ({ left, top, width, height }: DOMRect) => {
        // `getImageData` throws for a width or height of 0, so empty boxes are read as one pixel.
        const { data } = context.getImageData(left, top, Math.max(width, 1), Math.max(height, 1));
        const counts = new Map<number, number>();
        // Each pixel's four bytes are read as one number, which serves as the key for counting its
        // colour.
        for (const color of new Uint32Array(data.buffer)) {
          counts.set(color, (counts.get(color) ?? 0) + 1);
        }
        // `data.length` counts bytes, four per pixel: if 75 of 100 pixels share a colour, 1 - 300
        // / 400 gives 0.25.
        const painted = 1 - (4 * Math.max(...counts.values())) / data.length;
        return { left, top, width, height, painted };
      };
      const places = names.map((name) => [name, find(name).map(look)]);
      return Object.fromEntries(places) as Record<Name, Place[]>;
    },
    { picture, names },
  );
}
