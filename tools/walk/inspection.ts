/** Runs inside a page and compares what it shows with the data of its viewers. */
import type { ColorMapperFunction } from "../../src/core/qiv_util.js";
import type { Plane, Vec3 } from "../../src/core/types.js";
import type { Qiv_SubViewer } from "../../src/coreweb/qiv_3dorthogonalslice.js";
import type { Qiv_Viewport } from "../../src/coreweb/viewgeometry.js";
import { placeInScanner } from "../../src/dataobjects/imageorientation.js";
import type { QivWebImage } from "../../src/dataobjects/qivweb_image.js";
import type { MosaicViewerElement } from "../../src/webcomponents/mosaic/qivweb_mosaicviewerelement.js";
import type { OrthogonalViewerElement } from "../../src/webcomponents/orthogonal/qivweb_orthogonalviewerelement.js";
import { pixelOf } from "../../test/pages/viewpixels.js";

/**
 * The functions below tell the two apart by `"computeslice" in viewer`, which holds for the mosaic
 * viewer.
 */
type AnyViewer = OrthogonalViewerElement | MosaicViewerElement;

interface WrittenText {
  text: string;
  /** The position of its centre. */
  x: number;
  y: number;
}

/** The texts on each canvas of the page. */
const texts = new Map<HTMLCanvasElement, WrittenText[]>();

/** Begins to record the texts that are written on canvases, until they are cleared. */
export function watchTexts(): void {
  // Call this once, before the page draws. Texts written earlier are unknown, and a second call
  // would wrap the wrappers and record each text twice.
  const { fillText, clearRect } = CanvasRenderingContext2D.prototype;
  CanvasRenderingContext2D.prototype.fillText = function (text, x, y, ...rest) {
    // The box is measured from the point where the text is anchored. A text reaching 0 to the left
    // and 20 to the right has its centre 10 further right; with an ascent of 12 and no descent, it
    // is 6 higher.
    const size = this.measureText(text);
    const across = (size.actualBoundingBoxRight - size.actualBoundingBoxLeft) / 2;
    const down = (size.actualBoundingBoxDescent - size.actualBoundingBoxAscent) / 2;
    const written = texts.get(this.canvas) ?? [];
    texts.set(this.canvas, [...written, { text, x: x + across, y: y + down }]);
    fillText.call(this, text, x, y, ...rest);
  };
  // Forgets the texts whose centre lies in the cleared rectangle or on its border, so that only
  // what can still be seen is compared.
  CanvasRenderingContext2D.prototype.clearRect = function (left, top, width, height) {
    const isOutside = ({ x, y }: WrittenText) =>
      x < left || y < top || x > left + width || y > top + height;
    texts.set(this.canvas, (texts.get(this.canvas) ?? []).filter(isOutside));
    clearRect.call(this, left, top, width, height);
  };
  // Setting a canvas's width empties it, even if the width stays the same, so its texts have to go
  // as well.
  const { get, set } = Object.getOwnPropertyDescriptor(HTMLCanvasElement.prototype, "width")!;
  Object.defineProperty(HTMLCanvasElement.prototype, "width", {
    get,
    set(this: HTMLCanvasElement, width: number) {
      texts.delete(this);
      set!.call(this, width);
    },
  });
}

/** The texts on a viewer's canvases, with positions in canvas pixels. */
function textsOf(viewer: AnyViewer): WrittenText[] {
  const canvases = viewer.getLayoutController()!.querySelectorAll("canvas");
  return [...canvases].flatMap((canvas) => texts.get(canvas) ?? []);
}

/** A visible slice. */
interface ShownSlice {
  view: Qiv_SubViewer;
  /**
   * The axis that the slice cuts across: 0, 1 or 2 for the first, second or third index of a
   * voxel.
   */
  plane: Plane;
  /**
   * A voxel in the slice: the cursor in orthogonal views, and in a mosaic the middle of the image,
   * moved to the slice.
   */
  voxel: Vec3;
  frame: number;
  /** The part of the canvas where it is shown. */
  room: Qiv_Viewport;
}

