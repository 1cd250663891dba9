import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Browser, Page } from "playwright-core";
import { build } from "vite";
import { Choice, createRandom, pages } from "./acts.js";
import type * as inspecting from "./inspection.js";

/** Only exists in the page, where an init script defines it. */
declare const inspection: typeof inspecting;

export interface WalkOptions {
  name: string;
  seed: number;
  acts: number;
  /** The first act after which the page is checked. */
  from: number;
  /** The folder for pictures of faults. */
  pictures?: string;
}

export const pageNames = Object.keys(pages);

/** After this many actions, a state is stored, changed and restored. */
const stateEvery = 6;

const size = { width: 1400, height: 900 };

/** The longest wait in milliseconds. It is long, so that a busy machine only takes longer. */
const patience = 300_000;

/** Waits until the page has finished its work, answers its questions, and closes its messages. */
async function settle(page: Page, choose: Choice): Promise<void> {
  for (let dialogs = 0; dialogs < 5; dialogs++) {
    await page.waitForFunction(
      () =>
        document.querySelector(".modal.show") ??
        !document.querySelector(".qivwebactive .btn:disabled, .alert-success"),
    );
    await page.waitForTimeout(350);
    const dialog = page.locator(".modal.show").last();
    if ((await dialog.count()) === 0) break;
    const button = await choose.shown(dialog.locator(".modal-footer .btn"), /save/i);
    if (button) await button.click();
    else await page.keyboard.press("Escape");
  }
  await page.evaluate(() => {
    for (const alert of document.querySelectorAll(".alert")) alert.remove();
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  });
  // Neither the focus nor the pointer may highlight anything.
  await page.mouse.move(3, page.viewportSize()!.height - 3);
  await page.locator(".tooltip").first().waitFor({ state: "detached" });
  await page.waitForTimeout(100);
}

/** Bundles `inspection.ts` into one script, as the pages can only load their own modules. */
export async function bundleInspection(): Promise<string> {
  const built = await build({
    configFile: false,
    logLevel: "warn",
    build: {
      write: false,
      lib: {
        entry: join(import.meta.dirname, "inspection.ts"),
        formats: ["iife"],
        name: "inspection",
      },
    },
  });
  const [{ output }] = built as { output: { code: string }[] }[];
  return output[0].code;
}

/** Walks through a page. Returns true if no fault was found. */
export async function walk(
  browser: Browser,
  address: string,
  inspector: string,
  { name, seed, acts, from, pictures }: WalkOptions,
): Promise<boolean> {
  // Each page gets its own random numbers.
  const choose = new Choice(createRandom(1000 * seed + pageNames.indexOf(name)));
  console.log(`Walking through ${name} with seed ${seed}`);
  const context = await browser.newContext({ viewport: size, reducedMotion: "reduce" });
  context.setDefaultTimeout(patience);
  const page = await context.newPage();
  await page.addInitScript(
    `${inspector}; globalThis.inspection = inspection; inspection.watchTexts();`,
  );
  const errors: string[] = [];
  page.on("pageerror", (error) => errors.push(String(error.stack)));
  page.on("console", (message) => {
    if (message.type() === "error") errors.push(message.text());
  });
  page.on("popup", (popup) => void popup.close());
  page.on("filechooser", (chooser) => void chooser.setFiles([]));

  /** The last two pictures, to be saved if a fault is found. */
  let album: Buffer[] = [];
  const look = async () => {
    const picture = await page.screenshot();
    album = [...album.slice(-1), picture];
    return picture.toString("base64");
  };
  const redraw = () => page.evaluate(() => void window.dispatchEvent(new Event("resize")));
  const differs = async (before: string, after: string, what: string) => {
    const pair = [before, after] as const;
    const [count, box] = await page.evaluate(([a, b]) => inspection.compare(a, b), pair);
    return count > 12 ? [`${what} changes ${count} pixels within ${box.join()}`] : [];
  };

  await page.goto(new URL(`${name}.html?${pages[name].query}`, address).href);
  await page.waitForFunction(() => document.querySelector("qivweb-orthogonalviewer")?.getimage());
  await page.waitForTimeout(3000);
  await settle(page, choose);

  const act = async () => {
    for (;;) {
      const text = await choose.of(pages[name].acts)(page, choose);
      if (text) return text;
    }
  };
  /** Checks the page, and checks again if a message has appeared in the meantime. */
  const check = async (): Promise<string[]> => {
    await settle(page, choose);
    const picture = await look();
    const faults = await page.evaluate((picture) => inspection.findFaults(picture), picture);
    await redraw();
    await page.waitForTimeout(200);
    const fresh = await look();
    if ((await page.locator(".modal.show, .alert").count()) > 0) return check();
    return [...faults, ...(await differs(picture, fresh, "a fresh drawing"))];
  };
  const restoreAfter = async (change: () => Promise<unknown>): Promise<string[]> => {
    const app = 'document.querySelector("[qiv-menubarid]")';
    await page.evaluate(`globalThis.walked = JSON.stringify(${app}.getElementState(true))`);
    const before = await look();
    const window = page.viewportSize()!;
    const getThemeAndDocks = () =>
      page.evaluate(() => {
        const docks = [...document.querySelectorAll<HTMLElement>(".qivlayoutdock")];
        const widths = docks.map(({ offsetWidth }) => offsetWidth);
        return [document.documentElement.dataset.bsTheme, ...widths].join();
      });
    const themeAndDocks = await getThemeAndDocks();
    await change();
    await settle(page, choose);
    // The window's size, the colour theme and the width of the dock don't belong to the state.
    await page.setViewportSize(window);
    if ((await getThemeAndDocks()) !== themeAndDocks) return [];
    await page.evaluate(`void ${app}.restoreState(JSON.parse(globalThis.walked))`);
    await settle(page, choose);
    return differs(before, await look(), "the state, brought back,");
  };

  for (let number = 1; number <= acts; number++) {
    console.log(`${number}. ${await act()}`);
    await settle(page, choose);
    const faults = number >= from ? await check() : [];
    if (faults.length === 0 && number % stateEvery === 0) {
      let text = "";
      const found = await restoreAfter(async () => (text = await act()));
      console.log(`   stored a state, ${text}, and brought it back`);
      if (number >= from) faults.push(...found);
    }
    faults.push(...errors.splice(0));
    if (faults.length === 0) continue;
    console.log(`WRONG on ${name}, seed ${seed}, act ${number}:\n  ${faults.join("\n  ")}`);
    if (pictures) {
      mkdirSync(pictures, { recursive: true });
      for (const [i, picture] of album.entries()) {
        writeFileSync(join(pictures, `${name}-${seed}-${number}-${i + 1}.png`), picture);
      }
    }
    await context.close();
    return false;
  }
  await context.close();
  return true;
}
