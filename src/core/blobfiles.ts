import { reasonText } from "./reasontext.js";
import { type Fill, type OpenedFile, openPacked, PiecewiseFile, PlainFile } from "./openedfile.js";
import { piecesOf } from "./platform/codec.js";
import type { BlobCodec } from "./platform/types.js";
import type { Bytes } from "./types.js";

const pieceSize = 2 ** 24;

const explainFor = (filename: string) => (cause: unknown) =>
  new Error(`failed to read ${filename} e=${reasonText(cause)}`, { cause });

/**
 * Collects a stream in a blob, which browsers keep outside the page's memory. Browsers don't say
 * why that fails, so the stream's own error is kept and thrown.
 */
async function collectStream(content: ReadableStream<Bytes>): Promise<Blob> {
  const reader = content.getReader();
  let failure: unknown;
  const body = new ReadableStream<Bytes>({
    async pull(controller) {
      try {
        const { done, value } = await reader.read();
        if (done) controller.close();
        else controller.enqueue(value);
      } catch (reason) {
        failure = reason;
        throw reason;
      }
    },
  });
  return new Response(body).blob().catch((reason) => {
    throw failure ?? reason;
  });
}

/**
 * Opens data that arrive bit by bit, without collecting them first. `size` is 0 when it is unknown.
 * `codec` is given for packed data.
 */
export async function openStream(
  content: ReadableStream<Bytes>,
  filename: string,
  size: number,
  codec: BlobCodec | false,
): Promise<OpenedFile> {
  const explain = explainFor(filename);
  if (!codec) {
    const facts = { filename, explain, mostBytes: size || Infinity };
    return new PiecewiseFile(facts, piecesOf(content), size);
  }
  const packed = await collectStream(content).catch((cause) => {
    throw explain(cause);
  });
  return openBlob(packed, filename, codec);
}

/** Opens a blob that the page holds or got from the web. `codec` is given for packed data. */
export async function openBlob(
  content: Blob,
  filename: string,
  codec: BlobCodec | false,
): Promise<OpenedFile> {
  const facts = { filename, explain: explainFor(filename) };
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
