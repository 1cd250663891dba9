import type { JsonRecord } from "../../core/types.js";
import type { DirectoryEntry, DirectoryListing } from "../qiv_baseserverclient.js";

/** A text message from the file server. */
export interface ServerMessage {
  type: string;
  /** A record. Notices of progress have a text instead. */
  payload: unknown;
}

export interface Command extends JsonRecord {
  command: string;
  /** The id of the event that waits for the answer. */
  id?: number;
  /** How many milliseconds the client waits for the answer. */
  timeout?: number;
}

/** Makes a command with the id of its event. */
export type Compose = (id: number) => Command;

export function asRecord(value: unknown): JsonRecord {
  return typeof value === "object" && value !== null ? (value as JsonRecord) : {};
}

export function parseMessage(text: unknown): ServerMessage | null {
  try {
    const { type, payload } = asRecord(JSON.parse(String(text)));
    return typeof type === "string" ? { type, payload } : null;
  } catch {
    return null;
  }
}

const asText = (value: unknown) => (typeof value === "string" ? value : "");

/** Reads a listing. Incomplete entries, and missing parts of the message, are left out. */
export function readListing(payload: unknown): DirectoryListing {
  const { path, root, data } = asRecord(payload);
  const entries = (Array.isArray(data) ? data : []).flatMap((entry): DirectoryEntry[] => {
    const { text, path, type, size } = asRecord(entry);
    if (typeof text !== "string" || typeof path !== "string") return [];
    return [{ text, path, type: asText(type), ...(typeof size === "number" && { size }) }];
  });
  return { path: asText(path), root: asText(root), data: entries };
}

/** The reason for a failure, as a text for the user. */
export function payloadText(payload: unknown): string {
  if (typeof payload === "string") return payload;
  const { text, error, output, payload: inner } = asRecord(payload);
  const reason = [text, error, output, inner].find((part) => part && typeof part === "string");
  return String(reason ?? "The file server could not complete the request.");
}

/** Turns a server's answer into an error for the caller. The answer itself is in its `cause`. */
export function failureOf(reason: unknown): Error {
  return reason instanceof Error ? reason : new Error(payloadText(reason), { cause: reason });
}
