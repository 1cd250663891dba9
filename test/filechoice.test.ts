/*
 * Drives a gallery page in a real browser through the choice of file sources, the file dialogs and
 * the saving of images. Four sources are registered in the shared page before the tests start, and
 * each echoes the request it gets, so a test sees what a source would be asked. The mode set with
 * setMode stays in that page from one test to the next, so the order of the tests matters. The
 * last test opens a page of its own, because the desktop's globals must exist before the page's
 * scripts run.
 */
import { expect, test } from "vitest";
import type { FileOptions, FileSource } from "../src/coreweb/qiv_webfileutil.js";
import type { QivWebImage } from "../src/dataobjects/qivweb_image.js";
import { pageUrl, startBrowser } from "./browser.js";
import { openGallery } from "./gallery.js";
import type { Gallery } from "./pages/gallery.js";

/**
 * Exists only in the page: callbacks given to evaluate may use it, while code that runs in Node
 * may not.
 */
declare const gallery: Gallery;

const browser = await startBrowser();
const page = await openGallery(browser);
await page.evaluate(() => {
  const register = (value: string, kind: FileSource["kind"]) =>
    gallery.webfileutil.registerFileSource({
      value,
      kind,
      text: value,
      // Only "closed" reports that it can't be used, although it is registered like the others.
      isAvailable: () => value !== "closed",
      // The echo is JSON, which leaves out functions and undefined members, so the request's own
      // callback doesn't show up in the answer.
      open: (request) => request.callback(JSON.stringify(request)),
    });
  // The kinds matter below: asked for a directory, the bucket "amazonaws" gets the request, while
  // the picker "dropbox" leads to an alert.
  register("server", "server");
  register("amazonaws", "bucket");
  register("dropbox", "picker");
  register("closed", "server");
});

/**
 * Asks for a file. Returns what the callback receives, or the alert that the user sees in its
 * place.
 */
async function ask(source: string, fileopts: FileOptions, initialName?: string) {
  // Alerts of an earlier call must be gone first, or the race at the end would return their text
  // at once.
  await page.evaluate(() => {
    gallery.webutil.dismissAlerts();
    document.querySelectorAll(".alert").forEach((alert) => alert.remove());
  });
  // Must not be awaited here: when the page shows an alert instead of calling back, this promise
  // stays pending.
  const received = page.evaluate(
    ([source, fileopts, initialName]) => {
      const { webfileutil } = gallery;
      webfileutil.setMode(source, false);
      // Functions can't be passed into the page as arguments, so the initial name travels as text
      // and becomes a callback here.
      const options = { ...fileopts, initialCallback: () => initialName };
      return new Promise<unknown>((resolve) => {
        // A string is a source's echo and is parsed back into the request. Anything else is
        // returned as the list of arguments, so a callback without arguments gives [], which is
        // how a row shows that no source was asked.
        webfileutil.genericFileCallback(options, (...handles) =>
          resolve(typeof handles[0] === "string" ? JSON.parse(handles[0]) : handles),
        );
      });
    },
    [source, fileopts, initialName] as const,
  );
  // Reading the text waits until an alert exists, so whichever comes first decides the answer. If
  // the loser fails later, the race ignores it.
  return Promise.race([received, page.locator(".alert").innerText()]);
}

const needsServer = "You need to connect to a local fileserver before this operation.";
const needsFolders =
  "You need to connect to a local fileserver on an S3 share before this operation.";
const images = [{ name: "NIFTI Images", extensions: ["nii.gz", "nii"] }];

