/**
 * Takes the pictures of the applications for the launcher from their running pages:
 *
 *     node tools/makepictures.mjs [NAME OF A PAGE ...]
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { root } from "./install.mjs";
import { openPages } from "./runningpages.mjs";

const brain = "images/MNI_T1_1mm_stripped_ras.nii.gz";
const head = "images/mean_reg2mean.nii.gz";
const areas = "images/velmor_broadmann_ras.nii.gz";

/** The parameters with which each page is opened. Some pages also need a click or two. */
const pages = {
  viewer: `image=${head}`,
  editor: `image=${head}&overlay=images/AAL_1mm_ras.nii.gz`,
  overlayviewer: "load=images/viewer.qivwebstate",
  dualviewer: `image=${head}&overlay=${areas}&image2=${brain}`,
  paravision: `image=${head}&image2=${brain}`,
  connviewer: "",
  mni2tal: "",
};

/** The steps that a user would take on some pages. */
const steps = {
  async connviewer(page) {
    await page.evaluate(() =>
      document
        .querySelector("qivweb-connectivitycontrolelement")
        .loadsamplematrices(["images/pos_mat.txt", "images/neg_mat.txt"]),
    );
    await page.getByRole("button", { name: "Create Lines" }).click();
  },
};

const { address, browser, close } = await openPages();
// The pictures have half the size of a window, so that the whole page can be recognised.
const context = await browser.newContext({
  viewport: { width: 1280, height: 800 },
  deviceScaleFactor: 0.625,
});
const names = process.argv.length > 2 ? process.argv.slice(2) : Object.keys(pages);
for (const name of names) {
  const page = await context.newPage();
  await page.goto(`${address}${name}.html?${pages[name]}`);
  await page.waitForTimeout(12_000);
  for (let dialogs = 0; dialogs < 3; dialogs++) {
    await page.keyboard.press("Escape");
    await page.waitForTimeout(500);
  }
  await steps[name]?.(page);
  await page.waitForTimeout(9000);
  writeFileSync(join(root, `src/images/${name}.png`), await page.screenshot());
  await page.close();
}
await close();
