/**
 * Puts images into the states of viewers and applications, and takes them out again. In files they
 * are texts, which take long to write and to read, so the page stays usable meanwhile.
 */
import { findIntensityRanges } from "../algorithms/filters/intensityrange.js";
import type { TextInPieces } from "../core/longjson.js";
import { readImageText, writeImageText } from "../dataobjects/imagetext.js";
import { QivWebImage } from "../dataobjects/qivweb_image.js";

/**
 * How a state holds its images: false leaves them out, true turns them into texts at once, and
 * "objects" keeps them as they are for `writeImages`.
 */
export type ImageStorage = boolean | "objects";

/** The entry for an image in a state. */
export function storeImage(image: QivWebImage | null, storage: ImageStorage): string | QivWebImage {
  if (!image || !storage) return "";
  return storage === "objects" ? image : image.serializeToJSON();
}

/**
 * Gives the state a copy of its overlay, so that it doesn't change while the user goes on painting.
 */
export function copyOverlay<State extends { overlay: string | QivWebImage }>(state: State): State {
  const { overlay } = state;
  if (typeof overlay === "string") return state;
  const copy = new QivWebImage();
  copy.takeParts(overlay.serializeHead(), overlay.voxels.slice());
  copy.setFilename(overlay.getFilename());
  return { ...state, overlay: copy };
}

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === "object" && value !== null && !Array.isArray(value);

function imagesIn(value: unknown): QivWebImage[] {
  if (value instanceof QivWebImage) return [value];
  return isRecord(value) ? Object.values(value).flatMap(imagesIn) : [];
}

/** Writes the images in a state as texts. Gives the text of each image. */
export async function writeImages(state: unknown): Promise<Map<unknown, TextInPieces>> {
  const texts = new Map<unknown, TextInPieces>();
  for (const image of new Set(imagesIn(state))) texts.set(image, await writeImageText(image));
  return texts;
}

const imageStart = '{"qivformat":"QivImage"';

async function readImagesIn(value: unknown): Promise<unknown> {
  if (typeof value === "string" && value.startsWith(imageStart)) {
    try {
      const image = await readImageText(value);
      await findIntensityRanges(image);
      return image;
    } catch (error) {
      // The error takes the place of the image. Whoever needs the image reports it.
      return error;
    }
  }
  if (!isRecord(value)) return value;
  const read: Record<string, unknown> = {};
  for (const [key, part] of Object.entries(value)) read[key] = await readImagesIn(part);
  return read;
}

/** Turns the texts in a state into images. If one can't be read, the error takes its place. */
export function readImages<State extends object>(state: State): Promise<State> {
  return readImagesIn(state) as Promise<State>;
}
