/*
 * Tests that a place in a patient's head is found again however the image that shows it is stored.
 * Files of one head carry marks at known voxels, which are sent through slices, overlays, mosaics,
 * 3D views, read-outs, stored states, landmarks and painted regions. Drawn marks are measured in
 * the page as the distance between red pixels and the pixel where calculation expects them.
 * Results come back as labelled lists, so a failure names the mark and the view. `storeHead` makes
 * further files with shifted or reordered voxels, and the last tests cover unknown orientation and
 * the patient's directions in 3D.
 */
import { readFileSync } from "node:fs";
import { gunzipSync } from "node:zlib";
import { expect, test } from "vitest";
import type { Vec3 } from "../src/core/types.js";
import { moveFirstVoxel } from "../src/dataobjects/imageorientation.js";
import { QivWebImage } from "../src/dataobjects/qivweb_image.js";
import { returningUser } from "./applications.js";
import { moduleUrl, openPage, startBrowser } from "./browser.js";
import { openImages } from "./dock.js";
import { openViewer } from "./orthogonalpage.js";
import type { MosaicPage } from "./pages/mosaic.js";
import type { ViewerPage } from "./pages/orthogonal.js";

declare const viewerPage: ViewerPage;
declare const mosaicPage: MosaicPage;

const browser = await startBrowser();

/** One head with marks on nose, left ear and crown, in five files; NiBabel says at which voxels. */
const heads = JSON.parse(readFileSync("test/fixtures/heads/voxels.json", "utf8")) as Record<
  string,
  Record<string, Vec3>
>;
const names = Object.keys(heads);
const urlOf = (name: string) => moduleUrl(`test/fixtures/heads/${name}.nii.gz`);

/** Half the size of the largest voxels, in millimetres. */
const tolerance = 2.5;

test("marks of an overlay show where the headers put them, however both images are stored", async () => {
  const page = await openViewer(browser, "dual");
  const overlays = names.map((name) => [name, urlOf(name)] as const);
  for (const name of names) {
    const distances = await page.evaluate(
      async ({ url, marks, overlays }) => {
        const { layout, viewers, QivWebImage, distanceToSpot, pixelOf } = viewerPage;
        const load = async (address: string) => {
          const image = new QivWebImage();
          await image.load(address, "None");
          return image;
        };
        const [viewer, linked] = viewers;
        const image = await load(url);
        // Millimetres per voxel along each axis; `look` uses them to turn a mark's voxel into a
        // place in the scene.
        const size = image.getSpacing();
        const found: [string, number | null][] = [];
        const show = (overlay: typeof image) => {
          viewer.setobjectmap(overlay, false, "Red");
          const controller = viewer.getColormapController()!;
          // The marks have the values 250, 200 and 150, so the range from 100 to 250 takes in all
          // three.
          controller.setElementState({ minth: 100, maxth: 250, opacity: 1 });
          controller.updateTransferFunctions(true);
        };
        const look = (what: string) => {
          for (const [mark, voxel] of Object.entries(marks)) {
            viewer.setcoordinates(voxel);
            for (const plane of [0, 1, 2]) {
              viewer.setRenderMode(1 + image.getOrientation().invaxis[plane]);
              // `distanceToSpot` reads the drawing buffer, so the view has to be drawn in the same
              // task, just before the pixels are read.
              viewer.renderloop();
              const place = voxel.map((index, axis) => index * size[axis]) as Vec3;
              const view = viewer.scenes.views[plane]!;
              const distance = distanceToSpot(layout.renderer, view, pixelOf(view, place));
              found.push([`${what}, ${mark} in plane ${plane}`, distance]);
            }
          }
        };
        viewer.internal.showdecorations = false;
        viewer.setimage(image);
        for (const [other, address] of overlays) {
          const overlay = await load(address);
          show(overlay);
          // This look comes before the second viewer gets the overlay as its own image; the cursor
          // checks below need both.
          look(other);
          // The second viewer's cursor goes with the first.
          linked.setimage(overlay);
          for (const [mark, voxel] of Object.entries(marks)) {
            viewer.setcoordinates(voxel);
            // The linked viewer shows the overlay itself, so its cross-hairs are voxels of the
            // overlay and can be looked up there directly. Each mark has a value of its own, which
            // tells on which one the cursor landed.
            const value = overlay.getVoxel([...linked.getViewerCrossHairs()]);
            const isRight = value === { nose: 250, leftear: 200, crown: 150 }[mark];
            found.push([`cursor of ${other} on ${mark}`, isRight ? 0 : null]);
          }
        }
        // A trip through JSON leaves what a stored file could hold: no shared objects and no
        // functions.
        const state = JSON.parse(JSON.stringify(viewer.getElementState(true))) as object;
        // A different small image replaces the head first, so the marks can only reappear if the
        // state brings back both the image and its overlay.
        viewer.setimage(viewerPage.makeImage([9, 9, 9]));
        viewer.setElementState(state);
        look("after restoring");
        return found;
      },
      { url: urlOf(name), marks: heads[name], overlays },
    );
    const misplaced = distances.filter(([, distance]) => !(distance! < tolerance));
    expect(misplaced, name).toEqual([]);
    // Each of five overlays gives three marks in three planes and three cursor checks, which is
    // 12; the restored state adds 9, so 69 in all.
    expect(distances.length).toBe(5 * 12 + 9);
  }
  await page.close();
});

