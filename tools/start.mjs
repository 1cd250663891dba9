import { build } from "./build.mjs";
import { tool } from "./install.mjs";

build();
// Vite would refuse to serve the same folder twice; so the next free port does.
tool("vite/bin/vite.js", "preview", "--outDir", "../../build/web", "--bypass-lock");
