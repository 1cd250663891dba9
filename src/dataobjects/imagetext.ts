/**
 * Converts images to and from texts for JSON documents, without blocking the page.
 * `serializeToJSON` and `parseFromJSON` do the same in one go.
 */
import { platform } from "#platform";
import { openBlob } from "../core/blobfiles.js";
import { collectBytes } from "../core/qiv_coregenericio.js";
import { base64PiecesOf, bytesOfBase64 } from "../core/encodings.js";
import type { TextInPieces } from "../core/longjson.js";
import { takeWithPauses } from "../core/steps.js";
import type { JsonRecord } from "../core/types.js";
import { readNIFTI } from "./niftireader.js";
import { QivWebImage } from "./qivweb_image.js";

export async function writeImageText(image: QivWebImage): Promise<TextInPieces> {
  const content = [image.serializeHead(), image.getRawData() ?? new Uint8Array(0)];
  const record = JSON.stringify({ ...image.describeRecord(), data: "" });
  const data = await base64PiecesOf(await collectBytes(content, true));
  const end = '"}';
  return [record.slice(0, -end.length), ...data, end];
}

interface LongRecord {
  /** The document without its voxels: here they are an empty text. */
  record: JsonRecord;
  /** The position of the voxels in the document. */
  start: number;
  end: number;
}

/**
 * Separates a document from its voxels, the long text under "data". Comments may contain such a
 * text, too.
 */
function findData(text: string): LongRecord | null {
  const key = '"data":"';
  for (let at = text.indexOf(key); at >= 0; at = text.indexOf(key, at + 1)) {
    const start = at + key.length;
    const end = text.indexOf('"', start);
    if (end - start <= 2 ** 16 || text[end - 1] === "\\") continue;
    const record = JSON.parse(text.slice(0, start) + text.slice(end)) as JsonRecord;
    if (record.data === "") return { record, start, end };
  }
  return null;
}

export async function readImageText(text: string): Promise<QivWebImage> {
  const image = new QivWebImage();
  const found = findData(text);
  if (!found) {
    if (!image.parseFromJSON(text)) throw new Error("The text does not hold an image.");
    return image;
  }
  const { record, start, end } = found;
  if (record.qivformat !== image.jsonformatname)
    throw new Error("The text does not hold an image.");
  const filename = String(record.filename ?? "");
  const packed = await takeWithPauses(bytesOfBase64(text, start, end));
  const file = await openBlob(packed, filename, platform.codec);
  try {
    image.takeFile(await readNIFTI(file, "None"));
    if ((await file.read(1)).length > 0)
      throw new Error(`${filename} is longer than its header says.`);
  } finally {
    await file.close();
  }
  image.setFilename(filename);
  return image;
}
