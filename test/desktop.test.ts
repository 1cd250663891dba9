/*
 * Drives the desktop program through `Desktop`, the way a user would, and checks what pages show,
 * what reaches the disk and when the program exits. Before a test starts, a hook makes a new
 * temporary `folder`; the test itself must assign `desktop`, because the hook that cleans up
 * closes it. Windows are addressed by the order in which they opened, starting at 0. Answers to
 * file dialogs are queued before the action that opens the dialog. Pages work asynchronously, so
 * most results are polled or awaited through an alert.
 */
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import type { Page } from "playwright-core";
import { afterEach, beforeEach, expect, inject, test } from "vitest";
import { alertOf } from "./applications.js";
import { copyPages, expectErrors } from "./browser.js";
import { Desktop } from "./desktop/desktop.js";
import { toWindows } from "./desktop/windowsdisk.js";
import { press } from "./dock.js";
import { choose } from "./gallery.js";

const application = inject("pagesFolder");
let folder: string;
let desktop: Desktop;
beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), "scans-"));
});
afterEach(async () => {
  await desktop.close();
  fs.rmSync(folder, { recursive: true });
});

const inFolder = (name: string) => path.join(folder, name);

function bringBrain(name: string): void {
  const brain = path.join(application, "images/MNI_T1_2mm_stripped_ras.nii.gz");
  fs.copyFileSync(brain, inFolder(name));
}

/**
 * Lists the file name of every viewer in document order. A viewer that has no image yet gives an
 * empty entry instead of throwing, so polls can go on until the scans have loaded.
 */
const shownIn = (page: Page) =>
  page.evaluate(() =>
    [...document.querySelectorAll("qivweb-orthogonalviewer")].map((viewer) =>
      viewer.getimage()?.getFilename(),
    ),
  );

async function chooseFile(page: Page, menu: string, item: string, file: string | null) {
  // Queue the answer before the click: the dialog takes the first waiting answer at once and
  // throws if there is none. The returned promise resolves to the page's request, so awaiting this
  // function also waits until the dialog was asked for.
  const asked = desktop.answerDialog(file);
  await choose(page, menu, item);
  return asked;
}

test("scans of the command line are processed and saved, and no failure loses one of them", async () => {
  ["one.nii.gz", "two.nii.gz"].forEach(bringBrain);
  const words = ["dualviewer", "one.nii.gz", "two.nii.gz"];
  desktop = await Desktop.start({ words, workingFolder: folder });
  const page = await desktop.page(0);
  await page.getByRole("button", { name: "Do not show this next time" }).click();
  await expect.poll(() => shownIn(page)).toEqual(["one.nii.gz", "two.nii.gz"].map(inFolder));
  await choose(page, "Image Processing", "Smooth Image");
  await press(page, "Smooth Image", "Smooth");
  await alertOf(page, "info").filter({ hasText: "Module Smooth done" }).waitFor();
  // Smoothing `one.nii.gz` names the result `one__sm.nii.gz` in the same folder. Nothing is
  // written under that name, as the listing of the folder further down shows.
  const result = inFolder("one__sm.nii.gz");
  await expect.poll(async () => (await shownIn(page))[0]).toBe(result);

  // Try to save on a full disk, and into a folder that doesn't exist.
  fs.symlinkSync("/dev/full", inFolder("full.nii.gz"));
  // The two cases fail at different moments: `/dev/full` can be opened but refuses the data, while
  // the path in the absent folder `gone` fails on opening.
  const failures = [
    ["full.nii.gz", "ENOSPC: no space left on device"],
    ["gone/one.nii.gz", `no such file or directory, open '${inFolder("gone/one.nii.gz")}'`],
  ];
  for (const [name, reason] of failures) {
    const request = await chooseFile(page, "File", "Save Image", inFolder(name));
    // The second request still suggests `one__sm.nii.gz`, so a failed save must not rename the
    // image to the path that failed.
    expect(request).toMatchObject({ title: "Save Image", filename: result });
    await alertOf(page, "danger").filter({ hasText: reason }).waitFor();
  }
  // The page still knows that the result is in no file.
  await desktop.closeWindow(0);
  // `desktop.answer` is 0, so `closeWindow` dismisses the page's question and the window stays. A
  // page without unsaved changes would have closed.
  expect(page.isClosed()).toBe(false);

  const before = fs.readFileSync(inFolder("one.nii.gz"));
  // The first name replaces an existing scan, the second makes a new file. Both must be written
  // without a further question.
  for (const name of ["one.nii.gz", "beside.nii.gz"]) {
    await chooseFile(page, "File", "Save Image", inFolder(name));
    await alertOf(page, "info")
      .filter({ hasText: `Image 1 saved in ${inFolder(name)}` })
      .waitFor();
  }
  const saved = fs.readFileSync(inFolder("one.nii.gz"));
  // The dialog of the system doesn't know that images add an extension to the name.
  await chooseFile(page, "Image2", "Save Image", inFolder("one"));
  // The dialog returned `one`, which becomes `one.nii.gz` and hits an existing file. The system
  // could not warn about that name, so the page has to ask, and Cancel must leave the bytes as
  // they were.
  const question = page.locator(".modal.show", { hasText: "one.nii.gz exists already" });
  await question.getByRole("button", { name: "Cancel" }).click();
  await question.waitFor({ state: "detached" });
  expect(fs.readFileSync(inFolder("one.nii.gz")).equals(saved)).toBe(true);
  expect(saved.equals(before)).toBe(false);
  expect(saved.equals(fs.readFileSync(inFolder("beside.nii.gz")))).toBe(true);
  fs.rmSync(inFolder("two.nii.gz"));
  await chooseFile(page, "Image2", "Load Image", inFolder("two.nii.gz"));
  await alertOf(page, "danger")
    .filter({ hasText: inFolder("two.nii.gz") })
    .waitFor();
  // The failed load must leave the second viewer with the image it already had, although its file
  // is gone.
  expect((await shownIn(page))[1]).toBe(inFolder("two.nii.gz"));
  expect(fs.readdirSync(folder).sort()).toEqual(["beside.nii.gz", "full.nii.gz", "one.nii.gz"]);

  // The result is in a file by now, so the page lets itself be closed, and closing the last window
  // ends the program.
  await desktop.closeWindow(0);
  expect(page.isClosed()).toBe(true);
  expect(desktop.exitCode).toBe(0);
});

