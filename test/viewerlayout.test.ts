/*
 * Opens viewer pages in a real browser and checks what can be seen of a layout: where viewers,
 * buttons, dock and sidebar lie, and which pixels reach the screen or a snapshot. The tests share
 * one browser, and each opens a page of its own through openViewer. Functions handed to evaluate
 * run inside that page, where they work on the global viewerPage and return plain numbers and
 * strings, which are then compared in the test process. Because the layout settles after a resize
 * or a drag, the tests wait for the expected state before they measure the rest.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { startBrowser } from "./browser.js";
import { openViewer } from "./orthogonalpage.js";
import type { ViewerPage } from "./pages/orthogonal.js";

/**
 * Tells the type checker about a global of the page. It can be used inside functions that run
 * there, such as those given to evaluate or waitForFunction; read in the test process it would
 * throw a ReferenceError.
 */
declare const viewerPage: ViewerPage;

const browser = await startBrowser();

interface Box {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

/** The boxes that overlap a later one in the list. */
function findOverlaps(boxes: Box[]): Box[] {
  // Comparing with the later boxes alone tests each pair once and no box against itself. The
  // comparisons are strict, so boxes that merely touch don't count: with a.right = 10 and b.left =
  // 10, b.left < a.right is false.
  return boxes.filter((a, i) =>
    boxes
      .slice(i + 1)
      .some((b) => a.left < b.right && b.left < a.right && a.top < b.bottom && b.top < a.bottom),
  );
}

/**
 * Drags the separator with this accessible name until the mouse is at x = to, in pixels of the
 * page. The height stays the same throughout. A separator that isn't visible has no bounding box,
 * and the test then fails at strip.x.
 */
async function drag(page: Page, name: string, to: number): Promise<void> {
  const strip = (await page.getByRole("separator", { name }).boundingBox())!;
  // Beside the line, which may lie above its strip.
  const [x, y] = [strip.x + 2, strip.y + 300];
  await page.mouse.move(x, y);
  await page.mouse.down();
  // Several steps send moves in between while the button is down, as a hand would, instead of a
  // single jump.
  await page.mouse.move(to, y, { steps: 3 });
  await page.mouse.up();
}

test("two viewers share a layout and a snapshot", async () => {
  const page = await openViewer(browser, "dual");
  await page.evaluate(() => {
    const { viewers, makeImage } = viewerPage;
    viewers[0].setimage(makeImage([40, 40, 40, 3]));
    viewers[1].setimage(makeImage([20, 20, 20, 3], [2, 2, 2]));
    viewers[1].setDualViewerMode();
  });
  // A cleararea starts with the left edge and the width of the viewer, as fractions of the layout:
  // the second viewer begins at 0.5, where the first one ends.
  const shares = () => page.evaluate(() => viewerPage.viewers.map(({ cleararea }) => cleararea));
  expect(await shares()).toEqual([
    [0, 0.5],
    [0.5, 0.5],
  ]);

  // Each viewer has buttons of its own, and none covers another.
  const buttons = await page.evaluate(() =>
    [...document.querySelectorAll(".qivarrow:not([hidden])")].map((button) => {
      const { left, right, top, bottom } = button.getBoundingClientRect();
      return { left, right, top, bottom };
    }),
  );
  // The count also keeps the next check honest, since an empty list has no overlaps either.
  expect(buttons.length).toBe(2 * 12);
  expect(findOverlaps(buttons)).toEqual([]);

  const colors = await page.evaluate(async () => {
    const { viewers, snapshot, pixelOf } = viewerPage;
    snapshot.setElementState({ scale: 2, dowhite: true, crop: false });
    const context = (await snapshot.getTestImage()).getContext("2d")!;
    // Takes a position in pixels of the page and doubles it, because the snapshot is made at scale
    // 2. The result is red, green, blue and alpha in one string, such as "255 255 255 255".
    const colorAt = ([x, y]: number[]) => context.getImageData(2 * x, 2 * y, 1, 1).data.join(" ");
    // Beside the cross-hairs.
    const shown = viewers.map((viewer) => colorAt(pixelOf(viewer.scenes.views[2]!, [10, 10, 20])));
    const { width, height } = context.canvas;
    // The left fifth of the lowest twentieth of the picture. The background is white here, so a
    // value below 64 means that something dark, the text, has been drawn there.
    const readout = context.getImageData(0, 0.95 * height, 0.2 * width, 0.05 * height).data;
    return [...shown, colorAt([5, 100]), readout.some((value) => value < 64)];
  });
  const [grey, white] = ["0 0 0 255", "255 255 255 255"];
  expect(colors).toEqual([grey, grey, white, true]);

  // An image without frames leaves those of the other one alone, whose voxels are coarser.
  const cursors = await page.evaluate(() => {
    const { viewers, makeImage } = viewerPage;
    viewers[1].setframe(2);
    viewers[0].setimage(makeImage([40, 40, 40]));
    viewers[0].setcoordinates([5, 9, 13]);
    // The spread takes a copy before the next call, so that this holds frame 2 whatever setframe
    // does to the array. The second image has voxels of size 2: 5, 9 and 13 become 2.5, 4.5 and
    // 6.5, which round to 3, 5 and 7.
    const followed = [...viewers[1].getViewerCrossHairs()];
    viewers[1].setframe(1);
    return [followed, viewers[0].getViewerCrossHairs()];
  });
  expect(cursors).toEqual([
    [3, 5, 7, 2],
    [5, 9, 13, 0],
  ]);
  // An image with fewer frames leaves them alone, too.
  const frames = await page.evaluate(() => {
    const { viewers, makeImage } = viewerPage;
    viewers[0].setimage(makeImage([40, 40, 40, 9]));
    // The first image now has nine frames and the second three. Frame 7 shows up as 2, the last
    // one, in the second viewer, and the bare setcoordinates call there must not pull the first
    // viewer back from 7. Frame 1 exists in both.
    const seen = [7, 1].flatMap((frame) => {
      viewers[0].setframe(frame);
      viewers[1].setcoordinates();
      return viewers.map((viewer) => viewer.getframe());
    });
    viewers[1].setframe(2);
    return [...seen, viewers[0].getframe()];
  });
  expect(frames).toEqual([7, 2, 1, 1, 2]);

  const hint = "Drag the line to adjust the relative width of the two viewers";
  const line = page.getByRole("separator", { name: hint });
  // The order matters, as each key starts from where the last one left the line: 0.5 goes to 0.44
  // and back to 0.5. The wait after the first drag relies on that 0.5.
  for (const [key, share] of [
    ["ArrowLeft", 0.44],
    ["ArrowRight", 0.5],
  ] as const) {
    await line.press(key);
    expect((await shares())[0][1]).toBeCloseTo(share);
  }
  await drag(page, hint, 700);
  await page.getByText(hint).waitFor();
  await page.waitForFunction(() => viewerPage.viewers[0].cleararea[1] !== 0.5);
  const [[, share]] = await shares();
  // 699 / 1099 is about 0.636, and two digits allow a difference of 0.005.
  expect(share).toBeCloseTo((700 - 1) / 1099, 2);
  await drag(page, hint, 40);
  // By the same sum, x = 40 would give about 0.035, but a viewer keeps at least a tenth of the
  // width.
  await page.waitForFunction(() => viewerPage.viewers[0].cleararea[1] === 0.1);
  await page.close();
});

test("fine screens show finer pictures, and snapshots are alike on all", async () => {
  const seen = [];
  for (const deviceScaleFactor of [1, 2]) {
    const context = await browser.newContext({ deviceScaleFactor });
    const page = await openViewer(context);
    seen.push(
      await page.evaluate(async () => {
        const { layout, viewers, snapshot, storeOctants, pixelOf } = viewerPage;
        viewers[0].setimage(storeOctants("RAS"));
        snapshot.setElementState({ scale: 1, crop: false });
        const context = (await snapshot.getTestImage()).getContext("2d")!;
        // Around the cross-hairs of the axial view, where there is no text.
        const [x, y] = pixelOf(viewers[0].scenes.views[2]!, [20, 18, 15]);
        // The pixels are joined into one string below, so that the pictures of both screens can be
        // compared exactly.
        const { data } = context.getImageData(x - 100, y - 100, 200, 200);
        const shown = layout.querySelectorAll<HTMLCanvasElement>(".qivlayoutcanvases canvas");
        const { width, height } = layout.canvas;
        return {
          picture: data.join(),
          scenes: layout.renderer.domElement.width,
          labels: Math.max(...[...shown].map((canvas) => canvas.width)),
          // Tools that read the labels find them in pixels of the page.
          width,
          hasLabels: layout.context.getImageData(0, 0, width, height).data.some(Boolean),
        };
      }),
    );
    await context.close();
  }
  const [usual, fine] = seen;
  expect(usual.scenes).toBe(usual.width);
  // Everything but the two doubled widths has to be equal, so the snapshot's pixels and the width
  // of the label canvas must not depend on the screen.
  expect(fine).toEqual({ ...usual, scenes: 2 * usual.scenes, labels: 2 * usual.labels });
});

test("letters can be read upon magnified slices, on the screen and in snapshots", async () => {
  const page = await openViewer(browser, "", { width: 1000, height: 800 });
  await page.evaluate(() => {
    const { viewers, storeOctants } = viewerPage;
    viewers[0].setimage(storeOctants("RAS"));
    viewers[0].zoomViewers(0.2);
  });
  // The screenshot is taken outside the page, so it travels into it as base64 text and is decoded
  // there into a bitmap that can be drawn.
  const screenshot = (await page.screenshot()).toString("base64");
  const counts = await page.evaluate(async (screenshot) => {
    const { layout, viewers, snapshot } = viewerPage;
    const png = await fetch(`data:image/png;base64,${screenshot}`);
    const screen = await createImageBitmap(await png.blob());
    snapshot.setElementState({ scale: 2, crop: false, dowhite: false });
    const picture = await snapshot.getTestImage();
    const { x0, y0, x1, y1 } = viewers[0].getPlacedViewports()[2];
    const { left, top, width, height } = layout.canvas.getBoundingClientRect();
    /** Counts the pixels of the axial slice that have the colour of letters. */
    const countLetters = (source: CanvasImageSource, x: number, y: number, scale: number) => {
      // Viewports are fractions of the layout, with y counted from the bottom. The top of the
      // slice is therefore at (1 - y1) * height: with y1 = 0.5 and a height of 800, it is 400
      // pixels down.
      const [across, down] = [scale * (x1 - x0) * width, scale * (y1 - y0) * height];
      const context = new OffscreenCanvas(across, down).getContext("2d")!;
      // Negative offsets move the corner of the slice to the origin, and the size of the small
      // canvas cuts off the rest.
      context.drawImage(source, -scale * (x + x0 * width), -scale * (y + (1 - y1) * height));
      const { data } = context.getImageData(0, 0, across, down);
      // Runs over single bytes, of which every fourth is a red one with green and blue after it.
      // Each matching pixel thus counts once.
      return data.filter((red, i) => {
        const [green, blue] = [data[i + 1], data[i + 2]];
        return i % 4 === 0 && red > 190 && green > 90 && green < 115 && blue < 20;
      }).length;
    };
    // The screenshot shows the whole window, so the place of the canvas in it is added; the
    // snapshot starts at the layout's own corner. At scale 2 a letter covers four times as many
    // pixels, hence the division by 4 below.
    return [countLetters(screen, left, top, 1), countLetters(picture, 0, 0, 2)];
  }, screenshot);
  // The "A" can be read, and so can the parts of the other letters that lie on the slice.
  expect(Math.min(counts[0], counts[1] / 4)).toBeGreaterThan(20);
  await page.close();
});

test("cross-hairs grow with the snapshot", async () => {
  const page = await openViewer(browser);
  const widths = await page.evaluate(async () => {
    const { viewers, snapshot, makeImage, pixelOf } = viewerPage;
    viewers[0].setimage(makeImage([20, 20, 20]));
    const widths = [];
    for (const scale of [1, 2, 5]) {
      snapshot.setElementState({ scale, crop: false, dowhite: false });
      const context = (await snapshot.getTestImage()).getContext("2d")!;
      // Across both lines of the axial view, off the middle.
      const [x, y] = pixelOf(viewers[0].scenes.views[2]!, [10, 10, 10]);
      // A column one pixel wide, 20 page pixels right of the crossing, cuts the horizontal line;
      // the row below cuts the vertical one. The bright values found are the thickness of the
      // line.
      const upwards = context.getImageData(scale * (x + 20), scale * (y - 10), 1, scale * 20);
      const across = context.getImageData(scale * (x - 10), scale * (y + 20), scale * 20, 1);
      // Leaves out alpha, which would count as bright everywhere. Colour values are counted, not
      // pixels, so a result of 1 at scale 1 needs lines that are bright in a single channel.
      const widthOf = ({ data }: ImageData) =>
        data.filter((value, i) => i % 4 < 3 && value > 127).length;
      widths.push([widthOf(upwards), widthOf(across)]);
    }
    return widths;
  });
  expect(widths).toEqual([
    [1, 1],
    [2, 2],
    [5, 5],
  ]);
  await page.close();
});

test("the text of a black snapshot can be read, also where the viewer is always bright", async () => {
  const page = await openViewer(browser, "bright");
  const brightest = await page.evaluate(async () => {
    const { viewers, snapshot, makeImage } = viewerPage;
    viewers[0].setimage(makeImage([20, 20, 20]));
    snapshot.setElementState({ scale: 1, dowhite: false, crop: false });
    const canvas = await snapshot.getTestImage();
    const top = Math.round(0.96 * canvas.height);
    const { data } = canvas.getContext("2d")!.getImageData(0, top, 150, canvas.height - top);
    // Looks at red alone, since the alpha of an opaque black pixel is 255 and would pass the check
    // without any text.
    return Math.max(...data.filter((_, i) => i % 4 === 0));
  });
  expect(brightest).toBeGreaterThan(200);
  await page.close();
});

/** The parts of the layout that can be seen, in pixels of the page. */
function lookAtParts() {
  const { layout } = viewerPage;
  const [image, dock, sidebar] = [
    layout.renderer.domElement,
    layout.getdockbar().closest(".qivlayoutdock")!,
    layout.getsidebar(),
  ].map((part) => {
    const { left, top, right, bottom, width, height } = part.getBoundingClientRect();
    return { left, top: top + scrollY, right, bottom: bottom + scrollY, width, height };
  });
  return { image, dock, sidebar, pageWidth: document.documentElement.scrollWidth };
}

test("nothing covers the image, however large the window is", async () => {
  const page = await openViewer(browser);
  await page.evaluate(() => {
    const { layout, viewers, makeImage, QivWebPanel } = viewerPage;
    viewers[0].setimage(makeImage([20, 20, 20, 3]));
    new QivWebPanel(layout, { name: "Cluster Analyzer", mode: "sidebar" }).show();
  });
  // Polls until the image has its new width and then measures all parts afresh. A pageWidth above
  // that of the window would mean that the page scrolls sideways.
  const check = async (viewerwidth: number) => {
    await expect.poll(async () => (await page.evaluate(lookAtParts)).image.width).toBe(viewerwidth);
    const { image, dock, sidebar, pageWidth } = await page.evaluate(lookAtParts);
    expect(pageWidth).toBe(page.viewportSize()!.width);
    expect(findOverlaps([image, dock, sidebar])).toEqual([]);
  };
  const toggle = page.getByRole("button", { name: "Minimize or enlarge the dock" });
  // In the two wide windows, minimizing the dock gives the image 250 pixels more, as from 785 to
  // 1035. In the narrow one the image has the full 390 either way, so the other parts must lie
  // above or below it.
  for (const { size, viewer, minimized } of [
    { size: { width: 390, height: 844 }, viewer: 390, minimized: 390 },
    { size: { width: 1400, height: 900 }, viewer: 785, minimized: 1035 },
    { size: { width: 1000, height: 800 }, viewer: 385, minimized: 635 },
  ]) {
    await page.setViewportSize(size);
    await check(viewer);
    await toggle.click();
    await check(minimized);
    await toggle.click();
    await check(viewer);
  }
  await page.getByRole("button", { name: "Close" }).click();
  await check(1000 - 300 - 1);

  await drag(page, "Drag to change the width of the dock", 990);
  // The drag would leave the dock about 10 pixels, but it stops at 151. The labels below must
  // still fit into the window at that width.
  await check(1000 - 151 - 1);
  for (const name of ["White Bkgd", "Crop"]) {
    const label = (await page.getByText(name).boundingBox())!;
    expect(label.x + label.width).toBeLessThan(1000);
  }
  await page.close();
});

test("a tool opened beside a minimized dock brings the dock back", async () => {
  const page = await openViewer(browser);
  // A handle keeps the tool alive in the page, so that the same object can be shown twice.
  const panel = await page.evaluateHandle(() => {
    const tool = new viewerPage.QivWebPanel(viewerPage.layout);
    tool.getWidget().append("What the tool draws");
    return tool;
  });
  const toggle = page.getByRole("button", { name: "Minimize or enlarge the dock" });
  const width = async () => (await page.getByText("What the tool draws").boundingBox())?.width;
  // The second round shows that the dock was really restored: had it still counted as minimized,
  // the toggle would enlarge it instead.
  for (let time = 0; time < 2; time += 1) {
    await toggle.click();
    await panel.evaluate((tool) => tool.show());
    await expect.poll(width).toBeGreaterThan(200);
  }
  await page.close();
});
