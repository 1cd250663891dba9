/*
 * Checks two kinds of work on series of 400 frames. Motion correction runs inside a browser page
 * and must be precise as well as quick. Connectivity preprocessing runs in the test's own process
 * on made-up images. The two tests share no state.
 */
import { expect, test } from "vitest";
import { QivWebImage } from "../src/dataobjects/qivweb_image.js";
import { getModule } from "../src/modules/moduleindex.js";
import { launchBrowser, moduleUrl, openPage } from "../test/browser.js";
import { measure, tellIfSlow } from "./measure.js";
import type * as movingSeries from "./movingseries.js";

test("a page corrects the motion of a series", async () => {
  const browser = await launchBrowser();
  try {
    const page = await openPage(browser);
    const frames = 400;
    // The function runs in the page and sees none of the variables here, so the address and the
    // number of frames go along as arguments.
    const { seconds, longestPause, error, cores } = await page.evaluate(
      async ([address, frames]) => {
        const { correctMovingSeries } = (await import(address)) as typeof movingSeries;
        return correctMovingSeries(frames);
      },
      [moduleUrl("bench/movingseries.ts"), frames] as const,
    );
    console.log(
      `${error.toFixed(3).padStart(8)} mm left  motion in ${frames} frames (${seconds.toFixed(1)} s on ${cores} cores; the page paused for ${longestPause.toFixed(0)} ms at most)`,
    );
    // The time limit below depends on the cores: 3 + 120 / 8 = 18 seconds with 8, 33 with 4.
    expect(error).toBeLessThan(0.05);
    // In this test each worker loads its program as hundreds of single files, unlike on a built
    // page.
    tellIfSlow("seconds for motion correction", seconds, 3 + (15 * 8) / cores);
  } finally {
    await browser.close();
  }
});

test("connectivity preprocessing of a series", async () => {
  const dimensions = [64, 64, 36];
  const [input, parcellation] = [400, 1].map((numframes) => {
    const image = new QivWebImage();
    image.createImage({ type: "float", dimensions, numframes });
    return image;
  });
  input.voxels.forEach((_, n, voxels) => (voxels[n] = 500 + ((n * 7919) % 100)));
  // A frame has 147,456 voxels, so the labels run from 0 to 268, with 550 voxels for each but the
  // last, which gets 56.
  parcellation.voxels.forEach((_, n, voxels) => (voxels[n] = Math.floor(n / 550) % 269));
  const name = "connectivity preprocessing, 268 regions, 64² × 36 × 400";
  const { milliseconds } = await measure(name, input.voxels.byteLength, () =>
    getModule("functionalConnectivityPreprocessing")!.execute({ input, parcellation }),
  );
  tellIfSlow("milliseconds for connectivity", milliseconds, 3000);
});