function slicesOf(viewer: AnyViewer): ShownSlice[] {
  const image = viewer.getimage()!;
  // Halves and rounds down. For 91 × 109 × 91 voxels, slice 30 of plane 2 gets the voxel 45, 54,
  // 30.
  const middle = image.getDimensions().map((count) => count >> 1);
  const place = (plane: number, index: number) => middle.with(plane, index).slice(0, 3) as Vec3;
  if ("computeslice" in viewer) {
    const { plane } = viewer.internal;
    // A tile can stand for an index before the first or after the last slice. The filter at the
    // end drops such tiles.
    return Array.from({ length: viewer.getmaxviewers() }, (_, i) => ({
      view: viewer.scenes.views[i]!,
      plane,
      voxel: place(plane, viewer.computeslice(i)),
      frame: viewer.getframe(),
      room: viewer.computeviewport(i),
    })).filter(({ voxel }) => voxel[plane] >= 0 && voxel[plane] < image.getDimensions()[plane]);
  }
  const [i, j, k, frame] = viewer.getViewerCrossHairs();
  const { width } = viewer.getLayoutController()!.canvas;
  // Views narrower than 30 canvas pixels are left out. `room` holds shares of the canvas, so 0.02
  // of 1000 pixels is too narrow.
  return ([0, 1, 2] as const)
    .map((plane) => ({
      view: viewer.scenes.views[plane]!,
      plane,
      voxel: [i, j, k] as Vec3,
      frame,
      room: viewer.getPlacedViewports()[plane].old,
    }))
    .filter(({ room }) => (room.x1 - room.x0) * width >= 30);
}

// Colours

type Color = readonly number[];

/**
 * The colours of the voxels around a place. All are possible, since pixels lie between voxels and
 * neighbours are blended.
 */
function colorsAround(
  image: QivWebImage,
  [i, j, k]: Vec3,
  frame: number,
  mapper: ColorMapperFunction,
): Color[] {
  const [width, height, depth, frames, components] = image.getDimensions();
  // An image with fewer frames than the viewer's current one is read at its last: with a single
  // frame, frame 3 becomes 0.
  const shown = Math.min(frame, frames * components - 1);
  // Keyed by value, so that the mapper runs only once for equal neighbours among the 27.
  const colors = new Map<number, Color>();
  for (const z of [k - 1, k, k + 1]) {
    for (const y of [j - 1, j, j + 1]) {
      for (const x of [i - 1, i, i + 1]) {
        const isInside = x >= 0 && y >= 0 && z >= 0 && x < width && y < height && z < depth;
        const value = isInside ? image.getVoxel([x, y, z, shown]) : 0;
        if (colors.has(value)) continue;
        // Starts fully transparent and stays so outside the image, where only what lies behind can
        // be seen.
        const color = [0, 0, 0, 0];
        if (isInside) mapper([value], 0, color);
        colors.set(value, color);
      }
    }
  }
  return [...colors.values()];
}

/** Whether a colour in the picture can come from the image, with or without the overlay on it. */
function isPossible(seen: Color, below: Color[], above: Color[], background: Color): boolean {
  // Checks red, green and blue separately. Each must lie between the lowest and highest blend of
  // all pairs of neighbours, with 4 to spare, because interpolation can give any colour in
  // between.
  return [0, 1, 2].every((part) => {
    const blended = below.flatMap((image) => {
      // Blends by opacity, first the image over the background, then the overlay over both. An
      // opaque 200 under an overlay of 100 with opacity 51 gives 200 - 100 × 0.2 = 180.
      const behind = background[part] + (image[part] - background[part]) * (image[3] / 255);
      return above.map((overlay) => behind + (overlay[part] - behind) * (overlay[3] / 255));
    });
    return seen[part] >= Math.min(...blended) - 4 && seen[part] <= Math.max(...blended) + 4;
  });
}

/**
 * The share of places in a slice whose colour doesn't match the data; null if few places are
 * visible.
 */
