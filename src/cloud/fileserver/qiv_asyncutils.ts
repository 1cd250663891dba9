/**
 * Ties the answers of the file server to the requests that wait for them. A request travels with
 * the number of its event, and the answer brings it back. Where the answer is a file, it names the
 * SHA-256 digest of the bytes, which come by themselves, before it or after it.
 */
import { bytesToHex } from "@noble/hashes/utils.js";
import { platform } from "#platform";
import { fileTimeout } from "./qiv_wsutil.js";

export interface ServerEvent {
  resolve(value: unknown): void;
  reject(reason: unknown): void;
  id: number;
  /** The digest of the bytes that the event waits for; 0 when it waits for none. */
  checksum: string | 0;
  /** What was asked for, in log lines. */
  name: string;
  timeout?: ReturnType<typeof setTimeout>;
}

/** Milliseconds. */
const usualTimeout = 10_000;

/** No answer has come in time. */
export class ServerSilence extends Error {
  constructor() {
    super("timeout");
  }
}

/** Insertion follows the numbers, so the oldest event is found first. */
const serverEventList = new Map<number, ServerEvent>();
const binaryDataList = new Map<string, Blob>();
let serverEventId = 1;
let verbose = false;

/** @public */
export function setVerbose(flag = false): void {
  verbose = flag;
}

export function printEvent(id: number): string {
  const event = serverEventList.get(id);
  if (!event) return `[No event ${id} ]`;
  return JSON.stringify({ id, name: event.name, checksum: event.checksum });
}

function log(action: string, id: number): void {
  if (verbose) console.log("__async__", action, printEvent(id));
}

/** Registers what waits for an answer. It waits for ever until it gets a time-out. */
export function addServerEvent(
  resolve: ServerEvent["resolve"],
  reject: ServerEvent["reject"],
  name = "",
): ServerEvent {
  serverEventId += 1;
  const event = { resolve, reject, id: serverEventId, checksum: 0 as const, name };
  serverEventList.set(event.id, event);
  log("waiting", event.id);
  return event;
}

/** Starts a further time-out, in milliseconds: the first of an event to run out ends it. */
export function addEventTimeout(
  id: number,
  timeout = usualTimeout,
): ReturnType<typeof setTimeout> | 0 {
  const event = serverEventList.get(id);
  if (!event) return 0;
  event.timeout = setTimeout(() => {
    if (!serverEventList.has(id)) return;
    console.log("____ Processing timeout", id);
    rejectServerEvent(id, new ServerSilence());
  }, timeout);
  return event.timeout;
}

function removeServerEvent(id: number): void {
  clearTimeout(serverEventList.get(id)?.timeout);
  serverEventList.delete(id);
}

function settle(event: ServerEvent, value: unknown): void {
  log("resolved", event.id);
  removeServerEvent(event.id);
  event.resolve(value);
}

function announcedChecksum(value: unknown): string {
  const { checksum } = (typeof value === "object" && value ? value : {}) as { checksum?: unknown };
  return typeof checksum === "string" ? checksum : "";
}

/** Completes an event, unless the value only announces its bytes: then it waits for those. */
export function resolveServerEvent(id: number, value: unknown = {}): void {
  const event = serverEventList.get(id);
  if (!event) return;
  const checksum = announcedChecksum(value);
  const data = binaryDataList.get(checksum);
  if (data) {
    binaryDataList.delete(checksum);
    settle(event, data);
  } else if (checksum) {
    event.checksum = checksum;
    log("waiting for bytes", id);
  } else {
    settle(event, value);
  }
}

export function rejectServerEvent(id: number, reason: unknown = ""): void {
  const event = serverEventList.get(id);
  if (!event) return;
  log("rejected", id);
  removeServerEvent(id);
  event.reject(reason);
}

export async function checksumOf(data: Blob): Promise<string> {
  let digest = "";
  for await (const piece of platform.codec.sha256(data)) digest += bytesToHex(piece);
  return digest;
}

/** Hands the bytes to the event that waits for them, or keeps them until one does. */
export async function resolveBinaryData(data: Blob): Promise<void> {
  const checksum = await checksumOf(data);
  const event = [...serverEventList.values()].find((waiting) => waiting.checksum === checksum);
  if (event) return settle(event, data);
  binaryDataList.set(checksum, data);
  // No request waits longer, so nobody would ever claim them.
  setTimeout(() => {
    if (binaryDataList.get(checksum) === data) binaryDataList.delete(checksum);
  }, fileTimeout);
}
