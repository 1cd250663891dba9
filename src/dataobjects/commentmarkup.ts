import type { Comment } from "./qivweb_dataobject.js";

/** Markup for a heading, a summary and the history of an object. */
export function describeInDetail(_heading: string, _summary: string, _comments: Comment[]): string {
  throw new Error("not built yet");
}