interface Head {
  name: string;
  /**
   * Bytes of a NIfTI file as plain numbers; the page turns them back into a `Uint8Array` before
   * parsing.
   */
  file: number[];
  spacing: number[];
  /** The middle of the left ear, in voxels. */
  ear: number[];
}

/**
 * Stores one of the heads as a file. `moves` voxels are added on the side of the left ear and cut off
 * on the opposite side; `order` reorders the voxels. Without `isPlaced` the header only says how this
 * program has reordered them.
 */
function storeHead(name: string, { moves = 0, order = "None", isPlaced = true } = {}): Head {
  const bytes = new Uint8Array(gunzipSync(readFileSync(`test/fixtures/heads/${name}.nii.gz`)));
  // Clear the codes of both matrices in the header.
  if (!isPlaced) bytes.fill(0, 252, 256);
  const head = new QivWebImage();
  head.parseNII(bytes, order);
  const counts = head.getDimensions();
  // The sign moves the content away from the edge nearest to the ear. With 40 voxels, the ear at
  // 10 and 3 moves, the shift is 3: the ear lands at 13 and voxels 0 to 2 are new. The fixture's
  // ear is a voxel of the file as stored, so `moves` should not be combined with an `order`; the
  // callers never do.
  const shift = heads[name].leftear.map((index, axis) => {
    return index < counts[axis] / 2 ? moves : -moves;
  });
  const image = new QivWebImage();
  image.cloneImage(head);
  const ears: number[][] = [];
  for (let n = 0; n < image.voxels.length; n++) {
    const row = Math.floor(n / counts[0]);
    // The first axis runs fastest. With 10 by 8 voxels per slice, n = 97 lies in row 9 and becomes
    // [7, 1, 1].
    const voxel = [n % counts[0], row % counts[1], Math.floor(row / counts[1])];
    // Looks backwards from the new voxel to its source. Added voxels have none and are skipped;
    // content pushed past the opposite edge is never asked for.
    const from = voxel.map((index, axis) => index - shift[axis]);
    if (from.some((index, axis) => index < 0 || index >= counts[axis])) continue;
    image.voxels[n] = head.getVoxel(from);
    // The ear's mark has the value 200. Its voxels are collected after shifting and reordering, so
    // their middle is valid for the file that is stored.
    if (image.voxels[n] === 200) ears.push(voxel);
  }
  // The header has to follow the shift, or the ear would move in the patient: after a shift of 3,
  // the new voxel 0 lies where index -3 of the old image would be.
  if (moves)
    moveFirstVoxel(
      image.internal,
      shift.map((index) => -index),
    );
  // The ear is the mean of its voxels, so it may be a fraction. A head without voxels of value 200
  // would give NaN.
  return {
    name: `${name} ${order} ${moves}`,
    file: [...image.serializeToNII()],
    spacing: image.getSpacing(),
    ear: [0, 1, 2].map((axis) => ears.reduce((sum, voxel) => sum + voxel[axis], 0) / ears.length),
  };
}

