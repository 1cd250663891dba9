/*
 * Tests the removal of faces against a known answer. The template and its face mask are moved by
 * one transformation onto a coarser grid and reoriented, so the moved mask tells which voxels
 * should stay. The module's own mask is compared with it, once with a proper header and once with
 * one that says nothing about orientation. The modules are fetched by name from the module index
 * and run through their public interface.
 */
import { platform } from "#platform";
import { beforeAll, beforeEach, expect, it, vi } from "vitest";
import { startLibrary } from "../../../dovozavadi/test/library.js";
import { deriveImage } from "../../dataobjects/derivedimage.js";
import { createLinearTransformation } from "../../dataobjects/qiv_transformationutil.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { resliceImage } from "../../algorithms/filters/imageresampling.js";
import * as moduleindex from "../moduleindex.js";

beforeAll(async () => void (await startLibrary()));
beforeEach(() => {
  vi.spyOn(console, "log").mockImplementation(() => {});
});

/**
 * Returns the default output, which is an image for both modules that are run here.
 */
async function run(name: string, input: QivWebImage, parameters = {}): Promise<QivWebImage> {
  const module = moduleindex.getModule(name)!;
  await module.execute({ input }, parameters);
  return module.getOutputObject() as QivWebImage;
}

async function load(name: string): Promise<QivWebImage> {
  const image = new QivWebImage();
  await image.load(`${platform.imagepath()}/${name}`);
  return image;
}

/** The voxels that a mask keeps or removes wrongly, as a share of all that it removes. */
function errorOf(mask: QivWebImage, wanted: QivWebImage): number {
  // The module's mask holds 0 or 1, while the wanted one still has the values of the template's
  // mask. It is cut at 50, the same limit that the module uses.
  const wrong = mask.voxels.filter((kept, n) => kept !== Number(wanted.voxels[n] >= 50)).length;
  // Divided by the removed voxels alone, as the many voxels that stay would hide an error. With
  // 10000 removed, 300 wrong ones give 0.03.
  return wrong / mask.voxels.filter((kept) => kept === 0).length;
}

/** The image turned by half a turn, with a header that doesn't tell. */
function turnBlindly(image: QivWebImage): QivWebImage {
  const turned = deriveImage(image);
  const [nx, ny, nz] = image.getDimensions();
  for (let k = 0; k < nz; k++) {
    // Reversing a slice turns it by half a turn in its plane: in one of 3 x 2 voxels, the first
    // changes places with the sixth. The slices keep their order.
    const [start, end] = [k * nx * ny, (k + 1) * nx * ny];
    // slice() makes a copy, so reverse() leaves the source image as it was.
    turned.voxels.set(image.voxels.slice(start, end).reverse(), start);
  }
  // In NIfTI, 0 in both codes means that the header states no orientation.
  Object.assign(turned.getHeader().struct, { qform_code: 0, sform_code: 0 });
  return turned;
}

it("removes the face of a turned head from all its frames, and nothing else", async () => {
  const [template, facemask] = [await load("mean_reg2mean.nii.gz"), await load("facemask_char.nii.gz")]; // prettier-ignore
  const transformation = createLinearTransformation();
  const [dimensions, spacing] = [[64, 78, 66], [3, 3, 3]]; // prettier-ignore
  transformation.setShifts(dimensions, spacing, template.getDimensions(), template.getSpacing());
  // Three shifts, then three rotations.
  transformation.setParameterVector([5, -4, 6, 8, 3, -6]);
  const moveAndTurn = async (image: QivWebImage) => {
    const moved = deriveImage(image, { dimensions, spacing, numframes: 1 });
    resliceImage(image, moved, transformation, 1);
    return run("reorientImage", moved, { orient: "LPS" });
  };
  const scan = await moveAndTurn(template);
  const wanted = await moveAndTurn(facemask);
  const volume = scan.voxels.length;
  const head = deriveImage(scan, { numframes: 2 });
  // Both frames get the same scan, so one mask must fit both.
  for (const frame of [0, 1]) head.voxels.set(scan.voxels, frame * volume);

  const mask = await run("defaceImage", head, { outputmask: "true" });
  // The mask has a single volume although the head has two.
  expect([mask.getImageType(), mask.voxels.length]).toEqual(["uchar", volume]);
  expect(errorOf(mask, wanted)).toBeLessThan(0.03);
  const defaced = await run("defaceImage", head);
  // n % volume finds the mask's voxel for either frame. As the mask is 0 or 1, a voxel must be
  // cleared or exactly unchanged.
  const isRight = defaced.voxels.every((value, n) => value === mask.voxels[n % volume] * head.voxels[n]); // prettier-ignore
  expect(isRight).toBe(true);

  // Now the face has to be found from the picture alone. The wanted mask is turned in the same
  // way.
  const blindly = await run("defaceImage", turnBlindly(scan), { outputmask: "true" });
  expect(errorOf(blindly, turnBlindly(wanted))).toBeLessThan(0.03);
});

it("says at once that it can't find its templates", async () => {
  // No hook restores mocks here, so the changed path holds for a single call.
  vi.spyOn(platform, "imagepath").mockReturnValueOnce("");
  const input = new QivWebImage();
  input.createImage();
  await expect(run("defaceImage", input)).rejects.toThrow("can't be found from here");
});
