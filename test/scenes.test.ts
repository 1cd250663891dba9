/*
 * Draws images in a real browser and compares the pixels with the colours that the voxels should
 * have, for slices, for volumes and for single slices on a canvas. One page is opened when the
 * module loads and serves all tests. Each test builds its images inside the page, most of them on
 * a stage that turns voxels into pixel places and reads the colours there. Only plain data comes
 * back, and the expectations are checked out here.
 */
import { expect, test } from "vitest";
import type { ColorMapperFunction } from "../src/core/qiv_util.js";
import type { Vec3 } from "../src/core/types.js";
import { openPage, startBrowser } from "./browser.js";
import type { Scenes } from "./pages/scenes.js";

/**
 * Exists only in the page. The declaration gives the callbacks of evaluate their types, and using
 * it outside of them would fail.
 */
declare const scenes: Scenes;

const browser = await startBrowser();
const page = await openPage(browser, "test/pages/scenes.html");
// The tests use the global at once, so they have to wait until the page has set it.
await page.waitForFunction(() => "scenes" in globalThis);

interface Sample {
  /**
   * 0, 1 and 2 are the sagittal, coronal and axial slices, 3 is the 3D view.
   */
  view: number;
  voxel: Vec3;
  /** Pixels from the left and from the top. */
  place: [number, number];
  /**
   * Red, green, blue and alpha as drawn, from 0 to 255.
   */
  seen: number[];
  /** Colours of the image and of the overlay there. */
  colors: [number[], number[]];
}

/** One colour over another, both as the transfer functions give them. */
function blend(under: number[], over: number[], isUnderOpaque: boolean): number[] {
  // In the slice views the lower colour is weakened by its own alpha, in the 3D view it counts in
  // full. With 200 at alpha 51 under 240 at alpha 51, the slices give 40 + (240 - 40) * 0.2 = 80,
  // and the 3D view gives 200 + (240 - 200) * 0.2 = 208.
  const opacity = isUnderOpaque ? 1 : under[3] / 255;
  return [0, 1, 2].map((part) => {
    const behind = under[part] * opacity;
    return behind + (over[part] - behind) * (over[3] / 255);
  });
}

test("known voxels have the colours of the transfer functions, and left is on the right", async () => {
  const samples = await page.evaluate(async () => {
    const { Stage, loadImage, util } = scenes;
    const image = await loadImage("MNI_T1_2mm_stripped_ras.nii.gz");
    const overlay = await loadImage("velmor_broadmann_2mm_ras.nii.gz");
    const stage = new Stage(image);
    stage.setOverlay(overlay);
    // Without this, a pixel would mix neighbouring voxels and couldn't be compared with the colour
    // of one.
    for (const { slices } of stage.layers) for (const slice of slices) slice.interpolate(false);
    const cursor: Vec3 = [41, 63, 41];
    const mappers = [util.mapstepcolormapfactory(10, 100, 240), util.mapobjectmapfactory(150)];
    stage.show(cursor, mappers[0], mappers[1]);

    const places: Omit<Sample, "seen">[] = [];
    const [x, y] = image.getDimensions();
    // The 3D view looks at the card of plane 1.
    for (const [view, plane] of [0, 1, 2, 1].entries()) {
      for (let across = 13; across < 80; across += 9) {
        for (let up = 13; up < 80; up += 9) {
          // The axis across the slice keeps the cursor's index, and the other two take the steps
          // of the grid. With across 13 and up 22, plane 0 gives [41, 13, 22], plane 1 gives [13,
          // 63, 22] and plane 2 gives [13, 22, 41].
          const voxel = [across, across, up].map((index, axis) => {
            if (axis === plane) return cursor[axis];
            return plane === 2 && axis === 1 ? up : index;
          }) as Vec3;
          // One index serves both images, so they must have the same grid.
          const index = voxel[0] + x * (voxel[1] + y * voxel[2]);
          const colors = [image, overlay].map(({ voxels }, layer) => {
            const color = [0, 0, 0, 0];
            mappers[layer](voxels, index, color);
            return color;
          });
          places.push({
            view,
            voxel,
            place: stage.placeOf(view, voxel),
            colors: colors as [number[], number[]],
          });
        }
      }
    }
    const seen = stage.colorsAt(places.map(({ place }) => place));
    return places.map((place, i) => ({ ...place, seen: seen[i] }));
  });

  const wrong = samples.filter(({ view, seen, colors: [under, over] }) => {
    const expected = blend(under, over, view === 3);
    // Leaves room for rounding to whole bytes. Alpha isn't compared here but in the checks below.
    return expected.some((value, part) => Math.abs(value - seen[part]) > 1.5);
  });
  expect(wrong).toEqual([]);
  // Beside the head the page can be seen, also in the 3D view.
  const beside = samples.filter(({ colors }) => colors.every(([, , , alpha]) => alpha === 0));
  // Makes sure that each of the four views has such places, as the next check would otherwise pass
  // without testing anything in a view.
  expect(new Set(beside.map(({ view }) => view)).size).toBe(4);
  expect(beside.filter(({ seen: [, , , alpha] }) => alpha > 0)).toEqual([]);
  // The page doesn't shine through the head.
  const pale = samples.filter(
    ({ view, seen, colors: [under] }) => view === 3 && under[3] > 0 && seen[3] < 255,
  );
  expect(pale).toEqual([]);
  const labelled = samples.filter(({ colors: [, over] }) => over[3] > 0);
  // Guards the comparison of colours above, which says little about the overlay if hardly a sample
  // has a label.
  expect(labelled.length).toBeGreaterThan(50);

  // The first index grows towards the patient's right, the second to the front, the third upwards.
  const grows = (view: number, axis: number, direction: 0 | 1) => {
    const ordered = samples
      .filter((sample) => sample.view === view)
      .sort((a, b) => a.voxel[axis] - b.voxel[axis]);
    // Compares the samples with the lowest and the highest index on the axis. Places count from
    // the left and from the top, so false means that the index grows to the left or upwards, which
    // is expected for all six.
    return ordered.at(-1)!.place[direction] > ordered[0].place[direction];
  };
  const [sagittal, coronal, axial] = [0, 1, 2];
  const [toTheRight, downwards] = [0, 1] as const;
  expect([
    grows(axial, 0, toTheRight),
    grows(axial, 1, downwards),
    grows(coronal, 0, toTheRight),
    grows(coronal, 2, downwards),
    grows(sagittal, 1, toTheRight),
    grows(sagittal, 2, downwards),
  ]).toEqual(Array(6).fill(false));
});

