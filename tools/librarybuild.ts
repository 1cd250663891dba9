import { join, resolve } from "node:path";
import { normalizePath, type Plugin } from "vite";

const { DOVOZAVADI_BUILD: otherFolder } = process.env;

/**
 * The folder of the compiled processing library. DOVOZAVADI_BUILD can name another one while you
 * work on the library.
 */
export const libraryFolder = resolve(otherFolder ?? join(import.meta.dirname, "../build/wasm"));

/** Lets sources find the library in that folder. */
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
