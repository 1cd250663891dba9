/*
 * Checks that modules bring images of one head to the right place, however their voxels are
 * stored. The tests mark the left ear by its voxel value, send the mark through modules, and
 * compare where it arrives with a known voxel or with expected voxels. The table `roads` holds the
 * ways a mark can travel, and the main test tries them on pairs of stored heads. The
 * transformations they share are prepared once: `registered` while the file loads, `refined` and
 * `inverted` in `beforeAll`, after the library has started. The later tests cover images without a
 * place, refusals, and products of transformations.
 */
import { readFileSync } from "node:fs";
import { gunzipSync } from "node:zlib";
import { beforeAll, beforeEach, expect, it, vi } from "vitest";
import { startLibrary } from "../../dovozavadi/test/library.js";
import type { Vec3 } from "../core/types.js";
import { deriveImage } from "../dataobjects/derivedimage.js";
import * as transformationutil from "../dataobjects/qiv_transformationutil.js";
import { joinGrids } from "../dataobjects/qivweb_basetransformation.js";
import type { QivWebDataObject } from "../dataobjects/qivweb_dataobject.js";
import { QivWebDataObjectCollection } from "../dataobjects/qivweb_dataobjectcollection.js";
import { QivWebImage } from "../dataobjects/qivweb_image.js";
import type { QivWebLinearTransformation } from "../dataobjects/qivweb_lineartransformation.js";
import type { QivWebMatrix } from "../dataobjects/qivweb_matrix.js";
import { QivWebTransformationCollection } from "../dataobjects/qivweb_transformationcollection.js";
import type { NamedObjects, ParameterValues } from "./framework/basemodule.js";
import { combineLinear } from "../dataobjects/transformationchain.js";
import * as moduleindex from "./moduleindex.js";

/** One head, stored in five orders, grids and tilts; NiBabel says at which voxel its left ear lies. */
const folder = "test/fixtures/heads";
/**
 * Pairs of a head's file name, without its ending, and the voxel of its left ear in that file's
 * own grid.
 */
const ears = Object.entries(
  JSON.parse(readFileSync(`${folder}/voxels.json`, "utf8")) as Record<string, { leftear: Vec3 }>,
);
/**
 * `markEar` looks for exactly this value, so marks have to be made from heads as loaded, before
 * interpolation can change their values.
 */
const valueOfEar = 200;

/**
 * Errors of the module reach the caller as a rejected promise, which the tests for refusals rely
 * on.
 */
async function run(name: string, inputs: NamedObjects, parameters: ParameterValues = {}) {
  const module = moduleindex.getModule(name)!;
  await module.execute(inputs, parameters);
  return module.getOutputObject();
}

/**
 * Reads the file afresh on each call, so a test may change the header or voxels of its head
 * without affecting others.
 */
function loadHead(name: string): QivWebImage {
  const image = new QivWebImage();
  image.parseNII(gunzipSync(readFileSync(`${folder}/${name}.nii.gz`)), "None");
  return image;
}

/** The head in a file whose header tells no place, with its voxels turned to an order on load. */
function loadUnplaced(name: string, order = "None"): QivWebImage {
  const head = loadHead(name);
  // Both codes have to go, since either one alone would still give the image a place. Writing and
  // parsing the image again makes it take its orientation from the changed header.
  Object.assign(head.getHeader().struct, { qform_code: 0, sform_code: 0 });
  const image = new QivWebImage();
  image.parseNII(head.serializeToNII(), order);
  return image;
}

/** An image that is 1 in the left ear, and 0 elsewhere. */
function markEar(head: QivWebImage): QivWebImage {
  const mark = deriveImage(head);
  head.voxels.forEach((value, i) => (mark.voxels[i] = Number(value === valueOfEar)));
  return mark;
}

/** Centre of what an image shows, in voxels. */
function middleOf(image: QivWebImage): Vec3 {
  const [x, y] = image.getDimensions();
  const sums = [0, 0, 0, 0];
  image.voxels.forEach((value, i) => {
    // Turns the position in the list into column, row and slice: with 10 × 10 voxels in a slice,
    // 123 gives 3, 2 and 1. The slice isn't wrapped, so this suits images of a single volume. The
    // constant 1 makes the fourth sum the total of the values.
    const voxel = [i % x, Math.floor(i / x) % y, Math.floor(i / (x * y)), 1];
    voxel.forEach((index, n) => (sums[n] += value * index));
  });
  // An image of zeros gives NaN, which fails the comparison with 1 voxel, so a mark that got lost
  // on its way can't pass.
  return sums.slice(0, 3).map((sum) => sum / sums[3]) as Vec3;
}

