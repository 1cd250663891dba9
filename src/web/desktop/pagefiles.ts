import fs from "node:fs";
import path from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { liesIn } from "../../core/localfiles.js";
import { contentPolicy } from "../contentpolicy.js";

/** Only a header can keep a page out of the frames of others. */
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
 * The files of the program as its windows address them: by an origin of their own, followed by the
 * path on the disk.
 */
export class PageFiles {
  /** Pages that users have named on command lines, which may lie outside of the folder. */
  private readonly startpages = new Set<string>();

  constructor(
    /** Scheme and host, without a slash behind them. */
    private readonly origin: string,
    /** Holds the pages and all that they load. */
    readonly folder: string,
  ) {}

  /** The address of a file, whose path may be given from the application's folder on. */
  addressOf(file: string): string {
    return this.origin + pathToFileURL(path.resolve(this.folder, file)).pathname;
  }

  /** Finds the page that the user named, beside the others or one folder higher. */
  findStartPage(name: string): string | null {
    const places = [name, path.join("..", name)].map((place) => path.resolve(this.folder, place));
    const page = places.find((place) => fs.existsSync(place));
    if (page) this.startpages.add(page);
    return page ?? null;
  }

  /** Whether a window may show what lies at the address. */
  isOwnPage(address: string): boolean {
    const file = this.fileAt(address);
    if (!file?.endsWith(".html")) return false;
    return this.startpages.has(file) || liesIn({ path }, this.folder, file);
  }

  /** Null for what no window may load. */
  private fileAt(address: string): string | null {
    if (!address.startsWith(`${this.origin}/`)) return null;
    let file: string;
    try {
      file = fileURLToPath(`file://${new URL(address).pathname}`);
    } catch {
      return null;
    }
    const folders = [this.folder, ...[...this.startpages].map((page) => path.dirname(page))];
    return folders.some((folder) => liesIn({ path }, folder, file)) ? file : null;
  }

  /** What a window gets when it loads the address. */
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
      // As if it had never been there.
    }
    return new Response("There is no such file.", { status: 404 });
  }
}
