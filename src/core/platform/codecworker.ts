import type { Bytes } from "../types.js";
import { streamingCodec } from "./codec.js";
import type { GzipCodec } from "./types.js";

export interface CodecJob {
  task: keyof GzipCodec;
  data: Blob;
}

/** What comes back for each request: some bytes, or none at the end. */
export type CodecAnswer = { pieces: Bytes[] } | { error: unknown };

/** Fewer and larger answers keep the messages from costing more than the packing. */
const answerSize = 1 << 20;

/** Works on one job, and only as far ahead as the page asks, so that memory stays small. */
addEventListener("message", ({ data: { task, data }, ports }: MessageEvent<CodecJob>) => {
  const results = streamingCodec[task](data)[Symbol.asyncIterator]();
  const [port] = ports;
  port.onmessage = async () => {
    const pieces: Bytes[] = [];
    try {
      for (let size = 0; size < answerSize;) {
        const { done, value } = await results.next();
        if (done) break;
        pieces.push(value);
        size += value.length;
      }
      port.postMessage({ pieces } satisfies CodecAnswer, { transfer: pieces.map((p) => p.buffer) });
    } catch (error) {
      port.postMessage({ error } satisfies CodecAnswer);
    }
  };
});
