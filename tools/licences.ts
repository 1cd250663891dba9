import { appendFileSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { Plugin } from "vite";
import { licencesFile } from "../src/core/buildsettings.js";

const root = join(import.meta.dirname, "..");

/**
 * Licences that the build tool doesn't find: of software that isn't imported as a package, or whose
 * package has no separate licence file.
 */
const otherNotices = [
  // The compiled processing library contains parts of its compiler's library.
  "node_modules/assemblyscript/LICENSE",
  "node_modules/assemblyscript/NOTICE",
  "node_modules/bootstrap-icons/LICENSE",
  "node_modules/seedrandom/README.md",
  "src/images/LICENCES.md",
];

/** The licence in a text: its last part if that has a heading for it, otherwise the whole text. */
function noticeIn(text: string): string {
  return text.slice(Math.max(text.search(/^LICENSE \(/m), 0)).trim();
}

/** Writes all notices that licences require into a file of the build. */
export function licences(): Plugin {
  return {
    name: "licences",
    config: () => ({ build: { license: { fileName: licencesFile } } }),
    writeBundle({ dir }) {
      for (const name of otherNotices) {
        const notice = noticeIn(readFileSync(join(root, name), "utf8"));
        const title = name.slice(name.indexOf("/") + 1);
        appendFileSync(join(dir!, licencesFile), `\n## ${title}\n\n${notice}\n`);
      }
    },
  };
}