/**
 * The scan after the patient has moved: it has the same voxels, and another place in the header.
 */
function move(scan: QivWebImage): QivWebImage {
  const moved = deriveImage(scan);
  moved.voxels.set(scan.voxels);
  const { struct } = moved.getHeader();
  // A header can state the place in two ways. Both shift by the same 25, so that they still agree
  // whichever is read.
  struct.qoffset_x += 25;
  struct.srow_x[3] += 25;
  return moved;
}

/**
 * The transformation that a registration of the head to the scan finds when the patient moves in
 * between.
 */
function register(head: string, scan: string): QivWebLinearTransformation {
  const images = [loadHead(head), loadHead(scan)] as const;
  const found = transformationutil.computeHeaderTransformation(...images, true);
  // The transformation is computed from the scan before it moved, but is recorded as leading to
  // the moved one. The headers alone would therefore be off by the 25 of `move`, and only using
  // this transformation correctly brings the ear back.
  found.joinedGrids = joinGrids(images[0], move(images[1]));
  return found;
}

const invert = async (input: QivWebDataObject | null, ref: QivWebImage | null = null) =>
  run("invertTransformation", { input, ref }, { spacing: 25, lambda: 0.001 });
/**
 * Moves nothing, yet its road expects the ear to arrive between differently stored heads, so the
 * place has to come from the headers.
 */
const nothing = transformationutil.createLinearTransformation();
/**
 * Leads from the "ras" head to the moved "las" scan. Several roads and tests share it, so none may
 * change it.
 */
const registered = register("ras", "las");
const combine = (linear: QivWebLinearTransformation) =>
  transformationutil.createComboTransformation(linear);
/** What modules find at the start, out of transformations between heads that are stored otherwise. */
let refined: QivWebDataObject | null;
/**
 * The roads read both variables only when they are called, so the table below can be built before
 * `beforeAll` fills them.
 */
let inverted: QivWebDataObject | null;

/**
 * Ways to bring a mark in one scan of the head to another scan. The result shows nothing but the
 * mark.
 */
const roads: Record<string, (head: QivWebImage, mark: QivWebImage) => Promise<unknown>> = {
  "a mask": (input, mask) => run("maskImage", { input, mask }, { threshold: 1 }),
  "a factor": (input, second) => run("combineImages", { input, second }, { mode: "multiply" }),
  "a scan to which nothing is registered": (reference, input) =>
    run("resliceImage", { input, reference, xform: nothing }),
  "a series with motion": (reference, mark) => {
    // Older files don't tell between which images they lead.
    const motion = transformationutil.createLinearTransformation();
    // The shift along the second axis equals two voxels: at a spacing of 4 it is 8. It matches the
    // two rows by which the voxels are displaced below, so the motion has to undo exactly that.
    motion.setParameterVector([0, 2 * mark.getSpacing()[1], 0, 0, 0, 0]);
    const motionparam = new QivWebDataObjectCollection();
    motionparam.addItem(motion, { frame: 0 });
    const input = deriveImage(mark);
    const rows = 2 * mark.getDimensions()[0];
    // Moves each value two rows on: with 24 columns, `rows` is 48, and a voxel in row 5 lands in
    // row 7. The last 48 values are cut off, as they would not fit.
    input.voxels.set(mark.voxels.subarray(0, -rows), rows);
    return run("motionReslice", { input, reference, motionparam }, { res: 1 });
  },
  "a registered scan": (reference, mark) =>
    run("resliceImage", { input: move(mark), reference, xform: registered }),
  "a scan registered in a file": (reference, mark) => {
    const chain = new QivWebTransformationCollection();
    chain.addTransformation(combine(registered));
    // Going through JSON and back also tests that a file keeps what reslicing needs to know of the
    // transformation.
    const xform = transformationutil.parseTransformationFromJSON(chain.serializeToJSON());
    return run("resliceImage", { input: move(mark), reference, xform });
  },
  "a scan whose registration was refined": (reference, mark) =>
    run("resliceImage", { input: move(mark), reference, xform: refined }),
  "an atlas on its way back": (reference, input) =>
    run("resliceImage", { input, reference: move(reference), xform: inverted }),
  "a scan registered in two steps": async (reference, mark) => {
    // The second scan lies where the first one did, as the patient has moved back.
    const back = await invert(register("coronal", "lps"));
    const xform2 = register("sagittal", "las");
    // Points start in the reference, so `xform` applies first: `back` leads from the moved
    // reference to the place before the move, and `xform2` from there to the moved mark.
    return run("resliceImage", {
      input: move(mark),
      reference: move(reference),
      xform: back,
      xform2,
    });
  },
};

