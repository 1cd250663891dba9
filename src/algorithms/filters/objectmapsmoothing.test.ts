/*
 * Checks the smoothing of label maps on small computed images. The first test compares label texts
 * for the middle slice of a volume and for a single plane; the second compares input and output
 * voxel by voxel to find which labels gave way.
 */
import { expect, test, vi } from "vitest";
import { sampleImage } from "../../../test/sampleimage.js";
import { regularizeObjectmap } from "./objectmapsmoothing.js";

vi.spyOn(console, "log").mockImplementation(() => {});

const labelAt = (i: number, j: number, k: number) =>
  Number((i * 7 + j * 13 + k * 29 + i * j * 3 + j * k * 5) % 11 < 4) +
  Number(i > 3) +
  Number((i * i + 3 * j + k * 7) % 5 === 0);

test("label maps come out as another program's plain loops make them", () => {
  // The expected labels come from a direct translation of the cost function to Python. Each text is
  // one slice.
  const volume = sampleImage(labelAt, { dimensions: [8, 7, 5], spacing: [1, 1, 2.5] });
  const slice = [...regularizeObjectmap(volume).voxels.subarray(2 * 56, 3 * 56)];
  expect(slice.join("")).toBe("11012131011111111111111101111111000111120000111101001211");

  const flat = { dimensions: [8, 7, 1], spacing: [1, 2, 3], type: "float" as const };
  const plane = regularizeObjectmap(
    sampleImage((i, j) => labelAt(i, j, 1), flat),
    4,
    2,
  );
  expect(plane.getImageType()).toBe("sshort");
  expect(plane.voxels.join("")).toBe("01002112211111110111112201111122110011220000111110111221");
});

test("a lone voxel gives way from a smoothness of 1 on, but never at the edge or in later frames", () => {
  const map = sampleImage((i, j, k) => (i === j && j === k && i % 2 === 0 ? 7 : 3), {
    dimensions: [5, 5, 5, 2],
  });
  const changed = (smoothness: number) =>
    [...regularizeObjectmap(map, 4, smoothness).voxels].flatMap((label, voxel) =>
      label === map.voxels[voxel] ? [] : [voxel],
    );
  // Only voxel (2, 2, 2) is both lone and off the edge. Keeping 7 costs the smoothness times 1, as
  // all its neighbours differ; taking 3 costs 1 for leaving the input label. So 0.99 keeps it, and
  // at 1 the tie goes to the label found last, 3.
  expect(changed(0.99)).toEqual([]);
  expect(changed(1)).toEqual([2 + 5 * (2 + 5 * 2)]);
  const tooLarge = sampleImage(() => 40000, { type: "ushort" });
  expect(() => regularizeObjectmap(tooLarge)).toThrow("Labels must not be above 32767");
});
