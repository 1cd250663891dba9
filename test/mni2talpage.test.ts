/*
 * Tests the page that converts places between MNI and Talairach coordinates, by its fields, its
 * list of areas, its three views and its batch conversion of files. Every test starts with a newly
 * opened page, which the shared helpers use. A place entered in one way must show up in all the
 * others, so most checks read the fields of a space together with the selected area. The views are
 * also compared with the voxels of the template, which the test loads for itself.
 */
import { readFileSync } from "node:fs";
import type { Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import { QivWebImage } from "../src/dataobjects/qivweb_image.js";
import { alertOf } from "./applications.js";
import { openPage, startBrowser } from "./browser.js";

const browser = await startBrowser();
let page: Page;
beforeEach(async () => {
  page = await openPage(browser, "mni2tal.html");
  // The field is enabled only when the page is ready, and typing earlier would have no effect.
  await page.locator("#mnix:enabled").waitFor();
  // Vitest runs a function returned from here after the test, also when that has failed.
  return () => page.close();
});

const field = (name: string) => page.getByLabel(name, { exact: true });

/** The numbers in the fields of a space, and the area that the list shows. */
async function shown(space: "MNI" | "Talairach"): Promise<string> {
  const fields = ["x", "y", "z"].map((axis) => field(`${space} ${axis}`).inputValue());
  const area = page.locator("#baselectbox option:checked").textContent();
  return [...(await Promise.all(fields)), await area].join(" ");
}

async function enter(name: string, value: string): Promise<void> {
  await field(name).fill(value);
  // Leaving the field is what makes the browser report the change; filling it alone does not.
  await field(name).press("Tab");
}

async function choose(button: string, name: string, text: string): Promise<void> {
  const chooser = page.waitForEvent("filechooser");
  await page.getByRole("button", { name: button }).click();
  await (await chooser).setFiles({ name, mimeType: "text/plain", buffer: Buffer.from(text) });
}

async function convert(button: string, name: string, text: string): Promise<string> {
  // The wait begins before the file is chosen, since a short list may be converted at once.
  const download = page.waitForEvent("download");
  await choose(button, name, text);
  return readFileSync(await (await download).path(), "utf8");
}

test("places are typed, chosen by their area, and pointed at on the side where they are", async () => {
  expect(await shown("Talairach")).toBe("-1 -1 4 Outside defined BAs");

  await page.locator("#baselectbox").selectOption("Left-PrimVisual (17)");
  expect(await shown("MNI")).toBe("-11 -81 7 Left-PrimVisual (17)");

  // A place outside the template becomes the nearest one inside. Without any, the fields go back.
  await enter("MNI y", "-130");
  // The value -130 lies beyond the edge of the template, so y becomes -126, while x and z stay.
  expect(await shown("MNI")).toBe("-11 -126 7 Outside defined BAs");
  await enter("Talairach y", "91");
  expect(await shown("MNI")).toBe("-11 -126 7 Outside defined BAs");
  // No MNI place belongs to this one, so the typed number has to leave the field again.
  expect(await field("Talairach y").inputValue()).not.toBe("91");
  await enter("Talairach y", "-126");
  expect(await shown("Talairach")).toContain(" -126 ");
  expect(await field("MNI y").inputValue()).toBe("-126");

  for (const [axis, value] of [
    ["x", "34"],
    ["y", "-25"],
    ["z", "55"],
  ])
    // prettier-ignore
    await enter(`Talairach ${axis}`, value);
  expect(await shown("Talairach")).toBe("34 -25 55 Right-PrimMotor (4)");

  // On a laptop each button stays beside its fields.
  await page.setViewportSize({ width: 1366, height: 657 });
  // Compares the upper edges of a field and its button, which differ by a whole row if the button
  // has wrapped.
  const [top, beside] = await Promise.all(
    [field("MNI x"), page.locator("#mnigo")].map(async (part) => (await part.boundingBox())!.y),
  );
  expect(Math.abs(beside - top)).toBeLessThan(10);

  // Viewed from the front and from below, the patient's right is on the left.
  for (const view of ["#ylines", "#zlines"]) {
    const box = (await page.locator(view).boundingBox())!;
    for (const [part, side] of [
      [0.3, "Right"],
      [0.7, "Left"],
    ] as const) {
      // prettier-ignore
      await page.mouse.move(box.x + box.width / 2, box.y + box.height / 2);
      await page.mouse.down();
      // The drag starts in the middle and ends at 30 or 70 percent of the width. On the left of
      // the view x must be positive, which is the patient's right.
      await page.mouse.move(box.x + part * box.width, box.y + 0.35 * box.height);
      await page.mouse.up();
      expect(await shown("MNI"), view).toContain(side);
      expect(Number(await field("MNI x").inputValue()) > 0).toBe(side === "Right");
    }
  }
});

test("the views show the brain with its right side on the left", async () => {
  const brain = new QivWebImage();
  await brain.load("src/images/MNI_T1_1mm_stripped_ras.nii.gz", "None");
  // Brings the views to known slices: z = 10 for the one from below and y = -60 for the one from
  // the front.
  for (const [axis, value] of [
    ["x", "0"],
    ["y", "-60"],
    ["z", "10"],
  ])
    // prettier-ignore
    await enter(`MNI ${axis}`, value);

  for (const [view, row] of [
    ["#zviewer", 90 + 60],
    ["#yviewer", 180 - 72 - 10],
  ] as const) {
    // prettier-ignore
    const shades = await page.locator(view).evaluate((element, row) => {
      const canvas = element as HTMLCanvasElement;
      const scale = canvas.width / 181;
      const context = canvas.getContext("2d")!;
      // The added half aims at the middle of a voxel. On a canvas 362 pixels wide the scale is 2,
      // and row 150 is read at pixel 301.
      const { data } = context.getImageData(0, Math.floor((row + 0.5) * scale), canvas.width, 1);
      // Four bytes make a pixel, so this takes the red one, which is enough for a grey image.
      return Array.from({ length: 181 }, (_, i) => data[4 * Math.floor((i + 0.5) * scale)]);
    }, row);
    // The brain along x, from its left to its right side.
    const values = Array.from({ length: 181 }, (_, i) => brain.getVoxel([i, 126 - 60, 72 + 10]));
    const difference = (order: number[]) =>
      order.reduce((sum, value, i) => sum + Math.abs((255 / 133) * value - shades[i]), 0);
    // Fitting three times better in the mirrored order rules out an empty canvas too, because that
    // would fit both orders equally.
    expect(difference(values.toReversed()), view).toBeLessThan(difference(values) / 3);
  }
});

test("lists of points are converted, whatever is clicked meanwhile", async () => {
  // The list mixes spaces and tabs and begins with a comment, which must not become a point. The
  // last place lies outside the template.
  const list = await convert("MNI→TAL", "points.txt", "# hand\n38 -20 58\n-38\t-20\t58\n0 0 200\n");
  expect(list.split("\n")).toEqual([
    "#MNIX,MNIY,MNIZ,BA,TALX,TALY,TALZ",
    "38,-20,58,Right-PrimMotor (4),34,-25,55",
    "-38,-20,58,Left-PrimMotor (4),-37,-24,54",
    "0,0,200,Outside defined BAs,NaN,NaN,NaN",
    "",
  ]);
  // The point without a counterpart keeps its line, with NaN for its numbers, and the user is told
  // how many there were.
  await alertOf(page, "danger").filter({ hasText: "1 of 3 points" }).waitFor();

  // So many points take long enough for a click to fall into the conversion. The first of them is
  // -30,-20,0.
  const points = Array.from({ length: 10_000 }, (_, i) => `${(i % 60) - 30},-20,${i % 50}`);
  const converted = convert("TAL→MNI", "points.csv", points.join("\n"));
  // The disabled button shows that the conversion is running. The click then moves the cursor,
  // which must not change the results.
  await page.locator("#batch:disabled").waitFor();
  await page.locator("#zlines").click({ position: { x: 20, y: 20 } });
  const lines = (await converted).trim().split("\n");
  // One line for the header and one for each point.
  expect(lines).toHaveLength(10_001);
  expect(lines[1]).toMatch(/^-30,-20,0,[^,]+,-31,-20,-2$/);

  // Nothing can be downloaded from points with two numbers, so this chooses the file without
  // waiting for a result.
  await choose("MNI→TAL", "two.csv", "1,2\n3,4");
  await alertOf(page, "danger").filter({ hasText: "Actual dims=(2,2)" }).waitFor();
});
