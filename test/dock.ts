/*
 * Opens viewer pages and finds the controls in their docked panels. The locators start from
 * panelOf, which wants the exact title, so a control of the same name in another panel isn't
 * found.
 */
import type { BrowserContext, Page } from "playwright-core";
import { openPage } from "./browser.js";

/** Opens a viewer page, and waits until each of its viewers shows an image. */
export async function openImages(
  user: BrowserContext,
  address: string,
  viewers = 1,
): Promise<Page> {
  const page = await openPage(user, address);
  await page.waitForFunction((count) => {
    const shown = [...document.querySelectorAll("qivweb-orthogonalviewer")];
    // The count must match exactly: with more images than expected the wait runs into its timeout.
    return shown.filter((viewer) => viewer.getimage()).length === count;
  }, viewers);
  return page;
}

/** The docked panel with this title. */
export const panelOf = (page: Page, title: string) =>
  page.locator(".accordion-item", { has: page.getByText(title, { exact: true }) });

export const controlOf = (page: Page, panel: string, name: string) =>
  panelOf(page, panel).locator(".lil-controller", { hasText: name });

export const buttonOf = (page: Page, panel: string, name: string) =>
  panelOf(page, panel).getByRole("button", { name, exact: true });

export const press = (page: Page, panel: string, button: string) =>
  buttonOf(page, panel, button).click();
