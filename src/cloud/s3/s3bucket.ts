import type { S3Client, S3ClientConfig } from "@aws-sdk/client-s3";
import type { Bytes } from "../../core/types.js";
import type { DirectoryEntry, TransferDisplay } from "../qiv_baseserverclient.js";

export type S3Credentials = Extract<S3ClientConfig["credentials"], { accessKeyId: string }>;

export interface S3Object {
  key: string;
  /** In bytes. */
  size: number;
}

export interface S3Folder {
  objects: S3Object[];
  /** The subfolders. Each ends with "/". */
  prefixes: string[];
}

/** The service deletes at most this many objects at once. */
const mostDeletions = 1000;

export const partsOf = (key: string) => key.split("/");

/** The name of an object or a folder, without the folders above it. */
export function nameOf(key: string): string {
  return partsOf(key.replace(/\/$/, "")).at(-1)!;
}

/** Makes a function that checks names against a pattern. "*" stands for any characters. */
function matcher(pattern: string): (name: string) => boolean {
  const parts = pattern.split("*").map((part) => part.replace(/[\\^$.|+?(){}[\]]/g, "\\$&"));
  const expression = new RegExp(`^${parts.join(".*")}$`, "su");
  return (name) => expression.test(name);
}

/**
 * The entries for the file dialog: first the folders in the service's order, then the files by
 * name.
 */
export function formatRawS3Files(objects: S3Object[], prefixes: string[]): DirectoryEntry[] {
  const folders = prefixes.map((path) => ({ text: nameOf(path), path, type: "directory" }));
  const files = objects
    // An object whose name ends with "/" only marks its folder.
    .filter(({ key }) => !key.endsWith("/"))
    .map(({ key, size }) => ({ text: nameOf(key), path: key, type: "file", size }));
  const order = new Intl.Collator("en").compare;
  files.sort((a, b) => order(a.text.toLowerCase(), b.text.toLowerCase()));
  return [...folders, ...files];
}

/** Shows the progress of a stream until it ends or fails. */
function follow(
  content: ReadableStream<Bytes>,
  size: number,
  display: TransferDisplay,
): ReadableStream<Bytes> {
  const reader = content.getReader();
  let received = 0;
  return new ReadableStream({
    async pull(controller) {
      try {
        const { done, value } = await reader.read();
        if (done) {
          display.end();
          controller.close();
          return;
        }
        received += value.length;
        display.update(received, size);
        controller.enqueue(value);
      } catch (error) {
        display.end();
        throw error;
      }
    },
    cancel(reason) {
      display.end();
      return reader.cancel(reason);
    },
  });
}

/**
 * A bucket, accessed with a user's credentials. A bucket has no real folders: the name of a folder
 * is the beginning of its objects' keys, up to a "/". The service's library is loaded when it is
 * first needed.
 */
export class S3Bucket {
  private client: Promise<S3Client> | null = null;

  constructor(
    readonly name: string,
    private readonly config: S3ClientConfig,
  ) {}

  private async connect() {
    const library = await import("@aws-sdk/client-s3");
    this.client ??= Promise.resolve(
      new library.S3Client({
        ...this.config,
        // The service also checks data without these, and for large files they take long to
        // compute.
        requestChecksumCalculation: "WHEN_REQUIRED",
        responseChecksumValidation: "WHEN_REQUIRED",
      }),
    );
    return { library, client: await this.client };
  }

  /** Lists a whole folder, with as many requests as needed. "" is the top of the bucket. */
  async list(prefix: string): Promise<S3Folder> {
    const { library, client } = await this.connect();
    const folder: S3Folder = { objects: [], prefixes: [] };
    let ContinuationToken: string | undefined;
    do {
      const answer = await client.send(
        new library.ListObjectsV2Command({
          Bucket: this.name,
          Prefix: prefix,
          Delimiter: "/",
          ContinuationToken,
        }),
      );
      for (const { Key: key = "", Size: size = 0 } of answer.Contents ?? []) {
        folder.objects.push({ key, size });
      }
      for (const { Prefix } of answer.CommonPrefixes ?? []) folder.prefixes.push(Prefix!);
      ContinuationToken = answer.NextContinuationToken;
    } while (ContinuationToken);
    return folder;
  }

  async read(
    key: string,
    display: TransferDisplay,
  ): Promise<{ content: ReadableStream<Bytes>; size: number }> {
    const { library, client } = await this.connect();
    const answer = await client.send(new library.GetObjectCommand({ Bucket: this.name, Key: key }));
    const { ContentLength: size = 0 } = answer;
    const content = answer.Body!.transformToWebStream() as ReadableStream<Bytes>;
    return { content: follow(content, size, display), size };
  }

  async write(key: string, content: Blob): Promise<void> {
    const { library, client } = await this.connect();
    await client.send(new library.PutObjectCommand({ Bucket: this.name, Key: key, Body: content }));
  }

  async remove(objects: S3Object[]): Promise<void> {
    const { library, client } = await this.connect();
    for (let start = 0; start < objects.length; start += mostDeletions) {
      const keys = objects.slice(start, start + mostDeletions).map(({ key }) => ({ Key: key }));
      const { Errors } = await client.send(
        new library.DeleteObjectsCommand({ Bucket: this.name, Delete: { Objects: keys } }),
      );
      if (Errors?.length) throw new Error(`${Errors[0].Key} was not deleted: ${Errors[0].Message}`);
    }
  }

  /** The keys that match a pattern. "*" stands for any characters except "/". */
  async match(pattern: string): Promise<string[]> {
    const parts = partsOf(pattern).filter((part) => part !== "");
    const fits = matcher(parts.pop() ?? "");
    let folders = [""];
    for (const part of parts) {
      const fitsFolder = matcher(part);
      const listings = await Promise.all(folders.map((folder) => this.list(folder)));
      folders = listings.flatMap(({ prefixes }) =>
        prefixes.filter((prefix) => fitsFolder(nameOf(prefix))),
      );
    }
    const listings = await Promise.all(folders.map((folder) => this.list(folder)));
    return listings
      .flatMap(({ objects }) => objects.map(({ key }) => key))
      .filter((key) => !key.endsWith("/") && fits(nameOf(key)));
  }
}