// Each row holds the source, the options, the initial name and the answer. A suffix list gets its
// dots and loses its blanks: "param, .txt" becomes ".param,.txt". An initial name is split at its
// last slash, so "/data/a/b.nii" gives "/data/a" and "b.nii", but "/b.nii" stays whole with an
// empty directory.
test.each<[string, FileOptions, string | undefined, unknown]>([
  [
    "server",
    { suffix: "NII" },
    "",
    { mode: "load", suffix: ".nii.gz,.nii,.gz,.tiff", filters: images },
  ],
  [
    "server",
    { suffix: "param, .txt", title: "Load" },
    "",
    { suffix: ".param,.txt", title: "Load" },
  ],
  ["server", { filters: "DIRECTORY" }, "", { mode: "directory", suffix: "", initialFilename: "" }],
  [
    "server",
    { save: true },
    "/data/a/b.nii",
    { startDirectory: "/data/a", initialFilename: "b.nii" },
  ],
  ["server", { save: true }, "/b.nii", { startDirectory: "", initialFilename: "/b.nii" }],
  [
    "server",
    { save: true, defaultpath: "/data" },
    undefined,
    { startDirectory: "/data", mode: "save" },
  ],
  ["amazonaws", { suffix: "DIRECTORY" }, "", { mode: "directory" }],
  ["amazonaws", { suffix: "DIRECTORY", serveronly: true }, "", needsServer],
  ["dropbox", { suffix: "DIRECTORY" }, "", needsFolders],
  ["dropbox", { suffix: "txt" }, "", { mode: "load", suffix: ".txt" }],
  ["dropbox", { save: true }, "b.nii", []],
  ["dropbox", { save: true, force: "server" }, "b.nii", { initialFilename: "b.nii" }],
  ["local", { save: true }, "b.nii", []],
  ["closed", { save: true }, "b.nii", []],
])("%s answers %j (%j) with %j", async (source, fileopts, name, expected) => {
  const answer = await ask(source, fileopts, name);
  // Requests are compared in part, so a row names just the members it is about. Alert texts and []
  // must match completely.
  if (typeof expected === "object" && !Array.isArray(expected)) {
    expect(answer).toMatchObject(expected as object);
  } else expect(answer).toEqual(expected);
});

test("a file of the local disk comes from the page's own chooser", async () => {
  await page.evaluate(() => gallery.webfileutil.setMode("local", false));
  // The second round shows that loading works again, and the count at the end that both rounds
  // share one file input.
  for (const name of ["first.nii.gz", "second.nii.gz"]) {
    // The wait starts before the clicks, since an event that fires with nobody waiting is missed.
    const chooser = page.waitForEvent("filechooser");
    await page.getByRole("button", { name: "File", exact: true }).click();
    await page.getByRole("menuitem", { name: "Load Image" }).click();
    await (await chooser).setFiles({ name, mimeType: "", buffer: Buffer.from("1") });
    // The alert of the previous round may still be there, so the text is polled until it names
    // this file.
    await expect.poll(() => page.locator(".alert").innerText()).toBe(`Loaded ${name}`);
  }
  expect(await page.locator("input[type=file]").count()).toBe(1);
  expect(await page.locator("input[type=file]").getAttribute("accept")).toContain(".nii.gz");
});

test("the user chooses among the sources that can be used", async () => {
  await page.evaluate(() => {
    const menu = document.querySelector<HTMLElement>("#qivmenuparent .dropdown-menu")!;
    gallery.webfileutil.createFileSourceSelector(menu);
  });
  await page.getByRole("button", { name: "File", exact: true }).click();
  await page.getByRole("menuitem", { name: "Set File Source" }).click();
  const choices = page.locator(".modal .form-check");
  // "closed" is absent because its isAvailable returns false. The local file system comes first
  // without having been registered above.
  await expect
    .poll(() => choices.allInnerTexts())
    .toEqual(["Local File System", "server", "amazonaws", "dropbox"]);
  await page.getByLabel("amazonaws").check();
  await page.locator(".modal").getByRole("button", { name: "Close" }).click();
  await expect.poll(() => page.evaluate(() => gallery.webfileutil.getMode())).toBe("amazonaws");
});

