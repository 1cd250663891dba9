import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { build, createServer, type InlineConfig, type Plugin } from "vite";
import type { TestProject } from "vitest/node";
import { buildRecord } from "../tools/buildrecord.js";
import { libraryBuild } from "../tools/librarybuild.js";
import { plainFiles } from "../tools/plainfiles.js";

declare module "vitest" {
  interface ProvidedContext {
    pagesUrl: string;
    /** Folder with the pages, built as users get them. */
    pagesFolder: string;
    /** Milliseconds for which tests wait for something on a page. */
    patience: number;
  }
}

const root = join(import.meta.dirname, "..");
const configFile = join(root, "vite.config.ts");

/** The pages for tests, which show single parts of the program. */
function testPages(): InlineConfig {
  const folder = join(import.meta.dirname, "pages");
  const names = readdirSync(folder).filter((name) => name.endsWith(".html"));
  return {
    configFile: false,
    root,
    publicDir: false,
    plugins: [buildRecord(), libraryBuild()],
    worker: { format: "es", plugins: () => [libraryBuild()] },
    build: {
      target: "es2023",
      chunkSizeWarningLimit: 4096,
      rolldownOptions: {
        input: names.map((name) => join(folder, name)),
        output: { keepNames: true },
      },
    },
  };
}

/** Builds the pages of the program and those of the tests. */
async function buildPages([programFolder, testFolder]: string[]): Promise<void> {
  const { NODE_ENV } = process.env;
  // The test runner's own setting would make a build for developers.
  process.env.NODE_ENV = "production";
  const buildInto = (folder: string, config: InlineConfig) => {
    const place = { outDir: folder, emptyOutDir: true };
    return build({ ...config, logLevel: "error", build: { ...config.build, ...place } });
  };
  try {
    await buildInto(programFolder, { configFile });
    await buildInto(testFolder, testPages());
  } finally {
    process.env.NODE_ENV = NODE_ENV;
  }
}

/** Serves the built pages. Their sources are still there, under "/sources/". */
function builtPages(folders: string[]): Plugin {
  return {
    name: "built-pages",
    enforce: "pre",
    configureServer({ middlewares }) {
      middlewares.use((request, _response, next) => {
        // Some servers leave out the ending of a page's name.
        request.url = request.url!.replace(/^(\/\w+)(?=\?|$)/, "$1.html");
        next();
      });
      for (const folder of folders) middlewares.use(plainFiles(folder));
      middlewares.use((request, _response, next) => {
        request.url = request.originalUrl = request.url!.replace(/^\/sources(?=\/)/, "");
        next();
      });
    },
  };
}

/** Serves the pages, and the modules that tests import, for the time of the test run. */
export async function setup(project: TestProject): Promise<() => Promise<void>> {
  const folder = mkdtempSync(join(tmpdir(), "pages-"));
  const folders = ["program", "tests"].map((name) => join(folder, name));
  await buildPages(folders);
  project.onTestsRerun(() => buildPages(folders));
  const server = await createServer({
    configFile,
    logLevel: "error",
    plugins: [builtPages(folders)],
    server: { port: 0, hmr: false, watch: null },
    // Finds the packages before the first page: one found later would make that page load again.
    optimizeDeps: { entries: ["../**/*.ts", "!../**/*.{test,bench}.ts"] },
  });
  await server.listen();
  project.provide("pagesUrl", server.resolvedUrls!.local[0]);
  project.provide("pagesFolder", folders[0]);
  // Slow machines only take longer. Waits end a little before the test does, so that the failure
  // names what never came.
  project.provide("patience", 0.8 * project.config.testTimeout);
  return async () => {
    await server.close();
    rmSync(folder, { recursive: true });
  };
}
