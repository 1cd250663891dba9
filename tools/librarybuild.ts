import { join, resolve } from "node:path";
import { normalizePath, type Plugin } from "vite";

const { DOVOZAVADI_BUILD: otherFolder } = process.env;

/** Where the compiled processing library lies; whoever works on it may name a folder of their own. */
export const libraryFolder = resolve(otherFolder ?? join(import.meta.dirname, "../build/wasm"));

/** Leads sources that use the library to that folder. */
export function libraryBuild(): Plugin {
  return {
    name: "library-build",
    enforce: "pre",
    transform(code) {
      if (!otherFolder || !code.includes("../../build/wasm/")) return null;
      return code.replaceAll("../../build/wasm/", `${normalizePath(libraryFolder)}/`);
    },
  };
}
