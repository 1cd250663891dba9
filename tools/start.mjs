import { build } from "./build.mjs";
import { tool } from "./install.mjs";

build();
tool("vite/bin/vite.js", "preview", "--outDir", "../../build/web");
