/**
 * The user's preferences. For pages of the web edition the browser stores them. For the desktop and
 * the command line they are in a file in the home folder.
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

/**
 * The preferences to save. The others may have been changed by other pages and programs since they
 * were loaded.
 */
const unsaved = new Set<string>();

let store: KeyValueStore | null = null;
let initialized = false;
let finishLoading: () => void;
let failLoading: (reason: Error) => void;

export const loadedPromise = new Promise<void>((resolve, reject) => {
  finishLoading = resolve;
  failLoading = reject;
});
// The functions below handle the failure. This keeps it from being reported as unhandled.
loadedPromise.catch(() => {});

/**
 * Loads the preferences. Further calls do nothing. With `dbase`, they are loaded from this store
 * instead of the browser's own.
 */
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
 * Reads the file; null when there is none. People edit this file. If it can't be read, a copy is
 * kept beside it before it is overwritten.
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

/**
 * Writes all preferences. Includes changes that others have made in the file since it was loaded.
 */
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
    // The file exists but can't be read now, so it must not be overwritten.
    console.log("Error=", error);
  }
  console.log(",,,,");
}

/**
 * The current value, even if the preferences have not loaded yet. Null for a key that was never
 * set.
 */
export function getItem(item: string): JsonValue {
  return preferences.get(item) ?? null;
}

/**
 * Waits until the preferences have loaded, and gives the value. If loading fails, gives the
 * default.
 */
export async function safeGetItem(item: string): Promise<JsonValue | undefined> {
  try {
    await loadedPromise;
  } catch (reason) {
    console.log("Failed to load", reason);
    console.log("Resolving with standard", preferences.get(item));
  }
  return preferences.get(item);
}

/**
 * Sets a value for this page. With `save`, stores it for others, together with all values set
 * before.
 */
export function setItem(key: string, value: JsonValue, save = false): void {
  preferences.set(key, key === "orientationOnLoad" ? sanitizeOrientationOnLoad(value) : value);
  unsaved.add(key);
  if (!save) return;
  storeUserPreferences().then(
    () => console.log("--- User prefs saved"),
    () => {},
  );
}

/**
 * Stores the preferences that were set in this page. If `dbase` is another store, all preferences
 * are stored there.
 */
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

/** Writes the file in the home folder, or all preferences to another file. False if that fails. */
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

/**
 * The orientation that a caller asks for. "Auto" or nothing means the user's preference, true means
 * "RAS", and anything unknown is "None".
 */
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
