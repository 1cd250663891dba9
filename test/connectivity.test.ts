/*
 * Operates the connectivity viewer as a user would, by clicks, keys, menus and files, and checks
 * its state, its cursor and the pixels it draws. Each test opens a page with openConnections,
 * which returns only when the viewer can be used. stateOf and cursorOf then take copies that can
 * be compared before and after an action. Where the state can't tell what is visible, helpers
 * count colours in the picture. All pages belong to one user, so a test closes its page at the
 * end.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { asksBeforeClosing, chooseFile, dropFiles, startReturningUser } from "./applications.js";
import { openPage } from "./browser.js";
import { choose } from "./gallery.js";

const { user } = await startReturningUser();

/**
 * Within this file the name hides TypeScript's built-in Record type.
 */
interface Record {
  parameters: { node: number; mode: string; lobe: string };
  linestack?: object[];
  posmatrix?: { info: [string, number] };
  negmatrix?: { info: [string, number] };
  parcellation: { filename: string };
  showlegend: boolean;
}

const stateOf = (page: Page) =>
  page.evaluate(() => {
    const control = document.querySelector("qivweb-connectivitycontrolelement")!;
    // The trip through JSON gives plain data, detached from the element, so later changes in the
    // page don't alter a state that a test has kept.
    return JSON.parse(JSON.stringify(control.getElementState())) as Record;
  });

/** Waits for an alert. */
const says = (page: Page, text: string) =>
  page.locator(".alert", { hasText: text }).last().waitFor();

async function openConnections() {
  const page = await openPage(user, "connviewer.html");
  await says(page, "Connectivity Viewer initialized");
  // The message isn't enough: the slices must also have their object map before a test clicks on
  // them.
  await page.waitForFunction(() =>
    document.querySelector("qivweb-orthogonalviewer")?.getobjectmap(),
  );
  return page;
}

/**
 * Spreading makes a plain array of the coordinates, which arrives in the test as an array.
 */
const cursorOf = (page: Page) =>
  page.evaluate(() => [
    ...document.querySelector("qivweb-orthogonalviewer")!.getViewerCrossHairs(),
  ]);

/** Clicks at a place of the viewer area, which is given as fractions of its width and height. */
async function press(page: Page, x: number, y: number): Promise<void> {
  // The box is in pixels of the page. In an area 1000 pixels wide, an x of 0.42 means 420 pixels
  // from its left edge.
  const box = await page.locator("qivweb-viewerlayoutelement canvas").first().boundingBox();
  await page.mouse.click(box!.x + x * box!.width, box!.y + y * box!.height);
}

const textFile = (name: string, text: string) => ({
  name,
  mimeType: "text/plain",
  buffer: Buffer.from(text),
});

/** Position of the upright axis line in the 3D view, as a fraction of its width from the left. */
async function findAxisLine(page: Page): Promise<number> {
  // A screenshot holds what is really visible, whichever canvas it was drawn on. It goes into the
  // page as text, where the browser can decode it.
  const picture = (await page.screenshot()).toString("base64");
  return page.evaluate(async (picture) => {
    const image = await createImageBitmap(
      await (await fetch(`data:image/png;base64,${picture}`)).blob(),
    );
    const canvas = new OffscreenCanvas(image.width, image.height).getContext("2d")!;
    canvas.drawImage(image, 0, 0);
    const area = document
      .querySelector("qivweb-viewerlayoutelement")!
      .getcanvas()
      .getBoundingClientRect();
    const [x0, x1] = [0.61, 0.98].map((share) => Math.round(area.left + share * area.width));
    const [y0, y1] = [0.03, 0.68].map((share) => Math.round(area.top + share * area.height));
    const { data, width, height } = canvas.getImageData(x0, y0, x1 - x0, y1 - y0);
    // The upright line is the column with most orange in it.
    const counts = Array.from({ length: width }, (_, x) => {
      let count = 0;
      for (let y = 0; y < height; y++) {
        // Pixels lie row by row with four bytes each. In an area 100 pixels wide, the one at x =
        // 3, y = 2 starts at 4 * 203 = 812.
        const [red, green, blue] = data.subarray(4 * (y * width + x));
        if (red > 220 && green > 100 && green < 180 && blue < 60) count++;
      }
      return count;
    });
    return counts.indexOf(Math.max(...counts)) / width;
  }, picture);
}

