/*
 * Works through the application's pages as a user would, with menus, keys, dropped files and
 * links, and checks which image, overlay, colours and messages result. Most tests share the
 * browser context in user, so their pages have common storage; tests that need untouched settings
 * or storage make a context of their own. Alerts and log messages mark the moment when loading has
 * ended, and shownIn then condenses a viewer into hashes that can be compared before and after.
 * Where the order of loading matters, requests are held back by routes until the test lets them
 * go.
 */
import { readFileSync } from "node:fs";
import { gunzipSync } from "node:zlib";
import type { Page } from "playwright-core";
import { expect, test, vi } from "vitest";
import type * as Clipboard from "../src/coreweb/qivweb_clipboard.js";
import { QivWebImage } from "../src/dataobjects/qivweb_image.js";
import {
  alertOf,
  changePreferences,
  chooseFile,
  dropFiles,
  startReturningUser,
} from "./applications.js";
import { expectErrors, hideCanvases, moduleUrl, openPage, pageUrl } from "./browser.js";
import { choose } from "./gallery.js";

/**
 * The module is imported by this address inside the page, where the storage is. The import at the
 * top gives its types alone and runs nothing in the test process.
 */
const clipboardUrl = moduleUrl("src/coreweb/qivweb_clipboard.ts");
const template = "src/images/MNI_T1_2mm_stripped_ras.nii.gz";
const atlas = "src/images/velmor_broadmann_2mm_ras.nii.gz";
/**
 * Keeps the last part of the path as the name, which is what messages and saved files show later.
 */
const fileOf = (path: string) => ({ name: path.split("/").at(-1)!, buffer: readFileSync(path) });

const { browser, user } = await startReturningUser();

/** The values in the fields of the cursor. */
function cursorOf(page: Page): Promise<string[]> {
  // This order is that of the result. The values are strings, as an input gives them, so they need
  // Number before they can be compared by size.
  const fields = ["I-Coord", "J-Coord", "K-Coord"];
  return Promise.all(fields.map((name) => fieldOf(page, name).inputValue()));
}

function fieldOf(page: Page, name: string) {
  // The text matches any part of a controller's label, whatever its case. If several inputs are
  // found, the last one is taken.
  return page.locator(".lil-controller", { hasText: name }).locator("input").last();
}

/**
 * Describes what a viewer shows in values small enough to leave the page: hashes in place of
 * voxels, and null where there is no image or overlay. Equal results before and after an action
 * mean that it changed none of these.
 */
function shownIn(page: Page, viewer = "#viewer") {
  return page.evaluate((selector) => {
    const element =
      document.querySelector<HTMLElementTagNameMap["qivweb-orthogonalviewer"]>(selector)!;
    return {
      image: element.getimage()?.computeHash() ?? null,
      overlay: element.getobjectmap()?.computeHash() ?? null,
      colors: element.getColormapController()?.getElementState(),
    };
  }, viewer);
}