beforeAll(async () => {
  await startLibrary();
  vi.spyOn(console, "log").mockImplementation(() => {});
  const [reference, target] = [loadHead("lps"), move(loadHead("coronal"))];
  // Reference and target are stored otherwise than the two heads behind `registered`, so the
  // registration has to fit its starting point to other grids.
  refined = await run("linearRegistration", { reference, target, initial: registered });
  inverted = await invert(combine(registered), loadHead("sagittal"));
});
beforeEach(() => {
  // Set again for each test, as the spy from `beforeAll` is gone if mocks are restored in between.
  // One test below also reads its calls.
  vi.spyOn(console, "log").mockImplementation(() => {});
});

it.each(Object.keys(roads))(
  "%s stays on the left ear, however the head is stored",
  async (road) => {
    // Takes all ordered pairs of heads, a head with itself included. Five heads make 25 pairs, and
    // the whole and the cropped scan of each make 50 results per road.
    for (const [name, { leftear }] of ears) {
      const head = loadHead(name);
      for (const [other] of ears) {
        const whole = loadHead(other);
        const [x, y, z] = whole.getDimensions();
        // The margins differ between the axes, so mixing up axes shifts the mark. For 24 × 30 × 38
        // voxels the upper bounds are 23, 28 and 34.
        const box = { i0: 1, i1: x - 1, j0: 4, j1: y - 2, k0: 1, k1: z - 4 };
        const part = (await run("cropImage", { input: whole }, box)) as QivWebImage;
        for (const scan of [whole, part]) {
          const arrived = (await roads[road](head, markEar(scan))) as QivWebImage;
          expect(arrived.getDimensions().slice(0, 3)).toEqual(head.getDimensions().slice(0, 3));
          // Compares with the ear in `head`, not in the scan, since the result has to lie in the
          // reference's grid. The largest deviation along an axis must stay below one voxel.
          const distance = middleOf(arrived).map((index, axis) => Math.abs(index - leftear[axis]));
          expect(Math.max(...distance), `${other} on ${name}`).toBeLessThan(1);
        }
      }
    }
  },
);

it("averages the same region, however its image is stored", async () => {
  const input = loadHead("ras");
  for (const [other] of ears) {
    const roi = markEar(loadHead(other));
    const means = (await run("computeROI", { input, roi })) as QivWebMatrix;
    // The region comes from another grid, so its edge needn't match the ear's voxels exactly. A
    // mean above 160 out of 200 is enough.
    expect(means.getNumericMatrix()[0][0], other).toBeGreaterThan(0.8 * valueOfEar);
  }
});

it.each(["RAS", "LPS", "LAS"])(
  "finds the left ear without a place in any header, once the head is turned to %s",
  async (order) => {
    // Both images come from the same file and differ only in how they are turned on load.
    const head = loadUnplaced("ras", order);
    const mark = markEar(loadUnplaced("ras"));
    const ear = markEar(head).voxels;
    for (const road of ["a factor", "a scan to which nothing is registered"]) {
      const arrived = (await roads[road](markEar(head), mark)) as QivWebImage;
      // Demands equal voxels rather than a nearby centre, since turning whole voxels needs no
      // interpolation.
      expect([...arrived.voxels], road).toEqual([...ear]);
    }
  },
);

