/** Random actions of people on a page, with the mouse and the keyboard. */
import { readFileSync } from "node:fs";
import { basename, join } from "node:path";
import type { Locator, Page } from "playwright-core";
import { dropFiles } from "../../test/dropfiles.js";

/** Makes a generator of random numbers from 0 to below 1, which are the same for the same seed. */
export function createRandom(seed: number): () => number {
  // `>>> 0` keeps the state an unsigned 32-bit integer: the seed -1 starts as 4294967295.
  let state = seed >>> 0;
  return () => {
    // The step is odd, so the state passes through all 2 ** 32 values before it repeats. The lines
    // below only scramble a copy of it.
    state = (state + 0x6d2b79f5) >>> 0;
    let mixed = Math.imul(state ^ (state >>> 15), state | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    // The scrambled number is at most 2 ** 32 - 1, so the quotient stays below 1. `below` relies
    // on that.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

/**
 * Draws from one shared generator. A walk can be repeated only if the draws come in the same
 * number and order, so an added or removed draw changes all that follows it.
 */
export class Choice {
  constructor(readonly random: () => number) {}

  /**
   * Gives a whole number from 0 to `count` - 1: with a count of 4, 0.99 becomes 3.
   */
  below(count: number): number {
    return Math.floor(this.random() * count);
  }

  /**
   * The list must not be empty, or the result is undefined in spite of its type.
   */
  of<Item>(items: readonly Item[]): Item {
    return items[this.below(items.length)];
  }

  /** Chooses one of the visible elements whose text is allowed; null if there are none. */
  async shown(locator: Locator, forbidden?: RegExp): Promise<Locator | null> {
    const shown: Locator[] = [];
    for (const one of await locator.all()) {
      if (!(await one.isVisible()) || !(await one.isEnabled())) continue;
      // A pattern must not have the `g` flag, as `test` would then go on from its last match and
      // skip names.
      if (!forbidden?.test(await nameOf(one))) shown.push(one);
    }
    // Nothing is drawn from the generator if there is no candidate.
    return shown.length > 0 ? this.of(shown) : null;
  }
}

/**
 * Prefers the label, which a button with only an icon needs. White space is collapsed so that
 * patterns with `^` and `$` fit names that wrap over several lines.
 */
async function nameOf(element: Locator): Promise<string> {
  const name = (await element.getAttribute("aria-label")) ?? (await element.innerText());
  return name.trim().replace(/\s+/g, " ");
}

/** An action. Returns a description of what it did; null if it found nothing to do it with. */
type Act = (page: Page, choose: Choice) => Promise<string | null>;

const root = join(import.meta.dirname, "../..");
const heads = ["ras", "las", "lps", "sagittal", "coronal"];
const scans = [
  "src/images/MNI_T1_2mm_stripped_ras.nii.gz",
  "src/images/ISAS_SPECT_Template.nii.gz",
  ...heads.map((name) => `test/fixtures/heads/${name}.nii.gz`),
];
const overlays = [
  "src/images/velmor_broadmann_2mm_ras.nii.gz",
  "src/images/ISASHN_Standard_Deviation.nii.gz",
  ...heads.map((name) => `test/fixtures/heads/${name}.nii.gz`),
];

/** Actions that take minutes, leave the page or save a file. */
const forbidden =
  /save|export|import|load .*(image|overlay|objectmap|state|matrix|file)$|download|restart|manual|registration|motion|deface|bias|network|recon|file source|aws|dicom|segment|regulari|play|^run$|^\.\.$/i;

const dock = ".qivlayoutdock";

/**
 * Presses a mouse button in a view, moves a little and lets go. The left button has a chance of 3
 * in 5.
 */
const dragInViews: Act = async (page, choose) => {
  const canvas = await choose.shown(page.locator("qivweb-viewerlayoutelement .qivlayoutrenderer"));
  const box = await canvas?.boundingBox();
  if (!box) return null;
  const button = choose.of(["left", "left", "left", "middle", "right"] as const);
  let x = box.x + choose.random() * box.width;
  let y = box.y + choose.random() * Math.min(box.height, 780);
  // With 0 steps this is a plain click. Each step moves by at most 20 pixels along x and y, so
  // three drift by at most 60.
  const steps = choose.below(4);
  const text = `${button} button at ${Math.round(x)}, ${Math.round(y)}, ${steps} steps`;
  await page.mouse.move(x, y);
  await page.mouse.down({ button });
  for (let step = 0; step < steps; step++) {
    x += 40 * (choose.random() - 0.5);
    y += 40 * (choose.random() - 0.5);
    await page.mouse.move(x, y);
  }
  await page.mouse.up({ button });
  return text;
};

/**
 * Makes an action that clicks one of the elements that fit the selector, leaving out those with a
 * forbidden name.
 */
const press =
  (selector: string): Act =>
  async (page, choose) => {
    const button = await choose.shown(page.locator(selector), forbidden);
    if (!button) return null;
    // The name is read first, since the click may change or remove the button.
    const name = await nameOf(button);
    await button.click();
    return `pressed "${name}"`;
  };

/**
 * Changes one setting in a lil-gui panel. The kind of control is found by trying a list, a slider
 * and a checkbox in turn; for other kinds the result is null, and the walk draws another action.
 */
const changeControl: Act = async (page, choose) => {
  const controls = page.locator(".lil-controller:not(.lil-function, .lil-disabled)");
  const control = await choose.shown(controls, forbidden);
  if (!control) return null;
  const name = await nameOf(control.locator(".lil-name"));
  const select = control.locator("select");
  if ((await select.count()) > 0) {
    // This can be the option that is already chosen, which is then described like a change.
    const option = choose.of(await select.locator("option").allTextContents());
    await select.selectOption(option);
    return `chose "${option}" in "${name}"`;
  }
  const slider = control.locator(".lil-slider");
  if ((await slider.count()) > 0) {
    const { width } = (await slider.boundingBox())!;
    const share = choose.random();
    // Stays 1 pixel away from both ends: with a width of 102, a share of 0.5 clicks at 51.
    await slider.click({ position: { x: share * (width - 2) + 1, y: 5 } });
    return `set "${name}" to ${share.toFixed(2)} of its range`;
  }
  const box = control.locator('input[type="checkbox"]');
  if ((await box.count()) === 0) return null;
  await box.click();
  return `ticked "${name}"`;
};

const tickBox: Act = async (page, choose) => {
  const box = await choose.shown(page.locator(`${dock} .form-check`));
  if (!box) return null;
  await box.locator("input").click();
  return `ticked "${await nameOf(box)}"`;
};

/**
 * Opens a menu and clicks an entry in it. Entries can only be looked up after the first click,
 * because the selector wants the menu to be shown.
 */
const chooseFromMenu: Act = async (page, choose) => {
  const menu = await choose.shown(page.locator(".navbar .dropdown-toggle"), /registration/i);
  if (!menu) return null;
  const name = await nameOf(menu);
  await menu.click();
  const entry = await choose.shown(
    page.locator(".navbar .dropdown-menu.show .dropdown-item"),
    forbidden,
  );
  if (!entry) {
    // The menu is open by now and would otherwise stay in the way of the next action.
    await page.keyboard.press("Escape");
    return null;
  }
  const text = `${name}: ${await nameOf(entry)}`;
  await entry.click();
  return text;
};

/**
 * Drops a scan, and in 4 of 10 cases a second file with it. The heads are in both lists, so the
 * two can be the same file.
 */
const dropImages: Act = async (page, choose) => {
  const paths = [choose.of(scans)];
  if (choose.random() < 0.4) paths.push(choose.of(overlays));
  const x = choose.of([200, 800]);
  const files = paths.map((path) => ({
    name: basename(path),
    buffer: readFileSync(join(root, path)),
  }));
  await dropFiles(page, files, x);
  return `dropped ${files.map(({ name }) => name).join(" and ")} at ${x}`;
};

const resize: Act = async (page, choose) => {
  // Widths go from 900 to 1600 and heights from 650 to 1000, in steps of 50.
  const size = { width: 900 + 50 * choose.below(15), height: 650 + 50 * choose.below(8) };
  await page.setViewportSize(size);
  return `made the window ${size.width} × ${size.height}`;
};

const turnWheel: Act = async (page, choose) => {
  const by = choose.of([-200, -100, 100, 200]);
  // The wheel acts on what is below the pointer, so the pointer has to be placed first.
  await page.mouse.move(300, 300);
  await page.mouse.wheel(0, by);
  return `turned the wheel by ${by}`;
};

const pressKey: Act = async (page, choose) => {
  const key = choose.of(["n", "p", "Shift+N", "Shift+P"]);
  await page.keyboard.press(key);
  return `pressed ${key}`;
};

/** The actions to choose from. Frequent ones are listed several times. */
const common = [
  ...[dragInViews, dragInViews, dragInViews, dragInViews],
  ...[press(".qivarrow"), turnWheel, changeControl, changeControl, changeControl],
  ...[press(`${dock} .accordion-button, ${dock} .lil-title`), chooseFromMenu, chooseFromMenu],
  ...[press(`${dock} .btn`), press(`${dock} .btn`), resize],
];
/**
 * `common` has 15 entries, so here 2 of 17 draws drop images.
 */
const withImages = [...common, dropImages, dropImages];

interface WalkedPage {
  query: string;
  acts: Act[];
}

const brain = "images/MNI_T1_2mm_stripped_ras.nii.gz";

/**
 * The keys are also the names of the HTML files. Their order matters: a page's position is added
 * to its seed, so moving an entry changes what a given seed does.
 */
export const pages: Record<string, WalkedPage> = {
  viewer: { query: `image=${brain}`, acts: withImages },
  editor: {
    query: `image=${brain}`,
    acts: [...withImages, dragInViews, dragInViews, tickBox, tickBox],
  },
  overlayviewer: { query: `image=${brain}`, acts: [...withImages, press(".nav-tabs a")] },
  dualviewer: { query: `image=${brain}&image2=${brain}`, acts: withImages },
  connviewer: { query: "", acts: [...common, pressKey, pressKey] },
};