test("an image is loaded, looked at, laid under an atlas, saved, and loaded again", async () => {
  const page = await openPage(user, "viewer.html");
  await chooseFile(page, "File", "Load Image", template);
  await alertOf(page, "info").filter({ hasText: "Image loaded from MNI_T1_2mm" }).waitFor();
  expect(await cursorOf(page)).toEqual(["45", "54", "45"]);

  // The axial view is at the bottom left. Its left half shows the right side of the head.
  await page.mouse.click(230, 640);
  await expect.poll(() => cursorOf(page)).not.toEqual(["45", "54", "45"]);
  // A click in the axial view moves the cursor within its slice: i and j may change, while k has
  // to stay at 45.
  const [i, , k] = (await cursorOf(page)).map(Number);
  expect(i).toBeGreaterThan(45);
  expect(k).toBe(45);
  await fieldOf(page, "K-Coord").press("ArrowUp");
  await fieldOf(page, "I-Coord").fill("30");
  await fieldOf(page, "I-Coord").press("Enter");
  // ArrowUp took k from 45 to 46, and i was typed in. The j comes from the click, so any number
  // will do.
  await expect.poll(async () => (await cursorOf(page)).join()).toMatch(/^30,\d+,46$/);

  // The brightest voxels are few, and would leave all others dark.
  const brightest = async () => Number(await fieldOf(page, "Max Int").inputValue());
  const contrast = await brightest();
  await page.getByRole("button", { name: "Image Color Mapping" }).click();
  await fieldOf(page, "Auto-Contrast").uncheck();
  // Without the automatic contrast the range reaches up to those few brightest voxels, so its
  // upper end is higher.
  expect(await brightest()).toBeGreaterThan(contrast);
  await fieldOf(page, "Auto-Contrast").check();

  await choose(page, "Overlay", "Load Velmor Brodmann Atlas (2mm)");
  await alertOf(page, "info").filter({ hasText: "Objectmap loaded from" }).waitFor();
  await page.getByRole("button", { name: "Overlay Color Mapping" }).click();
  await fieldOf(page, "Opacity").fill("0.3");
  await fieldOf(page, "Opacity").press("Enter");

  vi.spyOn(console, "log").mockImplementation(() => {});
  /** Saves by a menu entry. Returns the name of the file, and the image in it. */
  const save = async (menu: string, item: string) => {
    // The wait starts before the click, as a download that begins at once could otherwise be
    // missed. It is awaited further down.
    const download = page.waitForEvent("download");
    await choose(page, menu, item);
    const saved = new QivWebImage();
    // The file is unpacked and parsed here, outside the page, so the hash tells what was really
    // written to it. It can be compared with the hash that the page computed.
    saved.parseNII(gunzipSync(readFileSync(await (await download).path())), "None");
    return [(await download).suggestedFilename(), saved.computeHash()];
  };
  // Taken once the cursor, the atlas and the opacity are set. The saved files and the restored
  // state are all measured against it.
  const before = { cursor: await cursorOf(page), ...(await shownIn(page)) };
  expect(await save("File", "Save Image")).toEqual([
    "MNI_T1_2mm_stripped_ras.nii.gz",
    before.image,
  ]);
  expect(await save("Overlay", "Save Overlay")).toEqual([
    "velmor_broadmann_2mm_ras.nii.gz",
    before.overlay,
  ]);
  await page.getByRole("button", { name: "Take Snapshot" }).click();
  const picture = page.waitForEvent("download");
  await page.getByRole("button", { name: "Save To File" }).click();
  expect((await picture).suggestedFilename()).toBe("snapshot.png");
  expect(before.colors?.opacity).toBe(0.3);
  const state = page.waitForEvent("download");
  await choose(page, "File", "Save Application State");
  expect((await state).suggestedFilename()).toBe("viewer.qivwebstate");
  const text = readFileSync(await (await state).path(), "utf8");

  await page.reload();
  // The reload has to leave the viewer empty, or the comparison below could succeed without the
  // state file.
  expect(await shownIn(page)).toMatchObject({ image: null });
  const file = { name: "monday.qivwebstate", mimeType: "", buffer: Buffer.from(text) };
  await chooseFile(page, "File", "Load Application State", file);
  await alertOf(page, "info").filter({ hasText: "Application state loaded from monday" }).waitFor();
  // The fields follow a moment later.
  const { cursor, ...shown } = before;
  await expect.poll(() => cursorOf(page)).toEqual(cursor);
  expect(await shownIn(page)).toEqual(shown);

  await choose(page, "Edit", "Copy Viewer");
  // The copy is pasted in another page of the same context, into its second viewer, so it has to
  // outlive the page it was made in.
  const other = await openPage(user, "dualviewer.html");
  await choose(other, "Edit", "Paste Viewer 2");
  await expect.poll(() => shownIn(other, "#viewer2")).toEqual(await shownIn(page));
});

test("a browser that hides pictures from pages is asked for them, and people told why", async () => {
  // Pages address the images relative to the src folder, so that part of the path is dropped.
  const page = await openPage(user, `viewer.html?image=${template.replace("src/", "")}`);
  await alertOf(page, "info").filter({ hasText: "Image loaded" }).waitFor();
  await hideCanvases(page);
  await page.getByRole("button", { name: "Take Snapshot" }).click();
  await alertOf(page, "danger").filter({ hasText: "against fingerprinting" }).waitFor();
  // Nothing announces that a dialog stays away. The pause gives one that opens late the time to
  // appear before the count.
  await page.waitForTimeout(1000);
  expect(await page.getByRole("dialog").count()).toBe(0);
  await page.close();
});

