import type { RuntimeModules } from "./types.js";

const wildcard = /[*?[]/;

function expressionFor(component: string): RegExp {
  const source = component.replace(
    /\[(!?)([^\]]+)\]|[*?\\^$.|+(){}[\]]/g,
    (found, not: string, characters?: string) => {
      if (characters) return `[${not && "^"}${characters.replace(/[\\^]/g, "\\$&")}]`;
      if (found === "*") return ".*";
      return found === "?" ? "." : `\\${found}`;
    },
  );
  // As in a shell, `*` doesn't match hidden files.
  return new RegExp(`^${component.startsWith(".") ? "" : "(?!\\.)"}${source}$`, "s");
}

/** Existing names that match a pattern in which `*`, `?` and `[...]` stand for parts of a name. */
export async function matchingNames(
  { fs, path }: Pick<RuntimeModules, "fs" | "path">,
  pattern: string,
): Promise<string[]> {
  const steps = path.sep === "\\" ? /([^\\/]*)([\\/]*)/g : /([^/]*)(\/*)/g;
  let found = [""];
  for (const [step, name, separator] of pattern.matchAll(steps)) {
    if (!wildcard.test(name)) {
      found = found.map((folder) => folder + step);
      continue;
    }
    const expression = expressionFor(name);
    const inside = found.map(async (folder) => {
      const names = await fs.promises.readdir(folder || ".").catch(() => []);
      return names.filter((n) => expression.test(n)).map((n) => folder + n + separator);
    });
    found = (await Promise.all(inside)).flat();
  }
  return found.filter((name) => fs.existsSync(name)).sort();
}

/** A pattern that matches this name and no other. */
export function escapeWildcards(name: string): string {
  return name.replace(/[*?[]/g, "[$&]");
}
