import type { FileStats, ServerClient } from "../core/qiv_genericio.js";
import type { Bytes, FileContent, ReadResult } from "../core/types.js";

/** An entry of a remote folder. */
export interface DirectoryEntry {
  text: string;
  /** The full name, with "/" between its parts. */
  path: string;
  /** "directory", "file", "picture" (an image) or another kind, which can't be chosen. */
  type: string;
  /** Bytes, for files. */
  size?: number;
}

export interface DirectoryListing {
  path: string;
  /** The server's folder that holds it all; may be empty. */
  root: string;
  data: DirectoryEntry[];
}

/** Tells the user how far a long transfer is. */
export interface TransferDisplay {
  /** Bytes; `total` is 0 while nobody knows it. */
  update(done: number, total: number): void;
  end(): void;
}

/**
 * The base of the remote file sources: what files and folders are asked for, and the places where a
 * page tells its user about it. Here these only write to the log.
 */
export abstract class QivBaseServerClient implements ServerClient {
  /** The client holds a connection that the server has let in. */
  authenticated = false;
  /** Whether it can show dialogs. */
  hasGUI = false;
  serverinfo = "";
  /** What users call the place. */
  protected sourceName = "this file source";

  alertEvent(name: string, error = false): void {
    console.log(error ? "---- File Client Error:" : "____ File Client:", name);
  }

  /** The server refused the password. */
  retryAuthenticationDialog(): void {}
  /** A login needs a password. */
  showAuthenticationDialog(): void {}
  hideAuthenticationDialog(): void {}
  /** Lets the user choose out of a listing. */
  showFileDialog(_payload: DirectoryListing, _opts?: unknown): void {}
  showTransfer(_text: string): TransferDisplay {
    return { update() {}, end() {} };
  }

  getServerType(): string | null {
    return null;
  }
  getServerInfo(): string {
    return this.serverinfo;
  }

  async downloadFile(url: string, isbinary: boolean): Promise<ReadResult<string | Bytes>> {
    throw new Error(`downloadFile not implemented ${url} ${isbinary}`);
  }
  async uploadFile(url: string, data: FileContent, isbinary = false): Promise<string> {
    throw new Error(`uploadFile not implemented ${url} ${isbinary} ${typeof data}`);
  }

  /** Runs one of the operations below; sources that serve only some of them have none. */
  fileSystemOperation?(name: string, url: string, timeout?: number): Promise<unknown>;

  /** Throws at once where the source can't do it, so that callers can tell that from a failure. */
  private operate<Result>(name: string, url: string, timeout?: number): Promise<Result> {
    if (!this.fileSystemOperation)
      throw new Error(`${name} is not available for ${this.sourceName}`);
    return this.fileSystemOperation(name, url, timeout) as Promise<Result>;
  }

  getFileSize(url: string): Promise<number> {
    return this.operate("getFileSize", url);
  }
  getFileStats(url: string): Promise<FileStats> {
    return this.operate("getFileStats", url);
  }
  isDirectory(url: string): Promise<boolean> {
    return this.operate("isDirectory", url);
  }
  /** False when it existed. */
  makeDirectory(url: string): Promise<unknown> {
    return this.operate("makeDirectory", url);
  }
  deleteDirectory(url: string): Promise<unknown> {
    return this.operate("deleteDirectory", url);
  }
  /** Takes source and destination, joined by "&&". */
  moveDirectory(url: string): Promise<unknown> {
    return this.operate("moveDirectory", url);
  }
  /** Takes source and destination, joined by "&&". */
  copyFile(url: string): Promise<unknown> {
    return this.operate("copyFile", url, 60_000);
  }
  getMatchingFiles(querystring: string): Promise<string[]> {
    return this.operate("getMatchingFiles", querystring);
  }
}
