import { defineConfig } from "vitest/config";
import { libraryBuild } from "./tools/librarybuild.js";

/** Long enough for slow and busy machines. */
const testTimeout = 300_000;
const limits = {
  testTimeout,
  hookTimeout: testTimeout,
  // Says what never came before the test's own time is over.
  expect: { poll: { timeout: 0.8 * testTimeout } },
};

/** "unit" runs beside the sources in Node; "pages" drives a real Chromium. */
export default defineConfig({
  test: {
    projects: [
      {
        plugins: [libraryBuild()],
        test: {
          ...limits,
          name: "unit",
          environment: "node",
          include: ["src/**/*.test.ts", "tools/**/*.test.ts", "dovozavadi/test/**/*.test.ts"],
          globalSetup: ["test/processinglibrary.ts"],
        },
      },
      {
        plugins: [libraryBuild()],
        test: {
          ...limits,
          name: "pages",
          environment: "node",
          include: ["test/**/*.test.ts"],
          globalSetup: ["test/processinglibrary.ts", "test/server.ts"],
        },
      },
    ],
  },
});
