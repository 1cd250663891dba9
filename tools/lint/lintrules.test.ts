import type { Rule } from "eslint";
import ts from "typescript";
import { expect, test } from "vitest";
import { oneSpelling } from "./onespelling.mjs";
import { unusedNames } from "./unusednames.mjs";

/** The names in the text `first` that a rule reports, in a program with a second file. */
function complaints(
  rule: Rule.RuleModule,
  first: string,
  second: string,
  secondName = "src/second.ts",
): unknown[] {
  // The files are only parsed, so the samples may use undeclared names such as `view` or `a`.
  const files = Object.entries({ "src/first.ts": first, [secondName]: second }).map(
    ([name, text]) => ts.createSourceFile(name, text, ts.ScriptTarget.Latest, true),
  );
  const places: unknown[] = [];
  // This object is also new for each call. The rules remember their findings by program, so one
  // case can't see the names of another.
  const context = {
    sourceCode: {
      parserServices: {
        program: { getSourceFiles: () => files },
        esTreeNodeToTSNodeMap: new Map([["first", files[0]]]),
      },
      // Gives the word at the reported index instead of a line and column, so that the tests can
      // compare names.
      getLocFromIndex: (index: number) => first.slice(index).match(/\w+/)![0],
    },
    report: ({ loc }: { loc: unknown }) => places.push(loc),
  };
  const { Program } = rule.create(context as unknown as Rule.RuleContext);
  // The string takes the place of ESLint's syntax tree; the rule merely looks it up in the map
  // above to get the parsed file.
  Program!("first" as never);
  return places;
}

test.each<[string, string, string[]]>([
  ["const isshown = 1;", "class View { isShown() {} }", ["isshown"]],
  ["function show({ isshown }) {}", "interface IsShown {}", ["isshown"]],
  ["const mniPoint = 1;", "class MNIPoint {}", []],
  // Uses, exports and keys of other objects can't choose their own spelling.
  ["view.isshown; export { a as isshown }; f({ isshown: 1 });", "const isShown = 1;", []],
  // This name is on the list of fixed names.
  ["class Viewer { getimage() {} }", "class Controller { getImage() {} }", []],
])("in %j, beside %j, these are written in two ways: %j", (first, second, expected) => {
  expect(complaints(oneSpelling, first, second)).toEqual(expected);
});

// Passing `load` on with an export doesn't count as use, but importing it does.
test.each<[string, string, string[]]>([
  [
    "export function load() {} export const size = 1;",
    "export { load } from './first';",
    ["load", "size"],
  ],
  [
    "export function load() {} export const size = 1;",
    "import { load } from './first'; a.size;",
    [],
  ],
  ["class View { show() {} hide() {} private paint() {} }", "view.show();", ["hide"]],
  ["class View { constructor(public width: number, height: number) {} }", "", ["width"]],
  ["class View extends Part { override show() {} connectedCallback() {} }", "", []],
  ["/** @public */ class View { show() {} } class Other {\n/** @public */ hide() {} }", "", []],
  ["/** @public */ export function load(): void; export function load(name?: string) {}", "", []],
])("in %j, beside %j, nobody uses %j", (first, second, expected) => {
  expect(complaints(unusedNames, first, second)).toEqual(expected);
});

test.each(["src/second.test.ts", "test/second.ts", "tools/second.ts", "dovozavadi/test/second.ts"])(
  "what only %s uses is of no use to the program",
  (user) => {
    // The same `a.size` in src/second.ts counts as use above, so here the path alone decides.
    expect(complaints(unusedNames, "export const size = 1;", "a.size;", user)).toEqual(["size"]);
  },
);
