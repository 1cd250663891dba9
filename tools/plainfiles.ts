/*
 * Middleware for Vite's server that streams the files of one folder with their type and size.
 */
import { createReadStream, existsSync, statSync } from "node:fs";
import { extname, join, normalize, sep } from "node:path";
import type { Connect } from "vite";

const contentTypes: Record<string, string> = {
  ".css": "text/css",
  ".html": "text/html",
  ".js": "text/javascript",
  ".json": "application/json",
  ".png": "image/png",
  ".svg": "image/svg+xml",
  ".wasm": "application/wasm",
};

/** Serves the files of a folder. Requests for other files are passed on. */
export function plainFiles(folder: string): Connect.NextHandleFunction {
  return (request, response, next) => {
    const path = decodeURIComponent((request.url ?? "/").split("?")[0]);
    const file = normalize(join(folder, path));
    // The separator keeps a neighbour such as "/data-old" from passing as part of "/data". The
    // folder must therefore be given in normalized form, without a separator at its end.
    if (!file.startsWith(folder + sep) || !existsSync(file) || !statSync(file).isFile()) {
      return next();
    }
    const type = contentTypes[extname(file)] ?? "application/octet-stream";
    response.setHeader("Content-Type", type);
    response.setHeader("Content-Length", statSync(file).size);
    createReadStream(file).pipe(response);
  };
}
