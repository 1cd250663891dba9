/** Transfers the contents of files to and from the file server, on sockets of their own. */
import type { Bytes } from "../../core/types.js";
import type { TransferDisplay } from "../qiv_baseserverclient.js";
import { parseMessage, payloadText } from "./messages.js";

/** After this many milliseconds without any sign of life, a transfer counts as broken. */
const longestSilence = 60_000;
const timeBetweenLooks = 5_000;

/** Thrown when the server asks for the file again in smaller slices. */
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
 * Watches a transfer. `work` gets the functions that end it. The transfer fails if the socket
 * closes first or is silent for too long. All timers are cleared at the end.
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
      // On a slow line a single slice can take minutes.
      if (socket.bufferedAmount < unsent) return hear();
      silence += timeBetweenLooks;
      if (silence >= longestSilence) {
        reject(new Error("The file server does not answer any more."));
      }
    }, timeBetweenLooks);
    // `work` adds its listeners first, so it handles each event before those below: it sends the
    // next slice, or finishes when the socket closes.
    work(resolve, reject);
    socket.addEventListener("open", hear);
    socket.addEventListener("message", hear);
    socket.addEventListener("close", () =>
      reject(new Error("The connection to the file server broke off.")),
    );
  });
  return transfer.finally(() => clearInterval(watch));
}

/** Sends a body in slices. Each slice is sent when the server asks for it. */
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
    // A transfer that has failed for the user must not be completed later, as it could overwrite
    // what was saved since.
    if (!(error instanceof TryAgain)) socket.close();
    throw error;
  });
}

/** Receives a file, which the server sends in chunks. An empty chunk ends it. */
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