test("on Windows the program finds scans, its own images and its networks", async () => {
  // A copy of the pages serves as the program's folder here, since test data has to be added below
  // it.
  const program = copyPages();
  for (const name of ["testdata", "examplemodel"]) {
    fs.cpSync(path.join("test", name), path.join(program, "test", name), { recursive: true });
  }
  fs.copyFileSync("test/testdata/deface/head.nii.gz", inFolder("head.nii.gz"));
  const words = ["viewer", "head.nii.gz"];
  const system = "win32";
  desktop = await Desktop.start({ application: program, words, workingFolder: folder, system });
  const viewer = await desktop.page(0);
  await viewer.getByRole("button", { name: "Do not show this next time" }).click();
  // The command line gave a relative name; the page must show the full path in its Windows form.
  await expect.poll(() => shownIn(viewer)).toEqual([toWindows(inFolder("head.nii.gz"))]);
  await choose(viewer, "Segmentation", "Deface Head Image");
  await press(viewer, "Deface Head Image", "Deface");
  await alertOf(viewer, "info").filter({ hasText: "Module Deface done" }).waitFor();

  /** Opens another page of the program. */
  const open = async (address: string, index: number) => {
    // `void` keeps the new window object from becoming the result that is sent back to the test.
    // `index` must equal the number of windows opened before: 1 for the first call, 2 for the
    // second.
    await viewer.evaluate((address) => void window.open(address), address);
    return desktop.page(index);
  };
  const example = await open("./nnexample.html", 1);
  await example.getByRole("button", { name: "Run 2D" }).click();
  await example.waitForFunction(() =>
    document.querySelector("qivweb-orthogonalviewer")!.getobjectmap(),
  );
  const checks = await open("./qivwebtest.html?first=88&last=89&testname=All", 2);
  // Wait until the range of the address stands in the form before running. Tests 88 to 89 are two,
  // hence `2/2` below.
  await expect.poll(() => checks.getByLabel("Last").inputValue()).toBe("89");
  await checks.getByRole("button", { name: "Run Tests" }).click();
  await checks.getByText("passed=2/2, failed=0/2").waitFor();
  // The hook removes just `folder`, so this copy is deleted here.
  fs.rmSync(program, { recursive: true });
});

