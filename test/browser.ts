import { execFileSync } from "node:child_process";
import { resolve } from "node:path";
import { chromium, type Browser, type BrowserContext, type Page } from "playwright-core";
import { inject } from "vitest";

function findChromium(): string {
  if (process.env.CHROMIUM) return process.env.CHROMIUM;
  for (const name of ["chromium", "chromium-browser", "google-chrome"]) {
    try {
      return execFileSync("which", [name], { encoding: "utf8" }).trim();
    } catch {
      // Try the next name.
    }
  }
  throw new Error("No Chromium on the PATH; set CHROMIUM to its place.");
}

/** A Chromium that draws 3D scenes in software, so that pictures are alike on every machine. */
export function launchBrowser(switches: string[] = []): Promise<Browser> {
  return chromium.launch({
    executablePath: findChromium(),
    args: [
      "--use-angle=swiftshader",
      "--enable-unsafe-swiftshader",
      "--disable-background-networking",
      "--disable-component-update",
      "--disable-sync",
      "--no-first-run",
      ...switches,
    ],
  });
}

/** The address of a page, such as `pageUrl("viewer.html?image=images/x.nii.gz")`. */
export function pageUrl(name: string): string {
  return new URL(name, inject("pagesUrl")).href;
}

/** The address from which a page, and the modules that it has loaded, import a source file. */
export function moduleUrl(path: string): string {
  return pageUrl(`/@fs/${resolve(import.meta.dirname, "..", path).replace(/^\//, "")}`);
}

/**
 * An empty page of our server, for testing modules without elements. What the page logs as an
 * error, or throws, is collected in `errors`. Pages of one context share what they store.
 */
export async function openPage(
  browser: Browser | BrowserContext,
  name = "blank",
  size = { width: 1400, height: 900 },
): Promise<{ page: Page; errors: string[] }> {
  const page = await browser.newPage();
  await page.setViewportSize(size);
  // The test runner rewrites `import()`, also in functions that a test sends into the page.
  await page.addInitScript("globalThis.__vite_ssr_dynamic_import__ = (url) => import(url);");
  const errors: string[] = [];
  page.on("pageerror", (error) => errors.push(String(error)));
  page.on("console", (message) => {
    if (message.type() === "error") errors.push(message.text());
  });
  if (name === "blank") {
    await page.route("**/blank", (route) =>
      route.fulfill({ contentType: "text/html", body: "<!doctype html><title>Test</title>" }),
    );
  }
  await page.goto(pageUrl(name));
  return { page, errors };
}
