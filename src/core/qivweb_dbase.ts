/** The browser's store of preferences, which all pages of the system share. */
import * as store from "idb-keyval";

const preferences = store.createStore("QivaraWeb", "qivpreferences");

export async function setItem<Value>(key: string, value: Value): Promise<Value> {
  await store.set(key, value, preferences);
  return value;
}

export async function getItem(key: string): Promise<unknown> {
  return (await store.get(key, preferences)) ?? null;
}

/** The values of some keys; null for a key without a value. */
export async function getItems(keys: string[]): Promise<Record<string, unknown>> {
  const values = await store.getMany(keys, preferences);
  return Object.fromEntries(keys.map((key, i) => [key, values[i] ?? null]));
}

/** Stores all values of the record, or none if that fails. Returns the values. */
export async function setItems(record: Record<string, unknown>): Promise<unknown[]> {
  await store.setMany(Object.entries(record), preferences);
  return Object.values(record);
}

export function removeItem(key: string): Promise<void> {
  return store.del(key, preferences);
}

/** @public */
export function clearAll(): Promise<void> {
  return store.clear(preferences);
}

export function getAllKeys(): Promise<IDBValidKey[]> {
  return store.keys(preferences);
}

/** @public */
export async function printAllKeys(): Promise<void> {
  try {
    const keys = await getAllKeys();
    keys.forEach((key, i) => console.log(`++++ DBase[${i}]=${String(key)}`));
    console.log("");
  } catch (error) {
    console.log(error);
  }
}
