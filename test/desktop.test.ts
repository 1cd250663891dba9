import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import type { Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import { alertOf } from "./applications.js";
import { buildApplication, Desktop } from "./desktop/desktop.js";
import { choose } from "./gallery.js";

let application: string;
let folder: string;
let desktop: Desktop;
beforeAll(async () => {
  application = await buildApplication();
});
beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), "scans-"));
});
afterAll(() => fs.rmSync(application, { recursive: true }));
afterEach(async () => {
  await desktop.close();
  fs.rmSync(folder, { recursive: true });
});

function widths(page: Page): Promise<(number | undefined)[]> {
  return page.evaluate(() =>
    [...document.querySelectorAll("qivweb-orthogonalviewer")].map(
      (viewer) => viewer.getimage()?.getDimensions()[0],
    ),
  );
}

test("files of the command line are shown, and saved over the old ones and beside them", async () => {
  for (const [name, template] of [
    ["one.nii.gz", "1mm"],
    ["two.nii.gz", "2mm"],
  ]) {
    const source = path.join(application, `images/MNI_T1_${template}_stripped_ras.nii.gz`);
    fs.copyFileSync(source, path.join(folder, name));
  }
  const words = ["dualviewer", "one.nii.gz", "two.nii.gz"];
  desktop = await Desktop.start({ application, words, workingfolder: folder });
  const page = await desktop.page(0);
  await page.getByRole("button", { name: "Do not show this next time" }).click();
  await expect.poll(() => widths(page)).toEqual([181, 91]);

  const asked = desktop.answerDialog(path.join(folder, "beside.nii.gz"));
  await choose(page, "Image2", "Save Image");
  expect(await asked).toMatchObject({
    title: "Save Image",
    filename: path.join(folder, "two.nii.gz"),
  });
  await alertOf(page, "info").filter({ hasText: "beside.nii.gz" }).waitFor();
  expect(fs.readdirSync(folder).sort()).toEqual(["beside.nii.gz", "one.nii.gz", "two.nii.gz"]);
  expect(desktop.errors).toEqual([]);
});
