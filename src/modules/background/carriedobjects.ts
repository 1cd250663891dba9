/**
 * Data objects on their way between a page and its background workers. Voxels go as they are, in
 * memory that changes hands; all else is small and goes as documents.
 */
import type { Bytes, VoxelArray } from "../../core/types.js";
import type { QivWebDataObject } from "../../dataobjects/qivweb_dataobject.js";
import { QivWebDataObjectCollection } from "../../dataobjects/qivweb_dataobjectcollection.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { emptyRecord, type NamedObjects } from "../framework/records.js";

type CarriedObject =
  | { type: "image"; filename: string; head: Bytes; voxels: VoxelArray | null }
  | { type: string; document: string };

/** By the names of the objects. */
export type CarriedObjects = [name: string, object: CarriedObject][];

export type GivenObjects = Record<string, QivWebDataObject | null | undefined>;

/** Whether the memory of the objects stays with them, or goes along because nobody needs them here. */
type Handover = "copy" | "move";

function carryVoxels(voxels: VoxelArray | null, handover: Handover, transfer: Set<ArrayBuffer>) {
  if (!voxels) return null;
  const ownsMemory = voxels.byteLength === voxels.buffer.byteLength;
  const carried = handover === "copy" || !ownsMemory ? voxels.slice() : voxels;
  transfer.add(carried.buffer as ArrayBuffer);
  return carried;
}

function carry(
  object: QivWebDataObject,
  handover: Handover,
  transfer: Set<ArrayBuffer>,
): CarriedObject {
  if (object instanceof QivWebImage) {
    const voxels = carryVoxels(object.getImageData(), handover, transfer);
    return { type: "image", filename: object.getFilename(), head: object.serializeHead(), voxels };
  }
  return { type: object.getObjectType(), document: object.serializeToJSON() };
}

function unpack(carried: CarriedObject): QivWebDataObject | null {
  if ("head" in carried) {
    const image = new QivWebImage();
    image.takeParts(carried.head, carried.voxels);
    image.setFilename(carried.filename);
    return image;
  }
  return QivWebDataObjectCollection.parseObject(carried.document, carried.type);
}

/** What `postMessage` takes: the message's part, and the memory that changes hands with it. */
export function packObjects(
  objects: GivenObjects,
  handover: Handover,
): { carried: CarriedObjects; transfer: ArrayBuffer[] } {
  const transfer = new Set<ArrayBuffer>();
  const carried: CarriedObjects = [];
  for (const [name, object] of Object.entries(objects))
    if (object) carried.push([name, carry(object, handover, transfer)]);
  return { carried, transfer: [...transfer] };
}

export function unpackObjects(carried: CarriedObjects): NamedObjects {
  const objects = emptyRecord<QivWebDataObject | null>();
  for (const [name, object] of carried) {
    objects[name] = unpack(object);
    if (!objects[name]) throw new Error(`The object ${name} did not arrive whole.`);
  }
  return objects;
}
