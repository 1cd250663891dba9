/**
 * The images of background jobs. They travel as long texts, whose packing would stop the page for
 * seconds: here it goes on beside the script.
 */
import type { JsonRecord } from "../../core/types.js";
import { QivWebDataObject } from "../../dataobjects/qivweb_dataobject.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { emptyRecord, type NamedObjects } from "../framework/records.js";
import { unpack } from "./webworkermoduleutil.js";

/** Stands among the inputs of a job for an image whose text is ready. */
class PackedImage extends QivWebDataObject {
  constructor(private readonly text: string) {
    super();
  }

  override getObjectType(): "image" {
    return "image";
  }

  override serializeToJSON(): string {
    return this.text;
  }
}

/** Takes the images as they are now, and puts packed ones in their place. */
export async function packImages(
  objects: Record<string, QivWebDataObject | null | undefined>,
): Promise<NamedObjects> {
  const packed = emptyRecord<QivWebDataObject | null>();
  const pack = async ([name, object]: [string, QivWebDataObject | null | undefined]) => {
    packed[name] = null;
    packed[name] =
      object instanceof QivWebImage ? new PackedImage(await object.packToJSON()) : (object ?? null);
  };
  await Promise.all(Object.entries(objects).map(pack));
  return packed;
}

/** Gives the objects of a serialised collection by their names. */
export async function unpackObjects(collection: JsonRecord): Promise<NamedObjects> {
  const objects = emptyRecord<QivWebDataObject | null>();
  for (const item of (collection.itemlist ?? []) as JsonRecord[]) {
    if (item.type === "image") {
      const image = new QivWebImage();
      await image.unpackFromJSON(String(item.data));
      objects[String(item.metadata)] = image;
    } else {
      Object.assign(objects, unpack({ ...collection, itemlist: [item], numitems: 1 }));
    }
  }
  return objects;
}