/** Number of colours in the circle, which shows each lobe in a colour of its own. */
function countColors(page: Page): Promise<number> {
  return page.evaluate(() => {
    const { context, canvas } = document.querySelector("qivweb-viewerlayoutelement")!;
    const { data } = context.getImageData(0, 0, 0.59 * canvas.width, 0.7 * canvas.height);
    const counts = new Map<number, number>();
    // Seen as 32-bit numbers, the four bytes of a pixel become one value, so equal colours can be
    // counted with a single key.
    for (const color of new Uint32Array(data.buffer)) {
      counts.set(color, (counts.get(color) ?? 0) + 1);
    }
    // Small counts are left out, such as the mixed colours along smoothed edges.
    return [...counts.values()].filter((count) => count > 200).length;
  });
}

test("circle, slices and 3D view agree about left and right", async () => {
  const page = await openConnections();
  // Click on the outermost dots at both sides of the circle, a third of the way down.
  for (const [side, share, lobe] of [
    ["left", 0.42, /^L-/],
    ["right", 0.16, /^R-/],
  ] as const) {
    // The sides are the patient's, and the circle shows them mirrored: L- lobes are at 0.42, to
    // the right of the R- lobes at 0.16.
    await press(page, share, 0.33);
    expect((await stateOf(page)).parameters.lobe).toMatch(lobe);
    const [voxel] = await cursorOf(page);
    // In RAS the first voxels lie on the left. The 3D view shows the patient's face.
    expect(side === "left" ? 90 - voxel : voxel - 90).toBeGreaterThan(5);
    // Facing the viewer, the patient's left is on the right of the picture. A line at 0.6 gives
    // 0.1 for the left side, and one at 0.4 gives 0.1 for the right, so both must come out
    // positive.
    const wayToSide = async () => (side === "left" ? 1 : -1) * ((await findAxisLine(page)) - 0.5);
    await expect.poll(wayToSide).toBeGreaterThan(0.03);
    expect(await countColors(page)).toBeGreaterThan(8);
  }
  await page.close();
});

test("a place stays chosen when the window changes, and comes back with its state", async () => {
  const page = await openConnections();
  await press(page, 0.16, 0.33);
  // The second click goes into the slices and moves the cursor away from the node, so the place
  // has to be kept apart from the chosen node.
  await press(page, 0.85, 0.86);
  await page.locator("select").filter({ hasText: "L-Brainstem" }).selectOption("L-Brainstem");
  const [place, state] = [await cursorOf(page), await stateOf(page)];
  await page.setViewportSize({ width: 1300, height: 850 });
  expect([await cursorOf(page), await stateOf(page)]).toEqual([place, state]);

  await choose(page, "Edit", "Store Application State");
  // Another place is chosen in between. Without it, retrieving the state would have nothing to
  // change, and the test would prove nothing.
  await press(page, 0.42, 0.33);
  expect(await cursorOf(page)).not.toEqual(place);
  await choose(page, "Edit", "Retrieve Application State");
  await expect.poll(() => cursorOf(page)).toEqual(place);
  expect(await stateOf(page)).toEqual(state);
  await page.close();
});

