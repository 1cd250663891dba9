/*
 * Checks a mosaic viewer in a real browser by comparing painted pixels, settings and stored states
 * with values worked out from the voxels. Each test opens its own page in one shared browser and
 * closes it at the end, so no viewer state passes between tests. The functions given to
 * page.evaluate run inside that page: they reach the viewers through the global mosaicPage, can't
 * see this module's variables, and hand back plain data for the assertions outside. Within a page
 * an image is set before its overlay, grid, slices and colours.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { openPage, startBrowser } from "./browser.js";
import type { SnapshotElement } from "../src/webcomponents/snapshot/qivweb_snapshotelement.js";
import type { MosaicPage } from "./pages/mosaic.js";

/**
 * This global exists in the opened page alone. Using it outside a function that is passed to the
 * page would throw a ReferenceError.
 */
declare const mosaicPage: MosaicPage;

const browser = await startBrowser();

async function openMosaic(): Promise<Page> {
  const page = await openPage(browser, "test/pages/mosaic.html");
  // The page may count as open before its script has set mosaicPage, and a test that went on at
  // once could then find nothing.
  await page.waitForFunction(() => "mosaicPage" in globalThis);
  return page;
}

/** A control of the viewer's form, by its label. */
function controlOf(page: Page, label: string) {
  // text-is matches the whole label, so a longer label that contains it isn't found as well. The
  // label is not escaped and must not hold a double quote.
  return page.locator(`#layout .lil-controller:has(> .lil-name:text-is("${label}"))`);
}

async function enter(page: Page, label: string, value: string): Promise<void> {
  const input = controlOf(page, label).locator("input");
  await input.fill(value);
  await input.press("Enter");
}

