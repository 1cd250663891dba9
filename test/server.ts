import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { build, createServer, type Plugin } from "vite";
import type { TestProject } from "vitest/node";
import { plainFiles } from "../tools/plainfiles.js";

declare module "vitest" {
  interface ProvidedContext {
    pagesUrl: string;
    /** Where the pages lie, built as people get them. */
    pagesFolder: string;
    /** How long a page is waited for, in milliseconds. */
    patience: number;
  }
}

const configFile = join(import.meta.dirname, "../vite.config.ts");

async function buildPages(folder: string): Promise<void> {
  const { NODE_ENV } = process.env;
  // The test runner's own setting would make a build for developers.
  process.env.NODE_ENV = "production";
  try {
    await build({ configFile, logLevel: "error", build: { outDir: folder } });
  } finally {
    process.env.NODE_ENV = NODE_ENV;
  }
}

/** Puts the built pages before their sources, which remain under "/sources/". */
function builtPages(folder: string): Plugin {
  const answer = plainFiles(folder);
  const prefix = /^\/sources(?=\/)/;
  return {
    name: "built-pages",
    enforce: "pre",
    configureServer({ middlewares }) {
      middlewares.use((request, response, next) => {
        // As servers name a page that leave out endings.
        request.url = request.url!.replace(/^(\/\w+)(?=\?|$)/, "$1.html");
        if (!prefix.test(request.url)) return answer(request, response, next);
        request.url = request.originalUrl = request.url!.replace(prefix, "");
        next();
      });
    },
  };
}

/** Serves the pages, and the modules that tests import, for the time of the test run. */
export async function setup(project: TestProject): Promise<() => Promise<void>> {
  const folder = mkdtempSync(join(tmpdir(), "pages-"));
  await buildPages(folder);
  project.onTestsRerun(() => buildPages(folder));
  const server = await createServer({
    configFile,
    logLevel: "error",
    plugins: [builtPages(folder)],
    server: { port: 0, hmr: false, watch: null },
    // Finds the packages before the first page: one found later would make that page load again.
    optimizeDeps: { entries: ["../**/*.ts", "!../**/*.{test,bench}.ts"] },
  });
  await server.listen();
  project.provide("pagesUrl", server.resolvedUrls!.local[0]);
  project.provide("pagesFolder", folder);
  // A slower machine only takes longer. Whatever never comes is named before the test's own end.
  project.provide("patience", 0.8 * project.config.testTimeout);
  return async () => {
    await server.close();
    rmSync(folder, { recursive: true });
  };
}