test("saving an image tells what went wrong, and leaves downloads to the browser", async () => {
  const save = (state: "missing" | "broken" | "fine") =>
    page.evaluate(async (state) => {
      document.querySelectorAll(".alert").forEach((alert) => alert.remove());
      gallery.webfileutil.setMode("local", false);
      const targets: unknown[] = [];
      const image = {
        getFilename: () => "old.nii.gz",
        save(target: unknown) {
          targets.push(target);
          return state === "broken" ? Promise.reject(new Error("disk full")) : Promise.resolve("");
        },
      } as unknown as QivWebImage;
      const event = new MouseEvent("click");
      await gallery.apputilities.saveImage(state === "missing" ? null : image, event, "Overlay");
      // The targets come first and the alert's text last. A null image has no target, so the alert
      // stands alone; a successful save has no alert, so the list ends with undefined.
      return [...targets, document.querySelector(".alert-danger")?.textContent.trim()];
    }, state);
  expect(await save("missing")).toEqual(["No Overlay in memory!"]);
  expect(await save("broken")).toEqual(["old.nii.gz", "failed to save Overlay (disk full)"]);
  expect(await save("fine")).toEqual(["old.nii.gz", undefined]);
});

// A .nii name is kept. Other endings give way to .nii.gz, in capitals too, and the folder stays:
// "stacks/cells.TIF" becomes "stacks/cells.nii.gz". An empty name gets a default.
test.each([
  ["brain.nii", "brain.nii"],
  ["stacks/cells.TIF", "stacks/cells.nii.gz"],
  ["cells.nrrd", "cells.nii.gz"],
  ["", "outputimage.nii.gz"],
])("an image named %j is downloaded as %s", async (filename, expected) => {
  // No mode is set here, so the local mode left by the previous test is in force.
  const target = await page.evaluate(async (filename) => {
    let target: unknown;
    const save = (name: unknown) => Promise.resolve((target = name));
    const image = { getFilename: () => filename, save } as unknown as QivWebImage;
    await gallery.apputilities.saveImage(image, undefined, "Image");
    return target;
  }, filename);
  expect(target).toBe(expected);
});

test("the desktop's own dialogs are asked, and give a path", async () => {
  const desktop = await browser.newPage();
  await desktop.addInitScript(() => {
    const asked: unknown[] = [];
    const answer = (kind: string) => (request: { title: string }) => {
      // Requests are recorded with the dialog they went to. The title "Cancelled" makes the dialog
      // resolve to null, as if the user had closed it.
      asked.push([kind, request]);
      return Promise.resolve(request.title === "Cancelled" ? null : "/data/brain.nii.gz");
    };
    const path = { isAbsolute: () => true, resolve: (name: string) => name, join: String };
    const os = { platform: () => "linux", homedir: () => "/home" };
    const dialog = { open: answer("open"), save: answer("save") };
    Object.assign(globalThis, { asked, QIVDESKTOP: { path, os, dialog, qivpath: "/", fs: {} } });
  });
  await desktop.goto(pageUrl("test/pages/gallery.html"));
  await desktop.waitForFunction(() => "gallery" in globalThis);
  const choose = (fileopts: FileOptions) =>
    desktop.evaluate(async (options) => {
      const chosen: unknown[] = [];
      const initialCallback = () => "/data/old.nii";
      const callback = (file: unknown) => chosen.push(file);
      await gallery.webfileutil.desktopFileCallback({ ...options, initialCallback }, callback);
      // Taking the last request off the list leaves each call of choose with its own.
      return { chosen, asked: (globalThis as unknown as { asked: unknown[] }).asked.pop() };
    }, fileopts);

  const everything = { name: "All Files", extensions: ["*"] };
  const chosen = ["/data/brain.nii.gz"];
  const request = { title: "Specify filename", filename: "/data/old.nii", directory: false };
  expect(await choose({ filters: "NII", save: true })).toEqual({
    chosen,
    asked: ["save", { ...request, filters: [...images, everything] }],
  });
  // The default path wins over the name from initialCallback, and a directory request carries no
  // filters.
  expect(await choose({ suffix: "DIRECTORY", defaultpath: "/home" })).toEqual({
    chosen,
    asked: ["open", { ...request, filename: "/home", directory: true, filters: [] }],
  });
  // After a null from the dialog the callback isn't called, so nothing is chosen.
  expect(await choose({ title: "Cancelled" })).toEqual({
    chosen: [],
    asked: ["open", { ...request, title: "Cancelled", filters: [everything] }],
  });
  await desktop.close();
});