function shareOfWrongColors(
  viewer: AnyViewer,
  { view, plane, voxel, frame }: ShownSlice,
  picture: ImageData,
): number | null {
  const image = viewer.getimage()!;
  const overlay = viewer.getobjectmap();
  const mapping = viewer.getOverlayMapping();
  const { imagetransferfunction, objectmaptransferfunction } = viewer.internal;
  const layout = viewer.getLayoutController()!;
  // The picture shows the whole window, while `pixelOf` counts from the corner of the canvas, so
  // this offset is added below. One pixel of the picture must be one CSS pixel.
  const { left, top } = layout.renderer.domElement.getBoundingClientRect();
  const { x0, x1, y0, y1 } = view.controls.normViewport;
  const { width, height } = layout.canvas;
  const [counts, spacing] = [image.getDimensions(), image.getSpacing()];
  // The two axes that run within the slice, such as 0 and 1 for plane 2.
  const across = [0, 1, 2].filter((axis) => axis !== plane);
  const surface = layout.renderer.domElement.parentElement!;
  const background = getComputedStyle(surface).backgroundColor.match(/\d+/g)!.map(Number);
  // The lines of the cursor hide the data in orthogonal views, so places near them are skipped. A
  // mosaic is checked without this.
  const cross = "computeslice" in viewer ? null : pixelOf(view, millimetresOf(voxel, spacing));
  let [seen, wrong] = [0, 0];
  // Tries 9 × 9 places, from 0.1 to 0.9 of the image along both axes.
  for (let a = 0.1; a < 0.95; a += 0.1) {
    for (let b = 0.1; b < 0.95; b += 0.1) {
      const place = [...voxel] as Vec3;
      place[across[0]] = Math.floor(a * counts[across[0]]);
      place[across[1]] = Math.floor(b * counts[across[1]]);
      const [x, y] = pixelOf(view, millimetresOf(place, spacing));
      // The viewport counts y from the bottom, but pixels count from the top, hence `1 - y1` for
      // the upper edge. A margin of 3 pixels keeps clear of the borders.
      const isInView =
        x > x0 * width + 3 &&
        x < x1 * width - 3 &&
        y > (1 - y1) * height + 3 &&
        y < (1 - y0) * height - 3;
      const isOnCross = cross && (Math.abs(x - cross[0]) < 4 || Math.abs(y - cross[1]) < 4);
      if (!isInView || isOnCross) continue;
      // The picture has four bytes per pixel, row after row.
      const pixel = 4 * (Math.floor(top + y) * picture.width + Math.floor(left + x));
      const below = colorsAround(image, place, frame, imagetransferfunction!);
      // The overlay may have another grid, so the place is translated into its voxels. Without a
      // voxel there, a transparent colour leaves the image as it is.
      const over = overlay && mapping!.voxelAt(place);
      const above = over
        ? colorsAround(overlay, over, frame, objectmaptransferfunction!)
        : [[0, 0, 0, 0]];
      seen++;
      const color = [...picture.data.subarray(pixel, pixel + 3)];
      if (!isPossible(color, below, above, background)) wrong++;
    }
  }
  // Fewer than 10 of the 81 places say too little. With 9 wrong of 40 the share is 0.225, just
  // above what `findFaults` accepts.
  return seen < 10 ? null : wrong / seen;
}

/**
 * Positions count from the first voxel, without the origin in the header: at 2 mm, voxel 10, 20,
 * 30 lies at 20, 40, 60.
 */
function millimetresOf(voxel: Vec3, spacing: readonly number[]): Vec3 {
  return voxel.map((index, axis) => index * spacing[axis]) as Vec3;
}

// Letters

/**
 * The sides of the patient at the left, right, top and bottom of a slice, according to the image's
 * header; null if it doesn't tell.
 */
