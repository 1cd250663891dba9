/*
 * Builds everything first, then runs Vitest once with the benchmarks' configuration.
 */
import { build } from "./build.mjs";
import { tool } from "./install.mjs";

build();
tool("vitest/vitest.mjs", "run", "--config", "bench/vitest.config.ts");
