import type { FileStats, ServerClient } from "../core/qiv_genericio.js";
import type { Bytes, FileContent, ReadResult } from "../core/types.js";

/** An entry of a remote folder. */
export interface DirectoryEntry {
  text: string;
  /** The full name, with "/" between its parts. */
  path: string;
  /** "directory", "file", "picture" (an image) or another kind, which can't be chosen. */
  type: string;
  /** The size in bytes, for files. */
  size?: number;
}

export interface DirectoryListing {
  path: string;
  /** The server's top folder; may be empty. */
  root: string;
  data: DirectoryEntry[];
}

/** Shows the user the progress of a long transfer. */
export interface TransferDisplay {
  /** Sets the transferred and the total bytes. `total` is 0 while it is unknown. */
  update(done: number, total: number): void;
  end(): void;
}

/**
 * The base class of remote file sources. It has the operations on files and folders, and functions
 * for messages to the user. These only write to the log; clients for pages override them.
 */
export abstract class QivBaseServerClient implements ServerClient {
  /** Whether the client has a connection and is logged in. */
  authenticated = false;
  /** Whether it can show dialogs. */
  hasGUI = false;
  serverinfo = "";
  /** The name of the source in messages. */
  protected sourceName = "this file source";

  alertEvent(name: string, error = false): void {
    console.log(error ? "---- File Client Error:" : "____ File Client:", name);
  }

  /** Called when the server has refused the password. */
  retryAuthenticationDialog(): void {}
  /** Called when a login needs a password. */
  showAuthenticationDialog(): void {}
  hideAuthenticationDialog(): void {}
  /** Lets the user choose from a listing. */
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

  /**
   * Runs one of the operations below. Missing in sources that override the operations they support.
   */
  fileSystemOperation?(name: string, url: string, timeout?: number): Promise<unknown>;

  /**
   * Runs an operation. If the source doesn't support it, throws at once instead of returning a
   * promise, so that callers can tell this from a failure.
   */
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
  /** Makes a folder. False if it already exists. */
  makeDirectory(url: string): Promise<unknown> {
    return this.operate("makeDirectory", url);
  }
  deleteDirectory(url: string): Promise<unknown> {
    return this.operate("deleteDirectory", url);
  }
  /** Moves a file. `url` is the source and the destination, joined by "&&". */
  moveDirectory(url: string): Promise<unknown> {
    return this.operate("moveDirectory", url);
  }
  /** Copies a file. `url` is the source and the destination, joined by "&&". */
  copyFile(url: string): Promise<unknown> {
    return this.operate("copyFile", url, 60_000);
  }
  getMatchingFiles(querystring: string): Promise<string[]> {
    return this.operate("getMatchingFiles", querystring);
  }
}
