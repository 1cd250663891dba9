/**
 * Packs data objects for the way between a page and its background workers. Voxels travel as memory
 * that is handed over. Everything else is small and travels as JSON text.
 */
import { takeAtOnce, takeWithPauses, type Steps } from "../../core/steps.js";
import type { Bytes, VoxelArray } from "../../core/types.js";
import type { QivWebDataObject } from "../../dataobjects/qivweb_dataobject.js";
import { QivWebDataObjectCollection } from "../../dataobjects/qivweb_dataobjectcollection.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { emptyRecord, type NamedObjects } from "../framework/records.js";

type CarriedObject =
  | { type: "image"; filename: string; head: Bytes; pieces: VoxelArray[] }
  | { type: string; document: string };

/** Packed objects, each with its name. */
export type CarriedObjects = [name: string, object: CarriedObject][];

export type GivenObjects = Record<string, QivWebDataObject | null | undefined>;

/**
 * "copy" leaves the objects as they are. "move" hands over their memory, so that nobody can use
 * them here any more.
 */
type Passing = "copy" | "move";

/** Browsers refuse messages with a piece of memory of 2 GiB or more. */
const largestPiece = 2 ** 30;

/** Size of a piece that is copied in a few milliseconds, in bytes. */
const shortPiece = 2 ** 23;

function* carryVoxels(
  voxels: VoxelArray | null,
  passing: Passing,
  mostBytes: number,
): Steps<VoxelArray[]> {
  if (!voxels) return [];
  const ownsMemory = voxels.byteLength === voxels.buffer.byteLength;
  if (passing === "move" && ownsMemory && voxels.byteLength <= mostBytes) return [voxels];
  const pieces: VoxelArray[] = [];
  const length = mostBytes / voxels.BYTES_PER_ELEMENT;
  for (let start = 0; start < voxels.length; start += length) {
    pieces.push(voxels.slice(start, start + length));
    yield;
  }
  return pieces;
}

function joinPieces(pieces: VoxelArray[]): VoxelArray | null {
  if (pieces.length < 2) return pieces[0] ?? null;
  const length = pieces.reduce((sum, piece) => sum + piece.length, 0);
  const voxels = new (pieces[0].constructor as new (length: number) => VoxelArray)(length);
  let start = 0;
  // Free each piece as soon as it is copied: memory may not hold a whole series twice.
  for (let piece = pieces.shift(); piece; piece = pieces.shift()) {
    voxels.set(piece, start);
    start += piece.length;
  }
  return voxels;
}

function* carry(
  object: QivWebDataObject,
  passing: Passing,
  transfer: Set<ArrayBuffer>,
  mostBytes: number,
): Steps<CarriedObject> {
  if (object instanceof QivWebImage) {
    const [filename, head] = [object.getFilename(), object.serializeHead()];
    const pieces = yield* carryVoxels(object.getImageData(), passing, mostBytes);
    for (const { buffer } of pieces) transfer.add(buffer as ArrayBuffer);
    return { type: "image", filename, head, pieces };
  }
  return { type: object.getObjectType(), document: object.serializeToJSON() };
}

function unpack(carried: CarriedObject): QivWebDataObject | null {
  if ("head" in carried) {
    const image = new QivWebImage();
    image.takeParts(carried.head, joinPieces(carried.pieces));
    image.setFilename(carried.filename);
    return image;
  }
  return QivWebDataObjectCollection.parseObject(carried.document, carried.type);
}

/** Packed objects for a message, and the memory that `postMessage` hands over with them. */
export interface PackedObjects {
  carried: CarriedObjects;
  transfer: ArrayBuffer[];
}

/** Packs an object only once if it has two names: a series is often its own reference. */
function* packSteps(
  objects: GivenObjects,
  passing: Passing,
  mostBytes: number,
): Steps<PackedObjects> {
  const transfer = new Set<ArrayBuffer>();
  const carried: CarriedObjects = [];
  const known = new Map<QivWebDataObject, CarriedObject>();
  const isLarge = ([, object]: [string, unknown]) => Number(object instanceof QivWebImage);
  // Pack small objects first, so that they can't change while images are being copied.
  const inOrder = Object.entries(objects).toSorted((a, b) => isLarge(a) - isLarge(b));
  for (const [name, object] of inOrder) {
    if (!object) continue;
    const packed = known.get(object) ?? (yield* carry(object, passing, transfer, mostBytes));
    known.set(object, packed);
    carried.push([name, packed]);
  }
  return { carried, transfer: [...transfer] };
}

export function packObjects(
  objects: GivenObjects,
  passing: Passing,
  mostBytes = largestPiece,
): PackedObjects {
  return takeAtOnce(packSteps(objects, passing, mostBytes));
}

/** Objects that are being copied, each with a promise that settles when the copy is complete. */
const copies = new Map<QivWebDataObject, Promise<unknown>>();

/** Packs copies while the page goes on. Use `untilCopied` before changing an object meanwhile. */
export async function copyObjects(objects: GivenObjects): Promise<PackedObjects> {
  const copying = takeWithPauses(packSteps(objects, "copy", shortPiece));
  const copied = Object.values(objects).filter((object) => !!object);
  for (const object of copied) copies.set(object, copying);
  try {
    return await copying;
  } finally {
    for (const object of copied) if (copies.get(object) === copying) copies.delete(object);
  }
}

/**
 * A promise that settles when the object may change again; null if it may change now. Tools ask
 * before they write into voxels.
 */
export function untilCopied(object: QivWebDataObject): Promise<unknown> | null {
  return copies.get(object) ?? null;
}

export function unpackObjects(carried: CarriedObjects): NamedObjects {
  const objects = emptyRecord<QivWebDataObject | null>();
  const known = new Map<CarriedObject, QivWebDataObject | null>();
  for (const [name, object] of carried) {
    if (!known.has(object)) known.set(object, unpack(object));
    objects[name] = known.get(object)!;
    if (!objects[name]) throw new Error(`The object ${name} did not arrive whole.`);
  }
  return objects;
}