test("the logo leads to further applications, and the console shows what long jobs tell", async () => {
  bringBrain("one.nii.gz");
  const words = ["viewer", "one.nii.gz"];
  desktop = await Desktop.start({ words, workingFolder: folder });
  const viewer = await desktop.page(0);
  await viewer.getByRole("button", { name: "Do not show this next time" }).click();
  await expect.poll(() => shownIn(viewer)).toEqual([inFolder("one.nii.gz")]);
  await viewer.locator(".navbar-brand").click();
  const launcher = await desktop.page(1);
  await choose(launcher, "Applications", "Image Editor");
  const editor = await desktop.page(2);
  expect(editor.viewportSize()).toEqual({ width: 800, height: 600 });
  // The user's preferences reach every window, and the files only the first one.
  await choose(editor, "File", "Load MNI T1 (2mm)");
  await expect.poll(() => shownIn(editor)).toHaveLength(1);
  expect(desktop.lines.filter((line) => line.includes("Sending arguments"))).toHaveLength(1);

  await editor.evaluate(() => QIVDESKTOP!.ipc.send("show-console", ""));
  const console = await desktop.page(3);
  // The markup must arrive as plain text. If it were parsed as HTML, `textContent` would lose the
  // tags and give `second` alone.
  await editor.evaluate(() => {
    for (const line of ["first", "<b>second</b>"]) QIVDESKTOP!.ipc.send("console-line", line);
  });
  const text = console.locator("#lines");
  await expect.poll(() => text.textContent()).toBe("first\n<b>second</b>\n");
  const log = inFolder("console.txt");
  const asked = desktop.answerDialog(log);
  await console.getByRole("button", { name: "Save Console" }).click();
  expect(await asked).toEqual({
    title: "Select file to save console text in",
    filename: "console.txt",
    filters: [{ name: "Log Files", extensions: ["txt", "log"] }],
  });
  // Until the file exists the poll gets `false`, which keeps `readFileSync` from throwing too
  // early.
  await expect
    .poll(() => fs.existsSync(log) && fs.readFileSync(log, "utf8"))
    .toBe("first\n<b>second</b>\n");
  // Closing the console merely hides it. Its page lives on, so the next click still works.
  await desktop.closeWindow(3);
  await console.getByRole("button", { name: "Clear Console" }).click();
  expect(await text.textContent()).toBe("");

  // Closed windows keep their place in the list, so the indexes stay valid. The editor is still
  // open after this loop; once it closes too, the program exits although the hidden console
  // remains.
  for (const index of [0, 1]) await desktop.closeWindow(index);
  expect(desktop.exitCode).toBeNull();
  await desktop.closeWindow(2);
  expect(desktop.exitCode).toBe(0);
});

test("neither pages of the web nor frames nor links of files reach the disk", async () => {
  // A window that closes at once may still ask for its page, and is refused.
  expectErrors(/Not allowed to load local/, /Framing/, /404.*evil/);
  fs.writeFileSync(inFolder("evil.html"), "<script>document.title = typeof QIVDESKTOP</script>");
  const elsewhere = "https://example.org/page";
  desktop = await Desktop.start({ words: ["viewer"] });
  const page = await desktop.page(0);
  const own = page.url();
  // Same scheme as the program's own page, but a path outside its folder.
  const local = own.replace(application, folder).replace("viewer.html", "evil.html");
  for (const address of [elsewhere, local, `file://${inFolder("evil.html")}`]) {
    // Each address is tried twice, by navigating the page itself and by a link to a new window. Of
    // these six tries, just the links to `elsewhere` and `local` may end up in the system's
    // browser.
    await page.evaluate((address) => location.assign(address), address);
    await page.evaluate((address) => {
      const link = document.createElement("a");
      link.href = address;
      link.target = "_blank";
      link.click();
    }, address);
  }
  await expect.poll(() => desktop.browsed).toEqual([elsewhere, local]);
  const frames = await page.evaluate(
    async (addresses) => {
      const reached: string[] = [];
      for (const address of addresses) {
        const frame = document.createElement("iframe");
        frame.src = address;
        // A refused frame might never report that it loaded, so one second is the limit.
        const loaded = new Promise((done) => {
          frame.onload = done;
          setTimeout(done, 1000);
        });
        document.body.append(frame);
        await loaded;
        // `contentDocument` is null for a frame of another origin. Where it can be read, the frame
        // must lack the bridge, even if it holds the program's own page.
        const inside = frame.contentDocument?.defaultView;
        if (inside && "QIVDESKTOP" in inside) reached.push(address);
      }
      return reached;
    },
    [own, "about:blank"],
  );
  expect(frames).toEqual([]);
  expect(page.url()).toBe(own);
  expect(desktop.windows).toHaveLength(1);
});
