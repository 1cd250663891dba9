import { defineConfig } from "vitest/config";

/** One benchmark at a time, so that none slows another down. */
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
