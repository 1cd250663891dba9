/*
 * Loads a matrix that links each region with all others into the connectivity page, draws the
 * lines again and again, and reports the time of one redraw. The page does the timing itself
 * through `measure`, so `prepareMeasuring` has to put that function there first. A slow result is
 * only printed and fails nothing.
 */
import { test } from "vitest";
import { chooseFile, returningUser } from "../test/applications.js";
import { launchBrowser, openPage } from "../test/browser.js";
import { tellIfSlow } from "./measure.js";
import { prepareMeasuring } from "./pages.js";

test("all regions of the brain are connected with each other", async () => {
  const browser = await launchBrowser();
  const page = await openPage(await returningUser(browser), "connviewer.html");
  await page.waitForFunction(() =>
    document.querySelector("qivweb-orthogonalviewer")?.getobjectmap(),
  );
  await prepareMeasuring(page);
  // Ones in all 268 × 268 cells give 268 × 267 / 2 = 35,778 different pairs, the number in the
  // name of the figure.
  const count = 268;
  const rows = Array.from({ length: count }, () => new Array<number>(count).fill(1).join(" "));
  const file = { name: "all.txt", mimeType: "text/plain", buffer: Buffer.from(rows.join("\n")) };
  await chooseFile(page, "File", "Load Positive Matrix", file);
  await page.locator(".alert", { hasText: "Positive matrix of dimensions" }).waitFor();
  await page.locator("select").filter({ hasText: "Single Lobe" }).selectOption("All");
  const { milliseconds } = await page.evaluate(() => {
    const press = (name: string) =>
      [...document.querySelectorAll("button")]
        .find((button) => button.textContent === name)!
        .click();
    const canvas = document.querySelector("qivweb-viewerlayoutelement")!.getcanvas();
    const { width, height } = canvas;
    return measure("draw 35,778 connections", 4 * width * height, () => {
      // The work runs many times, so each run first clears the lines of the run before.
      press("Clear Lines");
      press("Create Lines");
      // Reading a pixel makes sure that the curves are really drawn.
      canvas.getContext("2d")!.getImageData(0, 0, 1, 1);
    });
  });
  tellIfSlow("milliseconds for all connections", milliseconds, 2000);
  await browser.close();
});
