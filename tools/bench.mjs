import { build } from "./build.mjs";
import { tool } from "./install.mjs";

build();
tool("vitest/vitest.mjs", "bench", "--run");