test("what marks the left ear stays there in the next image of the head, or people are told", async () => {
  const page = await openImages(
    await returningUser(browser),
    "editor.html?image=images/MNI_T1_2mm_stripped_ras.nii.gz",
  );
  // Each head is paired with the five shifted heads, itself included, and with three reorderings
  // of itself whose headers lack a placement. Five heads make 40 pairs.
  const pairs = names.flatMap((name) => [
    ...names.map((other) => [storeHead(name), storeHead(other, { moves: 3 })]),
    ...["RAS", "LPS", "LAS"].map((order) => [
      storeHead(name, { isPlaced: false }),
      storeHead(name, { isPlaced: false, order }),
    ]),
  ]);
  // For each way a mark can travel, the different outcomes over all pairs. Expected ones collapse
  // into a single word, and others keep a sentence that names the pair.
  const outcomes: Record<string, Set<string>> = {};
  for (const [before, next] of pairs) {
    const arrivals = await page.evaluate(
      async ({ before, next }) => {
        const viewer = document.querySelector("qivweb-orthogonalviewer")!;
        const painter = document.querySelector("qivweb-painttoolelement")!;
        const editor = document.querySelector("qivweb-landmarkcontrolelement")!;
        const open = ({ file }: { file: number[] }) => {
          const image = new globalThis.qivaraweb.QivWebImage();
          image.parseNII(new Uint8Array(file), "None");
          return image;
        };
        const objectmap = async () => {
          // The object map may appear some time after an image is set. The loop has no limit of
          // its own, so a map that never comes shows up as a timeout of the test.
          while (!viewer.getobjectmap()) await new Promise((resolve) => setTimeout(resolve, 10));
          return viewer.getobjectmap()!;
        };
        const findLabel = async () => {
          const map = await objectmap();
          const [x, y] = map.getDimensions();
          // Finds the first voxel labelled 1 and splits its index: with 20 by 10 voxels per slice,
          // 745 becomes [5, 7, 3]. Null means that the label is gone.
          const n = map.voxels.indexOf(1);
          return n < 0 ? null : [n % x, Math.floor(n / x) % y, Math.floor(n / x / y)];
        };
        const findPoint = () => {
          const spacing = viewer.getimage()!.getSpacing();
          // Landmarks are kept in millimetres, so they are divided by the spacing of the image
          // shown at that moment. After the switch this gives voxels of the next image.
          return editor.getPointSets()[0].points[0].map((mm, axis) => mm / spacing[axis]);
        };
        const [image, other] = [open(before), open(next)];
        const [x, y] = image.getDimensions();
        // The ear's middle can lie between voxels, but painting and the cross-hairs need whole
        // indices. The landmark keeps the fraction.
        const [i, j, k] = before.ear.map(Math.round);
        viewer.clearobjectmap();
        viewer.setimage(image);
        const painted = await objectmap();
        painted.voxels[i + x * (j + y * k)] = 1;
        // The map, the landmarks and the viewer's state are all saved while the first image is
        // shown. Each is loaded again after the switch, as files from an earlier session would be.
        const file = painted.serializeToNII();
        const points = editor.getPointSets()[0];
        points.clear();
        points.addpoint(before.ear.map((index, axis) => index * image.getSpacing()[axis]) as never);
        const marks = editor.getElementState();
        viewer.setcoordinates([i, j, k]);
        const { data, grid } = viewer.getElementState();

        const arrivals: Record<string, number[] | null | "told"> = {};
        // A page asks about what the next image replaces.
        const isAskedAbout = viewer.getImagesReplacedBy(other).includes(painted);
        // The question about replaced images comes before this line, while the painted map still
        // belongs to the viewer.
        viewer.setimage(other);
        arrivals.region = isAskedAbout ? "told" : await findLabel();
        arrivals.landmark = findPoint();
        // The landmark has been read as it came through the switch; now the stored one replaces it
        // and is read in the same way.
        editor.setElementState(marks);
        arrivals["stored landmark"] = findPoint();
        viewer.setElementState({ data, grid });
        arrivals["stored cross-hairs"] = [...viewer.getViewerCrossHairs()].slice(0, 3);
        await objectmap();
        const saved = new globalThis.qivaraweb.QivWebImage();
        saved.parseNII(file, "None");
        // Only a refusal by `safeSetNewObjectmap` counts as told. An error inside `findLabel`
        // isn't caught by this `then` and still fails the test.
        arrivals.objectmap = await painter.safeSetNewObjectmap(saved).then(findLabel, () => "told");
        return arrivals;
      },
      { before, next },
    );
    for (const [road, place] of Object.entries(arrivals)) {
      // Each axis may be off by less than 5 mm, twice the tolerance: at a spacing of 2 mm that is
      // less than 2.5 voxels.
      const isThere = (voxel: number[]) =>
        voxel.every((index, axis) => {
          return Math.abs(index - next.ear[axis]) * next.spacing[axis] < 2 * tolerance;
        });
      const outcome = Array.isArray(place) && isThere(place) ? "there" : place;
      const story = `${place} from ${before.name} to ${next.name}`;
      outcomes[road] ??= new Set();
      // A label that is lost or in the wrong place is stored as its story, an entry that the
      // expected lists below don't have.
      outcomes[road].add(outcome === "there" || outcome === "told" ? outcome : story);
    }
  }
  // Sorted, because the order in which outcomes first occur depends on the order of the pairs.
  const found = Object.entries(outcomes).map(([road, set]) => [road, [...set].sort()]);
  // Both words have to occur for regions and object maps: some pairs must carry the label over,
  // and others must lead to a question or a refusal.
  expect(Object.fromEntries(found)).toEqual({
    region: ["there", "told"],
    landmark: ["there"],
    "stored landmark": ["there"],
    "stored cross-hairs": ["there"],
    objectmap: ["there", "told"],
  });
  await page.close();
});

