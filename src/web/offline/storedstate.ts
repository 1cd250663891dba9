/**
 * The state of the caching worker, in the store of the pages: whether it has a copy, and of which
 * build.
 */
import * as dbase from "../../core/qivweb_dbase.js";
import type { BuildRecord } from "../../wasm/qivdate.js";

export type CacheState = "empty" | "full";

const noBuild: BuildRecord = {
  date: "0000/00/00",
  time: "00:00:00",
  absolutetime: 0,
  hash: "",
  version: "0.0.0",
};

async function read(key: string, assumption: string): Promise<unknown> {
  try {
    return await dbase.getItem(key);
  } catch {
    console.log(`---- Failed to read ${key}. Assuming ${assumption}`);
    return null;
  }
}

export async function getCacheState(): Promise<CacheState> {
  return (await read("cache", "empty")) === "full" ? "full" : "empty";
}

/** Whether pages are loaded from the copy, even if there is a network. */
export async function getOfflineMode(): Promise<boolean> {
  return (await read("mode", "online")) === "offline";
}

export async function getCachedVersion(): Promise<BuildRecord> {
  const stored = (await read("cachedate", "past")) as Partial<BuildRecord> | null;
  return { ...noBuild, ...stored };
}

export function storeState(state: {
  cache?: CacheState;
  mode?: "online" | "offline";
  cachedate?: BuildRecord | Record<string, never>;
}): Promise<unknown> {
  return dbase.setItems(state);
}
