/*
 * Opens the pages of the application in a browser and measures how much of their main parts is
 * painted, at first, a second later and after each of a row of typical acts. The table `pages`
 * drives this: each row names the parts, the least painted share and the acts, which run one after
 * another on the same page. Two further tests compare pictures, one of a page whose style sheets
 * come late, the other of snapshots at two scales. All pages belong to one browser context, so
 * they share what it stores.
 */
import { readdirSync, readFileSync } from "node:fs";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { alertOf, dropFiles, startReturningUser } from "./applications.js";
import { openPage, pageUrl } from "./browser.js";
import { press } from "./dock.js";
import { choose } from "./gallery.js";
import { placesOf } from "./painted.js";

const { user } = await startReturningUser();

const brain = "images/MNI_T1_2mm_stripped_ras.nii.gz";

/**
 * What an act resolves to is ignored, but its promise has to cover the whole act, as the checks
 * start right after it.
 */
type Act = (page: Page) => Promise<unknown>;

/**
 * Clicks twice in each slice, halfway down and a little to both sides of the middle. In a slice
 * that is 200 pixels wide and starts at 100, the clicks fall at 184 and 216.
 */
const clickAcross: Act = async (page) => {
  const { slices } = await placesOf(page, "slices");
  for (const { left, top, width, height } of slices) {
    for (const share of [0.42, 0.58]) {
      await page.mouse.click(left + share * width, top + 0.5 * height);
    }
  }
};

/**
 * Goes back to the first tab at the end, because the caller then looks for the main parts of the
 * row again.
 */
const lookAtMosaic: Act = async (page) => {
  await page.getByRole("tab", { name: "Mosaic" }).click();
  await expect.poll(() => missing(page, { mosaic: 0.2 })).toEqual([]);
  await page.getByRole("tab", { name: "Orthogonal" }).click();
};

const lookAtVolume: Act = async (page) => {
  // The text matches any part of a label, so several controls may fit, and the first is taken.
  const control = (name: string) =>
    page.locator("#orthogonal .lil-controller", { hasText: name }).first();
  await control("Mode").locator("select").selectOption("3D Only");
  await control("Show 3D Image").locator("input").check();
  expect(await page.getByRole("button", { name: "Volume Rendering" }).count()).toBe(1);
  await expect.poll(() => missing(page, { "brain in 3D": 0.15 })).toEqual([]);
  // The slices have to come back, since the row that uses this act expects them afterwards.
  await control("Mode").locator("select").selectOption("Slices");
};

const openFile =
  (path: string): Act =>
  async (page) => {
    // The viewer is asked for this bare name below, so the dropped file must carry it without its
    // folders. Without that wait, the checks could still see the previous image.
    const name = path.split("/").at(-1)!;
    await dropFiles(page, [{ name, buffer: readFileSync(path) }]);
    await page.waitForFunction(
      (name) =>
        document.querySelector("qivweb-orthogonalviewer")!.getimage()?.getFilename() === name,
      name,
    );
  };
const sameSize = openFile("src/images/ISAS_SPECT_Template.nii.gz");
const otherSize = openFile("test/fixtures/heads/sagittal.nii.gz");

/**
 * The window keeps this size for the acts that follow in a row, such as undoSmoothing or
 * lookAtMosaic.
 */
const resize: Act = (page) => page.setViewportSize({ width: 1100, height: 760 });

const undoSmoothing: Act = async (page) => {
  await choose(page, "Image Processing", "Smooth Image");
  await press(page, "Smooth Image", "Smooth");
  await alertOf(page, "info").filter({ hasText: "Module Smooth done" }).waitFor();
  // The next image would ask about a result that is in no file.
  const saved = page.waitForEvent("download");
  // The wait for the download starts before this choice, as a quick download could otherwise be
  // missed.
  await choose(page, "File", "Save Image");
  await saved;
  await press(page, "Smooth Image", "Undo");
};

const undoLines: Act = async (page) => {
  await choose(page, "Help", "Load Sample Matrices");
  // The lines are made from the matrices, so these must have arrived before the button is pressed.
  await alertOf(page, "info").filter({ hasText: "matrices loaded" }).waitFor();
  await page.getByRole("button", { name: "Create Lines" }).click();
  await choose(page, "Edit", "Undo");
};

interface Row {
  /**
   * The part of the address after the question mark.
   */
  query?: string;
  /** The main parts of the page, each with the least fraction of its area that must be painted. */
  shows: Record<string, number>;
  /**
   * What people do most on this page. After each of these acts the main parts must still be there.
   */
  acts?: Record<string, Act>;
}