test("a slice in the 3D view hides what stands behind it, also where it is empty", async () => {
  const seen = await page.evaluate(() => {
    const { Stage, QivWebImage, util } = scenes;
    const image = new QivWebImage();
    image.createImage({ type: "uchar", dimensions: [20, 20, 20] });
    // Only the slice that faces the camera holds anything.
    image.voxels.forEach((_, n, voxels) => {
      // Picks the voxels whose second index is 10, which is the coronal slice through the cursor.
      if (Math.floor(n / 20) % 20 === 10) voxels[n] = 200;
    });
    const stage = new Stage(image);
    stage.show([10, 10, 10], util.mapstepcolormapfactory(1, 200));
    const { camera } = stage.views[3];
    const distance = Math.abs(camera.position.y - 10);
    // Raising the camera by its distance from the slice makes it look down at 45 degrees. The
    // distance is taken before the camera moves.
    camera.position.z += distance;
    camera.lookAt(9.5, 10, 9.5);
    return stage.colorsAt([16, 4].map((k) => stage.placeOf(3, [5, 10, k])));
  });
  // From above, the lower half lies behind the empty axial slice.
  expect(seen).toEqual([
    [255, 255, 255, 255],
    [0, 0, 0, 0],
  ]);
});

test("a volume shows its values from front to back and its overlay in colour", async () => {
  const seen = await page.evaluate(() => {
    const { Stage, QivWebImage, util } = scenes;
    const dimensions = [21, 600, 21];
    /** Makes an image of cubes, five voxels wide, which are given by their first voxel. */
    const makeImage = (type: string, cubes: [i: number, j: number, k: number, value: number][]) => {
      const image = new QivWebImage();
      image.createImage({ type, dimensions });
      const [x, y] = dimensions;
      for (const [i, j, k, value] of cubes) {
        for (let n = 0; n < 125; n++) {
          // Here n runs through the cube along the first axis, then the second, then the third: 37
          // is the step 2, 2, 1.
          const row = y * (k + Math.floor(n / 25)) + j + (Math.floor(n / 5) % 5);
          image.voxels[i + (n % 5) + x * row] = value;
        }
      }
      return image;
    };
    // The camera looks from the end of the second axis to its beginning.
    const far = 5;
    const near = 585;
    const image = makeImage("uchar", [
      [2, far, 2, 200],
      [2, near, 2, 100],
      [2, far, 8, 40],
    ]);
    const overlay = makeImage("float", [
      [8, near, 2, 1],
      [8, far, 2, 5],
      [8, far, 8, -5],
    ]);
    const stage = new Stage(image, true);
    stage.setOverlay(overlay);
    const colors = util.mapoverlayfactory(2, 5);
    // A mapper can bring its own values. Here the negative ones are set to 0, so the cube with -5
    // must vanish from the picture although the overlay still holds it.
    const voxels = Float32Array.from(overlay.voxels, (value) => Math.max(value, 0));
    const filtered = util.mapoverlayfactory(2, 5, 255, 3, false, voxels);

    const look = (rendering: object, mapper = colors) => {
      // The caller's settings come last and replace the defaults, including the crop.
      const volumerendering = {
        ...{ mip: true, isothreshold: 20, min: 0, max: 255, quality: 3 },
        crop: [0, 20, 0, 599, 0, 20] as [number, number, number, number, number, number],
        ...rendering,
      };
      for (const { element } of stage.layers) {
        element.interpolate(false);
        element.updateColormap({ ...stage.plainPayload, volumerendering }, mapper);
      }
      // Indices 4 and 10 are the centres of cubes that begin at 2 and 8, and nothing lies at 16.
      // The six colours come in two rows, first for k = 4, then for k = 10.
      const places = [4, 10].flatMap((k) => [4, 10, 16].map((i) => stage.placeOf(3, [i, 300, k])));
      return stage.colorsAt(places).map((color) => color.slice(0, 3).join(" "));
    };
    return {
      filtered: look({}, filtered),
      largest: look({}),
      surface: look({ mip: false }),
      coarse: look({ mip: false, quality: 1 }),
      front: look({ crop: [0, 20, 300, 599, 0, 20] }),
      oneSide: look({ crop: [0, 7, 0, 599, 0, 20] }),
    };
  });
  const none = "0 0 0";
  const [positive, negative] = ["255 255 163", "255 0 255"];
  // The largest value on the first line of sight is 200 from the far cube, while a surface stops
  // at the near one with 100, which is above the threshold of 20. The overlay's near cube has 1,
  // below its threshold of 2, so the 5 behind it is seen. Cropping to the front half leaves only
  // the near cubes, and cropping the first axis to 0 to 7 removes the overlay's cubes, which begin
  // at 8.
  expect(seen).toEqual({
    filtered: ["200 200 200", positive, none, "40 40 40", none, none],
    largest: ["200 200 200", positive, none, "40 40 40", negative, none],
    surface: ["100 100 100", positive, none, "40 40 40", negative, none],
    coarse: ["100 100 100", positive, none, "40 40 40", negative, none],
    front: ["100 100 100", none, none, none, none, none],
    oneSide: ["200 200 200", none, none, "40 40 40", none, none],
  });
});

