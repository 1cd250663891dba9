import { build } from "./build.mjs";
import { tool } from "./install.mjs";

build();
// Without this option, Vite refuses to serve the same folder twice. So it takes the next free port.
tool("vite/bin/vite.js", "preview", "--outDir", "../../build/web", "--bypass-lock");
