/*
 * Runs the modules for file access and for preferences inside a real browser page, and checks them
 * against content made in Node. What is read comes back mostly as a length and a sum of bytes, and
 * what is saved comes back through the browser's download event. The tests share one page, except
 * the one for long images, which replaces the page's Blob and goes offline and so needs a page of
 * its own.
 */
import { readFileSync } from "node:fs";
import { gunzipSync, gzipSync } from "node:zlib";
import { expect, test } from "vitest";
import type * as Genericio from "../src/core/qiv_genericio.js";
import type * as Preferences from "../src/core/qivweb_userpreferences.js";
import { expectErrors, moduleUrl, openPage, pageUrl, startBrowser } from "./browser.js";

const browser = await startBrowser();
const page = await openPage(browser);

const genericioUrl = moduleUrl("src/core/qiv_genericio.ts");

/** Noise, which even packed is large enough to go to a worker. */
const sample = Buffer.from(
  Uint32Array.from({ length: 300_000 }, (_, i) => Math.imul(i, 2654435761) ^ (i * i)).buffer,
);

/**
 * Reads a file in the page. Returns its length and the sum of its bytes, or the reason why it
 * failed.
 */
function readInPage(url: string, asFile: boolean): Promise<unknown> {
  // The callback runs in the page and can't see Node's variables, so the module's address is
  // handed over with the other arguments.
  return page.evaluate(
    async ({ genericioUrl, url, asFile }) => {
      const genericio: typeof Genericio = await import(genericioUrl);
      const name = url.split("/").at(-1)!;
      // A File carries only the last part of the address as its name, which is why the expected
      // filename loses its "data/" in that case.
      const file = asFile ? new File([await (await fetch(url)).blob()], name) : url;
      try {
        const { data, filename } = await genericio.read(file, true);
        return { length: data.length, sum: data.reduce((sum, byte) => sum + byte, 0), filename };
      } catch (error) {
        // Returned as text, so that the caller can compare a failure like any other result.
        return String(error);
      }
    },
    { genericioUrl, url, asFile },
  );
}

test("a page reads files of the web and of the user, packed in any way", async () => {
  expectErrors(/404.*missing/);
  const packed = gzipSync(sample);
  // A copy, since the undamaged bytes are still served under other names.
  const damaged = Buffer.from(packed);
  // A gzip file ends with four bytes of checksum and four of length. The sixth byte from the end
  // lies in the checksum, so the data still unpacks and only the check can reveal the damage.
  damaged[packed.length - 6] ^= 1;
  // "members.nii.gz" is two gzip streams in a row, which is a valid file: a reader that stops
  // after the first would return 1,200,000 bytes instead of 2,400,000.
  const bodies: Record<string, Buffer> = {
    "a.nii": sample,
    "a.nii.gz": packed,
    "small.nii.gz": gzipSync(sample.subarray(0, 1000)),
    "members.nii.gz": Buffer.concat([packed, gzipSync(sample)]),
    "damaged.nii.gz": damaged,
  };
  // Catches only addresses within data/, so "missing.nii.gz" goes to the real server and fails
  // there.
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
        // Storing in a Uint8Array keeps the square modulo 256: for i = 17, 289 becomes 33.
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
  // The plain download is the reference: the packed one must unpack to exactly the same bytes.
  expect(gunzipSync(await save("a.nii.gz")).equals(plain)).toBe(true);
});

test("an image longer than browsers take at once is saved, and opened, when the server is gone", async () => {
  const page = await openPage(browser);
  // Importing the same address again in this page gives the same module instance, so the later
  // calls find the worker that starts here.
  await page.evaluate((url) => import(url), genericioUrl);
  // The worker must start now, since later there is no server to load it from.
  await expect.poll(() => page.workers().length).toBe(1);
  const save = async (size: number) => {
    const writing = page.evaluate(
      async ({ genericioUrl, size }) => {
        const genericio: typeof Genericio = await import(genericioUrl);
        // Four bytes are left for the header that is written in front, so the content is size
        // bytes in total.
        const voxels = new Uint8Array(size - 4);
        // Noise, so that the packed file is large enough to go to the worker again.
        for (let i = 0; i < 2 ** 21 && i < size - 5; i++) voxels[i] = 256 * Math.random();
        // Marks the end, to show that nothing was cut off: with size 1000 there are 996 voxels,
        // and the last, at index 995, is 7.
        voxels[size - 5] = 7;
        await genericio.write("long.nii.gz", [Uint8Array.of(1, 2, 3, 4), voxels], true);
      },
      { genericioUrl, size },
    );
    const [download] = await Promise.all([page.waitForEvent("download"), writing]);
    return readFileSync(await download.path());
  };
  // Parts of the worker may still be loading.
  await save(1000);
  await page.context().setOffline(true);

  // Browsers refuse more than 2 GB in one piece. A lower limit shows the same in a second.
  const limit = 2 ** 25;
  await page.evaluate((limit) => {
    globalThis.Blob = class extends Blob {
      constructor(parts: BlobPart[] = [], options?: BlobPropertyBag) {
        // Each part is measured by itself, not the total, so long content passes if it is handed
        // over in pieces.
        if (parts.some((part) => ArrayBuffer.isView(part) && part.byteLength > limit)) {
          throw new RangeError("The size exceeds the supported range.");
        }
        super(parts, options);
      }
    };
  }, limit);
  // Comes to 67,109,864 bytes. Without the header that is still more than twice the limit, so at
  // least three pieces are needed.
  const size = 2 * limit + 1000;
  const saved = await save(size);
  const ends = await page.evaluate(
    async ({ genericioUrl, packed }) => {
      const genericio: typeof Genericio = await import(genericioUrl);
      // The packed file enters the page as base64 text, and each letter that atob returns stands
      // for one byte.
      const bytes = Uint8Array.from(atob(packed), (letter) => letter.charCodeAt(0));
      const opened = await genericio.open(new File([bytes], "long.nii.gz"));
      const start = await opened.read(4);
      // Continues where the read of four bytes stopped, so its length must be size - 4.
      const rest = await opened.readRest();
      await opened.close();
      return [...start, rest.length, rest.at(-1)];
    },
    { genericioUrl, packed: saved.toString("base64") },
  );
  expect(ends).toEqual([1, 2, 3, 4, size - 4, 7]);
  await page.close();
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
          // Must finish before the page is reloaded, or the changes might not be stored yet.
          await preferences.storeUserPreferences();
        }
        return [preferences.getItem("darkmode"), preferences.getItem("favoriteFolders")];
      },
      { url: moduleUrl("src/core/qivweb_userpreferences.ts"), change },
    );
  await visit(true);
  // The reload discards the module and its state, so the second visit, which changes nothing, can
  // only see what was stored.
  await page.reload();
  expect(await visit(false)).toEqual([false, [{ name: "a", path: "/a" }]]);
});