test("near its surface an overlay's volume has the colours of its slices", async () => {
  const colors = await page.evaluate(() => {
    const { QivWebImage, Stage, util } = scenes;
    const size = 20;
    const colorOf = (value: number, mapper: ColorMapperFunction) => {
      const color = [0, 0, 0, 0];
      mapper([value], -1, color);
      return color.slice(0, 3);
    };
    /**
     * Shows a cube whose halves have these values, and returns the colour beside the border between
     * them.
     */
    const look = (
      values: [number, number],
      mapper: ColorMapperFunction,
      objinterpolate: boolean,
    ) => {
      const image = new QivWebImage();
      image.createImage({ type: "float", dimensions: [size, size, size] });
      image.voxels.forEach((_, n, voxels) => {
        // The cube covers the indices 5 to 14, and its halves meet between 9 and 10.
        const place = [n % size, Math.floor(n / size) % size, Math.floor(n / size ** 2)];
        const isInside = place.every((index) => index > 4 && index < 15);
        if (isInside) voxels[n] = values[place[0] < 10 ? 0 : 1];
      });
      const stage = new Stage(image, true);
      stage.setOverlay(image);
      const volumerendering = {
        ...{ mip: false, isothreshold: 0, min: 0, max: 1, quality: 2 },
        crop: [0, 19, 0, 19, 0, 19] as [number, number, number, number, number, number],
      };
      const { element } = stage.layers[1];
      element.interpolate(objinterpolate);
      element.updateColormap({ ...stage.plainPayload, objinterpolate, volumerendering }, mapper);
      // Index 8.5 lies in the first half. If labels were mixed across the border, 3 and 90 would
      // give the colour of some label between them.
      return stage.colorsAt([stage.placeOf(3, [8.5, 10, 10])])[0].slice(0, 3);
    };
    const signed = util.mapoverlayfactory(2, 5);
    // With equal halves only the outer face matters: there the interpolated values fall from 5 to
    // 0, and the colour must still be that of 5. The labels are drawn without interpolation.
    return {
      positive: look([5, 5], signed, true),
      negative: look([-5, -5], signed, true),
      label: look([3, 90], util.mapobjectmapfactory(), false),
      // Atlases have labels that don't fit into a byte.
      largeLabel: look([300, 90], util.mapobjectmapfactory(), false),
      largeLabelInSlices: colorOf(300, util.mapobjectmapfactory()),
    };
  });
  // Cut down to a byte, 300 would become 44 and could get the colour of another label.
  expect(colors.largeLabel).toEqual(colors.largeLabelInSlices);
  expect(colors).toMatchObject({
    positive: [255, 255, 163],
    negative: [255, 0, 255],
    label: [255, 255, 0],
  });
});

