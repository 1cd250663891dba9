import type { KeyValueStore } from "./platform/types.js";
import type { JsonValue } from "./types.js";

/** Starts the load, once; `dbase` replaces the store of this page. */
export function initialize(_dbase?: KeyValueStore | null): Promise<void> {
  throw new Error("not built yet");
}
export const loadedPromise: Promise<void> = new Promise(() => {});
/** The current value, without waiting for the load; null for a key that nobody set. */
export function getItem(_item: string): JsonValue {
  throw new Error("not built yet");
}
/** The value once the preferences have loaded, or its default when they can't be. */
export function safeGetItem(_item: string): Promise<JsonValue | undefined> {
  throw new Error("not built yet");
}
export function setItem(_key: string, _value: JsonValue, _save = false): void {
  throw new Error("not built yet");
}
export function storeUserPreferences(_dbase?: KeyValueStore | null): Promise<void> {
  throw new Error("not built yet");
}
export function saveUserPreferences(_fname?: string): boolean {
  throw new Error("not built yet");
}
export function printUserPreferences(): void {
  throw new Error("not built yet");
}
/** "Auto" or nothing asks for the user's preference; what makes no sense is "None". */
export function sanitizeOrientationOnLoad(_name?: unknown): string {
  throw new Error("not built yet");
}
export function setImageOrientationOnLoad(_name: unknown = "", _comment = ""): void {
  throw new Error("not built yet");
}
export function getImageOrientationOnLoad(): string {
  throw new Error("not built yet");
}
export function safeGetImageOrientationOnLoad(): Promise<string> {
  throw new Error("not built yet");
}