test("the brain and its areas show in their colours, left on the right and the front on top", async () => {
  const page = await openMosaic();
  const seen = await page.evaluate(async () => {
    const { mosaic, layout, loadImage, colorsAt, pixelOf, util } = mosaicPage;
    const image = await loadImage("MNI_T1_1mm_stripped_ras.nii.gz");
    const fine = await loadImage("velmor_broadmann_ras.nii.gz");
    const coarse = await loadImage("velmor_broadmann_2mm_ras.nii.gz");
    mosaic.setimage(image);
    mosaic.updateviewports(2, 3);
    // The six views show slices 62, 72 and so on up to 112. All are even, so the 2 mm atlas can be
    // read at z / 2 without a fraction.
    mosaic.setslices(62, 10, 0);
    const controller = mosaic.getColormapController()!;
    // Without interpolation a pixel has the colour of one voxel and can be compared exactly. The
    // range of 10 to 120 must match the one given to mapstepcolormapfactory below.
    controller.setElementState({ interpolate: false, minintensity: 10, maxintensity: 120 });
    controller.updateTransferFunctions(true);
    const views = mosaic.scenes.views.slice(0, 6);
    // Twelve places per view, as voxel indices: x is 50, 70, 105 or 125, and y is 53, 120 or 148.
    const places = [-40, -20, 15, 35].flatMap((x) => [-55, 12, 40].map((y) => [90 + x, 108 + y]));
    // Draws and reads back in the same task, since a browser may clear a WebGL canvas once it has
    // shown it. The result has one list of colours per view, in the order of places, just as
    // expectedFrom builds it.
    const paint = () => {
      mosaic.renderloop();
      return views.map((view, i) => {
        const z = mosaic.computeslice(i);
        const pixels = places.map(([x, y]) => pixelOf(view!, [x, y, z]));
        return colorsAt(layout.renderer, pixels).map((color) => color.slice(0, 3).join());
      });
    };
    const expectedFrom = (valueOf: (x: number, y: number, z: number) => string) =>
      views.map((_, i) => places.map(([x, y]) => valueOf(x, y, mosaic.computeslice(i))));
    const colorOf = (mapper: ReturnType<typeof util.mapobjectmapfactory>, value: number) => {
      const color = new Uint8ClampedArray(4);
      mapper([value], 0, color);
      return color.slice(0, 3).join();
    };

    const grey = util.mapstepcolormapfactory(10, 120, 255);
    const plain = paint();
    const expectedPlain = expectedFrom((x, y, z) => colorOf(grey, image.getVoxel([x, y, z])));

    // Where the atlas has no area, the image shows through.
    const areas = util.mapobjectmapfactory(255);
    const labelled = [fine, coarse].map((atlas) => {
      mosaic.setobjectmap(atlas, true);
      const size = atlas.getSpacing()[0];
      const labelAt = (x: number, y: number, z: number) =>
        atlas.getVoxel([Math.round(x / size), Math.round(y / size), z / size]);
      const label = (x: number, y: number, z: number) => {
        // Places on the border of two coarse voxels may show either.
        const isInside = size === 1 || (x % 2 === 0 && y % 2 === 0);
        const value = isInside ? labelAt(x, y, z) : 0;
        return value > 0 ? colorOf(areas, value) : "";
      };
      const expected = expectedFrom(label);
      const painted = paint().map((colors, i) => colors.map((c, j) => (expected[i][j] ? c : "")));
      return { painted, expected };
    });
    // The first pixel gives the x of the patient's right and the y of the front, the second the x
    // of the left and the y of the back. Pixel rows count downwards, so front < back means that
    // the front is on top.
    const [[right, front], [left, back]] = [
      [140, 200],
      [40, 20],
    ].map(([x, y]) => pixelOf(views[0]!, [x, y, 62]));
    // Letters around the first view, with their places.
    const letters = new Map<string, { x: number; y: number }>();
    const { prototype } = CanvasRenderingContext2D;
    const { fillText } = prototype;
    // Notes where each text is first drawn instead of drawing it. The change is on the prototype
    // and so affects the page's other 2D contexts too, until it is put back.
    prototype.fillText = (text, x, y) => void (letters.has(text) || letters.set(text, { x, y }));
    mosaic.drawlabels();
    // The labels may be painted in a later frame. If no text came at all, this loop would run
    // until the test times out.
    while (letters.size === 0) await new Promise(requestAnimationFrame);
    prototype.fillText = fillText;
    const [r, l, a, p] = [..."RLAP"].map((letter) => letters.get(letter)!);
    const sides = { picture: [right < left, front < back], letters: [r.x < l.x, a.y < p.y] };
    return { plain, expectedPlain, labelled, sides };
  });
  expect(seen.sides).toEqual({ picture: [true, true], letters: [true, true] });
  expect(seen.plain).toEqual(seen.expectedPlain);
  // Of the 72 colours more than 30 must differ, so that two blank pictures can't pass as equal.
  expect(new Set(seen.plain.flat()).size).toBeGreaterThan(30);
  for (const { painted, expected } of seen.labelled) {
    expect(painted).toEqual(expected);
    expect(new Set(expected.flat()).size).toBeGreaterThan(6);
  }
  await page.close();
});

test("all slices of thick, thin and tiny stacks can be seen", async () => {
  const page = await openMosaic();
  const greys = await page.evaluate(() => {
    const { mosaic, layout, makeImage, colorsAt, pixelOf } = mosaicPage;
    const showStack = (count: number, spacing: [number, number, number]) => {
      // The grey tells which slice was painted: 60 for the first, 231 for the twentieth, and none
      // as black as an empty view.
      const stack = makeImage([40, 40, count], spacing, "uchar", (_i, _j, k) => 60 + 9 * k);
      mosaic.setimage(stack);
      mosaic.getColormapController()!.setElementState({ minintensity: 0, maxintensity: 255 });
      mosaic.getColormapController()!.updateTransferFunctions(true);
      mosaic.updateviewports(4, 5);
      mosaic.setslices(0, 1, 0);
      mosaic.renderloop();
      const [x, y, z] = spacing;
      const views = mosaic.scenes.views.slice(0, 20);
      // pixelOf takes millimetres, hence the factors of the spacing. For a stack of one slice,
      // views 1 to 19 are asked about places beyond the image, which must be black.
      const colors = views.map((view, k) =>
        colorsAt(layout.renderer, [pixelOf(view!, [20 * x, 20 * y, k * z])]),
      );
      return colors.map(([[red]]) => red);
    };
    return [
      showStack(20, [0.9, 0.9, 3]),
      showStack(1, [0.9, 0.9, 3]),
      showStack(5, [0.02, 0.02, 0.01]),
    ];
  });
  const expected = (count: number) =>
    Array.from({ length: 20 }, (_, k) => (k < count ? 60 + 9 * k : 0));
  expect(greys).toEqual([expected(20), expected(1), expected(5)]);
  await page.close();
});

