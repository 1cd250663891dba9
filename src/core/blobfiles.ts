import { reasonText } from "./reasontext.js";
import { type Fill, type OpenedFile, openPacked, PlainFile } from "./openedfile.js";
import type { BlobCodec } from "./platform/types.js";

const pieceSize = 2 ** 24;

/** Opens what a page holds of a file, or got from the web; the codec is given for packed data. */
export async function openBlob(
  content: Blob,
  filename: string,
  codec: BlobCodec | false,
): Promise<OpenedFile> {
  const facts = {
    filename,
    explain: (cause: unknown) => {
      const reason = reasonText(cause);
      return new Error(`failed to read ${filename} e=${reason}`, { cause });
    },
  };
  const fill: Fill = async (target, position) => {
    const wanted = content.slice(position, position + target.length);
    for (let start = 0; start < wanted.size; start += pieceSize) {
      const piece = await wanted.slice(start, start + pieceSize).arrayBuffer();
      target.set(new Uint8Array(piece), start);
    }
    return wanted.size;
  };
  return codec
    ? openPacked(facts, content.size, fill, codec.gunzip(content))
    : new PlainFile({ ...facts, mostBytes: content.size }, fill);
}
