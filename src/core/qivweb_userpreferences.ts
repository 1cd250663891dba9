/**
 * The user's preferences: kept by the browser for the pages of the web edition, and in a file in
 * the home folder for the desktop and the command line.
 */
import { platform } from "#platform";
import { replaceTextSync } from "./localfiles.js";
import type { KeyValueStore, LocalMachine } from "./platform/types.js";
import type { JsonRecord, JsonValue } from "./types.js";

const fileFormat = "QivWebUserPreferences";

const preferences = new Map<string, JsonValue>([
  ["orientationOnLoad", "None"],
  ["snapshotscale", 2],
  ["snapshotdowhite", true],
  ["filesource", "local"],
  ["showwelcome", true],
  ["favoriteFolders", []],
  ["internal", false],
  ["darkmode", true],
  ["enables3", false],
]);

/** Only these are saved: other pages and programs may have changed the others since the load. */
const unsaved = new Set<string>();

let store: KeyValueStore | null = null;
let initialized = false;
let finishLoading: () => void;
let failLoading: (reason: Error) => void;

export const loadedPromise = new Promise<void>((resolve, reject) => {
  finishLoading = resolve;
  failLoading = reject;
});
// Who needs the preferences asks through the functions below, which deal with the failure.
loadedPromise.catch(() => {});

/** Starts the load, once. A store that is given takes the place of the browser's own. */
export function initialize(dbase: KeyValueStore | null = platform.preferences): Promise<void> {
  if (initialized) {
    console.log(
      "+++++ \t user preferences already initialized (or in process of being initialized)",
    );
    return loadedPromise;
  }
  initialized = true;
  if (platform.local) {
    loadHomeFile(platform.local);
    finishLoading();
  } else {
    loadStore(dbase).then(finishLoading, (reason) => {
      console.log("Error=", reason);
      failLoading(new Error("Bad Pref Database", { cause: reason }));
    });
  }
  return loadedPromise;
}

function merge(loaded: [string, unknown][]): void {
  for (const [key, value] of loaded) {
    if (value === undefined || value === null) continue;
    preferences.set(key, value as JsonValue);
    unsaved.delete(key);
  }
  const orientation = preferences.get("orientationOnLoad");
  preferences.set("orientationOnLoad", sanitizeOrientationOnLoad(orientation || "None"));
  preferences.set("showwelcome", preferences.get("showwelcome") !== false);
}

async function loadStore(dbase: KeyValueStore | null): Promise<void> {
  if (!dbase) throw new Error("no store");
  const loaded = await dbase.getItems([...preferences.keys()]);
  merge(Object.entries(loaded));
  console.log("---- Loaded userPreferences");
  store = dbase;
  const missing = [...preferences].filter(([key, value]) => loaded[key] !== value);
  dbase
    .setItems(Object.fromEntries(missing))
    .catch((reason: unknown) => console.log("Error =", reason));
}

function homeFile({ path, os }: LocalMachine): string {
  return path.join(os.homedir(), ".qivweb");
}

/**
 * What the file holds, or null when there is none. People edit this file: when it can't be
 * understood, a copy is kept beside it before anything takes its place.
 */
function readPreferences({ fs }: LocalMachine, fname: string): [string, unknown][] | null {
  if (!fs.existsSync(fname)) return null;
  const text = new TextDecoder().decode(fs.readFileSync(fname));
  try {
    const document = JSON.parse(text) as JsonRecord | null;
    if (document?.qivformat === fileFormat) {
      return Object.entries(document).filter(([key]) => key !== "qivformat");
    }
    console.log("---- Bad JSON Magic Code (qivformat) in", fname);
  } catch (error) {
    console.log("Error=", error);
  }
  fs.copyFileSync(fname, `${fname}.bak`);
  return null;
}

