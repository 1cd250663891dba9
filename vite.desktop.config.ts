import { appendFileSync, cpSync } from "node:fs";
import { join } from "node:path";
import { defineConfig } from "vite";
import { licencesFile } from "./src/core/buildsettings.js";

const here = import.meta.dirname;
const sources = join(here, "src/web/desktop");

/** What Electron reads to start the program. */
const description = {
  name: "qivarawebdesktop",
  version: "1.1.1",
  description: "The desktop version of Qivara Web",
  main: "qivdesktop.js",
  // The scripts hold all that they use.
  dependencies: {},
};

/** The desktop program: the pages, with the scripts of the shell and of the bridge beside them. */
export default defineConfig({
  publicDir: false,
  plugins: [
    {
      name: "pages-of-desktop",
      generateBundle() {
        const source = JSON.stringify(description, null, 2);
        this.emitFile({ type: "asset", fileName: "package.json", source });
      },
      writeBundle({ dir }, { [licencesFile]: licences }) {
        cpSync(join(here, "build/web"), dir!, { recursive: true });
        if (licences.type === "asset") appendFileSync(join(dir!, licencesFile), licences.source);
        for (const name of ["testdata", "webtestdata", "examplemodel"])
          cpSync(join(here, "test", name), join(dir!, "test", name), { recursive: true });
        // Programs of others, one for each system, which convert DICOM files.
        const converters = join(here, "internal/dcm2nii_binaries");
        cpSync(converters, join(dir!, "dcm2nii_binaries"), { recursive: true });
      },
    },
  ],
  ssr: { noExternal: true, external: ["electron"] },
  build: {
    ssr: true,
    outDir: join(here, "build/desktop"),
    emptyOutDir: true,
    license: { fileName: licencesFile },
    target: "node22",
    rolldownOptions: {
      input: ["qivdesktop", "qivbridge"].map((name) => join(sources, `${name}.ts`)),
      output: {
        format: "cjs",
        entryFileNames: "[name].js",
        chunkFileNames: "[name].js",
        keepNames: true,
      },
    },
  },
});
