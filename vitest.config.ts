import { defineConfig } from "vitest/config";

/** Long enough for slow and busy machines. */
const testTimeout = 300_000;

/** "unit" runs beside the sources in Node; "pages" drives a real Chromium. */
export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: "unit",
          environment: "node",
          include: ["src/**/*.test.ts", "tools/**/*.test.ts", "dovozavadi/test/**/*.test.ts"],
          globalSetup: ["test/processinglibrary.ts"],
          testTimeout: 60_000,
          // Who edits the processing library while tests run makes them compile it once more.
          hookTimeout: 120_000,
        },
      },
      {
        test: {
          name: "pages",
          environment: "node",
          include: ["test/**/*.test.ts"],
          globalSetup: ["test/processinglibrary.ts", "test/server.ts"],
          // Pages that draw without a graphics card take several cores each.
          maxWorkers: 4,
          sequence: { groupOrder: 1 },
          testTimeout,
          hookTimeout: testTimeout,
          expect: { poll: { timeout: 0.8 * testTimeout } },
        },
      },
    ],
  },
});