function sidesOf(image: QivWebImage, { view, plane, voxel }: ShownSlice): string[] | null {
  const rows = placeInScanner(image.internal);
  if (!rows) return null;
  const spacing = image.getSpacing();
  const start = pixelOf(view, millimetresOf(voxel, spacing));
  const sides = ["", "", "", ""];
  for (const axis of [0, 1, 2].filter((axis) => axis !== plane)) {
    // Goes 10 voxels along the axis to see where that leads on the screen. The end may lie outside
    // the image, since only the direction counts.
    const end = pixelOf(view, millimetresOf(voxel.with(axis, voxel[axis] + 10) as Vec3, spacing));
    // How the position in the scanner changes along this axis of the image. In an oblique image
    // several parts differ from 0, and the largest decides the letter.
    const way = rows.map((row) => row[axis]);
    const steepest = Math.max(...way.map(Math.abs));
    const world = way.findIndex((part) => Math.abs(part) === steepest);
    // Scanner axes grow towards right, anterior and superior. For a way of -2, 0, 0 the axis leads
    // to L and comes from R.
    const [forth, back] =
      way[world] > 0 ? ["RAS"[world], "LPI"[world]] : ["LPI"[world], "RAS"[world]];
    const [right, down] = [end[0] - start[0], end[1] - start[1]];
    // A mostly horizontal axis fills the left and right sides, at 0 and 1, and a vertical one the
    // top and bottom, at 2 and 3.
    const first = Math.abs(right) > Math.abs(down) ? 0 : 2;
    const isForward = first === 0 ? right > 0 : down > 0;
    // Screen y grows downwards, so "forward" means to the right or down. If the axis from R to L
    // runs to the right, R stands on the left side.
    sides[first] = isForward ? back : forth;
    sides[first + 1] = isForward ? forth : back;
  }
  return sides;
}

function findWrongLetters(viewer: AnyViewer, slice: ShownSlice): string[] {
  const sides = sidesOf(viewer.getimage()!, slice);
  if (!sides) return [];
  const { canvas } = viewer.getLayoutController()!;
  const { x0, x1, y0, y1 } = slice.room;
  // Keeps only single letters within this slice's room, as several slices share the canvases.
  // Here, too, y is turned over.
  const letters = textsOf(viewer).filter(
    ({ text, x, y }) =>
      /^[RLAPSI]$/.test(text) &&
      x > x0 * canvas.width &&
      x < x1 * canvas.width &&
      y > (1 - y1) * canvas.height &&
      y < (1 - y0) * canvas.height,
  );
  // Missing letters are no fault; only wrong ones are.
  if (letters.length === 0) return [];
  const across = letters.toSorted((a, b) => a.x - b.x);
  const down = letters.toSorted((a, b) => a.y - b.y);
  // Has the same order as `sidesOf`: left, right, top, bottom. With two letters or fewer, only
  // left and right are compared.
  const found = [across[0], across.at(-1)!, ...(letters.length > 2 ? [down[0], down.at(-1)!] : [])];
  const isRight = found.every(({ text }, i) => text === sides[i]);
  const written = found.map(({ text }) => text).join("");
  return isRight ? [] : [`plane ${slice.plane} has the letters ${written}, not ${sides.join("")}`];
}

// Read-out

function findWrongReadout(viewer: AnyViewer): string[] {
  if ("computeslice" in viewer || viewer.internal.simplemode) return [];
  const image = viewer.getimage()!;
  const cursor = viewer.getViewerCrossHairs();
  const [start, share] = viewer.cleararea;
  const { width } = viewer.getLayoutController()!.canvas;
  // `cleararea` gives the start and width of the viewer's part as shares of the canvas. Below 200
  // pixels no read-out is demanded: 0.1 of 1400 is only 140.
  if (!viewer.internal.showdecorations || share * width < 200) return [];
  const lines = textsOf(viewer).filter(
    ({ text, x }) => text.includes(" Img ") && x >= start * width && x <= (start + share) * width,
  );
  if (lines.length !== 1) return [`there are ${lines.length} read-outs`];
  // Before "Img" the names of viewers have numbers, too.
  const readings = lines[0].text.slice(lines[0].text.indexOf("Img "));
  // Also takes exponents, so that 1.2e-5 counts as one number.
  const numbers = readings.match(/-?[\d.]+(e-?\d+)?/g)!.map(Number);
  const frames = image.getDimensions()[3] * image.getDimensions()[4];
  const frame = Math.min(cursor[3], frames - 1);
  // The frame is expected only for images with several. For a single frame, the cursor 45, 54, 30
  // on a value of 812 should read 45, 54, 30, 812.
  const place = [...cursor.slice(0, 3), ...(frames > 1 ? [frame] : [])];
  const expected = [...place, image.getVoxel([...cursor.slice(0, 3), frame])];
  const overlay = viewer.getobjectmap();
  const over = overlay && viewer.getOverlayMapping()!.voxelAt(cursor.slice(0, 3));
  const found = numbers.slice(0, expected.length);
  if (over) {
    const last = overlay.getDimensions()[3] * overlay.getDimensions()[4] - 1;
    expected.push(overlay.getVoxel([...over, Math.min(cursor[3], last)]));
    // The overlay's value is the last number of the text, whatever stands between it and the
    // image's value.
    found.push(numbers.at(-1)!);
  }
  // The text is rounded, so 1.23 passes for 1.2345. A number that is missing gives NaN, which
  // fails the comparison and is reported.
  const isRight = expected.every((value, i) => {
    return Math.abs(value - found[i]) <= Math.max(0.0051, 0.06 * Math.min(Math.abs(value), 0.01));
  });
  return isRight ? [] : [`the read-out says "${lines[0].text}" of ${expected.join()}`];
}