test.each([
  { image: "ras", overlay: "sagittal", cursor: [10, 26, 20], text: "Ovr: (26,19,9)=60" },
  { image: "lps", overlay: "coronal", cursor: [20, 12, 16], text: "Ovr: (19,20,16)=60" },
  { image: "sagittal", overlay: "lps", cursor: [25, 20, 12], text: "Ovr: (19,14,17)=60" },
  { image: "ras", overlay: "sagittal", cursor: [0, 0, 0], text: "Img (0,0,0) =0" },
])("below $image the read-out names the voxel of $overlay that NiBabel finds", async (place) => {
  const page = await openViewer(browser);
  const text = await page.evaluate(
    async ({ urls, cursor }) => {
      const { layout, viewers, QivWebImage } = viewerPage;
      const images = urls.map(() => new QivWebImage());
      for (const [i, image] of images.entries()) await image.load(urls[i], "None");
      const written: string[] = [];
      // Takes the place of drawing on this one context, so the read-out is collected as text
      // instead of being recognised from pixels.
      layout.context.fillText = (text) => written.push(text);
      viewers[0].setimage(images[0]);
      viewers[0].setobjectmap(images[1]);
      viewers[0].setcoordinates(cursor);
      // The text is written when the viewer next draws, so one frame has to pass before it is
      // read.
      await new Promise(requestAnimationFrame);
      // Earlier frames may have written a read-out for another cursor; the last one belongs to the
      // coordinates just set.
      return written.filter((line) => line.includes("Img")).at(-1)!;
    },
    { urls: [place.image, place.overlay].map(urlOf), cursor: place.cursor },
  );
  // Comparing the end of the line also covers the last case: its text stops after the image's
  // value, so no overlay part may follow.
  expect(text.endsWith(place.text)).toBe(true);
  await page.close();
});