test("new views blend neighbouring voxels only if the others do", async () => {
  const page = await openMosaic();
  const seen = await page.evaluate(() => {
    const { mosaic, layout, makeImage, colorsAt, pixelOf } = mosaicPage;
    // Column 1 is bright and reaches from 5 to 15 mm, with its centre at 10. At x = 14, blending
    // with the dark column 2 would leave 0.6 * 200 = 120 instead of the full brightness.
    mosaic.setimage(makeImage([6, 6, 6], [10, 10, 10], "uchar", (i) => 200 * (i % 2)));
    mosaic.getColormapController()!.setElementState({ interpolate: false });
    mosaic.getColormapController()!.updateTransferFunctions();
    mosaic.setslices(1, 1, 0);
    // Near the edge of a bright voxel, in the first view and in the last one.
    const look = () => {
      mosaic.renderloop();
      const last = mosaic.getmaxviewers() - 1;
      return [0, last].map((view) => {
        const place: [number, number, number] = [14, 20, 20];
        // The coordinate across the shown plane becomes the view's own slice, times the spacing of
        // 10 mm. In plane 0 this would overwrite the 14 that the test depends on.
        place[mosaic.internal.plane] = 10 * mosaic.computeslice(view);
        const pixel = pixelOf(mosaic.scenes.views[view]!, place);
        return colorsAt(layout.renderer, [pixel])[0][0];
      });
    };
    const greys = [look()];
    mosaic.updateviewports(2, 2);
    greys.push(look());
    mosaic.setimageplane(1);
    greys.push(look());
    return greys;
  });
  expect(seen).toEqual(Array(3).fill([255, 255]));
  await page.close();
});

test("a viewer draws once for all that changed, and not at all when nothing did", async () => {
  const page = await openMosaic();
  const draws = await page.evaluate(async () => {
    const { mosaic, layout, makeImage } = mosaicPage;
    let count = 0;
    // bind keeps the renderer as "this" when the original is called from the replacement. The
    // count equals the number of draws as long as a draw clears once.
    const clear = layout.renderer.clear.bind(layout.renderer);
    layout.renderer.clear = () => {
      count++;
      clear();
    };
    const frames = async () => {
      // Four frames leave time for a late or repeated draw to be counted. The result is the total
      // so far: 0 without an image, 1 after three changes, still 1 when idle, and 2 after zoom and
      // slices changed together.
      for (let i = 0; i < 4; i++) await new Promise(requestAnimationFrame);
      return count;
    };
    const counts = [await frames()];
    const make = (offset: number) =>
      makeImage([20, 20, 20], [1, 1, 1], "short", (i, j) => i * j + offset);
    mosaic.setimage(make(0));
    mosaic.setobjectmap(make(-100));
    mosaic.updateviewports(3, 3);
    counts.push(await frames(), await frames());
    mosaic.zoomViewers(0.9);
    mosaic.setslices(3, 1, 0);
    counts.push(await frames());
    return counts;
  });
  expect(draws).toEqual([0, 1, 1, 2]);
  await page.close();
});

