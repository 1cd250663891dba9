/*
 * Measures in the browser whether people can read the pages, in the dark and in the bright mode.
 * One function runs inside the page, works out the contrast of the visible texts and fields
 * against what lies behind them, and returns a line for each that is too faint, so an empty list
 * means success. The tests open panels, dialogs, alerts and a menu of the gallery before they call
 * it, because hidden elements are not judged. The last test checks the switch between the two
 * modes itself.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { startBrowser } from "./browser.js";
import { choose, openGallery } from "./gallery.js";
import type { Gallery } from "./pages/gallery.js";

declare const gallery: Gallery;

const browser = await startBrowser();

/**
 * The texts and fields on the page that are too faint, with their contrast by the WCAG formula:
 * below 4.5 for texts, below 3 for the outline of a field.
 */
function findFaint(): string[] {
  // The whole function is sent to the page as source text, so its helpers and types must stay
  // inside it.
  type Color = [number, number, number, number];
  const context = new OffscreenCanvas(1, 1).getContext("2d", { willReadFrequently: true })!;
  // Painting one pixel lets the browser translate any CSS colour into numbers. The pixel is
  // cleared first, or a translucent colour would mix with the one before it.
  const read = (color: string): Color => {
    context.clearRect(0, 0, 1, 1);
    context.fillStyle = color;
    context.fillRect(0, 0, 1, 1);
    const [red, green, blue, alpha] = context.getImageData(0, 0, 1, 1).data;
    return [red, green, blue, alpha / 255];
  };
  // Blends a translucent colour with an opaque one: white with an alpha of 0.5 over black gives
  // 127.5 in each channel.
  const over = (top: Color, below: Color): Color => {
    const mix = (index: number) => top[index] * top[3] + below[index] * (1 - top[3]);
    return [mix(0), mix(1), mix(2), 1];
  };
  // Climbs through the parents until a background is opaque and lays the translucent ones over it.
  // Above the root element the page counts as white.
  const background = (element: Element | null): Color => {
    if (!element) return [255, 255, 255, 1];
    const own = read(getComputedStyle(element).backgroundColor);
    return own[3] === 1 ? own : over(own, background(element.parentElement));
  };
  const luminance = (color: Color) => {
    const [red, green, blue] = color.slice(0, 3).map((value) => {
      const part = value / 255;
      return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
    });
    return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
  };
  const contrast = (first: Color, second: Color) => {
    // The lighter colour goes on top of the fraction, so the order of the arguments does not
    // matter. Equal colours give 1, black and white 1.05 / 0.05 = 21.
    const [dark, light] = [luminance(first), luminance(second)].sort((a, b) => a - b);
    return (light + 0.05) / (dark + 0.05);
  };

  const faint: string[] = [];
  const check = (what: string, color: string, behind: Color, enough: number) => {
    // A translucent text is first blended with its background, because that mixture is what the
    // eye sees.
    const ratio = contrast(over(read(color), behind), behind);
    if (ratio < enough) faint.push(`${what}: ${ratio.toFixed(2)}`);
  };
  const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  let count = 0;
  while (texts.nextNode()) {
    const element = texts.currentNode.parentElement!;
    const text = texts.currentNode.textContent!.trim();
    const seen = element.checkVisibility({ visibilityProperty: true });
    // Texts that cannot be used or seen do not count, and neither do options, which the browser
    // draws in its own way.
    if (!text || !seen || element.closest(":disabled, option, script")) continue;
    count += 1;
    check(text.slice(0, 30), getComputedStyle(element).color, background(element), 4.5);
  }
  for (const field of document.querySelectorAll("input, select, textarea")) {
    const style = getComputedStyle(field);
    if (!field.checkVisibility()) continue;
    // Checkboxes, sliders and the like show no text of their own. Selects and text areas pass the
    // first condition.
    if (!(field instanceof HTMLInputElement) || /text|number/.test(field.type)) {
      check("text of a field", style.color, background(field), 4.5);
    }
    if (field.closest(".lil-gui")) continue;
    // An outline stands out against what surrounds the field, so it is compared with the parent's
    // background and not with the field's own.
    check(`outline of a ${field.className}`, style.borderColor, background(field.parentElement), 3);
  }
  // A page that failed to open its parts would have few texts and pass too easily, so this counts
  // as a fault as well.
  if (count < 100) faint.push(`only ${count} texts were seen`);
  return faint;
}

async function openEverything(page: Page): Promise<void> {
  await page.getByRole("button", { name: "Viewer Controls" }).click();
  await page.evaluate(() => {
    const { panels, dialog, consoleElement, webutil } = gallery;
    for (const name of ["Atlas Tool", "Smooth Image", "Snapshot", "Clusters"]) panels[name].show();
    panels.Snapshot.makeActive();
    dialog.show();
    consoleElement.show();
    // Gives the open console a line whose contrast can be measured.
    console.log("a line of the log");
    webutil.createAlert("A failure", true);
  });
}

test.each(["dark", "bright"])("every text and field can be read in the %s mode", async (mode) => {
  const page = await openGallery(browser);
  if (mode === "bright") await page.evaluate(() => gallery.colormode.toggleColorMode());
  await openEverything(page);
  for (const alert of ["Information", "Progress"]) {
    await choose(page, "Alerts", alert);
    // The open menu adds its items to the texts that are checked. Escape closes it, so that the
    // next round can open it again.
    await page.locator(".navbar").getByRole("button", { name: "File", exact: true }).click();
    expect(await page.evaluate(findFaint)).toEqual([]);
    await page.keyboard.press("Escape");
  }
  await choose(page, "Dialogs", "Prompt");
  expect(await page.evaluate(findFaint)).toEqual([]);
  await page.close();
});

test("a page is dark unless it is made bright, and changes whenever it is asked", async () => {
  const page = await openGallery(browser);
  // The number of adopted sheets is part of the look: changing the mode must replace the style
  // sheet and not add another to it.
  const look = () =>
    page.evaluate(() => ({
      dark: gallery.colormode.isDark(),
      body: getComputedStyle(document.body).backgroundColor,
      sheets: document.adoptedStyleSheets.length,
    }));
  const dark = { dark: true, body: "rgb(34, 34, 34)", sheets: 1 };
  expect(await look()).toEqual(dark);
  await page.evaluate(() => gallery.colormode.setDarkMode(false));
  expect(await look()).toEqual(dark);
  await choose(page, "Help", "Toggle Dark/Bright Mode");
  expect(await look()).toEqual({ dark: false, body: "rgb(240, 232, 232)", sheets: 1 });
  await choose(page, "Help", "Toggle Dark/Bright Mode");
  expect(await look()).toEqual(dark);
  await page.close();
});