test("a mosaic has marks where slices have them", async () => {
  const page = await openPage(browser, "test/pages/mosaic.html");
  // The page sets `mosaicPage` from its own script, which may still be running when the page has
  // opened.
  await page.waitForFunction(() => "mosaicPage" in globalThis);
  const overlays = names.map((name) => [name, urlOf(name)] as const);
  const distances = await page.evaluate(
    async ({ url, marks, overlays }) => {
      const { layout, mosaic, QivWebImage, distanceToSpot, pixelOf } = mosaicPage;
      const load = async (address: string) => {
        const image = new QivWebImage();
        await image.load(address, "None");
        return image;
      };
      const image = await load(url);
      const size = image.getSpacing();
      const found: [string, number | null][] = [];
      mosaic.setimage(image);
      mosaic.internal.showdecorations = false;
      for (const [other, address] of overlays) {
        mosaic.setobjectmap(await load(address), false, "Red");
        const controller = mosaic.getColormapController()!;
        for (const plane of [0, 1, 2] as const) {
          mosaic.setimageplane(plane);
          // Two rows of two views give four slices, the number that the offset of 3 below relies
          // on.
          mosaic.updateviewports(2, 2);
          controller.copyElementState({ funcmode: "Red", minth: 100, maxth: 250, opacity: 1 });
          controller.updateTransferFunctions(true);
          for (const [mark, voxel] of Object.entries(marks)) {
            // The mark's slice is the last of four.
            mosaic.setslices(Math.round(voxel[plane]) - 3, 1, 0);
            mosaic.renderloop();
            const place = voxel.map((index, axis) => index * size[axis]) as Vec3;
            // For a mark in slice 20, the views show slices 17 to 20, so the one at index 3 has
            // the mark.
            const view = mosaic.scenes.views[3]!;
            const distance = distanceToSpot(layout.renderer, view, pixelOf(view, place));
            found.push([`${other}, ${mark} in plane ${plane}`, distance]);
          }
        }
      }
      return found;
    },
    { url: urlOf("coronal"), marks: heads.coronal, overlays },
  );
  expect(distances.filter(([, distance]) => !(distance! < tolerance))).toEqual([]);
  // Five overlays, three planes and three marks make 45 measurements, so no combination was left
  // out.
  expect(distances.length).toBe(45);
  await page.close();
});

test("the mosaic of a stored state begins at the same ear of a head that is stored in another way", async () => {
  const page = await openPage(browser, "test/pages/mosaic.html");
  await page.waitForFunction(() => "mosaicPage" in globalThis);
  const files = names.map((name) => [urlOf(name), heads[name].leftear] as const);
  const distances = await page.evaluate(async (files) => {
    const { mosaic, QivWebImage } = mosaicPage;
    const show = async (url: string) => {
      const image = new QivWebImage();
      await image.load(url, "None");
      mosaic.setimage(image);
      // The voxel axis that runs from one ear to the other differs between the files, so it is
      // looked up again for each image and picks the matching coordinate of the ear.
      return image.getOrientation().axis[0] as 0 | 1 | 2;
    };
    const [[first, ear]] = files;
    const across = await show(first);
    mosaic.setimageplane(across);
    mosaic.setslices(Math.round(ear[across]), 1, 0);
    // The state is taken once, from the first head, and copied through JSON, so that restoring it
    // later can't alter it.
    const state = JSON.parse(JSON.stringify(mosaic.getElementState())) as object;
    const distances: number[] = [];
    for (const [url, ear] of files) {
      const sagittal = await show(url);
      mosaic.setElementState(state);
      // The first slice should pass through the ear in the numbering of the current file, although
      // the state was stored with the numbering of the first one.
      distances.push(Math.abs(mosaic.computeslice(0) - ear[sagittal]));
    }
    return distances;
  }, files);
  // On oblique slices the ear lies a little beside the middle of the slice.
  expect(Math.max(...distances)).toBeLessThan(1.5);
  await page.close();
});

