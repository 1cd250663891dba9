/**
 * A page with an orthogonal viewer, for tests that look at it. `?dual` adds a second viewer,
 * `?volume` and `?simple` change the first, and `?bright` the layout.
 */
import * as userpreferences from "../../src/core/qivweb_userpreferences.js";
import * as util from "../../src/core/qiv_util.js";
import * as colormode from "../../src/coreweb/qivweb_css.js";
import { QivWebPanel } from "../../src/coreweb/qivweb_panel.js";
import * as webutil from "../../src/coreweb/qiv_webutil.js";
import { QivWebImage } from "../../src/dataobjects/qivweb_image.js";
import "../../src/webcomponents/colors/qivweb_colormapcontrollerelement.js";
import "../../src/webcomponents/page/qivweb_components.js";
import "../../src/webcomponents/orthogonal/qivweb_orthogonalviewerelement.js";
import "../../src/webcomponents/snapshot/qivweb_snapshotelement.js";
import "../../src/webcomponents/page/qivweb_viewerlayoutelement.js";
import { colorsAt, distanceToSpot, pixelOf, pixelsPerMm } from "./viewpixels.js";

void userpreferences.initialize();

const options = new URLSearchParams(location.search);
const layout = document.querySelector("qivweb-viewerlayoutelement")!;
/**
 * Takes the first viewer in the markup, before a second one can be added.
 */
const viewer = document.querySelector("qivweb-orthogonalviewer")!;

/**
 * Sets the attributes before the element enters the document, so they can already be read when its
 * connectedCallback runs.
 */
function add(tag: string, attributes: Record<string, string>): Element {
  const element = document.createElement(tag);
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, value);
  document.body.append(element);
  return element;
}

// Only the presence of an option counts, so "?volume=0" turns volume rendering on as well.
if (options.has("volume")) viewer.setAttribute("qiv-volumerendering", "1");
if (options.has("simple")) viewer.setAttribute("qiv-simplemode", "1");
if (options.has("bright")) layout.setAttribute("qiv-brightcanvas", "1");
if (options.has("dual")) {
  layout.setAttribute("qiv-dualmode", "1");
  // Comes before the second viewer, which refers to it by the selector "#colors2".
  add("qivweb-colormapcontrollerelement", { id: "colors2" });
  add("qivweb-orthogonalviewer", {
    id: "viewer2",
    "qiv-layoutwidgetid": "#layout",
    "qiv-colormapeditorid": "#colors2",
    "qiv-otherviewer": "#viewer1",
  });
}
// Tied to the first viewer, with or without "?dual".
add("qivweb-snapshotelement", {
  "qiv-viewerid": "#viewer1",
  "qiv-layoutwidgetid": "#layout",
});
// Follows the changes to attributes and the added elements, so that these are in place when it
// runs.
webutil.registerElements();

async function loadImage(name: string, orientation = "None"): Promise<QivWebImage> {
  const image = new QivWebImage();
  await image.load(`/images/${name}`, orientation);
  return image;
}

/** An image whose voxels all hold 100 plus the number of their frame. */
function makeImage(dimensions: number[], spacing = [1, 1, 1], type = "short"): QivWebImage {
  const image = new QivWebImage();
  const [x, y, z, numframes = 1] = dimensions;
  image.createImage({ type, dimensions: [x, y, z], numframes, spacing, orientation: "RAS" });
  const size = x * y * z;
  // Frames lie one after another: with dimensions [4, 4, 2, 2], voxels 0 to 31 hold 100 and 32 to
  // 63 hold 101. The values must fit the type; "uchar" has room up to frame 155.
  image.voxels.forEach((_, i, voxels) => (voxels[i] = 100 + Math.floor(i / size)));
  return image;
}

/** Voxels along the patient's axes, to the right, to the front and upwards, and their size in mm. */
const head = { counts: [20, 24, 30], spacing: [2, 1.5, 1] };

/**
 * A head that is stored in the order that the name says, such as "LPS" or, for coronal slices,
 * "RSP". Its octants hold 40 + 25 · (1 right + 2 front + 4 top).
 */
function storeOctants(name: string, { counts, spacing: sizes } = head): QivWebImage {
  // Finds the patient axis behind each stored axis: "RSP" gives [0, 2, 1], and with the default
  // head dimensions [20, 30, 24].
  const axes = [...name].map((letter) =>
    ["RL", "AP", "SI"].findIndex((ends) => ends.includes(letter)),
  );
  // True where the stored index grows towards the left, back or bottom, against the direction of
  // the world axis.
  const isFlipped = [...name].map((letter) => "LPI".includes(letter));
  const image = new QivWebImage();
  const dimensions = axes.map((axis) => counts[axis]);
  const spacing = axes.map((axis) => sizes[axis]);
  image.createImage({ type: "uchar", dimensions, spacing });
  image.voxels.forEach((_, i, voxels) => {
    const [x, y] = dimensions;
    const voxel = [i % x, Math.floor(i / x) % y, Math.floor(i / (x * y))];
    // A flipped axis swaps the halves, so the bits describe the patient and not the storage. In
    // "LPS", voxel (0, 0, 0) is right, front and bottom: octant 3, value 115. The highest value,
    // 215, still fits "uchar".
    const octant = voxel.reduce((sum, index, axis) => {
      const isUpperHalf = index >= dimensions[axis] / 2;
      return sum + (isUpperHalf !== isFlipped[axis] ? 2 ** axes[axis] : 0);
    }, 0);
    voxels[i] = 40 + 25 * octant;
  });
  const { struct } = image.getHeader();
  const rows = [struct.srow_x, struct.srow_y, struct.srow_z];
  // Each row gets a single nonzero entry, in the column of the stored axis that runs along that
  // world axis. For "RSP", srow_y becomes [0, 0, -1.5, 0]. The offsets are zero, so the first
  // voxel lies at the world origin.
  rows.forEach((row, world) => {
    const voxelaxis = axes.indexOf(world);
    row.fill(0);
    row[voxelaxis] = (isFlipped[voxelaxis] ? -1 : 1) * sizes[world];
  });
  // A positive sform_code marks the rows above as valid, and a qform_code of 0 says that there is
  // no quaternion form to use instead.
  Object.assign(struct, { sform_code: 1, qform_code: 0 });
  const stored = new QivWebImage();
  // Goes through the NIfTI bytes, so that the orientation is read from the edited header as it
  // would be from a file.
  stored.parseNII(image.serializeToNII(), "None");
  return stored;
}

/**
 * Built after the options are applied, so viewers has two entries with "?dual".
 */
const viewerPage = {
  layout,
  viewers: [...document.querySelectorAll("qivweb-orthogonalviewer")],
  snapshot: document.querySelector("qivweb-snapshotelement")!,
  loadImage,
  makeImage,
  storeOctants,
  colorsAt,
  distanceToSpot,
  pixelsPerMm,
  pixelOf,
  QivWebImage,
  QivWebPanel,
  colormode,
  util,
};
export type ViewerPage = typeof viewerPage;
// openViewer waits for this name on globalThis, so it must keep its spelling and come after the
// set-up.
Object.assign(globalThis, { viewerPage });
