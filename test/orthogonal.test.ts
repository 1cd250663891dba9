/*
 * Checks the orthogonal viewer in a real browser: where the sides of the patient appear, which
 * colours are painted, how mouse and frames work, and what a new image or a restored state keeps.
 * A fresh page is opened before each test, and the tests reach its viewer through the global
 * viewerPage in functions that run inside the page. Many tests set an image, change the settings
 * and call renderloop before they read pixels, because the pixels show the last drawing and not
 * the latest settings. Results come back as plain data and are compared outside.
 */
import type { Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import type { Vec3 } from "../src/core/types.js";
import { startBrowser } from "./browser.js";
import { openViewer } from "./orthogonalpage.js";
import type { ViewerPage } from "./pages/orthogonal.js";

declare const viewerPage: ViewerPage;

const browser = await startBrowser();
let page: Page;
beforeEach(async () => {
  page = await openViewer(browser);
  // Vitest calls a function that is returned here after the test, so the page is closed even if
  // the test fails.
  return () => page.close();
});

test.each(["RAS", "LPS", "LAS", "RSP", "LIA", "ASL"])(
  "the patient's left is on the right and the front on top, also when stored as %s",
  async (name) => {
    const seen = await page.evaluate((stored) => {
      const { layout, viewers, storeOctants, colorsAt } = viewerPage;
      const [viewer] = viewers;
      viewer.setimage(storeOctants(stored));
      const controller = viewer.getColormapController()!;
      controller.setElementState({ interpolate: false, minintensity: 0, maxintensity: 255 });
      controller.updateTransferFunctions(true);
      // Turns a grey back into a part of the head. The greys are 40 plus 25 times the octant's
      // number, whose three bits stand for right, front and top: 115 gives octant 3, so R, A and
      // I. This needs the range of 0 to 255 set above, which leaves the greys unchanged.
      const letters = (value: number) => {
        const octant = (value - 40) / 25;
        return [octant & 1 ? "R" : "L", octant & 2 ? "A" : "P", octant & 4 ? "S" : "I"];
      };
      const [sagittal, coronal, axial] = [1, 2, 3].map((mode) => {
        viewer.setRenderMode(mode);
        viewer.renderloop();
        const [width, height] = viewer.getViewerDimensions();
        const step = 0.07 * Math.min(width, height);
        // The single view stands in the middle of the canvas, a little above its centre.
        const [x, y] = [0.5 * width, 0.46 * height];
        // Four points around the middle of the view, in reading order: upper left, upper right,
        // lower left, lower right. The expected strings list the corners in this order.
        const corners = [-step, step].flatMap((down) =>
          [-step, step].map((across): [number, number] => [x + across, y + down]),
        );
        return colorsAt(layout.renderer, corners).map(([grey]) => letters(grey));
      });
      // A view can show just two of the three directions, so the letter for the direction across
      // its plane is left out.
      return {
        sagittal: sagittal.map(([, a, s]) => a + s).join(" "),
        coronal: coronal.map(([r, , s]) => r + s).join(" "),
        axial: axial.map(([r, a]) => r + a).join(" "),
      };
    }, name);
    expect(seen).toEqual({
      sagittal: "AS PS AI PI",
      coronal: "RS LS RI LI",
      axial: "RA LA RP LP",
    });
  },
);

test("known voxels have the colours of the image and of a coarser overlay", async () => {
  const samples = await page.evaluate(async () => {
    const { layout, viewers, loadImage, colorsAt, pixelOf } = viewerPage;
    const [viewer] = viewers;
    const image = await loadImage("MNI_T1_1mm_stripped_ras.nii.gz");
    const overlay = await loadImage("velmor_broadmann_2mm_ras.nii.gz");
    viewer.setimage(image);
    viewer.setobjectmap(overlay, true);
    const controller = viewer.getColormapController()!;
    controller.setElementState({ interpolate: false, opacity: 0.5 });
    controller.updateTransferFunctions(true);
    // The cross-hairs pass between the samples.
    const cursor = [112, 92, 122];
    viewer.setcoordinates(cursor);

    const { imagetransferfunction, objectmaptransferfunction } = viewer.internal;
    // The mapper writes into the array that it gets. The fourth part, the alpha, is kept because
    // the blending below needs it.
    const colorOf = (
      shown: typeof image,
      mapper: typeof imagetransferfunction,
      voxel: number[],
    ) => {
      const color = [0, 0, 0, 0];
      mapper!([shown.getVoxel(voxel)], 0, color);
      return color;
    };
    return [0, 1, 2].flatMap((plane) => {
      const places = Array.from({ length: 100 }, (_, n) => {
        // These indices are even like the cursor's, and so lie in the middle of a voxel of the
        // overlay.
        const [across, up] = [30 + 14 * (n % 10), 30 + 14 * Math.floor(n / 10)];
        // The coordinate across the plane is replaced by the cursor's. For n = 23, across is 72
        // and up is 58, which gives [112, 72, 58], [72, 92, 58] and [72, 58, 122] in the three
        // planes.
        const voxel = [across, plane === 0 ? across : up, up] as Vec3;
        voxel[plane] = cursor[plane];
        const over = voxel.map((index) => index / 2);
        const colors = [
          colorOf(image, imagetransferfunction, voxel),
          colorOf(overlay, objectmaptransferfunction, over),
        ];
        return { plane, voxel, colors };
      });
      // Render modes 1 to 3 show a single plane each. The views are laid out anew by this, so the
      // places are turned into pixels only after the drawing.
      viewer.setRenderMode(1 + plane);
      viewer.renderloop();
      const pixels = places.map(({ voxel }) => pixelOf(viewer.scenes.views[plane]!, voxel));
      const seen = colorsAt(layout.renderer, pixels);
      return places.map((place, i) => ({ ...place, seen: seen[i] }));
    });
  });
  // Blends as the viewer should: the image over black by its own alpha, then the overlay over
  // that. An image part of 100 at full alpha under an overlay part of 200 with alpha 128 gives
  // about 150. A difference of up to 2 is left for rounding.
  const wrong = samples.filter(({ seen, colors: [under, over] }) =>
    [0, 1, 2].some((part) => {
      const behind = under[part] * (under[3] / 255);
      const expected = behind + (over[part] - behind) * (over[3] / 255);
      return Math.abs(expected - seen[part]) > 2;
    }),
  );
  expect(wrong).toEqual([]);
  for (const plane of [0, 1, 2]) {
    // Counts the samples where both the overlay and the image are visible. Without enough of them
    // in each plane, the comparison above could pass on empty places.
    const labelled = samples.filter(
      (sample) => sample.plane === plane && sample.colors[1][3] > 0 && sample.colors[0][0] > 0,
    );
    expect(labelled.length).toBeGreaterThan(5);
  }
});

// The counts run along the patient's axes and not the stored ones: a 1 in the second place means a
// coronal slice for RSP as well as for RAS.
test.each([
  { stored: "RAS", counts: [24, 24, 1], mode: "Axial" },
  { stored: "RSP", counts: [24, 1, 24], mode: "Coronal" },
  { stored: "ASL", counts: [1, 24, 24], mode: "Sagittal" },
  { stored: "RAS", counts: [24, 1, 24], mode: "Coronal" },
])("a single slice of $counts voxels fills its own view, however small", async (slice) => {
  const seen = await page.evaluate(({ stored, counts }) => {
    const { viewers, storeOctants, pixelOf } = viewerPage;
    const [viewer] = viewers;
    const image = storeOctants(stored, { counts, spacing: [0.002, 0.002, 0.002] });
    viewer.setimage(image);
    const dimensions = image.getDimensions().slice(0, 3);
    // The view is found by the position of the single voxel in the image's own dimensions.
    const view = viewer.scenes.views[dimensions.indexOf(1)]!;
    const last = dimensions.map((count) => 0.002 * (count - 1)) as Vec3;
    // Places of the first and the last voxel, in millimetres; with 24 voxels the last lies at
    // 0.046. Only x is compared, and its difference is taken without sign because an axis may run
    // to the left.
    const [[x0], [x1]] = [[0, 0, 0] as Vec3, last].map((corner) => pixelOf(view, corner));
    const { normViewport, screen } = view.controls;
    // The viewport is given in parts of the screen, so its width in pixels needs the factor of the
    // screen's width.
    const width = (normViewport.x1 - normViewport.x0) * screen.width;
    return { mode: viewer.internal.datgui.data.displaymode, part: Math.abs(x1 - x0) / width };
  }, slice);
  expect(seen.mode).toBe(slice.mode);
  expect(seen.part).toBeGreaterThan(0.6);
  expect(seen.part).toBeLessThan(1);
});

test("an overlay shows in 3D, on its side, when only its image is too large for a volume", async () => {
  // This page hides the shared one of the same name, which is why the test has to close it itself.
  const page = await openViewer(browser, "volume");
  const colors = await page.evaluate(() => {
    const { layout, viewers, makeImage, colorsAt, pixelOf } = viewerPage;
    const [viewer] = viewers;
    // The overlay's 700 voxels of 3 mm cover the same 2100 mm as the image. Its first 350 columns
    // hold 1, so the border is at about 1050 mm, with one of the two places read below on either
    // side.
    const overlay = makeImage([700, 14, 14], [3, 3, 3], "uchar");
    overlay.voxels.forEach((_, i, voxels) => (voxels[i] = i % 700 < 350 ? 1 : 0));
    viewer.setimage(makeImage([2100, 42, 42]));
    viewer.setobjectmap(overlay, true);
    viewer.setRenderMode(5);
    viewer.setShow3DImage(true);
    viewer.renderloop();
    // The fourth view is the one in 3D; the first three are the slices.
    const view = viewer.scenes.views[3]!;
    const places = [600, 1500].map((i) => pixelOf(view, [i, 21, 10]));
    return colorsAt(layout.renderer, places).map(([red, green]) => red > green);
  });
  expect(colors).toEqual([true, false]);
  await page.close();
});

test("lines thinner than a pixel of the screen stay visible", async () => {
  const brightness = await page.evaluate(() => {
    const { layout, viewers, makeImage, colorsAt, pixelOf } = viewerPage;
    const [viewer] = viewers;
    const image = makeImage([1600, 1600, 1], [1, 1, 1], "uchar");
    const period = 16;
    // The index runs through the whole image, yet the lines are straight columns because the row
    // length of 1600 is a multiple of 16.
    image.voxels.forEach((_, i, voxels) => (voxels[i] = i % period === 0 ? 255 : 0));
    viewer.setimage(image);
    const controller = viewer.getColormapController()!;
    controller.setElementState({ interpolate: true });
    controller.updateTransferFunctions(true);
    viewer.renderloop();
    const view = viewer.scenes.views[2]!;
    return Array.from({ length: 40 }, (_, line) => {
      const [x, y] = pixelOf(view, [(line + 5) * period, 400, 0]);
      // A line may fall between two pixels or be spread over them, so the brightness of five
      // neighbouring pixels is added up.
      const around = [-2, -1, 0, 1, 2].map((step): [number, number] => [x + step, y]);
      return colorsAt(layout.renderer, around).reduce((sum, [grey]) => sum + grey, 0);
    });
  });
  // The faintest of the 40 lines must have more than half the brightness of the brightest. A line
  // that was skipped when the slice was made smaller would fail this.
  expect(Math.min(...brightness)).toBeGreaterThan(0.5 * Math.max(...brightness));
});

/** The settings of the viewer that a new image may keep or reset. */
function lookAtViewer() {
  const [viewer] = viewerPage.viewers;
  const { internal } = viewer;
  const { minth, maxth, opacity } = viewer.getColormapController()!.getElementState();
  return {
    cursor: viewer.getViewerCrossHairs().join(" "),
    mode: internal.datgui.data.displaymode,
    zoom: viewer.scenes.views[0]!.controls.getZoomFactor(),
    overlay: viewer.getobjectmap() && [viewer.getcolortype(), minth, maxth, opacity].join(" "),
    frames: internal.maxnumframes,
  };
}

test("an image of the same size takes the place of the other, and all else stays", async () => {
  await page.evaluate(() => {
    const { viewers, makeImage } = viewerPage;
    const [viewer] = viewers;
    const size = [20, 24, 30];
    viewer.setimage(makeImage(size));
    // The overlay's five frames are what makes a frame of 2 possible, as the image itself has just
    // one.
    viewer.setobjectmap(makeImage([...size, 5], [1, 1, 1], "float"), false, "Orange");
    viewer.setRenderMode(2);
    viewer.zoomViewers(0.5);
    viewer.setcoordinates([3, 4, 5, 2]);
    const controller = viewer.getColormapController()!;
    controller.setElementState({ minth: 101, maxth: 103, opacity: 0.3 });
    controller.updateTransferFunctions(true);
    // This image has the same size and number of frames as the first, which is the condition for
    // keeping cursor, mode, zoom, overlay and colours.
    viewer.setimage(makeImage(size));
  });
  const kept = {
    cursor: "3 4 5 2",
    mode: "Coronal",
    zoom: 0.5,
    overlay: "Orange 101 103 0.3",
    frames: 5,
  };
  expect(await page.evaluate(lookAtViewer)).toEqual(kept);
  // The panel still works on the overlay.
  await page.getByRole("button", { name: "Overlay Color Mapping" }).click();
  const opacity = page.getByRole("textbox", { name: "Opacity" });
  await opacity.fill("0.9");
  await opacity.press("Enter");
  const brightness = () =>
    page.evaluate(() => {
      const { mapping } = viewerPage.viewers[0].internal.objectmaptransferfunction;
      return mapping.palette.at(-1)!;
    });
  // For an opacity of 0.9 the last number of the palette is 255 times the root of 0.9, that is
  // 241.9, rounded to 242.
  expect(await brightness()).toBe(Math.round(255 * Math.sqrt(0.9)));

  const frameSlider = page.getByText("Frame/Comp");
  expect(await frameSlider.count()).toBe(1);
  await page.evaluate(() => {
    const { viewers, makeImage } = viewerPage;
    // An overlay with one frame leaves nothing to choose, so the slider must go and the cursor's
    // frame must fall back from 2 to 0.
    viewers[0].setobjectmap(makeImage([20, 24, 30]));
  });
  expect(await frameSlider.count()).toBe(0);
  expect((await page.evaluate(lookAtViewer)).cursor).toBe("3 4 5 0");

  await page.evaluate(() => {
    const { viewers, makeImage } = viewerPage;
    // Now the image has two frames instead of one. That counts as a different image, so the cursor
    // goes to the middle, the zoom to 1, and the overlay is dropped.
    viewers[0].setimage(makeImage([20, 24, 30, 2]));
  });
  const anew = { cursor: "10 12 15 0", mode: "Slices", zoom: 1, overlay: null, frames: 2 };
  expect(await page.evaluate(lookAtViewer)).toEqual(anew);
});

test("the mouse moves the cursor in the plane of its view, unless it is locked", async () => {
  // A handle keeps the array in the page, so messages that are added later can still be read
  // through it with jsonValue.
  const told = await page.evaluateHandle(() => {
    const { viewers, makeImage } = viewerPage;
    const [viewer] = viewers;
    viewer.setimage(makeImage([20, 24, 30], [2, 2, 1]));
    viewer.setRenderMode(3);
    viewer.renderloop();
    const told: string[] = [];
    viewer.addMouseObserver({
      // Writes down the place in millimetres with its frame, then the plane and the state. In the
      // messages expected below, the state is 0 for the press, 1 for a move with the button down
      // and 2 for the release.
      updatemousecoordinates: (mm, plane, state) => told.push([...mm, plane, state].join(" ")),
    });
    return told;
  });
  // Turns a place in millimetres into a point for the mouse. pixelOf counts from the corner of the
  // canvas, whereas the mouse needs page coordinates, hence the offset of the canvas.
  const placeOf = (voxelInMm: Vec3) =>
    page.evaluate((place) => {
      const { layout, viewers, pixelOf } = viewerPage;
      const [x, y] = pixelOf(viewers[0].scenes.views[2]!, place);
      const { left, top } = layout.renderer.domElement.getBoundingClientRect();
      return [left + x, top + y] as const;
    }, voxelInMm);
  const cursor = () => page.evaluate(() => viewerPage.viewers[0].getViewerCrossHairs().join(" "));

  await page.mouse.move(...(await placeOf([10, 8, 15])));
  await page.mouse.down();
  // With voxels of 2 by 2 by 1 mm, the place 10, 8, 15 is voxel 5, 4, 15.
  expect(await cursor()).toBe("5 4 15 0");
  await page.mouse.move(...(await placeOf([20, 30, 15])));
  await page.mouse.up();
  expect(await told.jsonValue()).toEqual(["10 8 15 0 2 0", "20 30 15 0 2 1", "20 30 15 0 2 2"]);

  await page.getByRole("checkbox", { name: "Disable Mouse" }).check();
  await page.mouse.click(...(await placeOf([10, 8, 15])));
  expect(await cursor()).toBe("10 15 15 0");
  // The lock holds back the mouse but not this call. Values outside the image are limited, -3 to 0
  // and 500 to 23, and 4.5 is rounded to 5.
  await page.evaluate(() => viewerPage.viewers[0].setcoordinates([-3, 500, 4.5]));
  expect(await cursor()).toBe("0 23 5 0");
  await page.getByRole("checkbox", { name: "Disable Mouse" }).uncheck();
});

test("frames of an overlay are stepped through and played, and a state brings them back", async () => {
  await page.evaluate(() => {
    const { viewers, makeImage } = viewerPage;
    const [viewer] = viewers;
    const size = [20, 24, 30];
    viewer.setimage(makeImage(size));
    viewer.setRenderMode(2);
    viewer.setobjectmap(makeImage([...size, 10]), false, "Red");
  });
  const frame = () => page.evaluate(() => viewerPage.viewers[0].getframe());
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  // From frame 0 a step back wraps round to 9, the last of ten. The two steps forward then lead
  // through 0 to 1.
  await press("Previous frame");
  expect(await frame()).toBe(9);
  await press("Next frame");
  await press("Next frame");
  expect(await frame()).toBe(1);
  await press("Play the frames");
  await page.waitForFunction(() => viewerPage.viewers[0].getframe() === 5);
  await press("Pause");
  const paused = await frame();
  // If the playing went on after the pause, the frame would probably change within this time.
  await page.waitForTimeout(200);
  expect(await frame()).toBe(paused);

  const state = await page.evaluate(() => {
    const [viewer] = viewerPage.viewers;
    viewer.setcoordinates([3, 4, 5, 7]);
    viewer.zoomViewers(0.5);
    // With true the state contains the images too. It has to, because the next line replaces the
    // image by one of another size, after which the first image and its overlay can come from the
    // state alone.
    const state = JSON.stringify(viewer.getElementState(true));
    viewer.setimage(viewerPage.makeImage([8, 8, 8]));
    return state;
  });
  const before = await page.evaluate(lookAtViewer);
  expect(before).toMatchObject({ mode: "Slices", frames: 1 });
  await page.evaluate((saved) => {
    viewerPage.viewers[0].setElementState(JSON.parse(saved));
  }, state);
  expect(await page.evaluate(lookAtViewer)).toMatchObject({
    cursor: "3 4 5 7",
    mode: "Coronal",
    zoom: 0.5,
    overlay: expect.stringMatching(/^Red /),
    frames: 10,
  });
  // A file may hold wrong and unknown values, which change nothing.
  const restored = await page.evaluate(() => {
    const [viewer] = viewerPage.viewers;
    // Of these values only zcoord is usable. The text "12" and the null leave x and y at 3 and 4,
    // the unknown mode ends as Slices, and the unknown key is not taken over.
    const data = { displaymode: "Sideways", xcoord: "12", ycoord: null, zcoord: 9, other: 1 };
    viewer.setElementState({ data });
    return viewer.internal.datgui.data;
  });
  expect(restored).toMatchObject({ displaymode: "Slices", xcoord: 3, ycoord: 4, zcoord: 9 });
  expect(restored).not.toHaveProperty("other");
});

test("a viewer that left the page leaves it alone, and goes on when it comes back", async () => {
  const look = (isThere: boolean) =>
    page.evaluate((isThere) => {
      const { layout, viewers } = viewerPage;
      const [viewer] = viewers;
      if (isThere) document.body.append(viewer);
      else viewer.remove();
      // Puts the zoom back to 1 first, so that a zoom other than 1 can only come from the wheel
      // event below.
      viewer.scenes.views[0]!.controls.reset();
      const { domElement } = layout.renderer;
      domElement.dispatchEvent(new WheelEvent("wheel", { deltaY: -120 }));
      viewer.renderloop();
      // The arrows count as shown unless they are hidden. With the viewer gone there must be none,
      // even though renderloop has just been called.
      const buttons = document.querySelectorAll(".qivarrow:not([hidden])").length;
      return { buttons, zoomed: viewer.scenes.views[0]!.controls.getZoomFactor() !== 1 };
    }, isThere);
  await page.evaluate(() => viewerPage.viewers[0].setimage(viewerPage.makeImage([20, 20, 20])));
  expect(await look(false)).toEqual({ buttons: 0, zoomed: false });
  expect(await look(true)).toEqual({ buttons: 6, zoomed: true });
});

test("a state that is retrieved shows the same view of a head that is stored in another way", async () => {
  const orders = ["RAS", "LPS", "LAS", "ASL", "RSP"];
  const results = await page.evaluate((orders) => {
    const { layout, viewers, storeOctants, colorsAt } = viewerPage;
    const [viewer] = viewers;
    const look = () => {
      viewer.renderloop();
      // Pixels all over the three slices, but not on the edges between octants.
      const pixels = Array.from({ length: 400 }, (_, i): [number, number] => [
        ((i % 20) + 0.5) * (layout.canvas.width / 20),
        (Math.floor(i / 20) + 0.5) * (layout.canvas.height / 20),
      ]);
      return colorsAt(layout.renderer, pixels).join(" ");
    };
    const results = [];
    for (const order of orders) {
      viewer.setimage(storeOctants("RAS"));
      viewer.setRenderMode(0);
      viewer.setcoordinates([4, 20, 7]);
      viewer.resetViewers();
      viewer.zoomViewers(0.6);
      for (const view of viewer.scenes.views.slice(0, 3)) {
        const { camera, target } = view!.controls;
        // Moves the camera and the point it looks at by the same amount, which shifts the picture
        // without turning it.
        for (const place of [camera.position, target]) place.add({ x: 6, y: -5, z: 4 });
      }
      // Cross-hairs and other marks would be compared along with the slices, so they are switched
      // off before the first look.
      viewer.internal.showdecorations = false;
      viewer.setcoordinates();
      const before = look();
      const state = JSON.parse(JSON.stringify(viewer.getElementState())) as { grid?: object };

      viewer.setimage(storeOctants(order));
      const sides = () => viewer.scenes.views.map((view) => view!.camera.up.toArray().join());
      // The up directions that the cameras have for this way of storing, noted before a state is
      // applied. After the state without a grid they must be the same again.
      const ownSides = sides().join(" ");
      viewer.setElementState(state);
      const isSame = look() === before;
      // Older states don't tell how their image was stored.
      delete state.grid;
      viewer.setElementState(state);
      const zoom = viewer.scenes.views[2]!.controls.getZoomFactor();
      results.push([order, isSame, sides().join(" ") === ownSides, zoom]);
    }
    return results;
  }, orders);
  expect(results).toEqual(orders.map((order) => [order, true, true, 0.6]));
});

test("colours that were kept without an overlay leave a later one as it is", async () => {
  const colors = await page.evaluate(() => {
    const [viewer] = viewerPage.viewers;
    viewer.setimage(viewerPage.makeImage([20, 20, 20]));
    // Called without true, and at a time when there is no overlay. The threshold and opacity in
    // this state therefore describe nothing that was shown, and must not be put on the overlay
    // that follows.
    const state = viewer.getElementState();
    viewer.setobjectmap(viewerPage.makeImage([20, 20, 20], [1, 1, 1], "float"), false, "Red");
    const look = () => {
      const { minth, opacity } = viewer.getColormapController()!.getElementState();
      return [viewer.getcolortype(), minth, opacity].join();
    };
    const before = look();
    viewer.setElementState(state);
    const after = look();
    viewer.clearobjectmap();
    return [before, after];
  });
  expect(colors[1]).toBe(colors[0]);
});

test("a state without an overlay takes away the one that is shown", async () => {
  const shown = await page.evaluate(() => {
    const { viewers, makeImage } = viewerPage;
    const [viewer] = viewers;
    const size = [20, 20, 20];
    viewer.setimage(makeImage(size));
    // Here the state is taken with its images, so it also tells that there was no overlay.
    // Applying it must remove the later one and bring the number of frames from 10 back to 1.
    const state = viewer.getElementState(true);
    viewer.setobjectmap(makeImage([...size, 10]));
    viewer.setElementState(state);
    return [viewer.getobjectmap(), viewer.internal.maxnumframes];
  });
  expect(shown).toEqual([null, 1]);
});

test("the colour scale shows each value in the colour that it has on the slices", async () => {
  const scale = await page.evaluate(async () => {
    const { layout, viewers, makeImage, util } = viewerPage;
    const [viewer] = viewers;
    viewer.setimage(makeImage([20, 24, 30]));
    viewer.setobjectmap(makeImage([20, 24, 30], [1, 1, 1], "float"), false, "Overlay");
    const controller = viewer.getColormapController()!;
    controller.setElementState({ minth: 20, maxth: 90, outmode: "Both", opacity: 1 });
    controller.updateTransferFunctions(true);
    // The scale is painted in a later frame, so it can't be read straight after the change of
    // colours.
    await new Promise(requestAnimationFrame);
    const hexOf = (color: ArrayLike<number>) => util.rgbToHex(color[0], color[1], color[2]);
    const { context, canvas } = layout;
    // Read a line through the bars. The grey between them mixes with the colours at their edges.
    const { data } = context.getImageData(0, Math.round(0.92 * canvas.height) + 6, canvas.width, 1);
    // Four bytes per pixel, cut out as views on the same data.
    const row = Array.from({ length: canvas.width }, (_, x) => data.subarray(4 * x, 4 * x + 4));
    // Drops transparent and grey pixels, then keeps the first pixel of each run of equal colours.
    // A colour that is just one pixel wide is a mixture at an edge and is left out, because the
    // next pixel differs from it.
    const seen = row
      .filter(([red, green, blue, alpha]) => alpha === 255 && (red !== green || green !== blue))
      .map(hexOf)
      .filter((color, i, all) => color !== all[i - 1] && color === all[i + 1]);
    // Nine steps from 20 to 90, 8.75 apart. With both signs shown they are mirrored, so the line
    // runs from -90 to -20 and then from 20 to 90.
    const values = Array.from({ length: 9 }, (_, i) => 20 + (i * 70) / 8);
    const expected = [...values.map((value) => -value).reverse(), ...values].map((value) => {
      const color = [0, 0, 0, 0];
      viewer.internal.objectmaptransferfunction([value], 0, color);
      return hexOf(color);
    });
    return { seen, expected };
  });
  expect(scale.seen).toEqual(scale.expected);
  // Guards against a scale that agrees with the mapper but has hardly any colours.
  expect(new Set(scale.seen).size).toBeGreaterThan(12);
});

test("beside the read-out nothing is left of the frames of the views", async () => {
  const left = await page.evaluate(async () => {
    const { layout, viewers, makeImage } = viewerPage;
    viewers[0].setimage(makeImage([20, 20, 20]));
    viewers[0].setRenderMode(5);
    await new Promise(requestAnimationFrame);
    const { width, height } = layout.canvas;
    const [x, y] = [Math.round(0.3 * width), Math.round(0.96 * height)];
    // The strip at the bottom right, beginning at 30 percent of the width and covering the last 4
    // percent of the height. All four parts of its pixels must be 0, that is fully transparent,
    // for findIndex to give -1.
    const { data } = layout.context.getImageData(x, y, width - x, height - y);
    return data.findIndex((value) => value !== 0);
  });
  expect(left).toBe(-1);
});

test("the viewer comes back, upon its labels, after the graphics processor was reset", async () => {
  const colors = await page.evaluate(async () => {
    const { layout, viewers, storeOctants, colorsAt } = viewerPage;
    const [viewer] = viewers;
    viewer.setimage(storeOctants("RAS"));
    viewer.setRenderMode(3);
    const reset = layout.renderer.getContext().getExtension("WEBGL_lose_context")!;
    // The listener is added before the context is lost, so that the event can't be missed.
    const restored = new Promise((resolve) =>
      layout.renderer.domElement.addEventListener("webglcontextrestored", resolve),
    );
    reset.loseContext();
    // The context can be restored only after the page has been told of its loss, which happens in
    // a later task, hence the delay.
    setTimeout(() => reset.restoreContext(), 100);
    await restored;
    viewer.renderloop();
    const [width, height] = viewer.getViewerDimensions();
    const inImage: [number, number] = [0.45 * width, 0.4 * height];
    // One point in the corner and one within the slice. The corner must be transparent again,
    // since an opaque background would cover the labels beneath, while the slice must be opaque
    // and not black.
    return colorsAt(layout.renderer, [[5, 5], inImage]).map(([grey, , , alpha]) => [grey, alpha]);
  });
  expect(colors).toEqual([
    [0, 0],
    [expect.toSatisfy((grey) => grey > 0), 255],
  ]);
});
