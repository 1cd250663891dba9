import { sha256 } from "@noble/hashes/sha2.js";
import { gunzipPieces } from "../gzip.js";
import type { Bytes } from "../types.js";
import type { BlobCodec } from "./types.js";

/** The pieces of a stream. The stream is cancelled when reading ends early. */
export async function* piecesOf(stream: ReadableStream<Bytes>): AsyncGenerator<Bytes> {
  const reader = stream.getReader();
  try {
    for (;;) {
      const { done, value } = await reader.read();
      if (done) return;
      yield value;
    }
  } finally {
    await reader.cancel().catch(() => {});
  }
}

type Pieces = Iterable<Bytes> | AsyncIterable<Bytes>;

function streamOf(pieces: Pieces): ReadableStream<Bytes> {
  const source =
    Symbol.asyncIterator in pieces ? pieces[Symbol.asyncIterator]() : pieces[Symbol.iterator]();
  return new ReadableStream({
    async pull(controller) {
      const { done, value } = await source.next();
      if (done) controller.close();
      else controller.enqueue(value);
    },
  });
}

/** A codec that uses the compression streams of browsers and Node. */
export const streamingCodec = {
  gzip: (pieces: Pieces) => piecesOf(streamOf(pieces).pipeThrough(new CompressionStream("gzip"))),

  async *gunzip(packed: Blob): AsyncGenerator<Bytes> {
    let delivered = 0;
    try {
      const stream = packed.stream().pipeThrough(new DecompressionStream("gzip"));
      for await (const piece of piecesOf(stream)) {
        delivered += piece.length;
        yield piece;
      }
    } catch {
      // Browsers stop after the first member of a file, so the rest is unpacked here. Damaged files
      // fail again here, with a reason.
      for (const piece of gunzipPieces(new Uint8Array(await packed.arrayBuffer()))) {
        if (piece.length > delivered) yield piece.subarray(delivered);
        delivered = Math.max(0, delivered - piece.length);
      }
    }
  },

  async *sha256(data: Blob): AsyncGenerator<Bytes> {
    const digest = sha256.create();
    for await (const piece of piecesOf(data.stream())) digest.update(piece);
    yield digest.digest() as Bytes;
  },
} satisfies BlobCodec;
