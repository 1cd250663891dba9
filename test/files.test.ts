import { readFileSync } from "node:fs";
import { gunzipSync, gzipSync } from "node:zlib";
import type { Browser, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type * as Genericio from "../src/core/qiv_genericio.js";
import type * as Preferences from "../src/core/qivweb_userpreferences.js";
import { launchBrowser, moduleUrl, openPage, pageUrl } from "./browser.js";

let browser: Browser;
let page: Page;
let errors: string[];
beforeAll(async () => {
  browser = await launchBrowser();
  ({ page, errors } = await openPage(browser));
});
afterAll(() => browser.close());

const genericioUrl = moduleUrl("src/core/qiv_genericio.ts");

/** Noise, so that even packed it is large enough to go to a worker. */
const sample = Buffer.from(
  Uint32Array.from({ length: 300_000 }, (_, i) => Math.imul(i, 2654435761) ^ (i * i)).buffer,
);

/** What the page makes of a file: its length and the sum of its bytes, or why it failed. */
function readInPage(url: string, asFile: boolean): Promise<unknown> {
  return page.evaluate(
    async ({ genericioUrl, url, asFile }) => {
      const genericio: typeof Genericio = await import(genericioUrl);
      const name = url.split("/").at(-1)!;
      const file = asFile ? new File([await (await fetch(url)).blob()], name) : url;
      try {
        const { data, filename } = await genericio.read(file, true);
        return { length: data.length, sum: data.reduce((sum, byte) => sum + byte, 0), filename };
      } catch (error) {
        return String(error);
      }
    },
    { genericioUrl, url, asFile },
  );
}

test("a page reads files of the web and of the user, packed in any way", async () => {
  const packed = gzipSync(sample);
  const damaged = Buffer.from(packed);
  damaged[packed.length - 6] ^= 1;
  const bodies: Record<string, Buffer> = {
    "a.nii": sample,
    "a.nii.gz": packed,
    "small.nii.gz": gzipSync(sample.subarray(0, 1000)),
    "members.nii.gz": Buffer.concat([packed, gzipSync(sample)]),
    "damaged.nii.gz": damaged,
  };
  await page.route("**/data/*", (route) =>
    route.fulfill({ body: bodies[route.request().url().split("/").at(-1)!] }),
  );
  const sumOf = (bytes: Buffer) => bytes.reduce((sum, byte) => sum + byte, 0);
  const expected: Record<string, Buffer> = {
    "a.nii": sample,
    "a.nii.gz": sample,
    "small.nii.gz": sample.subarray(0, 1000),
    "members.nii.gz": Buffer.concat([sample, sample]),
  };
  for (const [name, bytes] of Object.entries(expected)) {
    const content = { length: bytes.length, sum: sumOf(bytes) };
    expect(await readInPage(`data/${name}`, false)).toEqual({
      ...content,
      filename: `data/${name}`,
    });
    expect(await readInPage(`data/${name}`, true)).toEqual({ ...content, filename: name });
  }
  expect(await readInPage("missing.nii.gz", false)).toBe("Error: failed to read missing.nii.gz");
  expect(await readInPage("data/damaged.nii.gz", true)).toMatch("failed to read damaged.nii.gz");
});

test("saving in a page is a download, packed under a .gz name", async () => {
  const save = async (name: string) => {
    const download = page.waitForEvent("download");
    const message = await page.evaluate(
      async ({ genericioUrl, name }) => {
        const genericio: typeof Genericio = await import(genericioUrl);
        const bytes = new Uint8Array(3_000_000).map((_, i) => i * i);
        return genericio.write({ filename: name, title: "", filters: [] }, bytes, true);
      },
      { genericioUrl, name },
    );
    expect(message).toBe("");
    expect((await download).suggestedFilename()).toBe(name);
    return readFileSync(await (await download).path());
  };
  const plain = await save("a.nii");
  expect(plain).toHaveLength(3_000_000);
  expect(gunzipSync(await save("a.nii.gz")).equals(plain)).toBe(true);
});

test("images of more than 2 GB are saved, and opened, when the server is gone", async () => {
  const download = page.waitForEvent("download");
  await page.evaluate(async (url) => await import(url), genericioUrl);
  await page.context().setOffline(true);
  const size = 2 ** 31 + 1000;
  await page.evaluate(
    async ({ genericioUrl, size }) => {
      const genericio: typeof Genericio = await import(genericioUrl);
      const voxels = new Uint8Array(size - 4);
      voxels[size - 5] = 7;
      await genericio.write("long.nii.gz", [Uint8Array.of(1, 2, 3, 4), voxels], true);
    },
    { genericioUrl, size },
  );
  const file = await (await download).path();
  // Only its end, which says how long it is.
  const saved = readFileSync(file);
  expect(saved.readUInt32LE(saved.length - 4)).toBe(size);
  const ends = await page.evaluate(
    async ({ genericioUrl, packed, size }) => {
      const genericio: typeof Genericio = await import(genericioUrl);
      const bytes = Uint8Array.from(atob(packed), (letter) => letter.charCodeAt(0));
      const opened = await genericio.open(new File([bytes], "long.nii.gz"));
      const start = await opened.read(4);
      const piece = new Uint8Array(2 ** 24);
      let end = 0;
      for (let left = size - 4; left > 0; left -= piece.length) {
        const count = await opened.readInto(piece);
        end = piece[count - 1];
      }
      await opened.close();
      return [...start, end];
    },
    { genericioUrl, packed: saved.toString("base64"), size },
  );
  expect(ends).toEqual([1, 2, 3, 4, 7]);
  await page.context().setOffline(false);
});

test("the page's images lie beside it", async () => {
  const folder = await page.evaluate(
    async (url) => ((await import(url)) as typeof Genericio).getimagepath(),
    genericioUrl,
  );
  expect(folder).toBe(pageUrl("images"));
});

test("preferences outlive the page", async () => {
  const visit = (change: boolean) =>
    page.evaluate(
      async ({ url, change }) => {
        const preferences: typeof Preferences = await import(url);
        await preferences.initialize();
        if (change) {
          preferences.setItem("favoriteFolders", [{ name: "a", path: "/a" }]);
          preferences.setItem("darkmode", false);
          await preferences.storeUserPreferences();
        }
        return [preferences.getItem("darkmode"), preferences.getItem("favoriteFolders")];
      },
      { url: moduleUrl("src/core/qivweb_userpreferences.ts"), change },
    );
  await visit(true);
  await page.reload();
  expect(await visit(false)).toEqual([false, [{ name: "a", path: "/a" }]]);
  expect(errors.filter((error) => !error.includes("404"))).toEqual([]);
});
