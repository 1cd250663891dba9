import fs from "node:fs";
import path from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { liesIn } from "../../core/localfiles.js";
import { contentPolicy } from "../contentpolicy.js";

/** Only a header can keep other sites from showing a page in a frame. */
const policyHeader = [...contentPolicy, "frame-ancestors 'none'"].join("; ");

const contentTypes: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript",
  ".css": "text/css",
  ".json": "application/json",
  ".wasm": "application/wasm",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".ico": "image/x-icon",
  ".woff2": "font/woff2",
};

/**
 * Serves the program's files to its windows. Their addresses are an origin of the program's own,
 * followed by the path on the disk.
 */
export class PageFiles {
  constructor(
    /** Scheme and host, without a slash behind them. */
    private readonly origin: string,
    /** Folder with the pages and all that they load. */
    readonly folder: string,
  ) {}

  /** Address of a file. Its path may be relative to the application's folder. */
  addressOf(file: string): string {
    return this.origin + pathToFileURL(path.resolve(this.folder, file)).pathname;
  }

  /** Finds one of the program's own pages by the name that the user gave. */
  findStartPage(name: string): string | null {
    const page = path.resolve(this.folder, name);
    return this.isOwnPage(this.addressOf(page)) && fs.existsSync(page) ? page : null;
  }

  /** Whether a window may show what lies at the address: its page gets a bridge to the disk. */
  isOwnPage(address: string): boolean {
    return this.fileAt(address)?.endsWith(".html") ?? false;
  }

  /** The file at an address; null when windows may not load it. */
  private fileAt(address: string): string | null {
    if (!address.startsWith(`${this.origin}/`)) return null;
    try {
      const file = fileURLToPath(`file://${new URL(address).pathname}`);
      return liesIn({ path }, this.folder, file) ? file : null;
    } catch {
      return null;
    }
  }

  /** Answers a window that loads the address. */
  async answer(address: string): Promise<Response> {
    const file = this.fileAt(address);
    const headers = {
      "Content-Type": contentTypes[path.extname(file ?? "")] ?? "application/octet-stream",
      "Content-Security-Policy": policyHeader,
      "X-Content-Type-Options": "nosniff",
    };
    try {
      if (file) return new Response(await fs.promises.readFile(file), { headers });
    } catch {
      // Answer as if the file did not exist.
    }
    return new Response("There is no such file.", { status: 404 });
  }
}
