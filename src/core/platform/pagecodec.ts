import type { Bytes } from "../types.js";
import { streamingCodec } from "./codec.js";
import type { CodecAnswer, CodecJob, CodecRequest } from "./codecworker.js";
import type { BlobCodec } from "./types.js";

/** Smaller data are handled in the page: messages to the worker would take longer than the work. */
const smallData = 2 ** 20;

let worker: Worker | null = null;
const failures = new EventTarget();

/**
 * Loads the worker for large files. Pages do this when they start, so that files can still be
 * opened and saved if the server becomes unreachable.
 */
export function startCodecWorker(): Worker {
  if (worker) return worker;
  const started = new Worker(new URL("./codecworker.ts", import.meta.url), { type: "module" });
  started.onerror = () => {
    worker = null;
    failures.dispatchEvent(new Event("error"));
  };
  worker = started;
  return started;
}

async function* runInWorker(job: CodecJob, input?: Iterator<Bytes>): AsyncGenerator<Bytes> {
  const codecWorker = startCodecWorker();
  const { port1: port, port2 } = new MessageChannel();
  const request = (message: CodecRequest, transfer: Transferable[] = []) =>
    port.postMessage(message, transfer);
  const supply = () => {
    const piece = input?.next().value ?? null;
    request({ piece }, piece ? [piece.buffer] : []);
  };
  let fail = () => {};
  const ask = () => {
    const answer = new Promise<Bytes[]>((resolve, reject) => {
      fail = () => reject(new Error("The worker for packed files failed."));
      port.onmessage = ({ data }: MessageEvent<CodecAnswer>) => {
        if (data === "next") supply();
        else if ("error" in data) reject(data.error);
        else resolve(data.pieces);
      };
      request("more");
    });
    // If reading stops early, nobody waits for the last answer.
    answer.catch(() => {});
    return answer;
  };
  const onFailure = () => fail();
  failures.addEventListener("error", onFailure);
  try {
    codecWorker.postMessage(job, [port2]);
    let next = ask();
    for (;;) {
      const pieces = await next;
      if (pieces.length === 0) return;
      // The worker prepares the next pieces while these are used.
      next = ask();
      yield* pieces;
    }
  } finally {
    failures.removeEventListener("error", onFailure);
    request("stop");
    port.close();
  }
}

/** A codec that keeps the page responsive while it works on large files. */
export const besideThePage: BlobCodec = {
  gzip: (pieces) => runInWorker({ task: "gzip" }, pieces[Symbol.iterator]()),
  gunzip: (data) => read("gunzip", data),
  sha256: (data) => read("sha256", data),
};

function read(task: "gunzip" | "sha256", data: Blob): AsyncIterable<Bytes> {
  return data.size < smallData ? streamingCodec[task](data) : runInWorker({ task, data });
}
