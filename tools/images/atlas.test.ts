/*
 * Checks the finished atlas image against the JSON description that belongs to it. The description
 * is read first because it names the image, which is loaded once before the tests and then shared
 * by them. One test looks up known places by their coordinates, the other searches whole frames
 * for values that the description can't name.
 */
import { readFileSync } from "node:fs";
import { beforeAll, expect, test } from "vitest";
import type { Vec3 } from "../../src/core/types.js";
import { QivWebImage } from "../../src/dataobjects/qivweb_image.js";

interface Description {
  labels: {
    filename: string;
    coordinates: { offsets: Vec3 };
    data: { name: string; labels: Record<string, string> }[];
  };
}

const folder = "src/images/atlases/";
const { labels: description } = JSON.parse(
  readFileSync(folder + "humanmni.json", "utf8"),
) as Description;
const atlas = new QivWebImage();
beforeAll(() => atlas.load(folder + description.filename, "None"));

/**
 * Adding the offsets turns millimetres into voxel indices, one voxel per millimetre. The frame is
 * the fourth index and also selects the table of labels. Frames with an empty name add nothing to
 * the result.
 */
function namesAt(place: Vec3): string[] {
  const voxel = place.map(
    (millimetres, axis) => millimetres + description.coordinates.offsets[axis],
  );
  return description.data.flatMap(({ name, labels }, frame) =>
    name ? labels[atlas.getVoxel([...voxel, frame])] : [],
  );
}

test.each<[what: string, right: Vec3, lobe: string, network: string, area: string]>([
  ["hand", [38, -20, 58], "MotorStrip", "Somato-Motor", "PrimMotor (4)"],
  ["occipital pole", [12, -98, 2], "Occipital", "Visual", "PrimVisual (17)"],
  ["pons", [5, -26, -34], "Brainstem", "Subcortical", "BrainStem"],
  ["medulla", [3, -44, -62], "Brainstem", "Subcortical", "BrainStem"],
  ["hearing", [46, -18, 8], "Temporal", "Auditory", "PrimAuditory (41)"],
  ["speech", [50, 16, 14], "Prefrontal", "Cingular-opercular", "BA44"],
  ["insula", [38, 8, 0], "Insula", "Salience", "Insula (13)"],
  ["supramarginal gyrus", [56, -26, 26], "Parietal", "Ventral-Attention", "BA40"],
  ["Rolandic operculum", [46, -14, 18], "MotorStrip", "Somato-Motor", "PrimSensory (1)"],
  ["presubiculum", [12, -44, -2], "Occipital", "Visual", "BA30"],
  ["precuneus", [8, -60, 38], "Parietal", "Default Mode", "BA7"],
  ["hippocampus", [28, -20, -14], "Limbic", "Default Mode", "Hippocampus (54)"],
  ["caudate nucleus", [13, 12, 10], "Subcortical", "Subcortical", "Caudate (48)"],
  ["cerebellum", [40, -68, -30], "Cerebellum", "Frontal-Parietal", "Cerebellum"],
])("the atlas knows the place of %s on both sides", (_, right, lobe, network, area) => {
  const [x, y, z] = right;
  // Positive x is on the right. Only the lobe's name depends on the side, so the mirrored place
  // must give the same network and area.
  expect(namesAt(right)).toEqual([`Right ${lobe}`, network, area]);
  expect(namesAt([-x, y, z])).toEqual([`Left ${lobe}`, network, area]);
});

test("no value of the atlas is without a name", () => {
  const { voxels } = atlas;
  const length = voxels.length / description.data.length;
  const unnamed = description.data.flatMap(({ name, labels }, frame) => {
    // Frames lie one after another in the flat array: frame 1 covers `length` up to `2 * length`.
    // The set leaves each value to be checked once. 0 needs no name, as it means outside.
    const values = new Set(voxels.subarray(frame * length, (frame + 1) * length));
    return [...values].filter((value) => name && value > 0 && !labels[value]);
  });
  expect(unnamed).toEqual([]);
});
