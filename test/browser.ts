import { cpSync, mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { chromium, type Browser, type BrowserContext, type Page } from "playwright-core";
import { afterAll, afterEach, expect, inject } from "vitest";
import { findChromium } from "../tools/install.mjs";

/** What pages have thrown or logged as an error since the last test. */
const errors: string[] = [];
const expectedErrors: RegExp[] = [];

/** Names errors that the running test causes on purpose. Any other error fails it. */
export function expectErrors(...texts: RegExp[]): void {
  expectedErrors.push(...texts);
}

function checkErrors(): void {
  const expected = expectedErrors.splice(0);
  const found = errors.splice(0).filter((error) => !expected.some((text) => text.test(error)));
  expect(found, "errors of the pages").toEqual([]);
}
afterEach(checkErrors);
// This reports errors from before the first test too, such as a page that didn't open.
afterAll(checkErrors);

function watch(context: BrowserContext): void {
  context.setDefaultTimeout(inject("patience"));
  context.on("weberror", (error) => errors.push(String(error.error())));
  context.on("console", (message) => {
    if (message.type() === "error") errors.push(`${message.text()} ${message.location().url}`);
  });
}

/**
 * Starts a Chromium that draws 3D scenes in software, so that pictures are the same on every
 * machine, and that skips animations.
 */
export async function launchBrowser(switches: string[] = []): Promise<Browser> {
  const executablePath = findChromium();
  if (!executablePath) throw new Error("No Chromium on the PATH; set CHROMIUM to its place.");
  const browser = await chromium.launch({
    executablePath,
    args: [
      "--use-angle=swiftshader",
      "--enable-unsafe-swiftshader",
      "--force-prefers-reduced-motion",
      "--disable-background-networking",
      "--disable-component-update",
      "--disable-sync",
      "--no-first-run",
      ...switches,
    ],
  });
  browser.on("context", watch);
  return browser;
}

/** A browser for the tests of one file, which ends with them. */
export async function startBrowser(): Promise<Browser> {
  const browser = await launchBrowser();
  afterAll(() => browser.close());
  return browser;
}

/**
 * The address of a built page, such as `pageUrl("viewer.html?image=images/x.nii.gz")`.
 * "sources/viewer.html" is the same page from its sources, which shares its modules with the test.
 */
export function pageUrl(name: string): string {
  return new URL(name, inject("pagesUrl")).href;
}

/**
 * Copies the built pages to a new folder. The test may change them, and removes the folder in the
 * end.
 */
export function copyPages(): string {
  const folder = mkdtempSync(join(tmpdir(), "application-"));
  cpSync(inject("pagesFolder"), folder, { recursive: true });
  return folder;
}

/**
 * The address by which a test imports a source file into a page. Use it in pages from sources,
 * which share their modules with it. A built page would load the file and all its imports a second
 * time.
 */
export function moduleUrl(path: string): string {
  return pageUrl(`/@fs/${resolve(import.meta.dirname, "..", path).replace(/^\//, "")}`);
}

/**
 * Opens a page by its address; without one an empty page, for testing modules without elements.
 * Pages of one context share what they store.
 */
export async function openPage(
  browser: Browser | BrowserContext,
  name = "blank",
  size = { width: 1400, height: 900 },
): Promise<Page> {
  const page = await browser.newPage();
  await page.setViewportSize(size);
  // The test runner rewrites `import()`, also in functions that a test sends into the page.
  await page.addInitScript("globalThis.__vite_ssr_dynamic_import__ = (url) => import(url);");
  if (name === "blank") {
    await page.route("**/blank", (route) =>
      route.fulfill({ contentType: "text/html", body: "<!doctype html><title>Test</title>" }),
    );
  }
  await page.goto(pageUrl(name));
  return page;
}

/** Lets the page read noise from its canvases in place of their content, as Firefox can. */
export function hideCanvases(page: Page): Promise<void> {
  return page.evaluate(() => {
    const fillWithNoise = (pixels: Uint8Array | Uint8ClampedArray) => {
      pixels.forEach((_, i) => (pixels[i] = 256 * Math.random()));
    };
    for (const { prototype } of [CanvasRenderingContext2D, OffscreenCanvasRenderingContext2D]) {
      const { getImageData } = prototype;
      prototype.getImageData = function (...place) {
        const pixels = getImageData.apply(this, place);
        fillWithNoise(pixels.data);
        return pixels;
      };
    }
    WebGL2RenderingContext.prototype.readPixels = (...parameters: unknown[]) => {
      const { buffer } = parameters.find((value) => ArrayBuffer.isView(value))!;
      fillWithNoise(new Uint8Array(buffer));
    };
  });
}
