import { cpSync, mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { chromium, type Browser, type BrowserContext, type Page } from "playwright-core";
import { afterAll, afterEach, expect, inject } from "vitest";
import { findChromium } from "../tools/install.mjs";

/** What pages have thrown or logged as an error since the last test. */
const errors: string[] = [];
const expectedErrors: RegExp[] = [];

/** Names the errors that the running test brings about; any other one fails it. */
export function expectErrors(...texts: RegExp[]): void {
  expectedErrors.push(...texts);
}

function checkErrors(): void {
  const expected = expectedErrors.splice(0);
  const found = errors.splice(0).filter((error) => !expected.some((text) => text.test(error)));
  expect(found, "errors of the pages").toEqual([]);
}
afterEach(checkErrors);
// Also tells why a page didn't open before the first test.
afterAll(checkErrors);

function watch(context: BrowserContext): void {
  context.setDefaultTimeout(inject("patience"));
  context.on("weberror", (error) => errors.push(String(error.error())));
  context.on("console", (message) => {
    if (message.type() === "error") errors.push(`${message.text()} ${message.location().url}`);
  });
}

/**
 * A Chromium that draws 3D scenes in software, so that pictures are alike on every machine, and
 * doesn't let anybody wait for movements.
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

/**
 * The address of a built page, such as `pageUrl("viewer.html?image=images/x.nii.gz")`. Its sources,
 * which share their modules with the test, are "sources/viewer.html".
 */
export function pageUrl(name: string): string {
  return new URL(name, inject("pagesUrl")).href;
}

/** The built pages in a folder of the test's own, which may change them and removes them in the end. */
export function copyPages(): string {
  const folder = mkdtempSync(join(tmpdir(), "application-"));
  cpSync(inject("pagesFolder"), folder, { recursive: true });
  return folder;
}

/**
 * The address from which a page imports a source file. The page shares the file, and what that
 * imports, only with its own sources: a built page would have all of it twice.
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

/** Gives the page noise in place of what it draws and computes on canvases, as Firefox can. */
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
