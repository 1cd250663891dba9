import { createServer } from "vite";
import type { TestProject } from "vitest/node";

declare module "vitest" {
  interface ProvidedContext {
    pagesUrl: string;
  }
}

/** Serves the pages for the time of the test run. */
export async function setup(project: TestProject): Promise<() => Promise<void>> {
  const server = await createServer({
    configFile: `${import.meta.dirname}/../vite.config.ts`,
    logLevel: "error",
    server: { port: 0, hmr: false, watch: null },
    // Finds the packages before the first page: one found later would make that page load again.
    optimizeDeps: { entries: ["../**/*.ts", "!../**/*.{test,bench}.ts"] },
  });
  await server.listen();
  project.provide("pagesUrl", server.resolvedUrls!.local[0]);
  return () => server.close();
}