it("refuses images that can't be brought to the place of the first, and tells of a guess", async () => {
  const input = loadHead("ras");
  const elsewhere = loadHead("ras");
  const unplaced = loadUnplaced("las");
  // Has the same box as `input` but no place, so a guess is possible. The "las" head above has a
  // box of another size, which leaves nothing to go by.
  const sameBox = loadUnplaced("ras");
  elsewhere.getHeader().struct.qoffset_x += 200;
  elsewhere.getHeader().struct.srow_x[3] += 200;
  const mask = (image: QivWebImage) => run("maskImage", { input, mask: image });
  const reslice = (image: QivWebImage) =>
    run("resliceImage", { reference: input, input: image, xform: nothing });
  await expect(mask(elsewhere)).rejects.toThrow("show different places of the head");
  await expect(reslice(elsewhere)).rejects.toThrow("show different places");
  // An image without a place is reported as RAS, even though this one comes from the "las" file.
  await expect(mask(unplaced)).rejects.toThrow("30 × 38 × 40 RAS, mask 24 × 30 × 38 RAS");
  await expect(reslice(unplaced)).rejects.toThrow("RAS, other image 24 × 30 × 38 RAS");
  // Turning RAS to LAS reverses only the first axis, so the box keeps its size. The refusal
  // therefore has to come from the directions of the voxels.
  const turned = new QivWebImage();
  turned.parseNII(input.serializeToNII(), "LAS");
  await expect(run("maskImage", { input: turned, mask: sameBox })).rejects.toThrow("directions");
  const told = expect.stringContaining("check in the result which side is left");
  for (const road of [mask, reslice]) {
    // Without this the message that the first road logs for its guess would still count, and the
    // check that `input` causes none would fail for the second.
    vi.mocked(console.log).mockClear();
    expect(((await road(input)) as QivWebImage).voxels).toEqual(input.voxels);
    expect(console.log).not.toHaveBeenCalledWith(told);
    expect(((await road(sameBox)) as QivWebImage).voxels).toEqual(input.voxels);
    expect(console.log).toHaveBeenCalledWith(told);
  }
});

it("refuses to carry a scan back through a transformation that leads the other way", async () => {
  const [input, scan] = [loadHead("ras"), move(loadHead("las"))];
  const cropped = (await run("cropImage", { input: scan }, { i0: 3, j0: 4 })) as QivWebImage;
  // An atlas often has other voxels than the template to which the scan was registered.
  const atlas = (await run("resampleImage", { input }, { xsp: 7, ysp: 7, zsp: 7 })) as QivWebImage;
  // Each pair is the reference, then the image to carry, which is the reverse of the road "a
  // registered scan". The cropped scan and the atlas have other grids than the registered images,
  // so comparing for equal grids would not be enough to notice the direction.
  for (const [reference, carried] of [
    [scan, input],
    [cropped, input],
    [scan, atlas],
  ]) {
    const carry = run("resliceImage", { input: carried, reference, xform: combine(registered) });
    await expect(carry).rejects.toThrow("invert it");
  }
});

it("refuses transformations in the wrong order", async () => {
  const [xform, xform2] = [registered, register("las", "lps")];
  // Replaces the record made by `register`, so that this transformation starts at the moved "las"
  // scan, where `registered` ends.
  xform2.joinedGrids = joinGrids(move(loadHead("las")), loadHead("lps"));
  const inputs = { reference: loadHead("ras"), input: loadHead("lps") };
  // The right order has to work first; otherwise the refusal below could have a cause other than
  // the exchange.
  await run("resliceImage", { ...inputs, xform, xform2 });
  const swapped = run("resliceImage", { ...inputs, xform: xform2, xform2: xform });
  await expect(swapped).rejects.toThrow("Please exchange them");
});

it("multiplies transformations that meet in an image which was cropped in between", async () => {
  const scan = loadHead("las");
  // Cropping moves the first voxel by 3 columns and 4 rows. The first transformation ends in the
  // whole scan and the second starts in the cropped one, so the product has to make up for this
  // offset.
  const cropped = (await run("cropImage", { input: scan }, { i0: 3, j0: 4 })) as QivWebImage;
  const [first, last] = [loadHead("ras"), loadHead("lps")];
  const lead = (from: QivWebImage, to: QivWebImage) =>
    transformationutil.computeHeaderTransformation(from, to, true);
  const product = combineLinear([lead(first, scan), lead(cropped, last)]);
  const [start, end] = [first, last].map((image) => {
    const spacing = image.getSpacing();
    // Points are given in mm from the first voxel along the image's own axes: index 10 at a
    // spacing of 4 gives 40.
    return middleOf(markEar(image)).map((index, axis) => index * spacing[axis]);
  });
  const place = [0, 0, 0];
  product.transformPoint(start, place);
  place.forEach((mm, axis) => expect(Math.abs(mm - end[axis])).toBeLessThan(1));
  // The product has to lead directly from the first image to the last, with no trace of the scan
  // in between.
  expect(product.joinedGrids).toEqual(joinGrids(first, last));
});