test("what can't be opened or saved is said plainly, and what was open stays", async () => {
  const page = await openPage(user, "viewer.html");
  // Removes all alerts once the expected one has come. Otherwise the next call could be satisfied
  // by an old alert, and the count of alerts below would include those already seen.
  const failure = async (text: string) => {
    await alertOf(page, "danger").filter({ hasText: text }).waitFor();
    await page.evaluate(() =>
      document.querySelectorAll(".alert").forEach((alert) => alert.remove()),
    );
  };
  await choose(page, "File", "Save Image");
  await failure("No Image in memory!");
  await page.getByRole("button", { name: "Take Snapshot" }).click();
  await failure("No Image in memory!");
  await chooseFile(page, "Overlay", "Load Overlay", atlas);
  const dialog = page.locator(".modal.show");
  await dialog.filter({ hasText: "can not load objectmap if no image is in memory" }).waitFor();
  await page.keyboard.press("Escape");
  // The missing image was reported in a dialog, so no alert may repeat it.
  expect(await page.locator(".alert").count()).toBe(0);

  await dropFiles(page, [fileOf(template), fileOf(atlas)]);
  await alertOf(page, "info").filter({ hasText: "Objectmap loaded from" }).waitFor();
  // A new image of the same kind comes without an overlay, and the atlas has to remain, with a
  // message that says so.
  await dropFiles(page, [fileOf(template)]);
  const kept = "The overlay velmor_broadmann_2mm_ras.nii.gz is still shown on it.";
  await alertOf(page, "info").filter({ hasText: kept }).waitFor();
  const before = await shownIn(page);
  const broken = Buffer.from("<b>no</b> image at all");
  await dropFiles(page, [{ name: "<b>report</b>.nii", buffer: broken }, fileOf(atlas)]);
  // The name must appear letter by letter. Put into the page as markup, it would read
  // "report.nii", and this wait would time out.
  await failure("<b>report</b>.nii");
  for (const name of ["broken.qivwebstate", "broken.state"]) {
    await dropFiles(page, [{ name, buffer: broken }]);
    await failure(`Bad application state file ${name} probably not a application state file`);
  }
  // Unlike the files above, these are valid JSON, so it is their content that has to be refused:
  // an address in place of an application's name, and a viewer that is a string and not an object.
  for (const evil of [
    { app: "//elsewhere.example/viewer", params: {} },
    { app: "viewer", params: { viewer1: "nothing" } },
  ]) {
    const buffer = Buffer.from(JSON.stringify(evil));
    await dropFiles(page, [{ name: "evil.qivwebstate", buffer }]);
    await failure("Bad application state file evil.qivwebstate");
  }
  // The state was recorded before the first broken file, so this covers all of the failed drops
  // together.
  expect(await shownIn(page)).toEqual(before);
  await page.close();
});

test("what was chosen last is on show, however long the other files take", async () => {
  const page = await openPage(user, "viewer.html");
  // Each entry lets one held request continue. The route below adds an entry whenever the page
  // asks for the 1mm image.
  const held: (() => void)[] = [];
  await page.route("**/MNI_T1_1mm*", async (route) => {
    await new Promise<void>((resolve) => held.push(resolve));
    await route.continue();
  });
  const release = async () => {
    // Waits until the page has really asked for the file. Taking the entry out leaves none, so the
    // next release waits for a new request.
    await expect.poll(() => held.length).toBe(1);
    held.pop()!();
  };
  // Must be called before the action that causes the message, since earlier messages are not
  // looked at.
  const logged = (text: string) =>
    page.waitForEvent("console", (message) => message.text().includes(text));

  await choose(page, "File", "Load MNI T1 (1mm)");
  const atlasRead = logged("loaded image from");
  await choose(page, "Overlay", "Load Velmor Brodmann Atlas (1mm)");
  // The atlas has been read while its image is still held. It must wait for that image and then
  // appear on it.
  await atlasRead;
  await release();
  await alertOf(page, "info").filter({ hasText: "Objectmap loaded from" }).waitFor();

  await choose(page, "File", "Load MNI T1 (1mm)");
  await choose(page, "File", "Load MNI T1 (2mm)");
  await alertOf(page, "info").filter({ hasText: "Image loaded from MNI_T1_2mm" }).waitFor();
  // The 2mm image is already shown when the 1mm one, chosen earlier, is let go. The message marks
  // the moment when the late image is put aside, so the sizes are read after it had its chance.
  const late = logged("A later choice is on show");
  await release();
  await late;
  const sizes = () =>
    page.evaluate(() => {
      const viewer = document.querySelector("qivweb-orthogonalviewer")!;
      // The first dimension tells the files apart: 91 for the 2mm ones and 181 for the 1mm ones.
      return [viewer.getimage(), viewer.getobjectmap()].map((image) => image?.getDimensions()[0]);
    });
  expect((await sizes())[0]).toBe(91);

  // An overlay that comes late appears upon the image that was chosen after it.
  await page.evaluate(() => {
    const app = document.querySelector("qivweb-viewerapplication")!;
    // Both loads start without waiting for each other. The route holds the overlay, as it is the
    // 1mm file, while the image gets through.
    void app.loadOverlay("images/MNI_T1_1mm_stripped_ras.nii.gz");
    void app.loadImage("images/velmor_broadmann_2mm_ras.nii.gz");
  });
  await page.getByText("Image loaded from").filter({ hasText: "velmor" }).waitFor();
  await release();
  await expect.poll(sizes).toEqual([91, 181]);
  await page.close();
});

