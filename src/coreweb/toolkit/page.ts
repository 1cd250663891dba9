import { platform } from "#platform";
import * as genericio from "../../core/qiv_genericio.js";
import { pageFolder, pageName, plainAddress, timestamp } from "./pageaddress.js";

/** @public */
export function inDesktopApp(): boolean {
  return platform.environment === "desktop";
}

/**
 * Calls back when the page has loaded; at once if it has already. The order of the calls is kept.
 */
export function runAfterAllLoaded(callback: () => unknown): void {
  if (document.readyState === "complete") callback();
  else window.addEventListener("load", () => callback(), { once: true });
}

/**
 * Ignores files that are dropped on the page. Otherwise the browser would show them in its place.
 */
export function refuseFiles(): void {
  for (const type of ["dragover", "drop"] as const) {
    window.addEventListener(type, (event) => {
      event.preventDefault();
      if (event.dataTransfer) event.dataTransfer.dropEffect = "none";
    });
  }
}

/**
 * Loads the script of a storage vendor from its fixed address. A script may do whatever the page
 * may: never take the address from a query or a file.
 */
export async function loadJavaScriptModule(
  url: string,
  attributes: Record<string, string> = {},
): Promise<void> {
  if (platform.environment === "desktop" || !url.startsWith("https://")) {
    throw new Error(`Module ${url} failed to load: only web pages load scripts, and only by https`);
  }
  const script = document.createElement("script");
  for (const [name, value] of Object.entries(attributes)) script.setAttribute(name, value);
  script.src = url;
  await new Promise((resolve, reject) => {
    script.addEventListener("load", resolve);
    script.addEventListener("error", () => reject(new Error(`Module ${url} failed to load`)));
    document.head.append(script);
  });
  console.log("++++ Loaded", url);
}

export function getQueryParameter(name: string, url = location.href): string | null {
  return new URL(url, location.href).searchParams.get(name);
}

export function getWebPageURL(): string {
  return plainAddress(location.href);
}

export function getWebPageName(): string {
  return pageName(location.href);
}

export function getScope(): string {
  return pageFolder(location.href);
}

/** Sets the folder with the images that come with the system. */
export function setWebPageImagePath(path: string): void {
  genericio.setImagePath(path);
  console.log("Setting BASE URL for images to", path);
}

export function getWebPageImagePath(): string {
  return genericio.getimagepath();
}

export function createTimestamp(): string {
  return timestamp(new Date());
}
