/**
 * Matches the answers of the file server with the requests that wait for them. A request is sent
 * with the id of its event, which the answer repeats. If the answer is a file, it only contains the
 * SHA-256 checksum of the bytes. The bytes arrive separately, before or after it.
 */
import { bytesToHex } from "@noble/hashes/utils.js";
import { platform } from "#platform";
import { fileTimeout } from "./qiv_wsutil.js";

export interface ServerEvent {
  resolve(value: unknown): void;
  reject(reason: unknown): void;
  id: number;
  /** The checksum of the bytes for which the event waits; 0 if it waits for none. */
  checksum: string | 0;
  /** The name of the request, for the log. */
  name: string;
  timeout?: ReturnType<typeof setTimeout>;
}

/** The default time-out in milliseconds. */
const usualTimeout = 10_000;

/** Thrown when no answer came in time. */
export class ServerSilence extends Error {
  constructor() {
    super("timeout");
  }
}

/** All waiting events by their ids. They are added in order, so the oldest one is found first. */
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

/** Registers an event that waits for an answer. Without a time-out it waits forever. */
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

/** Adds a time-out in milliseconds. An event can have several; the first one to run out ends it. */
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

/** Completes an event. If the value only announces bytes, the event goes on to wait for them. */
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

/** Passes bytes to the event that waits for them, or keeps them until an event asks for them. */
export async function resolveBinaryData(data: Blob): Promise<void> {
  const checksum = await checksumOf(data);
  const event = [...serverEventList.values()].find((waiting) => waiting.checksum === checksum);
  if (event) return settle(event, data);
  binaryDataList.set(checksum, data);
  // No request waits longer than this, so the bytes would never be claimed.
  setTimeout(() => {
    if (binaryDataList.get(checksum) === data) binaryDataList.delete(checksum);
  }, fileTimeout);
}