const slices = { slices: 0.15 };
const image = `image=${brain}`;
const images = `${image}&image2=${brain}`;
/**
 * Acts run in the order of these properties, each on what the one before has left. The clicks thus
 * fall on the image that `otherSize` opened.
 */
const onImages = { sameSize, otherSize, clickAcross, resize };

const pages: Record<string, Row> = {
  "index.html": { shows: { "#carousel": 0.3, main: 0.02 } },
  "viewer.html": { query: image, shows: slices, acts: { ...onImages, undoSmoothing } },
  "editor.html": { query: image, shows: slices, acts: onImages },
  "dualviewer.html": { query: images, shows: slices, acts: { ...onImages, undoSmoothing } },
  "overlayviewer.html": {
    query: image,
    shows: slices,
    acts: { lookAtVolume, ...onImages, lookAtMosaic },
  },
  "spectviewer.html": { query: image, shows: slices, acts: { lookAtMosaic, clickAcross, resize } },
  "paravision.html": { query: images, shows: slices, acts: onImages },
  "connviewer.html": {
    shows: { circle: 0.05, slices: 0.1, "brain in 3D": 0.1 },
    acts: { clickAcross, undoLines, resize },
  },
  "mni2tal.html": { shows: { ".qivslice": 0.3 } },
  "viewerexample.html": { query: image, shows: slices },
  "exportexample.html": { shows: slices },
  "nnexample.html": { shows: { nav: 0.01 } },
  "binaries.html": { shows: { main: 0.01 } },
  "console.html": { shows: { nav: 0.01 } },
  "qivwebaws.html": { shows: { p: 0.01 } },
  "qivwebtest.html": { shows: { main: 0.005 } },
  "qivwebdisplaytest.html": { query: image, shows: slices },
  "qivwebdisplaytest2.html": { shows: { circle: 0.05, slices: 0.1, "brain in 3D": 0.1 } },
};

/** The parts that the page should show, but doesn't. */
async function missing(page: Page, shows: Row["shows"]): Promise<string[]> {
  // A part may have several places, and each must be painted enough: with a limit of 0.15, slices
  // at 0.3, 0.3 and 0.1 count as missing. A part without any place is missing too, which needs its
  // own test because `every` is true for an empty list.
  const places = Object.entries(await placesOf(page, ...Object.keys(shows)));
  return places
    .filter(([name, found]) => !found.every(({ painted }) => painted >= shows[name]) || !found[0])
    .map(([name]) => name);
}

/**
 * Kinds of events that the first viewer still sends to somebody after all other elements have left
 * the page.
 */
function lingering(page: Page): Promise<string[]> {
  return page.evaluate(() => {
    // Found before the removal, so that its links can be read even if it leaves the page itself.
    const viewer = document.querySelector("qivweb-orthogonalviewer");
    const others = "[qiv-viewerid], [qiv-algorithmcontrollerid], [qiv-otherviewer]";
    document.querySelectorAll(others).forEach((element) => element.remove());
    // On a page without a viewer all five lists are undefined, and the result is empty.
    const { mouse, images, frames, colors, sizes } = viewer?.links ?? {};
    const lists = Object.entries({ mouse, images, frames, colors, sizes });
    return lists.flatMap(([name, list]) => (list?.isEmpty === false ? [name] : []));
  });
}

// Fails for a page without a row as well as for a row without a page. Both lists are sorted, so
// the table may keep its own order.
test("the table names every page", () => {
  const names = readdirSync("src/web").filter((name) => name.endsWith(".html"));
  expect(Object.keys(pages).sort(), "rows of test/everypage.test.ts").toEqual(names.sort());
});

test.each(Object.entries(pages))("%s shows its main parts, and keeps them", async (name, row) => {
  const page = await openPage(user, `${name}?${row.query ?? ""}`);
  // Polls, because painting takes time; the message tells after which act a part was missing.
  const showsAll = async (after: string) => {
    await expect.poll(() => missing(page, row.shows), { message: after }).toEqual([]);
  };
  await showsAll("at first");
  // Something that loads late may clear what others have drawn.
  await page.waitForTimeout(1000);
  await showsAll("a second later");
  for (const [act, perform] of Object.entries(row.acts ?? {})) {
    await perform(page);
    // The poll ends at its first success, so without a pause it could pass on what was painted
    // before the act took effect.
    await page.waitForTimeout(200);
    await showsAll(act);
  }
  // Has to come last, since it removes elements from the page.
  expect(await lingering(page)).toEqual([]);
  await page.close();
});

/**
 * Delays the style sheets until the returned function is called. The page's scripts run meanwhile,
 * as in WebKit.
 */
