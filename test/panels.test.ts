/*
 * Follows panels of the gallery page as they open, give way to each other and move between dock
 * and sidebar. Panels are shown through the page's `gallery` object and otherwise operated with
 * real clicks, and the results are read from the document: section titles, the sidebar's width and
 * header, and positions in the window. Each test has a page of its own, so its dock depends only
 * on the panels that it opened itself.
 */
import type { Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import type { QivWebPanel } from "../src/coreweb/qivweb_panel.js";
import { startBrowser } from "./browser.js";
import { openGallery } from "./gallery.js";
import type { Gallery } from "./pages/gallery.js";

declare const gallery: Gallery;

const browser = await startBrowser();
let page: Page;
beforeEach(async () => {
  page = await openGallery(browser);
  // Vitest runs a function returned from `beforeEach` as the cleanup after the test.
  return () => page.close();
});

/**
 * The names go over in one call, so the panels open in the order given, without user input or a
 * repaint between them.
 */
const show = (...names: string[]) =>
  page.evaluate((all) => all.forEach((name) => gallery.panels[name].show()), names);

/** The titles of the docked panels, each with "open" when its section is. */
const dock = () =>
  page.locator("#dock .accordion + .accordion .accordion-button").evaluateAll((buttons) =>
    buttons.map((button) => {
      // The selector takes only accordions that directly follow another one, so the first
      // accordion of the dock never appears in this list.
      const open = button.getAttribute("aria-expanded") === "true";
      return button.textContent! + (open ? " open" : "");
    }),
  );

const sidebar = async () => ({
  width: (await page.locator("#sidebar").boundingBox())!.width,
  text: await page.locator("#sidebarheader").innerText(),
});

test("the oldest panel makes room in the dock and keeps what was done in it", async () => {
  await show("Smooth Image");
  // This tick is what has to survive while the panel is out of the dock; it is checked again after
  // the panel returns.
  await page.locator("#dock").getByLabel("Overwrite").last().check();
  await show("Snapshot");
  expect(await dock()).toEqual(["Smooth Image", "Viewer Snapshot open"]);
  // These make six panels shown so far, but the dock lists five: Smooth Image, the first one
  // opened, is gone.
  await show("Threshold", "Atlas Tool", "Landmark Editor", "Reslice");
  const others = ["Viewer Snapshot", "Threshold", "Atlas Tool", "Landmark Editor"];
  expect(await dock()).toEqual([...others, "Reslice open"]);

  // This time Threshold leaves, although Viewer Snapshot was opened before it.
  await show("Smooth Image");
  expect(await dock()).toEqual([
    ...others.filter((name) => name !== "Threshold"),
    "Reslice",
    "Smooth Image open",
  ]);
  expect(await page.locator("#dock").getByLabel("Overwrite").last().isChecked()).toBe(true);
  const active = await page.evaluate(() => {
    const { panels } = gallery;
    // `QivWebPanel` is imported here as a type only, so the page reaches its static method through
    // the constructor of a panel.
    const Panel = panels.Snapshot.constructor as typeof QivWebPanel;
    return Panel.getActivePanels().map((panel) => panel.options.name);
  });
  // The dock's five panels are expected in alphabetical order, unlike the order in which they are
  // docked.
  expect(active).toEqual([
    "Atlas Tool",
    "Landmark Editor",
    "Reslice",
    "Smooth Image",
    "Viewer Snapshot",
  ]);
});

test("a panel moves between dock and sidebar and leaves nothing behind", async () => {
  await show("Atlas Tool");
  await page.getByRole("button", { name: "Move to the sidebar" }).click();
  expect(await dock()).toEqual([]);
  expect(await sidebar()).toEqual({ width: 315, text: "Atlas Tool" });

  // Minimized, the sidebar keeps a strip of 60 pixels, and the panel counts as closed although
  // Enlarge brings it back.
  await page.getByRole("button", { name: "Minimize" }).click();
  expect(await sidebar()).toEqual({ width: 60, text: "" });
  expect(await page.evaluate(() => gallery.panels["Atlas Tool"].isOpen())).toBe(false);
  await page.getByRole("button", { name: "Enlarge" }).click();
  expect((await sidebar()).width).toBe(315);

  await page.getByRole("button", { name: "Minimize" }).click();
  // Showing a minimized panel puts it in the dock and takes the strip away as well.
  await show("Atlas Tool");
  expect(await dock()).toEqual(["Atlas Tool open"]);
  expect(await sidebar()).toEqual({ width: 0, text: "" });

  await page.getByRole("button", { name: "Move to the sidebar" }).click();
  await show("Clusters");
  expect(await sidebar()).toEqual({ width: 315, text: "Cluster Analyzer" });
  // The panel that was pushed out of the sidebar is not moved to the dock but ends up in no place
  // at all.
  expect(await page.evaluate(() => gallery.panels["Atlas Tool"].state)).toBe("empty");
  await page.locator("#sidebar").getByRole("button", { name: "Close" }).click();
  expect((await sidebar()).width).toBe(0);
});

test("a panel that opens below the edge of the window comes into view", async () => {
  await page.setViewportSize({ width: 1000, height: 500 });
  await page.getByRole("button", { name: "Viewer Controls" }).click();
  await show("Threshold", "Smooth Image");
  const lastControl = page.locator("#dock select").last();
  const bottom = async () => {
    const box = (await lastControl.boundingBox())!;
    return box.y + box.height;
  };
  // Polled, since the page may take a while to scroll. The limit leaves 25 of the window's 500
  // pixels below the control.
  await expect.poll(bottom).toBeLessThan(475);

  // In a narrow window the sidebar lies below everything else.
  await page.setViewportSize({ width: 390, height: 800 });
  await show("Clusters");
  const top = async () => (await page.getByText("Cluster Analyzer").boundingBox())!.y;
  await expect.poll(top).toBeLessThan(700);
  // The poll would also accept a title that has scrolled off the top, so its lower limit is
  // checked separately.
  expect(await top()).toBeGreaterThan(60);
});
