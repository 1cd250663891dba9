import type { Rule } from "eslint";
import ts from "typescript";
import { expect, test } from "vitest";
import { oneSpelling } from "./onespelling.mjs";
import { unusedNames } from "./unusednames.mjs";

/** The names in the first of these files of which a rule complains. */
function complaints(rule: Rule.RuleModule, ...texts: string[]): unknown[] {
  const files = texts.map((text, i) => {
    return ts.createSourceFile(`${i}.ts`, text, ts.ScriptTarget.Latest, true);
  });
  const places: unknown[] = [];
  const context = {
    sourceCode: {
      parserServices: {
        program: { getSourceFiles: () => files },
        esTreeNodeToTSNodeMap: new Map([["first", files[0]]]),
      },
      getLocFromIndex: (index: number) => texts[0].slice(index).match(/\w+/)![0],
    },
    report: ({ loc }: { loc: unknown }) => places.push(loc),
  };
  const { Program } = rule.create(context as unknown as Rule.RuleContext);
  Program!("first" as never);
  return places;
}

test.each<[string, string, string[]]>([
  ["const isshown = 1;", "class View { isShown() {} }", ["isshown"]],
  ["function show({ isshown }) {}", "interface IsShown {}", ["isshown"]],
  ["const mniPoint = 1;", "class MNIPoint {}", []],
  // Uses, exports and keys for others follow the names that they stand for.
  ["view.isshown; export { a as isshown }; f({ isshown: 1 });", "const isShown = 1;", []],
  // Both have to stay.
  ["class Viewer { getimage() {} }", "class Controller { getImage() {} }", []],
])("in %j, beside %j, these are written in two ways: %j", (first, second, expected) => {
  expect(complaints(oneSpelling, first, second)).toEqual(expected);
});

test.each<[string, string, string[]]>([
  [
    "export function load() {} export const size = 1;",
    "export { load } from './0';",
    ["load", "size"],
  ],
  ["export function load() {} export const size = 1;", "import { load } from './0'; a.size;", []],
  ["class View { show() {} hide() {} private paint() {} }", "view.show();", ["hide"]],
  ["class View { constructor(public width: number, height: number) {} }", "", ["width"]],
  ["class View extends Part { override show() {} connectedCallback() {} }", "", []],
  ["/** @public */ class View { show() {} } class Other {\n/** @public */ hide() {} }", "", []],
])("in %j, beside %j, nobody uses %j", (first, second, expected) => {
  expect(complaints(unusedNames, first, second)).toEqual(expected);
});
