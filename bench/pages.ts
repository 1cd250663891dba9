import type { Page } from "playwright-core";
import type { WebGLRenderer } from "three";
import { moduleUrl } from "../test/browser.js";
import type * as measuring from "./measure.js";

declare global {
  /** In pages that `prepareMeasuring` has prepared. */
  var measure: typeof measuring.measure;
  /** Lets a page do everything but drawing: pictures are coloured when they are about to be drawn. */
  var skipDrawing: (renderer: WebGLRenderer) => void;
}

/** What the page measures is printed as if it were measured here. */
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
