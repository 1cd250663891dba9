/**
 * Measures how well registration aligns the heads of different people, with masks of their brains.
 */
import { readdirSync } from "node:fs";
import { join } from "node:path";
import {
  aboutCentre,
  readBrain,
  register,
  resliceBrain,
  withBlocks,
  worsen,
  type Brain,
} from "../dovozavadi/test/brains.js";
import { startLibrary } from "../dovozavadi/test/library.js";
import { invertLinear } from "../src/dataobjects/qiv_transformationutil.js";
import type { QivWebBaseTransformation } from "../src/dataobjects/qivweb_basetransformation.js";
import { QivWebComboTransformation } from "../src/dataobjects/qivweb_combotransformation.js";
import { QivWebLinearTransformation } from "../src/dataobjects/qivweb_lineartransformation.js";

/** A scan, and an image on the same grid that is 2 in the brain and 1 elsewhere. */
interface Head {
  scan: Brain;
  parts: Brain;
}

/** Its README tells what the scans are. */
const folder = join(import.meta.dirname, "heads");

/** The brain template of the program. The folder has a mask for it. */
const template = "template";

export function listHeads(): string[] {
  return readdirSync(folder).flatMap((file) => /^(.*)-brain\.nii\.gz$/.exec(file)?.[1] ?? []);
}

const library = await startLibrary();
const unmoved = new QivWebLinearTransformation();
const heads = new Map<string, Promise<Head>>();

function readHead(name: string): Promise<Head> {
  const read = async (): Promise<Head> => {
    const place = (file: string) => join(folder, `${file}.nii.gz`);
    const file = name === template ? "MNI_T1_2mm_stripped_ras.nii.gz" : place(name);
    const scan = await readBrain(file);
    const mask = await readBrain(place(`${name}-brain`));
    const parts = { ...mask, data: mask.data.map((value) => (value > 0 ? 2 : 1)) };
    return { scan, parts: resliceBrain(library, parts, unmoved, 0, scan) };
  };
  if (!heads.has(name)) heads.set(name, read());
  return heads.get(name)!;
}

function turn({ scan, parts }: Head): Head {
  const transformation = invertLinear(aboutCentre(scan, [8, -6, 5, 12, -8, 20]));
  return {
    scan: resliceBrain(library, scan, transformation),
    parts: resliceBrain(library, parts, transformation, 0),
  };
}

/** Removes the neck, the lower third of the head, and a little of the front. */
function crop({ scan, parts }: Head): Head {
  const [nx, ny, nz] = scan.dimensions;
  const dimensions = [nx, Math.round(0.85 * ny), Math.round(0.6 * nz)];
  const cut = ({ data, spacing }: Brain): Brain => {
    const kept = data.filter((_, n) => {
      const [j, k] = [Math.floor(n / nx) % ny, Math.floor(n / nx / ny)];
      return j < dimensions[1] && k >= nz - dimensions[2];
    });
    return { data: kept, dimensions, spacing };
  };
  return { scan: cut(scan), parts: cut(parts) };
}

/** Removes everything except the brain. */
function strip({ scan, parts }: Head): Head {
  const data = scan.data.map((value, n) => (parts.data[n] === 2 ? value : 0));
  return { scan: { ...scan, data }, parts };
}

/** Makes the head as small as a child's. */
function shrink({ scan, parts }: Head): Head {
  const spacing = scan.spacing.map((size) => 0.85 * size);
  return { scan: { ...scan, spacing }, parts: { ...parts, spacing } };
}

/** The Dice coefficient of the two brains, in the area that both images cover. */
function overlap(reference: Head, target: Head, found: QivWebBaseTransformation): number {
  const seen = resliceBrain(library, target.parts, found, 0, reference.scan).data;
  let both = 0;
  let sum = 0;
  for (const [n, part] of reference.parts.data.entries()) {
    if (seen[n] === 0) continue;
    both += Number(part === 2 && seen[n] === 2);
    sum += Number(part === 2) + Number(seen[n] === 2);
  }
  return Math.round((2e4 * both) / sum) / 1e4;
}

function registerLinearly(reference: Head, target: Head, mode: number) {
  const result = new QivWebLinearTransformation();
  const images = [reference.scan, target.scan];
  return register(library, "runLinearRegistrationWASM", result, ...images, 0, { mode });
}

const [rigid, affine] = [0, 3];

/**
 * Measures the overlap of a pair after each kind of registration, and after affine ones of changed
 * targets.
 */
export async function measurePair(names: [string, string]): Promise<Record<string, number>> {
  const [reference, target] = await Promise.all(names.map(readHead));
  const measure = (changed: Head, mode = affine) => {
    try {
      return overlap(reference, changed, registerLinearly(reference, changed, mode));
    } catch {
      // The registration refused these images.
      return 0;
    }
  };
  const linear = registerLinearly(reference, target, affine);
  const bent = withBlocks(library, [linear], (block) => {
    const images = [reference.scan, target.scan];
    const result = new QivWebComboTransformation();
    return register(library, "runNonLinearRegistrationWASM", result, ...images, block, {});
  });
  return {
    rigid: measure(target, rigid),
    affine: overlap(reference, target, linear),
    bent: overlap(reference, target, bent),
    turned: measure(turn(target)),
    cropped: measure(crop(target)),
    stripped: measure(strip(target)),
    smaller: measure(shrink(target)),
    noisy: measure({ ...target, scan: worsen(target.scan, { noise: 0.06 }) }),
  };
}