test("slices keep their frames and letters, whatever is drawn beside them", async () => {
  const page = await openConnections();
  const toggle = page.getByRole("button", { name: "Toggle 3D Mode" });
  for (const mode of ["circle and brain", "circle", "brain"]) {
    // Going to the next node makes the page draw again in the present mode.
    await page.keyboard.press("n");
    /** Fraction of the lower edge of each slice's frame that is on the canvas. */
    const edges = await page.evaluate(() => {
      const viewer = document.querySelector("qivweb-orthogonalviewer")!;
      const canvas = viewer.getLayoutController()!.getcanvas();
      const context = canvas.getContext("2d")!;
      return [0, 1, 2].map((plane) => {
        const { x0, x1, y0 } = viewer.getPlacedViewports()[plane];
        // Viewports count y from the bottom, but canvas rows count from the top. With y0 = 0.2 and
        // a height of 1000, the row is 800 - 2 = 798, just inside the frame.
        const bottom = Math.floor((1 - y0) * canvas.height) - 2;
        // Two pixels are left out at each end, which matches the start at x0 plus 2.
        const width = Math.floor((x1 - x0) * canvas.width) - 4;
        const { data } = context.getImageData(x0 * canvas.width + 2, bottom, width, 1);
        // The fourth byte is the opacity, so anything drawn counts, whatever its colour. A share
        // of 1 means an edge without gaps.
        const drawn = Array.from({ length: width }, (_, x) => data[4 * x + 3] > 0);
        return drawn.filter(Boolean).length / width;
      });
    });
    expect(edges, mode).toEqual([1, 1, 1]);
    await toggle.click();
  }
  await page.close();
});

/** Tells which colours appear in the middle of the circle, where only curves are drawn. */
function curveColors(page: Page): Promise<{ red: boolean; cyan: boolean }> {
  return page.evaluate(() => {
    const canvas = document.querySelector("qivweb-viewerlayoutelement")!.getcanvas();
    const [left, top] = [0.24 * canvas.width, 0.25 * canvas.height];
    const [width, height] = [0.11 * canvas.width, 0.23 * canvas.height];
    const { data } = canvas.getContext("2d")!.getImageData(left, top, width, height);
    const found = { red: false, cyan: false };
    for (let i = 0; i < data.length; i += 4) {
      const [red, green, , alpha] = data.subarray(i, i + 4);
      // Nearly transparent pixels are skipped, since a canvas keeps their colours only roughly.
      if (alpha < 60) continue;
      found.red ||= red > 200 && green < 60;
      found.cyan ||= red < 60 && green > 180;
    }
    return found;
  });
}

test("lines are made, undone, saved, and there again; a bad file changes nothing", async () => {
  const page = await openConnections();
  await choose(page, "Help", "Load Sample Matrices");
  await says(page, "Sample connectivity matrices loaded.");
  const create = page.getByRole("button", { name: "Create Lines" });
  await create.click();
  // The second set of lines uses another mode, so that undoing it has to bring back the mode as
  // well as the lines.
  await page.locator("select").filter({ hasText: "Single Lobe" }).selectOption("Single Lobe");
  await create.click();
  expect((await stateOf(page)).linestack).toHaveLength(2);

  // The page asks before drawn lines are lost, but not before samples are, which one click brings
  // back.
  await expect.poll(() => asksBeforeClosing(page)).toBe(true);
  const question = page.locator(".modal.show", { hasText: "has not been saved and would be lost" });
  for (const [menu, entry] of [
    ["File", "Clear Matrices"],
    ["Help", "Load Sample Matrices"],
    ["Parcellations", "Use the Tovan Atlas"],
  ]) {
    await choose(page, menu, entry);
    await question.getByRole("button", { name: "Cancel" }).click();
    // The old question must be gone before the next round, which looks for one with the same text.
    await question.waitFor({ state: "detached" });
  }

  await choose(page, "Edit", "Undo");
  await expect.poll(() => asksBeforeClosing(page)).toBe(false);
  // This state is the measure for the rest of the test: neither the refused files nor saving and
  // loading may change it.
  const before = await stateOf(page);
  expect(before.linestack).toHaveLength(1);
  expect(before.parameters.mode).toBe("Single Node");

  // The key N goes to the next node, but in a text field it stays a letter.
  await page.keyboard.press("n");
  expect((await stateOf(page)).parameters.node).toBe(before.parameters.node + 1);

  // Retrieving a state doesn't ask about lines that stay. They still count as unsaved.
  await choose(page, "Edit", "Store Application State");
  const other = await stateOf(page);
  await page.evaluate(() =>
    document.querySelector("qivweb-connectivityapplication")!.stateFiles.retrieve(),
  );
  expect([await asksBeforeClosing(page), await stateOf(page)]).toEqual([true, other]);
  // Goes back to the node of the kept state, since N had moved one further.
  await page.keyboard.press("p");

  // Two rows can't belong to 268 nodes, so the matrix must be refused.
  const small = textFile("small.csv", "1,2\n3,4");
  await chooseFile(page, "File", "Load Positive Matrix", small);
  await says(page, "Matrix has 2 rows, while parcellation has 268 nodes. This is a problem!");
  // "{}" can be read as JSON but describes no nodes, so this reaches the check of the content.
  await chooseFile(page, "File", "Load Node Definition File", textFile("bad.parc", "{}"));
  await page.locator(".modal.show", { hasText: "Bad JSON File bad.parc" }).waitFor();
  await page.getByRole("button", { name: "OK" }).click();
  expect(await stateOf(page)).toEqual(before);

  // The wait begins before the click, because a download that starts at once would otherwise be
  // missed.
  const download = page.waitForEvent("download");
  await choose(page, "File", "Save Application State");
  const path = await (await download).path();
  // Reloading discards what the page held, so that the lines can come back only from the dropped
  // file.
  await page.reload();
  await says(page, "Connectivity Viewer initialized");
  const { readFile } = await import("node:fs/promises");
  await dropFiles(page, [{ name: "case.qivwebstate", buffer: await readFile(path) }]);
  await expect.poll(async () => (await stateOf(page)).linestack?.length).toBe(1);
  expect(await stateOf(page)).toEqual(before);

  // A restored line set counts as one made here.
  await create.click();
  // Undo must take away just the new set. The restored one stays, which leaves one of two.
  await choose(page, "Edit", "Undo");
  expect((await stateOf(page)).linestack).toHaveLength(1);

  const sign = page.locator("select").filter({ hasText: "Negative" });
  for (const [kind, colors] of [
    ["Positive", { red: true, cyan: false }],
    ["Negative", { red: false, cyan: true }],
  ] as const) {
    // Lines of the other sign must be gone first, or both colours would be found.
    await page.getByRole("button", { name: "Clear Lines" }).click();
    await sign.selectOption(kind);
    await create.click();
    expect(await curveColors(page), kind).toEqual(colors);
  }
  await page.close();
});

