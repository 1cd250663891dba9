import { defineConfig } from "vitest/config";

/** Benchmarks run one at a time, so that they don't slow each other down. */
export default defineConfig({
  test: {
    root: import.meta.dirname,
    environment: "node",
    include: ["**/*.bench.ts"],
    globalSetup: ["../test/server.ts"],
    fileParallelism: false,
    disableConsoleIntercept: true,
    testTimeout: 600_000,
  },
});
