import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { build, type Plugin } from "vite";
import { listFile, type OfflineList } from "../src/web/offline/workertexts.js";

const root = join(import.meta.dirname, "..");
const worker = "qivweb-sw";

/** The files that the lists of applications and icons refer to. */
function namedFiles(folder: string): string[] {
  const read = (name: string) => JSON.parse(readFileSync(join(folder, name), "utf8"));
  const tools = Object.values(read("images/tools.json").tools) as Record<string, string>[];
  const icons = read("manifest.json").icons as { src: string }[];
  return [
    ...tools.flatMap(({ url, picture }) => [`${url}.html`, picture]),
    ...icons.map(({ src }) => src),
  ].filter(Boolean);
}

/**
 * Builds the caching worker, which doesn't belong to any page, and the list of files that it stores
 * for use without a network: the whole build.
 */
export function offlineCopy(): Plugin {
  return {
    name: "offline-copy",
    apply: "build",
    writeBundle: {
      // This runs after the folders beside the pages have been copied.
      order: "post",
      sequential: true,
      async handler({ dir }) {
        const folder = dir!;
        await build({
          configFile: false,
          root,
          publicDir: false,
          logLevel: "error",
          build: {
            outDir: folder,
            emptyOutDir: false,
            lib: {
              entry: join(root, `src/web/offline/${worker}.ts`),
              formats: ["iife"],
              name: "qivwebsw",
              fileName: () => `${worker}.js`,
            },
          },
        });
        const missing = namedFiles(folder).filter((name) => !existsSync(join(folder, name)));
        if (missing.length > 0) this.error(`The build has no ${missing.join(", ")}.`);
        const internal = readdirSync(folder, { recursive: true, encoding: "utf8" })
          .filter((name) => statSync(join(folder, name)).isFile())
          .map((name) => name.replaceAll("\\", "/"))
          .filter((name) => ![`${worker}.js`, listFile].includes(name))
          .sort();
        const list: OfflineList = { internal, external: [] };
        writeFileSync(join(folder, listFile), JSON.stringify(list));
      },
    },
  };
}
