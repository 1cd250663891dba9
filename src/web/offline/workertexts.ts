/** What the launcher and the caching worker tell each other. */

/** Sent as JSON; the worker takes part in no other way of speaking. */
export interface WorkerCommand {
  name: "updateCache" | "clearCache" | "goOnline" | "goOffline" | "debugon" | "debugoff";
  data?: string;
}

/** What has happened, and how users read it. */
export interface WorkerReport {
  event:
    | "stored"
    | "complete"
    | "incomplete"
    | "cleaned"
    | "online"
    | "offline"
    /** Offline for want of a network. */
    | "cutOff"
    /** Online, since there is no copy to work from. */
    | "nothingStored";
  text: string;
}

export const workerTexts: Record<Exclude<WorkerReport["event"], "stored">, string> = {
  complete: "Cache Updated",
  incomplete: "Not all files could be stored",
  cleaned: "Cleaned Cache. Disabled offline capabilities",
  online: "Going Online",
  offline: "Going Offline.",
  cutOff: "Going Offline. No network connection",
  nothingStored: "Going Onlineempty cache",
};

/** Names the files of a build, from the folder of the pages on. */
export const listFile = "pwacache.json";
export const recordFile = "qivdate.json";

export interface OfflineList {
  internal: string[];
  /** Files of other hosts; none since the system brings all that it needs. */
  external: string[];
}