test("a large snapshot shows each voxel of slices that are small on the screen", async () => {
  const page = await openMosaic();
  const stripes = await page.evaluate(async () => {
    const { mosaic, makeImage, pixelOf } = mosaicPage;
    // Stripes one voxel wide, so 256 columns have 255 edges between dark and bright. Edges missing
    // from a row of the snapshot mean that columns got lost.
    mosaic.setimage(makeImage([256, 256, 1], [1, 1, 1], "uchar", (i) => 250 * (i % 2)));
    mosaic.updateviewports(4, 4);
    const snapshot = mosaic.getSnapShotController() as SnapshotElement;
    const counts = [];
    for (const scale of [1, 4]) {
      snapshot.setElementState({ scale, crop: false, dowhite: false });
      const context = (await snapshot.getTestImage()).getContext("2d")!;
      // Places on the screen times scale are places in the snapshot, which holds only while it
      // isn't cropped. Sorting them allows for a view whose x runs from right to left.
      const ends = [0, 255].map((i) => pixelOf(mosaic.scenes.views[0]!, [i, 100, 0]));
      const [left, right] = ends.map(([x]) => scale * x).sort((a, b) => a - b);
      const { data } = context.getImageData(left, scale * ends[0][1], right - left, 1);
      const isBright = Array.from({ length: data.length / 4 }, (_, x) => data[4 * x] > 125);
      counts.push(isBright.filter((bright, x) => x > 0 && bright !== isBright[x - 1]).length);
    }
    return counts;
  });
  // At the size of the screen the slice has too few pixels for its columns. At four times that
  // size nearly all of the 255 edges must appear.
  expect(stripes[0]).toBeLessThan(200);
  expect(stripes[1]).toBeGreaterThan(250);
  await page.close();
});

test("a mosaic keeps its zoom when its tab comes back, until it has another grid", async () => {
  const page = await openMosaic();
  const zooms = await page.evaluate(() => {
    const { mosaic, makeImage } = mosaicPage;
    mosaic.setimage(makeImage([30, 30, 30], [1, 1, 1], "short", (i) => i));
    mosaic.zoomViewers(0.5);
    const zoom = () => mosaic.scenes.views[0]!.controls.getZoomFactor();
    // This call must keep the zoom of 0.5, whereas the new grid after it must bring the zoom back
    // to 1.
    mosaic.handleresize();
    const kept = zoom();
    mosaic.updateviewports(3, 3);
    return [kept, zoom()];
  });
  expect(zooms).toEqual([0.5, 1]);
  await page.close();
});

