/** Messages between the launcher and the caching worker. */

/** A command for the worker, which is sent as JSON. */
export interface WorkerCommand {
  name: "updateCache" | "clearCache" | "goOnline" | "goOffline" | "debugon" | "debugoff";
  data?: string;
}

/**
 * Messages of the worker to all open pages. These texts must stay as they are, since other people's
 * pages may read them too.
 */
export const workerTexts = {
  /** The number of stored files and of all files follows: "3/120". */
  stored: "Updating Cache. Downloaded file ",
  complete: "Cache Updated",
  incomplete: "Not all files could be stored",
  cleaned: "Cleaned Cache. Disabled offline capabilities",
  online: "Going Online",
  offline: "Going Offline.",
  /** The worker goes offline because there is no network. */
  cutOff: "Going Offline. No network connection",
  /** The worker stays online because there is no copy. */
  nothingStored: "Going Onlineempty cache",
};

export type WorkerEvent = keyof typeof workerTexts;

/** The event that a message of the worker stands for; undefined for any other text. */
export function eventOf(text: unknown): WorkerEvent | undefined {
  if (String(text).startsWith(workerTexts.stored)) return "stored";
  const events = Object.keys(workerTexts) as WorkerEvent[];
  return events.find((event) => workerTexts[event] === text);
}

/** Lists the files of a build, relative to the folder of the pages. */
export const listFile = "pwacache.json";
export const recordFile = "qivdate.json";

export interface OfflineList {
  internal: string[];
  /** Files of other hosts. There are none, since the system brings all that it needs. */
  external: string[];
}