test("a user's own regions become nodes", async () => {
  const page = await openConnections();
  // Show the last of many nodes, whose number doesn't exist among the new ones.
  await page.keyboard.press("p");
  // Six points follow the heading line. Four share one place, so nodes at equal positions must be
  // accepted too.
  const points = ["# x y z", "-40 -20 50", "40 -20 50", ...new Array(4).fill("0 -90 5")].join("\n");
  await chooseFile(
    page,
    "Advanced",
    "Import Node Positions Text File (in MNI coordinates)",
    textFile("mine.txt", points),
  );
  const download = page.waitForEvent("download");
  // The name contains markup on purpose. The last message of this test must show it as typed, with
  // the tags as text.
  await page.locator(".modal.show input").fill("My <b>points</b>");
  await page.getByRole("button", { name: "OK" }).click();
  expect((await download).suggestedFilename()).toBe("mine.txt.parc");
  const { parcellation } = await stateOf(page);
  expect(parcellation.filename).toBe("mine.txt.parc");

  // The first row adds up to 0.1 + 0.2 = 0.3, the degree expected below. The NaN between the
  // second and third nodes must not disturb the list, which has just this one entry.
  const rows = ["0,0.1,0.2,0,0,0", "0.1,0,NaN,0,0,0", "0.2,NaN,0,0,0,0"];
  const matrix = [...rows, ...new Array(3).fill("0,0,0,0,0,0")].join("\n");
  await dropFiles(page, [{ name: "six.csv", buffer: Buffer.from(matrix) }]);
  await says(page, "Positive matrix of dimensions 6*6");
  await page.getByRole("button", { name: "Create Lines" }).click();
  await choose(page, "View", "Show High Degree Nodes");
  const strongest = page.locator(".qivplacetable").getByRole("button");
  expect(await strongest.allTextContents()).toEqual([expect.stringMatching(/^Degree=0\.3\t/)]);
  await choose(page, "View", "Info about Loaded Data");
  await says(page, "My <b>points</b> with 6 regions.");
  await page.close();
});
