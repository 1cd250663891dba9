/**
 * Makes the markup that shows an object and its history. Names and comments come from files, so
 * every text is escaped before it goes between tags.
 */
import type { JsonValue } from "../core/types.js";

/**
 * One step of an object's history. Usually it is a record whose single key names the kind of step.
 */
export type Comment = JsonValue;

type CommentRecord = Exclude<Comment, string | number | boolean | null>;

const entities: Record<string, string> = {
  "&": "&amp;",
  "<": "&lt;",
  ">": "&gt;",
  '"': "&quot;",
  "'": "&#39;",
};

/** Escapes a text, so that it is shown exactly as it is written. */
export function escapeMarkup(text: string): string {
  return text.replace(/[&<>"']/g, (sign) => entities[sign]);
}

/**
 * Turns line breaks into markup. In JSON that was packed twice, a line break is a backslash and an
 * "n".
 */
function escapeText(text: string): string {
  return escapeMarkup(text).replace(/\\n|\r?\n/g, "<BR>");
}

/** Logs of modules contain lines of 35 equals signs, which become rules. */
function escapeComment(value: Comment): string {
  return escapeText(String(value)).replaceAll("=".repeat(35), "<HR>");
}

function isRecord(value: Comment): value is CommentRecord {
  return typeof value === "object" && value !== null;
}

/** Writes a record as plain words, for records below the third level. */
function wordsOf(value: Comment): string {
  if (!isRecord(value)) return escapeComment(value);
  return escapeComment(JSON.stringify(value).replace(/[{}"]/g, "").replace(/[:,]/g, " "));
}

function describeItem(key: string, value: Comment, depth: number): string {
  if (!isRecord(value)) return `<LI><I>${escapeComment(key)}</I>: ${escapeComment(value)}</LI>`;
  if (depth === 0) return describeRecord(value, 1, key);
  const members = Object.entries(value).map(
    ([name, member]) => `<I>${escapeComment(name)}</I>: ${wordsOf(member)}`,
  );
  return `<LI><I>${escapeComment(key)}</I>: ${members.join(", ")}</LI>`;
}

function describeRecord(record: CommentRecord, depth = 0, heading = ""): string {
  const entries: [string, Comment][] = Object.entries(record);
  if (entries.length === 1) {
    const [[key, value]] = entries;
    const name = escapeComment(key);
    if (!isRecord(value)) return `<LI><B>${name}</B>: ${escapeComment(value)}</LI>`;
    return `<LI>${name}</LI><UL>${describeRecord(value, depth + 1)}</UL>`;
  }
  const items = entries.map(([key, value]) => describeItem(key, value, depth)).join("");
  if (!heading || !items) return items;
  return `<LI><B>${escapeComment(heading)}</B></LI><UL>${items}</UL>`;
}

export function describeInDetail(heading: string, summary: string, comments: Comment[]): string {
  const name = escapeText(heading);
  const text = escapeText(summary);
  if (comments.length === 0) return `<B>${name}</B>:<BR>${text}`;
  const items = comments.map((comment) =>
    isRecord(comment) ? describeRecord(comment) : `<LI>${escapeComment(comment)}</LI>`,
  );
  return `<details><summary><B>${name}</B>:  ${text}</summary><OL>${items.join("")}</OL></details>`;
}
