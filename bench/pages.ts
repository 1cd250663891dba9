import type { Page } from "playwright-core";
import type { WebGLRenderer } from "three";
import { moduleUrl } from "../test/browser.js";
import type * as measuring from "./measure.js";

declare global {
  /** Only defined in pages that `prepareMeasuring` has prepared. */
  var measure: typeof measuring.measure;
  /**
   * Lets a page do everything except the drawing itself. Slices are coloured just before they are
   * drawn, so this still happens.
   */
  var skipDrawing: (renderer: WebGLRenderer) => void;
}

/** Prepares a page for measuring. Its figures are printed here. */
export async function prepareMeasuring(page: Page): Promise<void> {
  page.on("console", (message) => {
    if (message.text().includes(" copies ")) console.log(message.text());
  });
  await page.evaluate(async (address) => {
    const { measure } = (await import(/* @vite-ignore */ address)) as typeof measuring;
    const skipDrawing = (renderer: WebGLRenderer) => {
      renderer.render = (scene, camera) =>
        scene.traverseVisible((object) => {
          const nothing = null as never;
          object.onBeforeRender(renderer, scene as never, camera, nothing, nothing, nothing);
        });
    };
    Object.assign(globalThis, { measure, skipDrawing });
  }, moduleUrl("bench/measure.ts"));
}
