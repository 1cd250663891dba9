import { platform } from "#platform";
import type { OrientationRequest, Vec3 } from "../src/core/types.js";
import { deriveImage } from "../src/dataobjects/derivedimage.js";
import { createLinearTransformation } from "../src/dataobjects/qiv_transformationutil.js";
import { QivWebImage } from "../src/dataobjects/qivweb_image.js";
import { smoothImage } from "../src/algorithms/filters/gaussiansmoothing.js";
import { resliceImage } from "../src/algorithms/filters/imageresampling.js";
import { getModule } from "../src/modules/moduleindex.js";

/** A place where a scan is brighter than the template, in voxels of the template. */
export interface Focus {
  voxel: Vec3;
  radiusInMm: number;
  /** How many times brighter the place is. */
  factor: number;
}

/** Numbers as from a normal distribution, the same for the same seed. */
export function createNoise(seed: number): () => number {
  let state = seed * 2_654_435_761 + 12_345;
  const next = () => {
    state = (state * 1_664_525 + 1_013_904_223) % 2 ** 32;
    return (state + 0.5) / 2 ** 32;
  };
  return () => Math.sqrt(-2 * Math.log(next())) * Math.cos(2 * Math.PI * next());
}

export async function loadTemplate(name: string): Promise<QivWebImage> {
  const image = new QivWebImage();
  await image.load(`${platform.imagepath()}/${name}`, "RAS");
  return image;
}

export interface ScanOptions {
  seed: number;
  /** Three shifts in millimetres, then three turns in degrees. */
  move: number[];
  orientation: OrientationRequest;
  foci?: Focus[];
  spacing?: number;
}

/** Makes a scan of the template's brain, with noise, and in another position. */
export async function createScan(
  template: QivWebImage,
  { seed, move, orientation, foci = [], spacing = 3 }: ScanOptions,
): Promise<QivWebImage> {
  const [columns, rows] = template.getDimensions();
  const grid = template.getSpacing();
  const noise = createNoise(seed);
  const grain = deriveImage(template, { type: "float" });
  for (let i = 0; i < grain.voxels.length; i++) grain.voxels[i] = noise();
  // Counted gamma rays give noise that is as coarse as the picture.
  const smooth = smoothImage(grain, [1.5, 1.5, 1.5]);
  let squares = 0;
  for (const value of smooth.voxels) squares += value * value;
  const deviation = Math.sqrt(squares / smooth.voxels.length);
  const source = deriveImage(template, { type: "float" });
  source.voxels.set(template.voxels);
  source.voxels.forEach((value, i) => {
    const place = [i % columns, Math.floor(i / columns) % rows, Math.floor(i / columns / rows)];
    const boost = foci.reduce((factor, focus) => {
      const offsetInMm = place.map((index, axis) => (index - focus.voxel[axis]) * grid[axis]);
      return Math.hypot(...offsetInMm) < focus.radiusInMm ? factor * focus.factor : factor;
    }, 1);
    source.voxels[i] = value * boost * (1 + (0.05 * smooth.voxels[i]) / deviation);
  });

  const dimensions = template
    .getDimensions()
    .slice(0, 3)
    .map((size, axis) => Math.round((size * grid[axis]) / spacing) + 4);
  const scan = deriveImage(source, { dimensions, spacing: [spacing, spacing, spacing] });
  const transformation = createLinearTransformation();
  transformation.setShifts(dimensions, scan.getSpacing(), source.getDimensions(), grid);
  transformation.setParameterVector(move);
  resliceImage(source, scan, transformation, 1);
  const reorient = getModule("reorientImage")!;
  await reorient.execute({ input: scan }, { orient: orientation });
  return reorient.getOutputObject() as QivWebImage;
}
