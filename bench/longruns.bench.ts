/** Measures the cost of long runs: the memory of a script, and how long a page is blocked. */
import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, expect, test } from "vitest";
import { QivWebImage } from "../src/dataobjects/qivweb_image.js";
import { alertOf, chooseFile, returningUser } from "../test/applications.js";
import { launchBrowser } from "../test/browser.js";
import { openImages, press } from "../test/dock.js";
import { choose } from "../test/gallery.js";

/**
 * The folder holds the run and the saved state, which the page test writes and then opens again.
 */
const folder = mkdtempSync(join(tmpdir(), "qivbench"));
afterAll(() => rmSync(folder, { recursive: true }));

const print = (value: string, text: string) => console.log(`${value.padStart(8)} ${text}`);

test("memory in which a script smooths a run", () => {
  const script = resolve(import.meta.dirname, "smoothrun.mjs");
  // The script has a process of its own, so the memory of this test runner doesn't count. It
  // prints a pair of numbers as JSON: the size of the run and the memory used. If it fails,
  // `execFileSync` throws.
  const [run, used] = JSON.parse(
    execFileSync(process.execPath, [script], { encoding: "utf8" }),
  ) as [number, number];
  print((used / run).toFixed(1), `times the size of a run of ${run} MB, to smooth it`);
  // This only checks that the figure is plausible. The memory has no upper limit here.
  expect(used).toBeGreaterThan(run);
});

/** The longest time in milliseconds for which the page is blocked during `act`. */
async function longestHold(page: Page, act: () => Promise<unknown>): Promise<number> {
  // A timer is due every 5 ms, but can't fire while the page is blocked, so the longest gap
  // between two ticks shows the longest block. Ticks at 0, 5 and 130 ms give 125. A page that is
  // never blocked still gives about 5.
  await page.evaluate(() => {
    const state = { last: performance.now(), longest: 0 };
    const watch = setInterval(() => {
      const now = performance.now();
      state.longest = Math.max(state.longest, now - state.last);
      state.last = now;
    }, 5);
    // The watch has to outlive this call, so its end is left as a global function. It stops the
    // timer and returns the longest gap.
    Object.assign(globalThis, { endWatch: () => (clearInterval(watch), state.longest) });
  });
  await act();
  return page.evaluate(() => (globalThis as unknown as { endWatch(): number }).endWatch());
}

test("a page lives while it works on a run", async () => {
  const run = new QivWebImage();
  // 100 × 100 × 60 voxels in 73 frames of 2 bytes each are 87.6 million bytes, the 88 MB in the
  // printed text.
  run.createImage({ type: "short", dimensions: [100, 100, 60], numframes: 73, spacing: [2, 2, 2] });
  let noise = 1;
  run.voxels.forEach((_, i, voxels) => {
    noise = (noise * 48271) % 2147483647;
    // Columns 16 to 84 get a signal from 800 to 889, the rest a faint noise from 0 to 8.
    voxels[i] = Math.abs((i % 100) - 50) < 35 ? 800 + (noise % 90) : noise % 9;
  });
  const path = join(folder, "run.nii.gz");
  await run.save(path);

  const browser = await launchBrowser();
  const user = await returningUser(browser);
  const page = await openImages(user, "viewer.html?image=images/MNI_T1_2mm_stripped_ras.nii.gz");
  // The work of a page at its start is not measured.
  await page.waitForLoadState("networkidle");
  const told = (text: string) => alertOf(page, "info").filter({ hasText: text }).waitFor();
  const state = join(folder, "run.qivwebstate");
  // The order matters, as each act builds on those before: smoothing needs the opened run, and
  // loading reads the state file that saving wrote. Each act ends only when the page shows its
  // result or the download is stored, so the watch covers all its work.
  const acts: Record<string, () => Promise<unknown>> = {
    opens: async () => {
      await chooseFile(page, "File", "Load Image", path);
      await told("Image loaded from run.nii.gz");
    },
    smooths: async () => {
      await choose(page, "Image Processing", "Smooth Image");
      await press(page, "Smooth Image", "Smooth");
      await page.getByText("run__sm.nii.gz").waitFor();
    },
    saves: async () => {
      // The wait starts before the click, or a quick download could be missed.
      const saved = page.waitForEvent("download");
      await choose(page, "File", "Save Application State");
      await (await saved).saveAs(state);
    },
    loads: async () => {
      await chooseFile(page, "File", "Load Application State", state);
      await told("Application state loaded from");
    },
  };
  for (const [name, act] of Object.entries(acts)) {
    const hold = await longestHold(page, act);
    print(hold.toFixed(0), `ms at most a page stands still while it ${name} a run of 88 MB`);
    expect(hold).toBeGreaterThan(0);
  }
  await browser.close();
});
