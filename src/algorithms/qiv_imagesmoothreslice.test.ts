/*
 * Tests reslicing, resampling, robust ranges, frame extraction and displacement fields on images
 * whose correct values can be worked out beforehand. Most images come from `makeImage`, which
 * evaluates a function at each voxel's position in millimetres. The same function, evaluated at
 * transformed places, then gives the expected output without any interpolation. The displacement
 * tests share one forward field, which none of them may change.
 */
import { describe, expect, test } from "vitest";
import type { VoxelTypeName } from "../core/types.js";
import { createLinearTransformation } from "../dataobjects/qiv_transformationutil.js";
import { QivWebImage } from "../dataobjects/qivweb_image.js";
import * as imagesmoothreslice from "./qiv_imagesmoothreslice.js";

type Function3D = (x: number, y: number, z: number) => number;

interface Shape {
  dimensions?: number[];
  spacing?: number[];
  type?: VoxelTypeName;
}

/** Makes an image from functions of the position in millimetres, one for each frame. */
function makeImage(frames: Function3D[], shape: Shape = {}): QivWebImage {
  const { dimensions = [9, 8, 7], spacing = [2, 1.5, 3], type = "double" } = shape;
  const image = new QivWebImage();
  image.createImage({ type, dimensions, spacing, numframes: frames.length });
  const [nx, ny, nz] = dimensions;
  image.voxels.forEach((_, n, voxels) => {
    // The first axis runs fastest and the frames slowest. In the default 9 × 8 × 7 grid, n = 100
    // gives i = 1, j = 11 % 8 = 3 and k = 1.
    const [i, j, k] = [n % nx, Math.floor(n / nx) % ny, Math.floor(n / nx / ny) % nz];
    const frame = frames[Math.floor(n / (nx * ny * nz))];
    voxels[n] = frame(i * spacing[0], j * spacing[1], k * spacing[2]);
  });
  return image;
}

describe("reslicing", () => {
  const turn = createLinearTransformation(3);
  turn.setShifts([11, 10, 9], [0.5, 0.4, 0.6], [9, 8, 7], [2, 1.5, 3]);
  turn.setParameterVector([0.7, -0.4, 1.1, 8, -12, 25, 1.1, 0.9, 1, 3, 2, 1]);
  // An output voxel takes its value from the place in the input to which the transformation leads.
  // The expected image is therefore the wanted function after `turn`, not after its inverse.
  const mapped = (wanted: Function3D) => (x: number, y: number, z: number) => {
    const place = [x, y, z];
    // The same array is source and target, so the transformation has to read all three coordinates
    // before it writes one.
    turn.transformPoint(place, place);
    return wanted(place[0], place[1], place[2]);
  };
  const small = { dimensions: [11, 10, 9], spacing: [0.5, 0.4, 0.6] };

  test.each([
    ["linear", 1, (x: number, y: number, z: number) => 3 + x - 2 * y + 0.5 * z + x * y * z],
    ["cubic", 3, (x: number, y: number, z: number) => x * x - y * y + 0.3 * z * z * x + y],
  ])("%s interpolation is exact for what it can model, in every frame", (_, code, wanted) => {
    // The second frame differs from the first, so that reading the wrong frame cannot go
    // unnoticed.
    const others: Function3D = (x, y, z) => 100 - wanted(x, y, z);
    const output = makeImage([() => 0, () => 0], small);
    imagesmoothreslice.resliceImage(makeImage([wanted, others]), output, turn, code);
    const expected = makeImage([mapped(wanted), mapped(others)], small);
    expect(output.maxabsdiff(expected)).toBeLessThan(1e-9);
  });

  test("places outside give 0, voxels outside the bounds stay", () => {
    const shift = createLinearTransformation();
    shift.setParameterVector([2, 0, 0]);
    const row = { dimensions: [6, 1, 1], spacing: [1, 1, 1] };
    const input = makeImage([(x) => 10 + x], row);
    for (const interpolation of [0, 1, 3]) {
      const output = makeImage([() => -1], row);
      // Output voxel i reads the input at i + 2, so voxels 1 to 3 get 13, 14 and 15. Voxel 4 would
      // read at 6, beyond the last voxel at 5, and gets 0. Voxels 0 and 5 lie outside the bounds 1
      // to 4 and keep their −1.
      imagesmoothreslice.resliceImage(input, output, shift, interpolation, [1, 4, 0, 0, 0, 0]);
      const expected = [-1, 13, 14, 15, 0, -1];
      expected.forEach((value, i) => expect(output.voxels[i]).toBeCloseTo(value, 3));
    }
  });

  test("cubic overshoot is kept in floats and clamped in integers", () => {
    const shape = { dimensions: [6, 1, 1], spacing: [1, 1, 1] };
    const step: Function3D = (x) => (x < 3 ? 0 : 255);
    for (const [type, low, high] of [
      ["float", -15.9375, 270.9375],
      ["uchar", 0, 255],
    ] as const) {
      // prettier-ignore
      const image = makeImage([step], { ...shape, type });
      // At half the spacing, voxel 3 lies at 1.5 and voxel 7 at 3.5. Halfway between voxels the
      // four cubic weights are −1/16, 9/16, 9/16 and −1/16. Around 1.5 the values are 0, 0, 0,
      // 255, which gives −15.9375; around 3.5 they are 0, 255, 255, 255, which gives 270.9375.
      const { voxels } = imagesmoothreslice.resampleImage(image, [0.5, 1, 1], 3);
      expect([voxels[3], voxels[7]]).toEqual([low, high]);
    }
  });
});