// All together

async function decode(picture: string): Promise<ImageData> {
  // Takes bare base64 of a PNG, and lets the browser decode it through a data URL.
  const blob = await (await fetch(`data:image/png;base64,${picture}`)).blob();
  const bitmap = await createImageBitmap(blob);
  const context = new OffscreenCanvas(bitmap.width, bitmap.height).getContext("2d")!;
  context.drawImage(bitmap, 0, 0);
  return context.getImageData(0, 0, bitmap.width, bitmap.height);
}

function shownViewers(): AnyViewer[] {
  const viewers = document.querySelectorAll<AnyViewer>(
    "qivweb-orthogonalviewer, qivweb-mosaicviewer",
  );
  // Leaves out viewers without an image and those whose canvas is hidden, since the picture can't
  // show them.
  return [...viewers].filter(
    (viewer) => viewer.getimage() && viewer.getLayoutController()!.canvas.checkVisibility(),
  );
}

/** Finds all places where a picture of the window doesn't match the data. */
export async function findFaults(screenshot: string): Promise<string[]> {
  const picture = await decode(screenshot);
  return shownViewers().flatMap((viewer) => {
    const faults = findWrongReadout(viewer);
    for (const slice of slicesOf(viewer)) {
      const wrong = shareOfWrongColors(viewer, slice, picture);
      // Up to a fifth of wrong places is accepted, and null means that too few could be judged.
      if (wrong !== null && wrong > 0.2) {
        const percent = Math.round(100 * wrong);
        faults.push(`plane ${slice.plane} at ${slice.voxel.join()} has ${percent} % wrong colours`);
      }
      faults.push(...findWrongLetters(viewer, slice));
    }
    return faults.map((fault) => `${viewer.id}: ${fault}`);
  });
}

/**
 * Counts the pixels of the viewers that differ between two pictures of the window, and finds the
 * box around them.
 */
export async function compare(first: string, second: string): Promise<[number, number[]]> {
  // Both pictures must have the same size, because one pixel index serves for both.
  const [before, after] = await Promise.all([decode(first), decode(second)]);
  const layouts = [...document.querySelectorAll("qivweb-viewerlayoutelement")];
  // Only the first visible layout is compared, and there must be one.
  const layout = layouts.find(({ canvas }) => canvas.checkVisibility())!;
  const { left, top, right, bottom } = layout.canvas.getBoundingClientRect();
  // Left, top, right and bottom. It starts inside out so that the first differing pixel sets all
  // four; without any difference it stays so, and the count is 0.
  const box = [Infinity, Infinity, 0, 0];
  let count = 0;
  // The canvas can reach below the window, where the picture has no pixels. The last 6 columns on
  // the right are not compared.
  for (let y = Math.ceil(top); y < Math.floor(Math.min(bottom, before.height)); y++) {
    for (let x = Math.ceil(left); x < Math.floor(right) - 6; x++) {
      const pixel = 4 * (y * before.width + x);
      const isSame = [0, 1, 2].every(
        // Images are slightly darker below an overlay, and stay so until their colours change.
        (part) => Math.abs(before.data[pixel + part] - after.data[pixel + part]) <= 16,
      );
      if (isSame) continue;
      count++;
      box[0] = Math.min(box[0], x);
      box[1] = Math.min(box[1], y);
      box[2] = Math.max(box[2], x);
      box[3] = Math.max(box[3], y);
    }
  }
  return [count, box];
}