test("a restored viewer shows what was stored, and tells others only of that", async () => {
  const page = await openMosaic();
  const { state, before, after, told } = await page.evaluate(() => {
    const { mosaic, makeImage } = mosaicPage;
    const describe = () => ({
      ...mosaic.getElementState(),
      image: mosaic.getimage()!.computeHash(),
      overlay: mosaic.getobjectmap()!.computeHash(),
      colortype: mosaic.getcolortype(),
    });
    const wave = (i: number, j: number, k: number) => Math.sin(i) + Math.cos(j + k);
    mosaic.setimage(makeImage([30, 32, 34], [1, 1, 1], "short", (i, j, k) => i * j + k));
    mosaic.setobjectmap(makeImage([30, 32, 34], [1, 1, 1], "float", wave));
    mosaic.setimageplane(1, false);
    mosaic.updateviewports(3, 8);
    mosaic.setslices(5, -2, 0);
    const controller = mosaic.getColormapController()!;
    controller.copyElementState({
      ...{ funcmode: "Overlay2", outmode: "Negative", opacity: 0.4, minth: 0.25, maxth: 1.5 },
      ...{ minintensity: 100, maxintensity: 300, interpolate: false },
    });
    controller.updateTransferFunctions(true);
    mosaic.scenes.views[2]!.controls.zoomCamera(0.5);
    const before = describe();
    // With true the state carries the image and the overlay as well, without which the hashes
    // couldn't match later. The trip through JSON leaves only what a file can hold.
    const state = JSON.parse(JSON.stringify(mosaic.getElementState(true))) as { data: object };

    // The image now has another size and type, so what describe finds after the restore has to
    // come from the state.
    mosaic.setimage(makeImage([10, 10, 10], [1, 1, 1], "uchar", (i) => i));
    const told: number[] = [];
    mosaic.links.colors.isClosed = false;
    mosaic.addColormapObserver({
      // Collects the lower threshold from each message. A single 0.25 shows that no colours from
      // the middle of the restore were passed on.
      updatecmap: (_, { functionalparams }) => told.push(functionalparams!.minth!),
    });
    // An unknown key, a number written as text and 12 columns where 8 were stored must be ignored,
    // or after would differ from before.
    const withoutSense = { unknown: 3, numrows: "3", numcols: 12 };
    mosaic.setElementState({ ...state, data: { ...state.data, ...withoutSense } });
    return { state, before, after: describe(), told };
  });
  expect(after).toEqual(before);
  expect(told).toEqual([0.25]);
  expect(before.colortype).toBe("Overlay2");

  const kept = await page.evaluate((state) => {
    const { mosaic } = mosaicPage;
    // This text names a format but holds no image. The restore must return false and leave the
    // image with its 30 columns in place.
    const isRestored = mosaic.setElementState({ ...state, image: '{"qivformat": "QivImage"}' });
    return [isRestored, mosaic.getimage()!.getDimensions()[0]];
  }, state);
  expect(kept).toEqual([false, 30]);
  await expect.poll(() => page.locator(".alert-danger").count()).toBe(1);
  await page.close();
});

test("two tabs show the same image, overlay, colours and frame", async () => {
  const page = await openMosaic();
  const steps = await page.evaluate(async () => {
    const { mosaic, orthogonal, layout, makeImage, link } = mosaicPage;
    link();
    const seen: unknown[] = [];
    const titles: string[] = [];
    // Replaces fillText on this one context. Its texts are no longer painted, and titles keeps
    // those that begin with "Axial", the newest last.
    layout.context.fillText = (text) => {
      if (text.startsWith("Axial")) titles.push(text);
    };
    const look = async () => {
      // A change that one viewer passes to the other is drawn one frame later.
      await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));
      const views = [orthogonal, mosaic].map((viewer) => {
        const { minth, funcmode } = viewer.getColormapController()!.getElementState();
        const { minth: drawn } = viewer.internal.objectmaptransferinfo;
        const overlay = viewer.getobjectmap()?.getFilename();
        return [
          viewer.getimage()!.getFilename(),
          overlay,
          viewer.getframe(),
          funcmode,
          minth,
          drawn,
        ];
      });
      // Gives one row if the viewers agree and both rows if not, so that a failure shows where
      // they differ.
      seen.push(JSON.stringify(views[0]) === JSON.stringify(views[1]) ? views[0] : views);
    };
    const make = (name: string, type: string, frames = 1) => {
      const size = [12, 12, 12, frames];
      // In the overlay of five frames the highest value is 11 - 0 + 4 + 2 = 17, and half of that
      // is the first expected threshold, 8.5.
      const image = makeImage(size, [1, 1, 1], type, (i, j, k, t) => i - j + t + (k % 3));
      image.setFilename(name);
      return image;
    };
    orthogonal.setimage(make("head", "short"));
    orthogonal.setobjectmap(make("map", "float", 5));
    await look();
    const controller = orthogonal.getColormapController()!;
    controller.setElementState({ minth: 2 });
    controller.updateTransferFunctions();
    orthogonal.setframe(3);
    await look();
    // A change of colours in one tab must not bring the frame of the other back.
    mosaic.getColormapController()!.setElementState({ minth: 4 });
    mosaic.getColormapController()!.updateTransferFunctions();
    await look();
    orthogonal.setimage(make("filtered", "short"));
    await look();
    seen.push(titles.at(-1));
    orthogonal.clearobjectmap();
    await new Promise(requestAnimationFrame);
    seen.push(titles.at(-1));
    orthogonal.setimage(make("series", "short", 4));
    await look();
    // The series has frames 0 to 3, so 4 must be limited to 3.
    mosaic.handleFrameChanged(4);
    seen.push(mosaic.getframe());
    return seen;
  });
  expect(steps.slice(0, 6)).toEqual([
    ["head", "map", 0, "Overlay", 8.5, 8.5],
    ["head", "map", 3, "Overlay", 2, 2],
    ["head", "map", 3, "Overlay", 4, 4],
    ["filtered", "map", 3, "Overlay", 4, 4],
    "Axial-ij=7 (fr=3)",
    "Axial-ij=7",
  ]);
  expect((steps[6] as unknown[]).slice(0, 3)).toEqual(["series", undefined, 0]);
  expect(steps[7]).toBe(3);
  await page.close();
});