// Each row names a page, the file to hold back, and a function that asks for this file first and
// for the later choice right after it. The functions are sent to the page as text, so they can use
// nothing but their argument and what the page has.
test.each<[kind: string, page: string, slow: string, ask: (slow: string) => void]>([
  [
    "overlay",
    "viewer",
    "images/velmor_broadmann_ras.nii.gz",
    (slow) => {
      const app = document.querySelector("qivweb-viewerapplication")!;
      // The overtaken load may fail, and without this handler that would surface as an unhandled
      // rejection.
      void app.loadOverlay(slow).catch(() => {});
      void app.loadOverlay("images/velmor_broadmann_2mm_ras.nii.gz");
    },
  ],
  [
    "objectmap",
    "editor",
    "images/MNI_T1_2mm_stripped_ras.nii.gz?slow",
    (slow) => {
      const tool = document.querySelector("qivweb-painttoolelement")!;
      void tool.loadobjectmap(slow);
      void tool.loadobjectmap("images/velmor_broadmann_2mm_ras.nii.gz");
    },
  ],
  [
    "state",
    "overlayviewer",
    "images/viewer.qivwebstate",
    (slow) => {
      const app = document.querySelector("qivweb-dualviewerapplication")!;
      void app.loadApplicationState(slow);
      void app.loadImage("images/MNI_T1_2mm_stripped_ras.nii.gz");
      // An overlay waits for what was chosen before it.
      void app.loadOverlay("images/velmor_broadmann_2mm_ras.nii.gz");
    },
  ],
])("a slow %s never takes the place of a later choice", async (_kind, name, slow, ask) => {
  const page = await openPage(user, `${name}.html?image=images/MNI_T1_2mm_stripped_ras.nii.gz`);
  await alertOf(page, "info").filter({ hasText: "Image loaded from" }).waitFor();
  let release = () => {};
  // The executor runs at once, so release already is the real function when this statement ends.
  // The empty one above merely gives the variable a value until then.
  const isReleased = new Promise<void>((resolve) => (release = resolve));
  await page.route(
    ({ href }) => href.endsWith(slow),
    async (route) => {
      await isReleased;
      await route.continue();
    },
  );
  await page.evaluate(ask, slow);
  await alertOf(page, "info").filter({ hasText: "Objectmap loaded from" }).waitFor();
  const before = await shownIn(page);
  // Two empty viewers would be equal as well, so there has to be an overlay to lose.
  expect(before.overlay).not.toBeNull();
  const spinner = page.getByText(`Loading`);
  // The spinner shows that the slow file is still on its way when the state is recorded. Once it
  // is gone, that file has been dealt with, and only then does a comparison prove anything.
  await spinner.first().waitFor();
  release();
  await spinner.first().waitFor({ state: "detached" });
  expect(await shownIn(page)).toEqual(before);
  await page.close();
});