test("an overlay of a part of the head is drawn nowhere else, whatever colour 0 has", async () => {
  const colors = await page.evaluate(() => {
    const { QivWebImage, Stage, util } = scenes;
    const [image, overlay] = [20, 6].map((size) => {
      const image = new QivWebImage();
      image.createImage({ type: "float", dimensions: [size, size, size] });
      return image;
    });
    // The first voxels of both lie at the same place.
    overlay.voxels.set([5]);
    const stage = new Stage(image, true);
    stage.setOverlay(overlay);
    const volumerendering = {
      ...{ mip: false, isothreshold: 1, min: 0, max: 1, quality: 2 },
      crop: [0, 19, 0, 19, 0, 19] as [number, number, number, number, number, number],
    };
    // 0 lies in the middle of this range and so gets a visible grey, which would show wherever the
    // overlay was drawn beyond its own voxels.
    const grey = util.mapstepcolormapfactory(-5, 5);
    const payload = { ...stage.plainPayload, objinterpolate: true, volumerendering };
    stage.layers[1].element.updateColormap(payload, grey);
    // The overlay has the indices 0 to 5 on each axis, so 3 is inside it and 12 outside.
    const places = [3, 12].map((i) => stage.placeOf(3, [i, 10, 3]));
    return stage.colorsAt(places).map(([red]) => red > 0);
  });
  expect(colors).toEqual([true, false]);
});

test("a volume is seen however small its voxels are", async () => {
  const colors = await page.evaluate(() =>
    [100, 0.002].map((size) => {
      const image = new scenes.QivWebImage();
      const dimensions = [20, 20, 20];
      image.createImage({ type: "uchar", dimensions, spacing: [size, size, size] });
      // fill returns the array itself, so set then changes just the first voxel. The image thus
      // has values from 0 to 200 and not a single one.
      image.voxels.fill(200).set([0]);
      const stage = new scenes.Stage(image, true);
      return stage.colorsAt([stage.placeOf(3, [10, 10, 10])])[0];
    }),
  );
  expect(colors).toEqual(Array(2).fill([200, 200, 200, 255]));
});

test("an image too large for a volume is shown by its slices, and the user is told", async () => {
  const seen = await page.evaluate(() => {
    const image = new scenes.QivWebImage();
    image.createImage({ type: "uchar", dimensions: [2100, 60, 60] });
    image.voxels.fill(200).set([0]);
    const stage = new scenes.Stage(image, true);
    const [color] = stage.colorsAt([stage.placeOf(3, [500, 30, 10])]);
    return { color, alert: document.querySelector(".alert")!.textContent };
  });
  expect(seen.alert).toMatch("too large to be shown as a volume");
  // The same value is drawn as 200 in the volume of the test before, so white shows that slices
  // took its place.
  expect(seen.color).toEqual([255, 255, 255, 255]);
});

test("slices can be had on a canvas", async () => {
  const [ofSlice, ofSlicer] = await page.evaluate(() => {
    const { QivWebImage, QivImageSlicer, create2dslice, util } = scenes;
    const image = new QivWebImage();
    image.createImage({ type: "uchar", dimensions: [3, 2, 5] });
    image.voxels.forEach((_, i, voxels) => (voxels[i] = i));
    const grey = util.mapstepcolormapfactory(0, 255);

    const slice = create2dslice(image, 2);
    slice.setsliceno(3, 0, grey);
    const canvas = document.createElement("canvas");
    const slicer = new QivImageSlicer(image, { plane: 2 });
    slicer.setcanvas(canvas);
    slicer.getslice(1, 0, grey);
    // The second call draws on the same canvas and has to replace the slice from the first.
    slicer.getslice(3, 0, grey);
    return [slice.getcanvas(), canvas].map((picture) => {
      const { width, height } = picture;
      const { data } = picture.getContext("2d")!.getImageData(0, 0, width, height);
      return { width, height, red: [...data].filter((_, i) => i % 4 === 0) };
    });
  });
  // A slice has 3 * 2 = 6 voxels, so slice 3 holds the values 18 to 23, and the grey from 0 to 255
  // keeps them as they are. Their order shows that the first voxel is at the top left.
  expect(ofSlice).toEqual({ width: 3, height: 2, red: [18, 19, 20, 21, 22, 23] });
  expect(ofSlicer).toEqual(ofSlice);
});