describe("resampling", () => {
  test("brings long axes to the size that is asked for and keeps the rest", () => {
    const long = makeImage([() => 7, () => 99], {
      dimensions: [1024, 513, 3],
      spacing: [0.5, 0.7, 2],
      type: "uchar",
    });
    // The second spacing is chosen so that 513 voxels of 0.7 mm become 512. The quotient is not
    // exact in floating point, so a size that was merely cut off could end up one too small.
    const result = imagesmoothreslice.resampleImage(long, [1, (0.7 * 513) / 512, 2]);
    expect(result.getDimensions()).toEqual([512, 512, 3, 2, 1]);
    expect(result.getImageType()).toBe("uchar");
    const volume = 512 * 512 * 3;
    // Each frame is constant, so a set with more than one value would mean that frames were mixed
    // or that places at the border were read as 0.
    expect(new Set(result.voxels.subarray(0, volume))).toEqual(new Set([7]));
    expect(new Set(result.voxels.subarray(volume))).toEqual(new Set([99]));
  });

  test("to its own spacing an image stays the same to its last voxel", () => {
    const spacing = [0.7, 0.977, 1.3];
    // Values begin at 20, far from the 0 that places outside the image give. A last voxel that
    // rounding pushes just over the border would thus stand out clearly.
    const image = makeImage([(x, y, z) => 20 + x + y + z], { dimensions: [50, 40, 30], spacing });
    for (const interpolation of [0, 1, 3]) {
      const result = imagesmoothreslice.resampleImage(image, spacing, interpolation);
      expect(image.maxabsdiff(result)).toBeLessThan(1e-4);
    }
  });
});

describe("robust range", () => {
  const bytes = Uint8Array.from({ length: 256 }, (_, i) => i);

  // A high fraction of 0 gives the same range as 0.99, and a low one above 1 ends at the largest
  // value. In the last row infinity is no limit itself but still counts as a value: 0.99 × 257 is
  // 254.43 instead of 253.44, which moves the upper limit from 253 to 254.
  test.each([
    [bytes, 0.01, 0.99, [2, 253]],
    [bytes, 0, 0.99, [0, 253]],
    [bytes, 0, 1, [0, 255]],
    [bytes, 0.01, 0, [2, 253]],
    [bytes, 1.2, 0.5, [255, 255]],
    [[5, 5, 5], 0.01, 0.99, [5, 5]],
    [[NaN, 1, Infinity, 3, -Infinity], 0, 1, [1, 3]],
    [[...bytes, Infinity], 0.01, 0.99, [2, 254]],
  ])("of %o from %d to %d", (values, low, high, range) => {
    expect(imagesmoothreslice.arrayRobustRange(values, low, high)).toEqual(range);
  });

  test.each(["sshort", "float"] as const)("misses no voxel of a large image: %s", (type) => {
    const pieceLength = 2 ** 20;
    const image = makeImage([(x) => x], { dimensions: [pieceLength + 1, 1, 1], type });
    image.voxels.fill(3);
    // The two extremes sit on either side of index 2 ** 20, and the second is the very last voxel.
    // A search in pieces of that length that skips the end of one or a short last one would miss
    // them.
    image.voxels.set([-500, 900], pieceLength - 1);
    expect(imagesmoothreslice.imageIntensityRanges(image).full).toEqual([-500, 900]);
  });

  test("is the same when an image's voxels are counted by their values, and is kept", () => {
    for (const type of ["schar", "ushort", "sshort"] as const) {
      const image = makeImage([(x) => x], { dimensions: [70_000, 1, 1], type });
      const { voxels } = image;
      // The numbers spread over about 250 values in a scrambled order. Those that do not fit a
      // type wrap around, so `ushort` also gets values near the top of its range.
      voxels.forEach((_, i) => (voxels[i] = ((i * 7919) % 251) - 100 + (i % 97 === 0 ? 5 : 0)));
      const { full, robust } = imagesmoothreslice.imageIntensityRanges(image);
      expect(full).toEqual([Math.min(...voxels), Math.max(...voxels)]);
      // The plain array made from the voxels has no image type, so its range serves as the
      // reference for the one counted by values.
      expect(robust).toEqual(imagesmoothreslice.arrayRobustRange([...voxels]));
      voxels.fill(7);
      // The voxels have changed, but the ranges are still the old ones. Code that writes voxels
      // has to call `computeIntensityRange` before it asks for new ranges.
      expect(imagesmoothreslice.imageIntensityRanges(image)).toEqual({ full, robust });
      image.computeIntensityRange();
      expect(imagesmoothreslice.imageIntensityRanges(image).robust).toEqual([7, 7]);
    }
  });

  test("becomes the range of a normalised image", () => {
    const image = makeImage([(x) => x], { dimensions: [256, 1, 1], spacing: [1, 1, 1] });
    const outdata: { range?: [number, number] } = {};
    // The robust range 2 to 253 is 251 wide and is stretched to 502, a factor of 2. A voxel v
    // becomes 2v − 4, so 100 gives 196, while 0 and 255 are clamped to 0 and 502.
    const result = imagesmoothreslice.imageNormalize(image, 0.01, 0.99, 502, outdata);
    expect(outdata.range).toEqual([2, 253]);
    expect([...result.voxels]).toEqual(
      [...bytes].map((v) => Math.min(Math.max(2 * v - 4, 0), 502)),
    );
    expect(result.getImageType()).toBe("sshort");
  });
});

