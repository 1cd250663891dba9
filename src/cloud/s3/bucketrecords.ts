/** The buckets that the user has entered. All pages of the web edition share them. */
import * as store from "idb-keyval";
import type { JsonRecord } from "../../core/types.js";

/** A bucket, and the pools of Amazon Cognito with which its users sign in. */
export interface BucketInfo {
  bucketName: string;
  identityPoolId: string;
  userPoolId: string;
  appClientId: string;
  /** The host of the sign-in page, without "https://". */
  appWebDomain: string;
}

export interface StoredBucket extends BucketInfo {
  /** Its key in the store. */
  id: string;
}

export const bucketKeys = [
  "bucketName",
  "identityPoolId",
  "userPoolId",
  "appClientId",
  "appWebDomain",
] as const;

const currentKey = "currentAWS";
const buckets = store.createStore("qiv_webfileutil", "AWSBuckets");

/** Reads the description of a bucket from a text or a record. Null if there is none. */
export function readBucketInfo(source: unknown): Partial<BucketInfo> | null {
  let record = source;
  try {
    if (typeof source === "string") record = JSON.parse(source);
  } catch {
    return null;
  }
  if (typeof record !== "object" || record === null) return null;
  const texts = bucketKeys.flatMap((key) => {
    const value = (record as JsonRecord)[key];
    return typeof value === "string" ? [[key, value]] : [];
  });
  return texts.length > 0 ? Object.fromEntries(texts) : null;
}

export function completeBucketInfo(info: Partial<BucketInfo> | null): BucketInfo {
  const { bucketName = "", identityPoolId = "", userPoolId = "" } = info ?? {};
  const { appClientId = "", appWebDomain = "" } = info ?? {};
  return { bucketName, identityPoolId, userPoolId, appClientId, appWebDomain };
}

export async function readCurrentBucket(): Promise<Partial<BucketInfo> | null> {
  return readBucketInfo(await store.get(currentKey, buckets));
}

/** Sets the bucket for pages that are opened from now on. */
export async function storeCurrentBucket(bucket: StoredBucket): Promise<void> {
  await store.set(currentKey, JSON.stringify(bucket), buckets);
}

export async function storeBucket(bucket: StoredBucket): Promise<void> {
  await store.set(bucket.id, JSON.stringify(bucket), buckets);
  await storeCurrentBucket(bucket);
}

export function newBucketKey(): string {
  return `awsbucket${Date.now().toString(36)}${Math.random().toString(36).slice(2, 8)}`;
}

export async function readBucket(id: string): Promise<StoredBucket> {
  return { ...completeBucketInfo(readBucketInfo(await store.get(id, buckets))), id };
}

/** All buckets by their keys. Damaged records are left out. */
export async function readBuckets(): Promise<Map<string, StoredBucket>> {
  const found = new Map<string, StoredBucket>();
  for (const [key, value] of await store.entries(buckets)) {
    if (key === currentKey) continue;
    const id = String(key);
    const info = readBucketInfo(value);
    if (info) found.set(id, { ...completeBucketInfo(info), id });
    else console.log("This bucket's record can't be read:", id);
  }
  return found;
}
