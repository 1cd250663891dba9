/*
 * Checks how overlay settings become colours, by running the real mappers on a few values and
 * reading the RGBA they write. The path mirrors normal use: a mode is chosen from the voxel type
 * and range, thresholds follow from mode and range, and `overlayColors` turns both into a mapper.
 * Cluster filtering adds a second voxel array that decides visibility. The last test covers
 * settings read from a record. No state is shared between tests apart from the silenced console.
 */
import { describe, expect, test, vi } from "vitest";
import type { VoxelTypeName } from "../../core/types.js";
import type { ColorMapperFunction } from "../../core/qiv_util.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { createColormapSettings, takeSettings, type ColormapSettings } from "./colormapsettings.js";
import {
  chooseOverlayMode,
  filterClusters,
  overlayColors,
  usualThresholds,
} from "./transferfunctions.js";

vi.spyOn(console, "log").mockImplementation(() => {});

/**
 * The colour starts at zero, so a mapper that leaves a voxel untouched reads as alpha 0, which the
 * tests take as invisible.
 */
function colorAt(mapper: ColorMapperFunction, data: ArrayLike<number>, index = 0): number[] {
  const color = [0, 0, 0, 0];
  mapper(data, index, color);
  return color;
}

const settingsWith = (changes: Partial<ColormapSettings>) => ({
  ...createColormapSettings(),
  ...changes,
});

// 160 is the highest value taken for labels without asking `isAtlas`, so 161 falls through to
// "Orange" while 268 needs the atlas flag. Names match by exact case: "overlay2" is unknown and
// the negative low gives "Overlay", but "Overlay2" wins over values that look like labels.
test.each<[VoxelTypeName, number, number, string | undefined, string, isAtlas?: boolean]>([
  ["float", -1, 1, "Auto", "Overlay"],
  ["float", 0, 1, undefined, "Orange"],
  ["uchar", 0, 160, "Auto", "Objectmap"],
  ["uchar", 0, 161, "Auto", "Orange"],
  ["sshort", 0, 268, "Auto", "Objectmap", true],
  ["sshort", -1, 20, "overlay2", "Overlay"],
  ["uchar", 0, 20, "Overlay2", "Overlay2"],
])(
  "an overlay of %s from %d to %d, wanted as %s, shows as %s",
  (type, low, high, wanted, mode, isAtlas = false) => {
    expect(chooseOverlayMode(wanted, type, [low, high], () => isAtlas)).toBe(mode);
  },
);

test("the usual thresholds depend on whether the mode shows signed values", () => {
  expect(usualThresholds("Overlay", [-4, 6])).toEqual({ limits: [0, 6], minth: 3, maxth: 5.4 });
  expect(usualThresholds("Overlay2", [-8, 6])).toEqual({ limits: [0, 8], minth: 4, maxth: 7.2 });
  // Unsigned modes start 5% up the range: 0.95 * -4 + 0.05 * 6 = -3.5.
  expect(usualThresholds("Orange", [-4, 6])).toEqual({ limits: [-4, 6], minth: -3.5, maxth: 6 });
});

test.each(["Orange", "Gray", "Overlay"] as const)(
  "in an overlay with a single value, shown as %s, all voxels are visible unless the value is 0",
  (funcmode) => {
    // The range [7, 7] is widened to [0, 7], so 7 lies above the lower threshold; [0, 0] becomes
    // [0, 1], which leaves 0 below it.
    const opacities = [0, 7].map((value) => {
      const { minth, maxth } = usualThresholds(funcmode, [value, value]);
      return colorAt(overlayColors(settingsWith({ funcmode, minth, maxth })).objectmap, [value]);
    });
    expect(opacities.map(([red, , , alpha]) => [red > 0, alpha > 0])).toEqual([
      [false, false],
      [true, true],
    ]);
  },
);

describe("colours of an overlay", () => {
  test("differ in hue and opacity from mode to mode", () => {
    const seen = (["Red", "Green", "Blue", "Orange", "Gray", "Objectmap"] as const).map(
      (funcmode) => {
        const settings = settingsWith({ funcmode, opacity: 0.25, minth: 0, maxth: 51 });
        return colorAt(overlayColors(settings).objectmap, [20]);
      },
    );
    // Alpha follows the square root of the opacity: sqrt(0.25) * 255 = 127.5, rounded to 128.
    expect(seen.slice(0, 5)).toEqual([
      [100, 0, 0, 128],
      [0, 100, 0, 128],
      [0, 0, 100, 128],
      [100, 50, 0, 128],
      [100, 100, 100, 128],
    ]);
    // Labels use the opacity linearly and unrounded: 255 * 0.25.
    expect(seen[5][3]).toBe(63.75);
  });

  test("show the signs that were chosen", () => {
    const visible = (["Positive", "Negative", "Both"] as const).map((outmode) => {
      const settings = settingsWith({ funcmode: "Overlay", outmode, minth: 2, maxth: 6 });
      const { objectmap } = overlayColors(settings);
      return [-5, -1, 0, 1, 5].filter((value) => colorAt(objectmap, [value])[3] > 0);
    });
    expect(visible).toEqual([[5], [-5], [-5, 5]]);
  });

  test("hide small clusters, but leave the colour scale as it is", () => {
    const overlay = new QivWebImage();
    overlay.createImage({ type: "float", dimensions: [8, 1, 1] });
    // Three clusters in a row, of 3, 1 and 2 voxels, with zeros between them.
    overlay.voxels.set([5, 5, 5, 0, 5, 0, -5, -5]);
    const settings = settingsWith({ funcmode: "Overlay", minth: 2, maxth: 6 });
    const visible = (size: number, known: ReturnType<typeof filterClusters> | null = null) => {
      const clusters = filterClusters(overlay, 2, size, known);
      const { objectmap, functionalparams } = overlayColors(settings, clusters);
      // `mapfunction` ignores the filter, so the scale keeps its colours even where voxels are
      // hidden.
      expect(colorAt(functionalparams.mapfunction!, [5])[3]).toBeGreaterThan(0);
      const indices = [...overlay.voxels.keys()];
      const shown = indices.filter((i) => colorAt(objectmap, overlay.voxels, i)[3] > 0);
      return { clusters, shown };
    };
    const two = visible(2);
    expect(two.shown).toEqual([0, 1, 2, 6, 7]);
    // A size above that of the largest cluster still shows this one, without finding clusters again.
    const many = visible(1000, two.clusters);
    expect(many.shown).toEqual([0, 1, 2]);
    expect(many.clusters.size).toBe(3);
    expect(many.clusters.record).toBe(two.clusters.record);
    // No voxel reaches 6, so the new threshold discards the known record and the size is capped at
    // 0.
    expect(filterClusters(overlay, 6, 2, many.clusters).size).toBe(0);
  });
});

test("a record from a file changes known settings only, and only to values of their kind", () => {
  const settings = settingsWith({});
  const record =
    JSON.parse(`{"opacity": 0.5, "minth": null, "maxth": "7", "mip": 1, "funcmode": "Pink",
    "outmode": "Negative", "__proto__": {"polluted": true}, "unknown": 3}`) as object;
  // NaN can't be written in JSON, so it is added here. Spreading keeps `__proto__` as an ordinary
  // key of the copy.
  const taken = takeSettings(settings, { ...record, minintensity: NaN });
  expect(taken).toEqual({ ...settings, opacity: 0.5, outmode: "Negative" });
  // Only keys present in the first argument count as known, so `opacity` is dropped here although
  // it is a real setting.
  expect(takeSettings({ interpolate: true }, { opacity: 1, interpolate: false })).toEqual({
    interpolate: false,
  });
});
