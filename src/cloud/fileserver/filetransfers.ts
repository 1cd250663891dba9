/** The sockets on which the contents of files travel to the file server and from it. */
import type { Bytes } from "../../core/types.js";
import type { TransferDisplay } from "../qiv_baseserverclient.js";
import { parseMessage, payloadText } from "./messages.js";

/** Milliseconds without a sign of life after which a transfer counts as broken. */
const longestSilence = 60_000;
const timeBetweenLooks = 5_000;

/** The server asks for the file once more, in smaller slices. */
export class TryAgain extends Error {
  constructor() {
    super("The file server could not store the file, in spite of several tries.");
  }
}

interface Transfer {
  socket: WebSocket;
  display: TransferDisplay;
}

/**
 * Gives `work` the ways to end the transfer. It fails by itself when the socket closes before that
 * or falls silent, and leaves no timer behind.
 */
function attend<Result>(
  socket: WebSocket,
  work: (resolve: (result: Result) => void, reject: (reason: Error) => void) => void,
): Promise<Result> {
  let silence = 0;
  let unsent = 0;
  const hear = () => {
    silence = 0;
    unsent = socket.bufferedAmount;
  };
  let watch: ReturnType<typeof setInterval>;
  const transfer = new Promise<Result>((resolve, reject) => {
    watch = setInterval(() => {
      // A slow line may take minutes for one slice.
      if (socket.bufferedAmount < unsent) return hear();
      silence += timeBetweenLooks;
      if (silence >= longestSilence) {
        reject(new Error("The file server does not answer any more."));
      }
    }, timeBetweenLooks);
    // The work hears of everything first: it sends the next slice, or waited for the closing.
    work(resolve, reject);
    socket.addEventListener("open", hear);
    socket.addEventListener("message", hear);
    socket.addEventListener("close", () =>
      reject(new Error("The connection to the file server broke off.")),
    );
  });
  return transfer.finally(() => clearInterval(watch));
}

/** Sends a body in slices, each when the server asks for it. */
export async function sendBody(
  { socket, display }: Transfer,
  body: Blob,
  packetSize: number,
): Promise<void> {
  let sent = 0;
  const sendSlice = () => {
    display.update(sent, body.size);
    socket.send(body.slice(sent, sent + packetSize));
    sent += packetSize;
  };
  let isComplete = false;
  const transfer = attend<void>(socket, (resolve, reject) => {
    socket.addEventListener("open", sendSlice);
    socket.addEventListener("close", () => isComplete && resolve());
    socket.addEventListener("message", ({ data }: MessageEvent) => {
      const message = parseMessage(data);
      if (!message) {
        reject(new Error("error -- an error occured while parsing event.data"));
      } else if (message.type === "nextpacket") {
        if (sent < body.size) sendSlice();
      } else if (message.type === "uploadcomplete") {
        isComplete = true;
        socket.close(1000, "Transfer completed successfully ");
      } else if (message.type === "uploadfailed") {
        console.log("Update failed");
        reject(new TryAgain());
      } else {
        reject(new Error(`Error-${payloadText(message.payload)}`));
      }
    });
  });
  await transfer.catch((error: unknown) => {
    // What has failed for the user must not come to an end later, over what was saved since.
    if (!(error instanceof TryAgain)) socket.close();
    throw error;
  });
}

/** A file that the server sends in chunks, until an empty one ends it. */
export function receiveStream({ socket, display }: Transfer, size: number): ReadableStream<Bytes> {
  socket.binaryType = "arraybuffer";
  let received = 0;
  return new ReadableStream({
    start(controller) {
      const transfer = attend<void>(socket, (resolve) => {
        socket.addEventListener("message", ({ data }: MessageEvent<ArrayBuffer | string>) => {
          const chunk = typeof data === "string" ? new TextEncoder().encode(data) : data;
          if (chunk.byteLength === 0) return resolve();
          controller.enqueue(new Uint8Array(chunk));
          received += chunk.byteLength;
          display.update(received, size);
        });
      });
      void transfer
        .then(
          () => controller.close(),
          (error) => controller.error(error),
        )
        .finally(() => {
          socket.close();
          display.end();
        });
    },
    cancel: () => socket.close(),
  });
}
