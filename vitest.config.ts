import { defineConfig } from "vitest/config";

/** "unit" runs beside the sources in Node; "pages" drives a real Chromium. */
export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: "unit",
          environment: "node",
          include: ["src/**/*.test.ts", "dovozavadi/test/**/*.test.ts"],
          testTimeout: 30_000,
          // The first test that needs the processing library compiles it.
          hookTimeout: 120_000,
        },
      },
      {
        test: {
          name: "pages",
          environment: "node",
          include: ["test/**/*.test.ts"],
          globalSetup: ["test/server.ts"],
          testTimeout: 60_000,
          hookTimeout: 60_000,
        },
      },
    ],
  },
});