test("an overlay whose place and sides are unknown is announced once, whoever shows it", async () => {
  const page = await openPage(browser, "test/pages/mosaic.html");
  await page.waitForFunction(() => "mosaicPage" in globalThis);
  await page.evaluate(() => {
    const { orthogonal, makeImage, link } = mosaicPage;
    link();
    const make = () => makeImage([12, 12, 12], [1, 1, 1], "short", (i, j) => i - j);
    const overlay = make();
    // In NIfTI, a code of 0 says that the matrix in the sform fields is not to be used.
    overlay.getHeader().struct.sform_code = 0;
    orthogonal.setimage(make());
    orthogonal.setobjectmap(overlay);
    // Changing the image below the overlay gives the linked viewers another occasion to announce
    // it; the count at the end still has to be 1.
    orthogonal.setimage(make());
  });
  await page.locator(".alert", { hasText: "which of its sides is left is unknown" }).waitFor();
  expect(await page.locator(".alert").count()).toBe(1);
  await page.close();
});

/** NiBabel's names for the directions of the voxel axes. */
const directions: Record<string, string> = {
  ras: "RAS",
  lps: "LPS",
  las: "LAS",
  sagittal: "ASR",
  coronal: "LSA",
};

/** Arguments of `set3dview`, and the patient's directions that are then right and up on the screen. */
const sides = [
  { plane: 1, back: true, screen: "LS" },
  { plane: 1, back: false, screen: "RS" },
  { plane: 0, back: false, screen: "PS" },
  { plane: 0, back: true, screen: "AS" },
  { plane: 2, back: false, screen: "RA" },
  { plane: 2, back: true, screen: "LA" },
];

