import { collectBytes, iscompressed } from "../../core/qiv_coregenericio.js";
import type { FileContent, JsonRecord } from "../../core/types.js";
import type { TransferDisplay } from "../qiv_baseserverclient.js";
import { sendBody, TryAgain } from "./filetransfers.js";
import { type Compose, payloadText } from "./messages.js";
import { checksumOf } from "./qiv_asyncutils.js";
import { fileTimeout, maxPayloadSize } from "./qiv_wsutil.js";

/** The functions of the client that an upload uses. */
export interface UploadLine {
  request(name: string, compose: Compose): Promise<JsonRecord>;
  /** Opens a socket to another port of the same server. */
  openPort(port: number): WebSocket;
  alertEvent(text: string, error?: boolean): void;
}

/** The data to send. With `isbinary` the server stores the bytes unchanged. */
interface Upload {
  filename: string;
  body: Blob;
  isbinary: boolean;
  checksum: string;
}

/** The smallest size of slices, in bytes. */
const smallestSlice = 1000;

/** The number of uploads that were tried on this page, by all clients. */
let uploadcount = 0;

/**
 * Whether a text can be sent as such. The server stores one byte for each character, so other texts
 * are sent as bytes.
 */
const isPlainText = (text: string) => /^[\0-\x7f]*$/.test(text);

async function composeUpload(
  filename: string,
  data: FileContent,
  isbinary: boolean,
): Promise<Upload> {
  const texts = isbinary ? [] : [data as string | string[]].flat();
  const goesAsText = !isbinary && texts.every(isPlainText);
  const body = isbinary
    ? await collectBytes([data as Uint8Array | Uint8Array[]].flat(), iscompressed(filename))
    : // The server expects a blank and a zero byte after a text, and doesn't store them.
      new Blob(goesAsText ? [...texts, " \0"] : texts);
  return { filename, body, isbinary: !goesAsText, checksum: await checksumOf(body) };
}

/** Asks the server for a port to which the file can be sent. */
async function initiateDataUploadHandshakeAndGetPort(
  line: UploadLine,
  compose: Compose,
): Promise<number> {
  const { name, port, payload } = await line.request("initiateTransfer", compose);
  if (name === "datasocketready") return Number(port);
  if (name === "badfilename") {
    const reason = payloadText(payload);
    line.alertEvent(reason);
    throw new Error(reason);
  }
  if (name === "serverreadonly") {
    line.alertEvent("The server is set to read-only mode and will not save files.", true);
  } else {
    console.log("heard unexpected message", name, "not opening data socket");
  }
  throw new Error("Failed");
}

/** Tries once to send the file, in slices of `packetSize` bytes. */
async function uploadFileHelper(
  line: UploadLine,
  { filename, body, isbinary, checksum }: Upload,
  packetSize: number,
  display: TransferDisplay,
): Promise<void> {
  uploadcount += 1;
  console.log("Sending", filename, body.size, "in slices of", packetSize, "try", uploadcount);
  const compose: Compose = (id) => ({
    command: "uploadfile",
    totalSize: body.size,
    storageSize: body.size,
    packetSize,
    filename,
    isbinary,
    checksum,
    timeout: fileTimeout,
    uploadCount: uploadcount,
    id,
  });
  let socket: WebSocket;
  try {
    socket = line.openPort(await initiateDataUploadHandshakeAndGetPort(line, compose));
  } catch (cause) {
    throw new Error(`error ${(cause as Error).message}`, { cause });
  }
  await sendBody({ socket, display }, body, packetSize);
}

/** Uploads a file. As long as the server asks for it again, tries with smaller slices. */
export async function upload(
  line: UploadLine,
  filename: string,
  data: FileContent,
  isbinary: boolean,
  display: TransferDisplay,
): Promise<void> {
  const pieces: ArrayLike<unknown>[] = [data].flat();
  // Packing and checking a large file already takes a while, so the display appears now.
  display.update(
    0,
    pieces.reduce((sum, { length }) => sum + length, 0),
  );
  const whole = await composeUpload(filename, data, isbinary);
  for (let packetSize = maxPayloadSize; ; packetSize = Math.round(packetSize / 2)) {
    try {
      return await uploadFileHelper(line, whole, packetSize, display);
    } catch (error) {
      if (!(error instanceof TryAgain) || packetSize < smallestSlice) throw error;
    }
  }
}
