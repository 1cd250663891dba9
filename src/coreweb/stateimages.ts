/**
 * Images in the states of viewers and applications. Outside the page they are texts, which take long
 * to make and to read: here that happens while the page goes on.
 */
import { findIntensityRanges } from "../algorithms/qiv_imagesmoothreslice.js";
import type { TextInPieces } from "../core/longjson.js";
import { readImageText, writeImageText } from "../dataobjects/imagetext.js";
import { QivWebImage } from "../dataobjects/qivweb_image.js";

/** Whether a state has images: as texts, made at once, or as they are, for `writeImages`. */
export type ImageStorage = boolean | "objects";

/** What stands in a state for an image. */
export function storeImage(image: QivWebImage | null, storage: ImageStorage): string | QivWebImage {
  if (!image || !storage) return "";
  return storage === "objects" ? image : image.serializeToJSON();
}

/** The state with an overlay of its own, so that it stays as it is while somebody paints. */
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

/** The texts of all images in a state. */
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
      // Whoever needs the image says why it can't be read.
      return error;
    }
  }
  if (!isRecord(value)) return value;
  const read: Record<string, unknown> = {};
  for (const [key, part] of Object.entries(value)) read[key] = await readImagesIn(part);
  return read;
}

/** The same state with images in place of their texts, or what was wrong with these. */
export function readImages<State extends object>(state: State): Promise<State> {
  return readImagesIn(state) as Promise<State>;
}