test.each(["cards", "volume"])(
  "in 3D, as %s, nose, left ear and crown stand as in the patient",
  async (kind) => {
    const page = await openViewer(browser, kind, { width: 400, height: 300 });
    for (const [i, name] of names.entries()) {
      // The next file in the ring serves as overlay, and the last file takes the first, so base
      // and overlay are always stored differently.
      const other = names[(i + 1) % names.length];
      const found = await page.evaluate(
        async ({ urls, marks, axes, sides }) => {
          const { layout, viewers, QivWebImage, distanceToSpot, pixelOf, pixelsPerMm } = viewerPage;
          const [viewer] = viewers;
          const [image, overlay] = urls.map(() => new QivWebImage());
          await image.load(urls[0], "None");
          await overlay.load(urls[1], "None");
          const [counts, size] = [image.getDimensions(), image.getSpacing()];

          const letters: string[] = [];
          const { fillText } = CanvasRenderingContext2D.prototype;
          // Letters for the 3D view are written on canvases outside the document. Recording them
          // there gives their order, which has to match `viewer.internal.letters`. The original
          // still runs, so the letters are really drawn, and it is put back right after
          // `setimage`.
          CanvasRenderingContext2D.prototype.fillText = function (text, ...place) {
            if (!this.canvas.isConnected) letters.push(text);
            fillText.call(this, text, ...place);
          };
          viewer.setimage(image);
          CanvasRenderingContext2D.prototype.fillText = fillText;
          viewer.setobjectmap(overlay, false, "Red");
          const controller = viewer.getColormapController()!;
          controller.setElementState({ minth: 100, maxth: 250, opacity: 1 });
          controller.updateTransferFunctions(true);
          viewer.setRenderMode(5);
          viewer.internal.showdecorations = false;
          viewer.setShow3DImage(true);

          const view = viewer.scenes.views[3]!;
          // Centre of the voxel grid as an index: 91 voxels run from 0 to 90, so their middle is
          // 45.
          const middle = [0, 1, 2].map((axis) => 0.5 * (counts[axis] - 1));
          /** Millimetres from the middle in a direction of the patient. */
          const distanceTowards = (direction: string, voxel: number[]) => {
            // Finds the axis that runs along the wanted direction and turns the sign if its
            // indices grow the opposite way. With axes "LPS", direction "R", index 10, middle 20
            // and 2 mm voxels, the distance is -20 along L and therefore 20 towards R.
            const ends = ["RL", "AP", "SI"].find((pair) => pair.includes(direction))!;
            const axis = [...axes].findIndex((letter) => ends.includes(letter));
            const distance = (voxel[axis] - middle[axis]) * size[axis];
            return axes[axis] === direction ? distance : -distance;
          };
          const distances: [string, number | null][] = [];
          const look = (side: string, [right, top]: string) => {
            viewer.renderloop();
            for (const [mark, voxel] of Object.entries(marks)) {
              // Without volume rendering, the 3D view shows only slices through the cursor, so the
              // cursor has to go to each mark before it can be seen.
              if (!viewer.volumeRendering) {
                viewer.setcoordinates(voxel);
                viewer.renderloop();
              }
              // The expected pixel starts from the image's middle and goes by the patient's
              // directions instead of projecting the mark, so a mirrored scene can't go unnoticed.
              // With 2 pixels per millimetre and the middle at (150, 100), a mark 30 mm to the
              // right and 10 mm up is expected at (210, 80).
              const [x, y] = pixelOf(view, middle.map((index, axis) => index * size[axis]) as Vec3);
              const scale = pixelsPerMm(view);
              const pixel: [number, number] = [
                x + scale * distanceTowards(right, voxel),
                y - scale * distanceTowards(top, voxel),
              ];
              distances.push([`${mark} ${side}`, distanceToSpot(layout.renderer, view, pixel)]);
            }
          };
          look("at first", "LS");
          for (const { plane, back, screen } of sides) {
            viewer.set3dview(plane, back);
            look(`with ${screen} on the right and on top`, screen);
          }
          // Each letter has to lie on its own side of the middle: "R" at a positive distance
          // towards R, and so on for the six.
          const letterSides = viewer.internal.letters.map(({ position }, i) => {
            const voxel = position.toArray().map((mm, axis) => mm / size[axis]);
            return distanceTowards(letters[i], voxel) > 0;
          });

          // Magnified, the sides of the image lie beyond the view.
          viewer.zoomViewers(0.2);
          const context = layout.renderer.getContext();
          const { width, height } = layout.renderer.domElement;
          const colors = new Uint8Array(4 * width * height);
          /** The middle of a letter in the view, as fractions from the left and from below. */
          const findLetter = (letter: string) => {
            const mesh = viewer.internal.letters[letters.indexOf(letter)];
            // With everything else hidden, bright pixels in the view can only come from this
            // letter.
            for (const part of view.scene.children) part.visible = part === mesh;
            viewer.renderloop();
            const { x0, y0, x1, y1 } = view.controls.normViewport;
            context.readPixels(0, 0, width, height, context.RGBA, context.UNSIGNED_BYTE, colors);
            // `readPixels` starts with the bottom row, so dividing an index by the width counts
            // rows from below, as the viewport does.
            const ink = Array.from({ length: width * height }, (_, i) => i).filter(
              (i) => colors[4 * i] > 100,
            );
            // A letter that isn't drawn leaves no ink and gives NaN, which fails the comparisons
            // at the end and is therefore reported.
            const mean = (placeOf: (i: number) => number) =>
              ink.reduce((sum, i) => sum + placeOf(i), 0) / ink.length;
            const across = mean((i) => i % width) / width;
            const up = mean((i) => Math.floor(i / width)) / height;
            // Turns fractions of the canvas into fractions of the view: 0.95 in a view from 0.5 to
            // 1 becomes 0.9.
            return [(across - x0) / (x1 - x0), (up - y0) / (y1 - y0)];
          };
          // For each direction of view, takes how far right the right-hand letter is and how high
          // the top one is: 12 numbers that should lie between 0.85 and 1, close to the edge but
          // still inside.
          const atEdges = sides.flatMap(({ plane, back, screen: [right, top] }) => {
            viewer.set3dview(plane, back);
            return [findLetter(right)[0], findLetter(top)[1]];
          });
          return { distances, letters: letters.join(""), letterSides, atEdges };
        },
        {
          urls: [name, other].map(urlOf),
          marks: heads[name],
          axes: directions[name],
          sides,
        },
      );
      const misplaced = found.distances.filter(([, distance]) => !(distance! < 4));
      expect(misplaced, name).toEqual([]);
      // The initial view and six set ones, with three marks each, make 21.
      expect(found.distances.length).toBe(21);
      expect([found.letters, found.letterSides]).toEqual(["RLAPSI", Array(6).fill(true)]);
      expect(found.atEdges.filter((place) => !(place > 0.85 && place < 1))).toEqual([]);
    }
    await page.close();
  },
);
