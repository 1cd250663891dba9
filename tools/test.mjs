import { build } from "./build.mjs";
import { installChromium, installPackages, tool } from "./install.mjs";

installPackages();
installChromium();
build();
tool("typescript/bin/tsc", "--noEmit");
tool("eslint/bin/eslint.js", ".", "--max-warnings", "0");
tool("prettier/bin/prettier.cjs", "--check", "--log-level", "warn", ".");
tool("vitest/vitest.mjs", "run");