/** Writes all preferences, with those that others have changed in the file since the load. */
function writePreferences(
  local: LocalMachine,
  fname: string,
  inFile: [string, unknown][] | null = null,
): void {
  const all = new Map<string, unknown>(preferences);
  for (const [key, value] of inFile ?? []) {
    if (value !== null && !unsaved.has(key)) all.set(key, value);
  }
  all.set("qivformat", fileFormat);
  console.log("Saving user preferences in", fname);
  replaceTextSync(local, fname, JSON.stringify(Object.fromEntries(all), null, 2));
}

function loadHomeFile(local: LocalMachine): void {
  const fname = homeFile(local);
  console.log(",,,,");
  try {
    const loaded = readPreferences(local, fname);
    if (loaded) {
      merge(loaded);
      console.log(",,,, Qivara Web user preferences loaded from", fname);
      console.log(",,,,", JSON.stringify(Object.fromEntries(preferences)));
    } else {
      console.log(",,,, Failed to read user preferences from default location");
      writePreferences(local, fname);
      console.log(",,,, \t created and saved user preferences in", fname);
    }
  } catch (error) {
    // The file is there but can't be read now; it stays as it is.
    console.log("Error=", error);
  }
  console.log(",,,,");
}

/** The current value, without waiting for the load; null for a key that nobody set. */
export function getItem(item: string): JsonValue {
  return preferences.get(item) ?? null;
}

/** The value once the preferences have loaded, or its default when they can't be. */
export async function safeGetItem(item: string): Promise<JsonValue | undefined> {
  try {
    await loadedPromise;
  } catch (reason) {
    console.log("Failed to load", reason);
    console.log("Resolving with standard", preferences.get(item));
  }
  return preferences.get(item);
}

/** Sets a value for this page; `save` keeps it, and all that was set before, for the next ones. */
export function setItem(key: string, value: JsonValue, save = false): void {
  preferences.set(key, key === "orientationOnLoad" ? sanitizeOrientationOnLoad(value) : value);
  unsaved.add(key);
  if (!save) return;
  storeUserPreferences().then(
    () => console.log("--- User prefs saved"),
    () => {},
  );
}

/** Keeps what was set in this page; with a store of one's own, all preferences go there. */
export async function storeUserPreferences(dbase: KeyValueStore | null = store): Promise<void> {
  if (platform.local) {
    if (!saveUserPreferences()) throw new Error("The preferences could not be saved.");
    return;
  }
  if (!dbase) throw new Error("Bad Pref Database");
  if (dbase !== store) {
    await dbase.setItems(Object.fromEntries(preferences));
    return;
  }
  const saved = [...preferences].filter(([key]) => unsaved.has(key));
  await dbase.setItems(Object.fromEntries(saved));
  for (const [key, value] of saved) {
    if (preferences.get(key) === value) unsaved.delete(key);
  }
}

/** Writes the home file, or all preferences to another file; false when that fails. */
export function saveUserPreferences(fname?: string): boolean {
  const { local } = platform;
  if (!local) return false;
  try {
    if (fname) {
      writePreferences(local, fname);
    } else {
      writePreferences(local, homeFile(local), readPreferences(local, homeFile(local)));
      unsaved.clear();
    }
    return true;
  } catch (error) {
    console.log("Error=", error);
    return false;
  }
}

export function printUserPreferences(): void {
  console.log(JSON.stringify(Object.fromEntries(preferences), null, 2));
}

/** "Auto" or nothing stands for the user's preference, true for "RAS"; the rest is "None". */
export function sanitizeOrientationOnLoad(name?: unknown): string {
  if (name === "Auto" || name === undefined || name === null) return getImageOrientationOnLoad();
  if (name === true) return "RAS";
  return ["RAS", "LPS", "LAS"].find((orientation) => orientation === name) ?? "None";
}

export function setImageOrientationOnLoad(name: JsonValue = ""): void {
  setItem("orientationOnLoad", name);
}

export function getImageOrientationOnLoad(): string {
  return String(preferences.get("orientationOnLoad"));
}

export async function safeGetImageOrientationOnLoad(): Promise<string> {
  await loadedPromise;
  return getImageOrientationOnLoad();
}