test("a choice of colours shows in both tabs, also when it was made there before", async () => {
  const page = await openMosaic();
  const steps = await page.evaluate(async () => {
    const { mosaic, orthogonal, makeImage, link } = mosaicPage;
    link();
    const make = (type: string) => makeImage([12, 12, 12], [1, 1, 1], type, (i, j) => i - j);
    const seen: unknown[] = [];
    // Adds two rows per change, the orthogonal viewer's first, which is why the expected steps are
    // doubled below.
    const afterwards = async (change: () => void) => {
      change();
      // The next event may come before any timer.
      await Promise.resolve();
      for (const viewer of [orthogonal, mosaic]) {
        const { funcmode, outmode, minth } = viewer.getColormapController()!.getElementState();
        const { colormode, cmode } = viewer.internal.objectmaptransferinfo;
        seen.push([funcmode, outmode, minth, colormode, cmode].join());
      }
    };
    const choose = (viewer: typeof mosaic | typeof orthogonal, outmode: string) => () => {
      viewer.getColormapController()!.setElementState({ outmode, minth: 2 });
      viewer.getColormapController()!.updateTransferFunctions();
    };
    await afterwards(() => {
      orthogonal.setimage(make("short"));
      orthogonal.setobjectmap(make("float"));
    });
    await afterwards(choose(mosaic, "Positive"));
    await afterwards(choose(orthogonal, "Both"));
    // The mosaic asks for what it chose itself two steps before, but the other viewer has changed
    // that since. It must still count as a change.
    await afterwards(choose(mosaic, "Positive"));
    // Another plane leaves the colours as they are.
    await afterwards(() => mosaic.setimageplane(0));
    return seen;
  });
  // 5.5 is half of 11, the highest i - j among 12 voxels a side. The last number, cmode, is 3 with
  // Both and 1 with Positive.
  const expected = [
    "Overlay,Both,5.5,Overlay,3",
    "Overlay,Positive,2,Overlay,1",
    "Overlay,Both,2,Overlay,3",
    "Overlay,Positive,2,Overlay,1",
    "Overlay,Positive,2,Overlay,1",
  ];
  expect(steps).toEqual(expected.flatMap((step) => [step, step]));
  await page.close();
});

test("an observer that fails leaves the viewers linked", async () => {
  const page = await openMosaic();
  const cursors = await page.evaluate(() => {
    const { orthogonal, makeImage } = mosaicPage;
    orthogonal.setimage(makeImage([9, 9, 9], [1, 1, 1], "short", (i) => i));
    let isFailing = true;
    orthogonal.addMouseObserver({
      updatemousecoordinates() {
        if (isFailing) throw new Error("A tool failed.");
      },
    });
    try {
      // The error has to come through this call for the catch to clear the flag, so the false that
      // is returned proves that the observer did fail.
      orthogonal.setcoordinates([1, 1, 1]);
    } catch {
      isFailing = false;
    }
    // Hands over a cursor from outside. If the failure had left the viewer deaf to such calls, its
    // cross-hairs wouldn't move to this place.
    orthogonal.updatemousecoordinates([7, 6, 5, 0], -1, 1);
    return [isFailing, orthogonal.getViewerCrossHairs()];
  });
  expect(cursors).toEqual([false, [7, 6, 5, 0]]);
  await page.close();
});

