/** What the launcher and the caching worker tell each other. */

/** Sent as JSON; the worker takes part in no other way of speaking. */
export interface WorkerCommand {
  name: "updateCache" | "clearCache" | "goOnline" | "goOffline" | "debugon" | "debugoff";
  data?: string;
}

/**
 * What the worker tells all open pages. These are plain texts, since pages of others may read them too:
 * they must stay as they are.
 */
export const workerTexts = {
  /** Comes with the number of files so far, and of all. */
  stored: "Updating Cache. Downloaded file ",
  complete: "Cache Updated",
  incomplete: "Not all files could be stored",
  cleaned: "Cleaned Cache. Disabled offline capabilities",
  online: "Going Online",
  offline: "Going Offline.",
  /** Offline for want of a network. */
  cutOff: "Going Offline. No network connection",
  /** Online, since there is no copy to work from. */
  nothingStored: "Going Onlineempty cache",
};

export type WorkerEvent = keyof typeof workerTexts;

/** What has happened by a text of the worker; nothing for a text that it doesn't have. */
export function eventOf(text: unknown): WorkerEvent | undefined {
  if (String(text).startsWith(workerTexts.stored)) return "stored";
  const events = Object.keys(workerTexts) as WorkerEvent[];
  return events.find((event) => workerTexts[event] === text);
}

/** Names the files of a build, from the folder of the pages on. */
export const listFile = "pwacache.json";
export const recordFile = "qivdate.json";

export interface OfflineList {
  internal: string[];
  /** Files of other hosts; none since the system brings all that it needs. */
  external: string[];
}
