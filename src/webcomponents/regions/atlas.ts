import * as util from "../../core/qiv_util.js";
import type { JsonRecord, Vec3 } from "../../core/types.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { mapVoxels } from "../../dataobjects/voxelmapping.js";

/** Voxels along x, y and z, and their sizes in millimetres. */
export interface AtlasGrid {
  dimensions: ArrayLike<number>;
  spacing: ArrayLike<number>;
}

export interface AtlasEntry extends AtlasGrid {
  /** The file with the atlas's description. */
  filename: string;
}

interface AtlasLayer {
  /** Empty if this frame of the label image isn't used. */
  name: string;
  /** Texts by label value. */
  labels: Map<string, string>;
}

export interface AtlasDescription {
  /** The file with the label image. */
  filename: string;
  title: string;
  /** The atlas's own coordinates: their name, and the voxel at their origin. */
  coordinates: { name: string; offsets: Vec3 } | null;
  /** One for each frame of the label image. */
  layers: AtlasLayer[];
}

/** What an atlas says about a place. */
export interface AtlasAnswer {
  /** The place that was asked for, in millimetres. */
  coords: Vec3;
  data: { name: string; desc: string }[];
}

const textOf = (value: unknown) => (typeof value === "string" ? value : "");

const recordOf = (value: unknown): JsonRecord =>
  typeof value === "object" && value !== null ? (value as JsonRecord) : {};

function vectorOf(value: unknown): Vec3 | null {
  return Array.isArray(value) && value.length === 3 && value.every(Number.isFinite)
    ? (value as Vec3)
    : null;
}

/** Reads the list of atlases. Invalid entries are left out. */
export function readAtlasList(text: string): AtlasEntry[] {
  return Object.values(recordOf(JSON.parse(text))).flatMap((entry) => {
    const stored = recordOf(entry);
    const filename = textOf(stored.filename);
    const dimensions = vectorOf(stored.dimensions);
    const spacing = vectorOf(stored.spacing);
    return filename && dimensions && spacing ? [{ filename, dimensions, spacing }] : [];
  });
}

export function readAtlasDescription(text: string): AtlasDescription {
  const stored = recordOf(recordOf(JSON.parse(text)).labels);
  const filename = textOf(stored.filename);
  if (!filename) throw new Error("The description of the atlas names no image.");
  const { name, offsets } = recordOf(stored.coordinates);
  const origin = vectorOf(offsets);
  const layers = (Array.isArray(stored.data) ? stored.data : []).map((item): AtlasLayer => {
    const layer = recordOf(item);
    const labels = Object.entries(recordOf(layer.labels));
    return {
      name: textOf(layer.name),
      labels: new Map(labels.map(([value, text]) => [value, textOf(text)])),
    };
  });
  return {
    filename,
    title: textOf(stored.description),
    coordinates: origin && { name: textOf(name), offsets: origin },
    layers,
  };
}

/** Whether an image has the size of an atlas, to within two of the atlas's voxels. */
export function compareDimensions(image: AtlasGrid, atlas: AtlasGrid): boolean {
  return [0, 1, 2].every((axis) => {
    const [size, wanted] = [image, atlas].map((grid) => grid.dimensions[axis] * grid.spacing[axis]);
    return Math.abs(size - wanted) <= 2 * atlas.spacing[axis];
  });
}

/** Names places in images that have the same size as the atlas's label image. */
export class Atlas implements AtlasGrid {
  readonly dimensions: number[];
  readonly spacing: number[];

  constructor(
    readonly description: AtlasDescription,
    private readonly labels: QivWebImage,
  ) {
    this.dimensions = labels.getDimensions();
    this.spacing = labels.getSpacing();
  }

  /**
   * The atlas's voxel at a place in millimetres, for an image that fills the same box as the atlas.
   */
  private placeOf(mm: readonly number[], orientation: string): number[] {
    const { dimensions, spacing, labels } = this;
    const own = labels.getOrientationName();
    return mm.map((position, axis) => {
      const last = dimensions[axis] - 1;
      const index = util.range(position / spacing[axis], 0, last);
      return orientation[axis] === own[axis] ? index : last - index;
    });
  }

  /**
   * Whether an image lies in the same place as the atlas by its header, and not only has its size.
   */
  isBelow(image: QivWebImage): boolean {
    const mapping = mapVoxels(image, this.labels);
    const spacing = image.getSpacing();
    const last = image.getBounds().filter((_, i) => i % 2 === 1);
    const isInPlace = (voxel: number[]) => {
      const mm = voxel.map((index, axis) => index * spacing[axis]);
      const place = this.placeOf(mm, image.getOrientationName());
      return mapping.map(voxel).every((index, axis) => Math.abs(index - place[axis]) <= 2);
    };
    return mapping.basis !== "centres" && isInPlace([0, 0, 0]) && isInPlace(last);
  }

  /**
   * Looks up a place, given in millimetres from the first voxel of an image. `orientation` is that
   * of the image, such as "RAS".
   */
  query(mm: ArrayLike<number>, orientation: string): AtlasAnswer {
    const { dimensions, description, labels } = this;
    const coords: Vec3 = [mm[0], mm[1], mm[2]];
    const place = this.placeOf(coords, orientation);
    const data = [];
    if (description.coordinates) {
      const { name, offsets } = description.coordinates;
      const position = place.map((index, axis) => util.scaledround(index - offsets[axis], 1000));
      data.push({ name, desc: position.join(", ") });
    }
    const voxel = place.map(Math.round);
    description.layers.slice(0, dimensions[3]).forEach(({ name, labels: texts }, frame) => {
      if (!name) return;
      const value = labels.getVoxel([...voxel, frame]);
      data.push({ name, desc: texts.get(String(value)) || "None" });
    });
    return { coords, data };
  }
}