test("any volume of a series can be taken out by its number", () => {
  const series = new QivWebImage();
  series.createImage({ dimensions: [2, 1, 1], numframes: 5, numcomponents: 2 });
  series.voxels.forEach((_, i, voxels) => (voxels[i] = i));
  series.addComment("made here");
  // Five frames of two components make ten volumes of two voxels, numbered 0 to 9. Numbers beyond
  // them are clamped: −3 gives volume 0, and 30 gives volume 9 with the voxels 18 and 19. The
  // result keeps two components, of which only the first is filled.
  const volumes = [-3, 7, 30].map((n) => imagesmoothreslice.imageExtractFrame(series, n));
  expect(volumes.map(({ voxels }) => [...voxels])).toEqual([
    [0, 1, 0, 0],
    [14, 15, 0, 0],
    [18, 19, 0, 0],
  ]);
  expect(volumes[0].getDimensions()).toEqual([2, 1, 1, 1, 2]);
  expect(volumes[0].getCommentList()).toEqual(["made here"]);
});

describe("displacement fields", () => {
  const reference = makeImage([() => 0], { dimensions: [14, 13, 12] });
  const there = createLinearTransformation();
  there.setMatrix([[1.1, 0.1, 0, 2], [0, 0.9, 0, 1], [0.1, 0, 1, 0.5], [0, 0, 0, 1]]); // prettier-ignore
  const forward = imagesmoothreslice.computeDisplacementField(reference, there);

  test("lead back to where they came from", () => {
    // The displacement that leads back from a place is where it came from minus the place.
    const determinant = 1.1 * 0.9;
    // Solves the matrix equations backwards. The second row holds only y, the first then gives x,
    // and the third needs that x to find z.
    const start = (x: number, y: number, z: number) => {
      const [a, b, c] = [x - 2, y - 1, z - 0.5];
      const first = (0.9 * a - 0.1 * b) / determinant;
      return [first, b / 0.9, c - 0.1 * first];
    };
    // The grid has to cover every place the forward field leads to. The far corner of the
    // reference, (26, 18, 33) mm, goes to (32.4, 17.2, 36.1), and this grid reaches (38, 25.5,
    // 42). The three frames hold the displacements along x, y and z.
    const back = makeImage(
      [0, 1, 2].map(
        (axis) =>
          (...place) =>
            place[axis] - start(...place)[axis],
      ),
      { dimensions: [20, 18, 15], spacing: [2, 1.5, 3] },
    );
    const error = imagesmoothreslice.computeDisplacementFieldRoundTripError(forward, back);
    expect(error).toBeLessThan(1e-5);
    // Without a way back, the error is the length of the forward displacement itself. The bounds
    // leave only voxel (3, 2, 1), at (6, 3, 3) mm, where the displacement is (2.9, 0.7, 1.1).
    back.voxels.fill(0);
    const still = imagesmoothreslice.computeDisplacementFieldRoundTripError(forward, back, [3, 3, 2, 2, 1, 1]); // prettier-ignore
    expect(still).toBeCloseTo(Math.hypot(0.6 + 0.3 + 2, -0.3 + 1, 0.6 + 0.5), 5);
  });

  test("differ by the length of their difference", () => {
    const other = makeImage([() => 0, () => 0, () => 0], { dimensions: [14, 13, 12] });
    // Every component is off by 1, so the difference has the length √3 at each voxel.
    other.voxels.set(forward.voxels.map((value) => value + 1));
    expect(imagesmoothreslice.computeImageSSD(forward, other)).toBeCloseTo(Math.sqrt(3), 5);
    expect(() => imagesmoothreslice.computeImageSSD(forward, reference)).toThrow(
      "Bad dimensions for computing image SSD14,13,12,3,1,14,13,12,1,1",
    );
    expect(() => imagesmoothreslice.inPlaceComputeDisplacementField(reference, there)).toThrow(
      "Need a displacement field here, 3 components!",
    );
  });
});
