/** Uploads files to Google Drive, and resumes when the connection breaks. */
import { confirmDialog } from "../../coreweb/qiv_webutil.js";
import type { GoogleRequest, GoogleReply } from "./googleapi.js";

export const folderType = "application/vnd.google-apps.folder";

/**
 * The destination decides what prepareRequest asks for: the folder type in `mimeType` makes a new
 * file in that folder, otherwise an `id` replaces that file, and otherwise `path` is the address
 * of the first request.
 */
export interface DriveUpload {
  destination: {
    path?: string;
    id?: string;
    name?: string;
    mimeType?: string;
    description?: string;
  };
  upload: { data: string | Uint8Array<ArrayBuffer>; mimeType: string };
}

const endpoint = "/upload/drive/v3/files";
const lostTransfer = "transmission unrecoverable, please initiate transfer again";

/** The size of the content in bytes. Plain texts count one byte for each character. */
export function getContentLength(
  content: string | Uint8Array | ArrayBuffer,
  contentType: string,
): number {
  if (typeof content !== "string") return content.byteLength;
  return contentType === "text/plain" ? content.length : new TextEncoder().encode(content).length;
}

/** The name for a new file, made from the time of its upload. */
export function uploadName(now: Date): string {
  const day = `${now.getMonth() + 1}/${now.getDate()}`;
  return `Upload ${day} ${now.getHours() % 12}:${now.getMinutes()}.png`;
}

/** Asks the user, and prepares the first request. Null if the user declines. */
async function prepareRequest({ destination, upload }: DriveUpload): Promise<GoogleRequest | null> {
  const length = getContentLength(upload.data, upload.mimeType);
  const metadata = {
    name: uploadName(new Date()),
    description: destination.description ?? "no description",
    mimeType: upload.mimeType,
  };
  const headers = {
    "Content-Type": "application/json; charset=UTF-8",
    "X-Upload-Content-Type": "image/png",
    "X-Upload-Content-Length": String(length),
  };
  const start = `${endpoint}?uploadType=resumable`;
  // A picked folder has an id as well, so this test must come before the one for `id`; otherwise
  // the folder itself would be treated as a file to replace.
  if (destination.mimeType === folderType) {
    if (!(await confirmDialog("Upload file to selected folder?"))) return null;
    const path = `${start}&X-Upload-Content-Length=${length}`;
    return { path, method: "POST", headers, body: { ...metadata, parents: [destination.id] } };
  }
  if (destination.id) {
    if (!(await confirmDialog("Replace contents of selected file with viewer?"))) return null;
    const path = `${endpoint}/${encodeURIComponent(destination.id)}?uploadType=resumable`;
    return { path, method: "PUT", headers, body: metadata };
  }
  return { path: destination.path ?? start, method: "POST", headers, body: metadata };
}

/** Asks the service which bytes it has, to find out where to resume. */
async function findNextByte(address: string): Promise<number | "complete"> {
  const headers = { "Content-Range": "*/*" };
  const { status, headers: found } = await fetch(address, { method: "PUT", headers });
  if (status === 200 || status === 201) return "complete";
  if (status === 404) throw new Error(lostTransfer);
  if (status !== 308) throw new Error("could not interpret range response, aborting transmission");
  // The header names the last byte that arrived, counted from 0: `bytes=0-499` gives 500 as the
  // next one. Without a readable header, sending restarts at 0.
  const last = /^bytes=\d+-(\d+)$/.exec(found.get("Range") ?? "");
  return last ? Number(last[1]) + 1 : 0;
}

/**
 * Tries the whole content once and, if that fails, the missing rest once. There is no third
 * attempt: a failed second one rejects, and so do failures of findNextByte.
 */
async function send(address: string, { data, mimeType }: DriveUpload["upload"]): Promise<void> {
  // The Blob turns a string into UTF-8 bytes, so `size` and `slice` count bytes, as the service
  // does. Indexes into the string itself would be off after the first non-ASCII character.
  const content = new Blob([data]);
  const headers = { "X-Upload-Content-Type": mimeType };
  // A broken connection makes fetch reject; as null it takes the same way to recovery as a reply
  // with an error status.
  const whole = await fetch(address, { method: "PUT", headers, body: content }).catch(() => null);
  if (whole?.ok) return;
  console.log("transmission encountered an error, attempting to recover...");
  const next = await findNextByte(address);
  if (next === "complete") return;
  // Both ends are inclusive: with 500 of 1200 bytes arrived, this is `bytes 500-1199/1200`.
  const range = `bytes ${next}-${content.size - 1}/${content.size}`;
  const rest = await fetch(address, {
    method: "PUT",
    headers: { ...headers, "Content-Range": range },
    body: content.slice(next),
  });
  if (!rest.ok) throw new Error(lostTransfer);
}

/** Uploads a file. Returns a message when everything has arrived. */
export async function uploadToDrive(
  params: DriveUpload,
  request: (request: GoogleRequest) => PromiseLike<GoogleReply>,
): Promise<string> {
  const first = await prepareRequest(params);
  if (!first) throw new Error("The upload was cancelled.");
  const reply = await request(first);
  const address = reply.headers.location;
  // The content goes to this address next, so a reply without one, or with one that is not https,
  // ends the upload before any content is sent.
  if (reply.status !== 200 || !address?.startsWith("https://")) {
    throw new Error(`an error occured, see response${JSON.stringify(reply)}`);
  }
  await send(address, params.upload);
  return "transmission complete";
}
