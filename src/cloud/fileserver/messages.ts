import type { JsonRecord } from "../../core/types.js";
import type { DirectoryEntry, DirectoryListing } from "../qiv_baseserverclient.js";

/** What the file server says in texts. */
export interface ServerMessage {
  type: string;
  /** A record, or a text for notices of progress. */
  payload: unknown;
}

export interface Command extends JsonRecord {
  command: string;
  /** The event that waits for the answer. */
  id?: number;
  /** Milliseconds that the client waits for the answer. */
  timeout?: number;
}

/** Makes the command that belongs to the event of this number. */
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

/** A listing, without what the server may leave out or say of no file. */
export function readListing(payload: unknown): DirectoryListing {
  const { path, root, data } = asRecord(payload);
  const entries = (Array.isArray(data) ? data : []).flatMap((entry): DirectoryEntry[] => {
    const { text, path, type, size } = asRecord(entry);
    if (typeof text !== "string" || typeof path !== "string") return [];
    return [{ text, path, type: asText(type), ...(typeof size === "number" && { size }) }];
  });
  return { path: asText(path), root: asText(root), data: entries };
}

/** The server's reason in words for the user. */
export function payloadText(payload: unknown): string {
  if (typeof payload === "string") return payload;
  const { text, error, output, payload: inner } = asRecord(payload);
  const reason = [text, error, output, inner].find((part) => part && typeof part === "string");
  return String(reason ?? "The file server could not do it.");
}

/** The failure that reaches the caller; the server's own words stand in its `cause`. */
export function failureOf(reason: unknown): Error {
  return reason instanceof Error ? reason : new Error(payloadText(reason), { cause: reason });
}
