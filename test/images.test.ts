/*
 * Checks how images are read and saved in a real page, against values stored in expected.json. The
 * tests share one page: loadInPage loads files there and returns plain data, which is compared
 * here in Node. Voxels are compared by their hash, so no large arrays have to leave the page.
 */
import { readFileSync } from "node:fs";
import { gunzipSync, gzipSync } from "node:zlib";
import { expect, test, vi } from "vitest";
import type * as ImageModule from "../src/dataobjects/qivweb_image.js";
import { QivWebImage } from "../src/dataobjects/qivweb_image.js";
import { expectErrors, moduleUrl, openPage, startBrowser } from "./browser.js";

type Expected = Record<
  string,
  { type: string; comments: unknown[]; orders: Record<string, Order> }
>;
/**
 * The affine is stored row by row, with four values to a row.
 */
type Order = { dimensions: number[]; affine: number[]; sha256: string };

const folder = "test/fixtures/images/";
const expected = JSON.parse(readFileSync(folder + "expected.json", "utf8")) as Expected;

const browser = await startBrowser();
const page = await openPage(browser);

/** Loads files in the page, with their voxels in the wanted order, and describes what they hold. */
function loadInPage(names: string[], order: string) {
  const files = names.map((name) => moduleUrl(folder + name));
  const module = moduleUrl("src/dataobjects/qivweb_image.ts");
  return page.evaluate(
    async ({ module, files, order }) => {
      const images = (await import(module)) as typeof ImageModule;
      const found = [];
      for (const file of files) {
        const image = new images.QivWebImage();
        await image.load(file, order);
        found.push({
          type: image.getDataType(),
          dimensions: image.getDimensions(),
          matrix: Array.from(image.getOrientation().IJKToRAS!),
          sha256: image.computeHash(),
          comments: image.getCommentList(),
        });
      }
      return found;
    },
    { module, files, order },
  );
}

test.each(["None", "RAS"])("a page loads every kind of image, order %s", async (order) => {
  const names = Object.keys(expected);
  const images = await loadInPage(names, order);
  names.forEach((name, i) => {
    const { type, orders, comments } = expected[name];
    const { dimensions, affine, sha256 } = orders[order];
    expect(images[i], name).toMatchObject({ type, dimensions, sha256 });
    // Loading may add comments of its own, so only the first ones are compared with those in the
    // file.
    expect(images[i].comments.slice(0, comments.length)).toEqual(comments);
    affine.forEach((value, place) => {
      // Expected values go row by row, those of the page column by column. Place 7 is row 1,
      // column 3, and so it is compared with matrix[13].
      const [row, column] = [place >> 2, place % 4];
      expect(images[i].matrix[row + 4 * column]).toBeCloseTo(value, 2);
    });
  });
});

test("a page unpacks what an image needs, and not the gigabytes behind it", async () => {
  const name = "uchar-little-lps.nii";
  // Each block unpacks to 128 MiB, and 40 of them make 5 GiB. Gzip files put one after another are
  // again a valid gzip file, so the image is simply followed by zeros.
  const zeros = gzipSync(Buffer.alloc(2 ** 27));
  const packed = [gzipSync(readFileSync(folder + name)), ...Array(40).fill(zeros)];
  await page.route("**/long.nii.gz", (route) => route.fulfill({ body: Buffer.concat(packed) }));
  const [image] = await loadInPage(["long.nii.gz"], "None");
  expect(image.sha256).toBe(expected[name].orders.None.sha256);
});

test("a page saves an image as a download", async () => {
  const name = "double-big-tilted-sagittal.nii";
  const module = moduleUrl("src/dataobjects/qivweb_image.ts");
  const arrival = page.waitForEvent("download");
  await page.evaluate(
    async ({ module, file }) => {
      const { QivWebImage } = (await import(module)) as typeof ImageModule;
      const image = new QivWebImage();
      await image.load(file, "None");
      await image.save("saved.nii.gz");
    },
    { module, file: moduleUrl(folder + name) },
  );
  const download = await arrival;
  expect(download.suggestedFilename()).toBe("saved.nii.gz");

  vi.spyOn(console, "log").mockImplementation(() => {});
  const image = new QivWebImage();
  // The download is unpacked and parsed in Node, so the check does not rely on the page that wrote
  // it. Unpacking fails if the file isn't really gzipped, as its name says.
  image.parseNII(gunzipSync(readFileSync(await download.path())), "None");
  expect(image.computeHash()).toBe(expected[name].orders.None.sha256);
  // Here the whole list must match, so loading with parseNII and saving may not add a comment.
  expect(image.getCommentList()).toEqual(expected[name].comments);
});

test("a missing image is an error that names it", async () => {
  expectErrors(/404.*missing/);
  await expect(loadInPage(["missing.nii.gz"], "None")).rejects.toThrow("missing.nii.gz");
});
