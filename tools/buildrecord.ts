/*
 * Records when and from which commit a bundle was built, and hands that record to Vite. One JSON
 * text goes two ways: into the code in place of BUILD_RECORD, and to /qivdate.json, which the
 * development server answers and a build emits as a file.
 */
import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Plugin } from "vite";
import type { BuildRecord } from "../src/wasm/qivdate.js";

const root = join(import.meta.dirname, "..");

function sourceRevision(): string {
  try {
    return execFileSync("git", ["rev-parse", "HEAD"], {
      cwd: root,
      encoding: "utf8",
      stdio: ["ignore", "pipe", "ignore"],
    }).trim();
  } catch {
    // The sources may lack their history.
    return "0".repeat(40);
  }
}

function makeRecord(): BuildRecord {
  // One reading of the clock serves all the fields, so date, time and absolutetime can't straddle
  // a second.
  const now = new Date();
  const twoDigits = (numbers: number[]) => numbers.map((n) => String(n).padStart(2, "0"));
  return {
    date: twoDigits([now.getFullYear(), now.getMonth() + 1, now.getDate()]).join("/"),
    time: twoDigits([now.getHours(), now.getMinutes(), now.getSeconds()]).join(":"),
    absolutetime: now.getTime(),
    hash: sourceRevision(),
    version: JSON.parse(readFileSync(join(root, "package.json"), "utf8")).version,
  };
}

/**
 * Writes the record of this build into the bundles, and beside the pages for copies that are
 * already running.
 */
export function buildRecord(): Plugin {
  // Made once per call, so that the bundled record and the fetched one are the same.
  const record = JSON.stringify(makeRecord());
  return {
    name: "build-record",
    // Vite inserts this text as source code, where JSON reads as an object literal.
    config: () => ({ define: { BUILD_RECORD: record } }),
    configureServer(server) {
      server.middlewares.use("/qivdate.json", (_request, response) => {
        response.setHeader("Content-Type", "application/json");
        response.end(record);
      });
    },
    generateBundle() {
      this.emitFile({ type: "asset", fileName: "qivdate.json", source: record });
    },
  };
}
