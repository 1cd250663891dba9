import { appendFileSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { Plugin } from "vite";
import { licencesFile } from "../src/core/buildsettings.js";

const root = join(import.meta.dirname, "..");

/**
 * What comes into a build by other ways than the import of a package with a licence in a file of its
 * own.
 */
const otherNotices = [
  // The compiled processing library holds parts of its compiler's library.
  "node_modules/assemblyscript/LICENSE",
  "node_modules/assemblyscript/NOTICE",
  "node_modules/bootstrap-icons/LICENSE",
  "node_modules/seedrandom/README.md",
  "src/images/LICENCES.md",
];

/** The last part of a longer text that has the licence, or all of a text that is one. */
function noticeIn(text: string): string {
  return text.slice(Math.max(text.search(/^LICENSE \(/m), 0)).trim();
}

/** Puts the notices that the licences of others ask for into a file of the build. */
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
