import { cpSync, existsSync, readdirSync } from "node:fs";
import { join, resolve } from "node:path";
import { defineConfig, type Connect, type Plugin } from "vite";
import cloudkeys from "./internal/cloudkeys.json" with { type: "json" };
import { webPolicy } from "./src/web/contentpolicy.js";
import { buildRecord } from "./tools/buildrecord.js";
import { libraryBuild, libraryFolder } from "./tools/librarybuild.js";
import { licences } from "./tools/licences.js";
import { offlineCopy } from "./tools/offlinecopy.js";
import { plainFiles } from "./tools/plainfiles.js";

const here = import.meta.dirname;
const pages = join(here, "src/web");

/** Folders that stand beside the pages without being bundled: page folder to source folder. */
const besidePages = { images: join(here, "src/images"), wasm: libraryFolder };

/** The data of the check and example pages, which is no part of a build. */
const testData = Object.fromEntries(
  ["testdata", "webtestdata", "examplemodel"].map((name) => {
    return [`test/${name}`, join(here, "test", name)];
  }),
);

/** Serves folders by the names that they have beside the pages. */
function serveFolders(middlewares: Connect.Server, folders: Record<string, string>): void {
  for (const [name, folder] of Object.entries(folders)) {
    middlewares.use(`/${name}`, plainFiles(folder));
  }
}

/** The folders beside the pages are served while developing, and copied into a build. */
function foldersBesidePages(): Plugin {
  return {
    name: "folders-beside-pages",
    configureServer: ({ middlewares }) => {
      serveFolders(middlewares, { ...besidePages, ...testData });
    },
    configurePreviewServer: ({ middlewares }) => serveFolders(middlewares, testData),
    writeBundle(options) {
      for (const [name, folder] of Object.entries(besidePages)) {
        if (existsSync(folder)) cpSync(folder, join(options.dir!, name), { recursive: true });
      }
    },
  };
}

/** While developing, styles come as elements of the page, which carry this mark. */
const styleMark = "development";

/** Says in each page what it may load and run, so that it is as safe from every server. */
function policyInPages(): Plugin {
  return {
    name: "policy-in-pages",
    config: (_config, { command }) =>
      command === "serve" ? { html: { cspNonce: styleMark } } : {},
    transformIndexHtml: (_page, { server }) => {
      const content = webPolicy(cloudkeys).join("; ");
      const marked = content.replace("style-src", `style-src 'nonce-${styleMark}'`);
      const attrs = {
        "http-equiv": "Content-Security-Policy",
        content: server ? marked : content,
      };
      return [{ tag: "meta", attrs, injectTo: "head-prepend" }];
    },
  };
}

export default defineConfig({
  root: pages,
  base: "./",
  // A missing file is missing, and not the first page once more.
  appType: "mpa",
  cacheDir: join(here, "node_modules/.vite"),
  plugins: [
    foldersBesidePages(),
    policyInPages(),
    buildRecord(),
    libraryBuild(),
    licences(),
    offlineCopy(),
  ],
  server: { host: "127.0.0.1", fs: { allow: [here] } },
  preview: { host: "127.0.0.1" },
  worker: {
    format: "es",
    plugins: () => [libraryBuild()],
    rolldownOptions: { output: { keepNames: true } },
  },
  build: {
    outDir: resolve(here, "build/web"),
    emptyOutDir: true,
    target: "es2023",
    chunkSizeWarningLimit: 4096,
    rolldownOptions: {
      input: readdirSync(pages)
        .filter((name) => name.endsWith(".html"))
        .map((name) => join(pages, name)),
      // Class names appear in messages and in saved records.
      output: { keepNames: true },
    },
  },
});