async function delayStyles(page: Page): Promise<() => void> {
  let release = () => {};
  // The function given to a Promise runs at once, so `release` is already the real one when it is
  // returned.
  const released = new Promise<void>((resolve) => (release = resolve));
  await page.addInitScript(() => {
    // Scripts don't wait for style sheets that are meant for printers.
    new MutationObserver((changes) => {
      for (const node of changes.flatMap(({ addedNodes }) => [...addedNodes])) {
        if (!(node instanceof HTMLLinkElement) || node.rel !== "stylesheet") continue;
        // The link becomes a style sheet for printers until it has loaded; then "all" puts it in
        // force on the screen.
        node.media = "print";
        node.addEventListener("load", () => (node.media = "all"));
      }
    }).observe(document, { childList: true, subtree: true });
  });
  await page.route("**/*.css", async (route) => {
    // Once released, the promise stays resolved, so later requests pass without delay.
    await released;
    await route.continue();
  });
  return release;
}

test("a page looks as usual when its style sheets come after its image", async () => {
  const address = "exportexample.html";
  // The element may be in the page before its class is defined, hence the optional call of
  // getimage.
  const hasImage = () => !!document.querySelector("qivweb-orthogonalviewer")?.getimage?.();
  const usual = await openPage(user, address);
  await usual.waitForFunction(hasImage);

  // openPage would load the page at once, but the delay must be in place before the address is
  // opened.
  const page = await user.newPage();
  await page.setViewportSize(usual.viewportSize()!);
  const release = await delayStyles(page);
  // Waiting for the load event would never end here, as the style sheets are held back until
  // `release` is called below.
  await page.goto(pageUrl(address), { waitUntil: "commit" });
  await page.waitForFunction(hasImage);
  release();
  // Compares the pictures byte by byte, which needs windows of equal size. It polls because the
  // styles take effect only some time after the release.
  await expect
    .poll(async () => (await page.screenshot()).equals(await usual.screenshot()))
    .toBe(true);
  await page.close();
  await usual.close();
});

test.each<[name: string, address: string, color: number[], show: Act]>([
  [
    "the lines through a chosen node",
    "connviewer.html",
    [255, 136, 0],
    async (page) => {
      // The key is pressed only after this message, when the viewer says that it is ready.
      await page.locator(".alert", { hasText: "Connectivity Viewer initialized" }).waitFor();
      await page.keyboard.press("n");
    },
  ],
  [
    "landmarks",
    `editor.html?${image}`,
    [255, 0, 0],
    async (page) => {
      await alertOf(page, "info").filter({ hasText: "Image loaded" }).waitFor();
      await page.evaluate(() => {
        const points = [[60, 100, 90]];
        const set = { qivformat: "Landmarks", points, names: ["mark"], color: "#ff0000", size: 4 };
        const editor = document.querySelector("qivweb-landmarkcontrolelement")!;
        editor.setElementState({ sets: [JSON.stringify(set)] });
        document.querySelector("qivweb-orthogonalviewer")!.setcoordinates([30, 50, 45]);
      });
    },
  ],
  [
    "letters in the 3D view",
    `viewer.html?${image}`,
    [204, 102, 0],
    async (page) => {
      await alertOf(page, "info").filter({ hasText: "Image loaded" }).waitFor();
      const mode = page.locator(".lil-controller", { hasText: "Mode" }).locator("select");
      await mode.selectOption("3D Only");
    },
  ],
])("%s grow with the snapshot", async (_, address, color, show) => {
  const page = await openPage(user, address);
  await show(page);
  /** The share of each snapshot that has the colour. Lines of one pixel would lose theirs. */
  const [usual, large] = await page.evaluate(async (color) => {
    const snapshot = document.querySelector("qivweb-snapshotelement")!;
    const shares = [];
    for (const scale of [1, 4]) {
      snapshot.setElementState({ scale, crop: false });
      const canvas = await snapshot.getTestImage();
      const { data } = canvas.getContext("2d")!.getImageData(0, 0, canvas.width, canvas.height);
      // `pixel` is the place of the red byte. Each of the three parts may differ by up to 3, and
      // opacity is ignored.
      const hasColor = (pixel: number) =>
        color.every((value, part) => Math.abs(value - data[pixel + part]) < 4);
      let count = 0;
      for (let pixel = 0; pixel < data.length; pixel += 4) if (hasColor(pixel)) count++;
      // The data has four bytes for each pixel, so this is a quarter of the true share at both
      // scales, which doesn't matter for comparing them.
      shares.push(count / data.length);
    }
    return shares;
  }, color);
  // At scale 4 the picture has 16 times the pixels. A line that stayed one pixel wide would only
  // have 4 times as many, and its share would fall to a quarter.
  expect(large).toBeGreaterThanOrEqual(usual);
  await page.close();
});
