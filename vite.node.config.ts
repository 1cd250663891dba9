import { cpSync } from "node:fs";
import { join } from "node:path";
import { defineConfig } from "vite";
import { buildRecord } from "./tools/buildrecord.js";
import { libraryBuild, libraryFolder } from "./tools/librarybuild.js";
import { licences } from "./tools/licences.js";

const here = import.meta.dirname;

/** The library for scripts in Node, with what it reads beside it. */
export default defineConfig({
  publicDir: false,
  plugins: [
    buildRecord(),
    libraryBuild(),
    licences(),
    {
      name: "files-beside-library",
      writeBundle({ dir }) {
        cpSync(join(here, "src/images"), join(dir!, "images"), { recursive: true });
        cpSync(join(libraryFolder, "dovozavadi.wasm"), join(dir!, "dovozavadi.wasm"));
        const converters = join(here, "internal/dcm2nii_binaries");
        cpSync(converters, join(dir!, "dcm2nii_binaries"), { recursive: true });
      },
    },
  ],
  ssr: { noExternal: true },
  build: {
    ssr: true,
    outDir: join(here, "build/node"),
    emptyOutDir: true,
    target: "node20",
    rolldownOptions: {
      input: {
        qivaraweb: join(here, "src/export/scriptlibrary.ts"),
        // Its name is known to the library, which starts it on further cores.
        scriptworker: join(here, "src/webworker/scriptworker.ts"),
      },
      output: {
        entryFileNames: "[name].mjs",
        // What only some modules need is loaded with them.
        chunkFileNames: "[name].mjs",
        keepNames: true,
      },
    },
  },
});