test("the state of another application leads there and is shown there, once", async () => {
  // This test looks for a page that doesn't exist, so the 404 is expected and must not count as a
  // failure.
  expectErrors(/404.*lostviewer/);
  // Some servers leave out the ending of the page's name.
  const page = await openPage(user, "viewer");
  const alert = alertOf(page, "danger");
  const buffer = Buffer.from('{ "app": "lostviewer", "params": {} }');
  await dropFiles(page, [{ name: "old.qivwebstate", buffer }]);
  await alert.filter({ hasText: "There is no lostviewer here." }).waitFor();
  // There is nowhere to go, so the alert must not offer a link. The next file belongs to an
  // application that exists, and gets one.
  expect(await alert.getByRole("link").count()).toBe(0);
  await dropFiles(page, [fileOf("src/images/viewer.qivwebstate")]);
  const reason = "not created using this application(viewer). Click here";
  await alert.filter({ hasText: reason }).waitFor();
  expect(await shownIn(page)).toMatchObject({ image: null });

  /** States that wait in the browser for another page. */
  const waiting = () =>
    page.evaluate(async (url) => {
      const clipboard: typeof Clipboard = await import(url);
      // Whatever empty value comes back for a missing item is turned into null, which the checks
      // can compare with.
      return (await clipboard.getItem("lastappstate")) || null;
    }, clipboardUrl);
  // Offering the link stores nothing yet; the state is put aside when the link is followed.
  expect(await waiting()).toBeNull();
  // Two quick clicks must still open the state just once, although it can be fetched from the
  // store a single time.
  await alert.getByRole("link").dblclick();
  await alertOf(page, "info").filter({ hasText: "Loaded application state from viewer" }).waitFor();
  // Files are often named for patients, and addresses end up in logs.
  expect(page.url()).toMatch(/\/overlayviewer.html\?restorestate=state-\d+$/);
  expect((await shownIn(page)).colors).toMatchObject({ funcmode: "Overlay", minth: 2, maxth: 6 });

  // The state is gone from the store as soon as it is shown. That is why the reload below finds
  // nothing at the same address and has to explain it.
  expect(await waiting()).toBeNull();
  await page.reload();
  await alert.filter({ hasText: "It has been opened before; load the file again." }).waitFor();
  // All pages share the place where a state waits.
  await page.evaluate(async (url) => {
    const clipboard: typeof Clipboard = await import(url);
    // Puts a state with another mark into the shared place, so that the page finds one there that
    // its address doesn't ask for.
    await clipboard.setItem("lastappstate", { app: "editor", mark: "state-1" });
  }, clipboardUrl);
  await page.reload();
  await alert.filter({ hasText: "Another state took its place; load the file again." }).waitFor();
  await page.close();

  // A link that somebody else has sent names a state that this browser never had.
  const link = "viewer.html?restorestate=gone.qivwebstate";
  // A new context starts with empty storage, like the browser of somebody who never opened the
  // file.
  const stranger = await openPage(await browser.newContext(), link);
  await stranger.getByText("Failed to load application state from gone.qivwebstate").waitFor();
  await stranger.close();
});

test("what the user has set holds for the next pages too", async () => {
  // A context of its own lets this test begin with the default settings and keeps its changes from
  // the other tests.
  const context = await browser.newContext();
  const page = await openPage(context, "exportexample.html");
  const theme = () => page.locator("html").getAttribute("data-bs-theme");
  expect(await theme()).toBe("light");
  // The example sets its own colours, which must not count as the user's choice.
  await page.goto(pageUrl("binaries.html"));
  // Dark here shows that the light theme of the example was not stored for the pages that follow.
  expect(await theme()).toBe("dark");

  await page.goto(pageUrl("viewer.html"));
  await page.getByRole("button", { name: "Close" }).click();
  await changePreferences(page, () => choose(page, "Help", "Toggle Dark/Bright Mode"));
  await choose(page, "Help", "Set Image Orientation On Load");
  await page.getByLabel("Axial LPS (DICOM, Qivara legacy)").check();
  const close = page.locator(".modal.show").getByRole("button", { name: "Close" });
  await changePreferences(page, () => close.click());
  // The focus returns to the place where the dialog was opened.
  await expect.poll(() => page.locator(":focus").innerText()).toBe("Help");
  await page.reload();

  const greeting = page.locator(".modal.show");
  await greeting.filter({ hasText: "automatically reoriented to LPS" }).waitFor();
  // The greeting now names the chosen orientation, and closing it is all that is left to do.
  expect(await greeting.getByRole("button").allInnerTexts()).toEqual(["Close"]);
  await greeting.getByRole("button").click();
  await expect.poll(theme).toBe("light");
  await choose(page, "File", "Load MNI T1 (2mm)");
  // The setting must reach the loading of images as well, not just the text of the greeting.
  await alertOf(page, "info").filter({ hasText: "orient=LPS" }).waitFor();

  // The colours are right even while the page still loads its program.
  await page.route("**/library.ts", (route) => route.abort());
  await page.reload();
  expect(await theme()).toBe("light");
  await context.close();
});

test("a phone that is turned upright shows the page as wide as its screen", async () => {
  const phone = await browser.newContext({ isMobile: true, hasTouch: true });
  const page = await openPage(phone, "viewer.html", { width: 844, height: 390 });
  // Waits until the layout has been built for the wide screen, so that turning the phone has to
  // shrink it.
  await expect.poll(() => page.locator("qivweb-viewerlayoutelement canvas").count()).toBe(3);
  await page.setViewportSize({ width: 390, height: 844 });
  // On a mobile device content that is too wide enlarges innerWidth beyond the screen. A value
  // above 390 would mean that something kept its width from before the turn.
  await expect.poll(() => page.evaluate(() => window.innerWidth)).toBe(390);
  await phone.close();
});
