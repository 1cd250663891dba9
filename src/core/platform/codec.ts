import { gunzip } from "../gzip.js";
import type { Bytes } from "../types.js";
import type { GzipCodec } from "./types.js";

async function* piecesOf(stream: ReadableStream<Bytes>): AsyncGenerator<Bytes> {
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

/** Gzip by the platform's streams, which every page and script runtime has. */
export const streamingCodec: GzipCodec = {
  gzip: (data) => piecesOf(data.stream().pipeThrough(new CompressionStream("gzip"))),

  async *gunzip(packed) {
    let delivered = 0;
    try {
      const stream = packed.stream().pipeThrough(new DecompressionStream("gzip"));
      for await (const piece of piecesOf(stream)) {
        delivered += piece.length;
        yield piece;
      }
    } catch {
      // Browsers stop after the first member of a file; damaged files fail here once more.
      yield gunzip(new Uint8Array(await packed.arrayBuffer())).subarray(delivered);
    }
  },
};
