import type { OpenedFile } from "./openedfile.js";
import type { Bytes, FileContent, JsonRecord, ReadResult } from "./types.js";

export interface FileStats {
  /** In bytes. */
  size: number;
  atimeMs: number;
  birthtimeMs: number;
  mtimeMs: number;
}

/** A remote file source. While one is set, it gets plain names and file operations. */
export interface ServerClient {
  /** "qivfileserver" for a file server, where the user has to log in. */
  getServerType?(): string | null;
  /** Information about the server for users. */
  getServerInfo?(): string;
  /** Logs in, which may ask the user for a password. */
  authenticate?(): Promise<void>;
  downloadFile(name: string, binary: boolean): Promise<ReadResult<string | Bytes>>;
  /** Opens a file of bytes to be read in pieces; see `open`. */
  openFile?(name: string): Promise<OpenedFile>;
  /** Uploads a file and gives its name. Bytes are packed for names in ".gz". */
  uploadFile(name: string, data: FileContent, binary: boolean): Promise<string>;
  getFileSize(name: string): Promise<number>;
  getFileStats(name: string): Promise<FileStats>;
  isDirectory(name: string): Promise<boolean>;
  getMatchingFiles(pattern: string): Promise<string[]>;
  makeDirectory(name: string): Promise<unknown>;
  deleteDirectory(name: string): Promise<unknown>;
  /** Moves a file. `pair` is the source and the destination, joined by "&&". */
  moveDirectory(pair: string): Promise<unknown>;
  copyFile(pair: string): Promise<unknown>;
  /** Runs a module on the server. Sources that only store files can't do this. */
  runModule?(
    name: string,
    params: JsonRecord,
    progress?: (text: string) => void,
    debug?: boolean,
  ): Promise<ModuleResult>;
}

export interface ModuleResult {
  output: unknown;
  log: string;
}
