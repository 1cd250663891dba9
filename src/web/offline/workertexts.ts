/** What the launcher and the caching worker tell each other. */

/** Sent as JSON; the worker takes part in no other way of speaking. */
export interface WorkerCommand {
  name: "updateCache" | "clearCache" | "goOnline" | "goOffline" | "debugon" | "debugoff";
  data?: string;
}

/** The launcher knows these by what they contain. */
export const workerTexts = {
  stored: (count: number, all: number) => `Updating Cache. Downloaded file ${count}/${all}`,
  complete: "Cache Updated",
  incomplete: "Not all files could be stored",
  cleaned: "Cleaned Cache. Disabled offline capabilities",
  online: "Going Online",
  offline: "Going Offline.",
  nothingStored: "empty cache",
  noNetwork: " No network connection",
};

/** Names the files of a build, from the folder of the pages on. */
export const listFile = "pwacache.json";
export const recordFile = "qivdate.json";

export interface OfflineList {
  internal: string[];
  /** Files of other hosts; none since the system brings all that it needs. */
  external: string[];
}