test("the controls of an overlay follow its mode, and move thresholds of any size", async () => {
  const page = await openMosaic();
  await page.evaluate(() => {
    const { mosaic, makeImage } = mosaicPage;
    const size = [24, 24, 8];
    mosaic.setimage(makeImage(size, [1, 1, 1], "short", (i) => i));
    // A line of 6 voxels and a fainter one of 18, around 0.001.
    const tiny = (i: number, j: number, k: number) => {
      // The two rows lie eight voxels apart in one slice and so form separate clusters.
      if (k !== 4 || (j !== 4 && j !== 12)) return 0;
      if (j === 4) return i < 6 ? 0.001 : -0.0002;
      return i < 18 ? 0.0008 : -0.0002;
    };
    mosaic.setobjectmap(makeImage(size, [1, 1, 1], "float", tiny));
  });
  await page.locator("#layout .lil-title").getByText("Overlay Color Mapping").click();
  const folder = page.locator(
    "#layout .lil-gui:has(> .lil-title:text-is('Overlay Color Mapping'))",
  );
  const labels = () => folder.locator(".lil-name").allInnerTexts();
  // Returns threshold and cluster size twice, from the controller and from what the viewer draws
  // with; the two pairs must agree.
  const settings = () =>
    page.evaluate(() => {
      const { mosaic } = mosaicPage;
      const { minth, clustersize } = mosaic.getColormapController()!.getElementState();
      const { objectmaptransferinfo } = mosaic.internal;
      return [minth, clustersize, objectmaptransferinfo.minth, objectmaptransferinfo.clustersize];
    });

  const [opacity, mode] = ["Opacity", "Overlay Type:"];
  const [signs, low, high] = ["Overlay Show:", "Min Overlay", "Max Overlay"];
  expect(await labels()).toEqual([opacity, mode, signs, low, high, "Cluster Size"]);
  // At 0.0007 both clusters remain, so a size of 10 is taken and 100 is limited to 18. At 0.0009
  // the row of 0.0008 drops out: the size goes back to 0, and 10 is limited to 6.
  await enter(page, low, "0.0007");
  expect(await settings()).toEqual([0.0007, 0, 0.0007, 0]);
  await enter(page, "Cluster Size", "10");
  expect(await settings()).toEqual([0.0007, 10, 0.0007, 10]);
  await enter(page, "Cluster Size", "100");
  expect(await settings()).toEqual([0.0007, 18, 0.0007, 18]);
  await enter(page, low, "0.0009");
  expect(await settings()).toEqual([0.0009, 0, 0.0009, 0]);
  await enter(page, "Cluster Size", "10");
  expect(await settings()).toEqual([0.0009, 6, 0.0009, 6]);
  // The largest cluster at one threshold must not limit the cluster size at another.
  await enter(page, low, "0.0006");
  await enter(page, "Cluster Size", "10");
  expect(await settings()).toEqual([0.0006, 10, 0.0006, 10]);

  const choose = (name: string) => controlOf(page, mode).locator("select").selectOption(name);
  await choose("Objectmap");
  expect(await labels()).toEqual([opacity, mode]);
  await choose("Red");
  expect(await labels()).toEqual([opacity, mode, low, high]);
  // The values reach from -0.0002 to 0.001. A twentieth of that range, 0.00006, above the lowest
  // value is -0.00014.
  expect(await settings()).toEqual([
    expect.closeTo(-0.00014, 8),
    0,
    expect.closeTo(-0.00014, 8),
    0,
  ]);
  await choose("Overlay");
  // The threshold is again half of the highest value, 0.001.
  expect((await settings())[2]).toBeCloseTo(0.0005, 8);
  await page.close();
});
