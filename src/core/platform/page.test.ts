/*
 * Runs the file functions on the page's platform in four surroundings: a desktop page, a web page,
 * a desktop page on Windows and a background worker. The platform is chosen once, while its module
 * loads. So each test sets its globals through `openPage`, which then imports fresh modules. A
 * temporary folder plays the application's folder, and each test gets a new one.
 */
import child_process from "node:child_process";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import zlib from "node:zlib";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { localMachine } from "./localmachine.js";
import type { DesktopBridge } from "./types.js";

const modules = { fs, path, os, zlib, child_process };

/** Loads the file functions as a page of the desktop does, or as a background worker. */
async function openPage(address?: string, bridge?: Partial<DesktopBridge>) {
  // A cached `page.js` would keep the platform that an earlier test chose.
  vi.resetModules();
  // Without an address, `document` becomes undefined, which is the sign of a background worker.
  vi.stubGlobal("document", address && {});
  vi.stubGlobal("location", address && new URL(address));
  // The entries of `bridge` come last and win, so a test can put `path.win32` in the place of the
  // real `path`.
  vi.stubGlobal("QIVDESKTOP", bridge && { ...localMachine(modules), ...bridge });
  vi.doMock("#platform", () => import("./page.js"));
  return import("../qiv_genericio.js");
}

let application: string;
beforeEach(() => {
  application = fs.mkdtempSync(path.join(os.tmpdir(), "application-"));
  vi.spyOn(console, "log").mockImplementation(() => {});
});
afterEach(() => {
  fs.rmSync(application, { recursive: true });
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  vi.doUnmock("#platform");
});

test("a desktop page reads beside the application, and where dialogs lead", async () => {
  const dialog = { open: vi.fn(), save: vi.fn() };
  const genericio = await openPage("file:///opt/Bildb%C3%A4nke%202/viewer.html?image=a/b", {
    qivpath: application,
    dialog,
  });
  expect(genericio.getmode()).toBe("desktop");
  // The address is decoded, and its query, although it has a slash, doesn't count as part of the
  // path.
  expect(genericio.getimagepath()).toBe("/opt/Bildbänke 2/images");

  const chosen = path.join(application, "chosen.gz");
  const request = { filename: "a.gz", title: "Save", filters: [] };
  dialog.save.mockResolvedValue(chosen);
  expect(await genericio.write(request, Uint8Array.of(1, 2), true)).toContain(`${chosen} (file`);
  expect(dialog.save).toHaveBeenCalledWith(request);
  // The first dialog gives the file; later ones give undefined, like a cancelled dialog.
  dialog.open.mockResolvedValueOnce(chosen).mockResolvedValue(undefined);
  const opened = { data: Uint8Array.of(1, 2), filename: chosen };
  expect(await genericio.read(request, true)).toEqual(opened);
  // A relative name is looked up in `qivpath`, which is the temporary folder here.
  expect(await genericio.read("chosen.gz", true)).toEqual(opened);
  expect(await genericio.read({ name: "chosen.gz", path: chosen }, true)).toEqual(opened);

  // A cancelled dialog neither succeeds nor fails.
  const settled = vi.fn();
  // One mock takes both outcomes, so a call of either kind would show that the promise has
  // settled.
  genericio.read(request).then(settled, settled);
  await new Promise((done) => setTimeout(done, 20));
  expect(settled).not.toHaveBeenCalled();
});

// Only a whole folder called `external` counts, not a name that merely contains the word.
test.each([
  ["https://lab.org/external/tools/viewer.html", "https://lab.org/external/src/images"],
  ["https://lab.org/my-external-disk/viewer.html?a=b", "https://lab.org/my-external-disk/images"],
])("%s finds the images that come with the pages", async (address, folder) => {
  expect((await openPage(address)).getimagepath()).toBe(folder);
});

test("a desktop page on Windows cleans the names that it reads", async () => {
  // This must come before `openPage`, because the desktop platform asks for the system once, while
  // it is built.
  vi.spyOn(os, "platform").mockReturnValue("win32");
  const bridge = { path: path.win32, qivpath: "C:\\app" };
  await openPage("file:///C:/my%20app/viewer.html", bridge as Partial<DesktopBridge>);
  // This gives the same module that `openPage` has just loaded, as nothing was reset in between.
  const { platform } = await import("./page.js");
  expect(platform.imagepath()).toBe("C:\\my app\\images");
  expect(platform.local?.locate(" D:\\a%20b.nii ")).toBe("D:\\a b.nii");
  expect(platform.local?.locate("images/a.nii")).toBe("C:\\app\\images\\a.nii");
});

test("a background worker reads what it is given, and can't save", async () => {
  const genericio = await openPage();
  expect(genericio.getmode()).toBe("browser");
  expect(genericio.getimagepath()).toBe("");
  const file = new File([zlib.gzipSync("text")], "a.gz");
  expect(Buffer.from((await genericio.read(file, true)).data).toString()).toBe("text");
  vi.stubGlobal("fetch", async () => new Response("text"));
  const named = { data: "text", filename: "data/a.txt" };
  // The query is needed for the request but is left out of the reported name.
  expect(await genericio.read("data/a.txt?token=secret")).toEqual(named);
  await expect(genericio.write("a", "text")).rejects.toThrow("Failed to save in a");
  await expect(genericio.isDirectory("a")).rejects.toThrow(
    "isDirectory can not be  done in a  Browser",
  );
  // Unlike the two calls before it, this one reports failure by its value and doesn't reject.
  expect(await genericio.makeFileChecksum("a")).toBe(false);
});
