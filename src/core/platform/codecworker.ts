import type { Bytes } from "../types.js";
import { streamingCodec } from "./codec.js";

/** A job for the worker. The bytes for "gzip" come later, when the worker asks for them. */
export type CodecJob = { task: "gunzip" | "sha256"; data: Blob } | { task: "gzip" };

/** A message from the page to the worker during a job. A piece of null ends the data to pack. */
export type CodecRequest = "more" | "stop" | { piece: Bytes | null };

/** The worker's answer: some bytes, or none at the end. "next" asks for the next piece to pack. */
export type CodecAnswer = { pieces: Bytes[] } | { error: unknown } | "next";

/**
 * The size of an answer in bytes. With smaller ones, the messages would take longer than the
 * packing.
 */
const answerSize = 1 << 20;

/** Does a job, but never works further ahead than the page asks, so that memory stays small. */
function work(job: CodecJob, port: MessagePort): void {
  let takePiece: (piece: Bytes | null) => void = () => {};
  async function* piecesToPack(): AsyncGenerator<Bytes> {
    for (;;) {
      const piece = await new Promise<Bytes | null>((resolve) => {
        takePiece = resolve;
        port.postMessage("next" satisfies CodecAnswer);
      });
      if (!piece) return;
      yield piece;
    }
  }
  const results =
    job.task === "gzip" ? streamingCodec.gzip(piecesToPack()) : streamingCodec[job.task](job.data);
  const iterator = results[Symbol.asyncIterator]();

  const answer = async () => {
    const pieces: Bytes[] = [];
    try {
      for (let size = 0; size < answerSize;) {
        const { done, value } = await iterator.next();
        if (done) break;
        pieces.push(value);
        size += value.length;
      }
      port.postMessage({ pieces } satisfies CodecAnswer, { transfer: pieces.map((p) => p.buffer) });
    } catch (error) {
      port.postMessage({ error } satisfies CodecAnswer);
    }
  };
  port.onmessage = ({ data: request }: MessageEvent<CodecRequest>) => {
    if (request === "more") void answer();
    else if (request !== "stop") takePiece(request.piece);
    else {
      takePiece(null);
      iterator.return(undefined).catch(() => {});
      port.close();
    }
  };
}

addEventListener("message", ({ data, ports }: MessageEvent<CodecJob>) => work(data, ports[0]));
