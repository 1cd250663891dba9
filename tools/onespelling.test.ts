/*
 * Tests the rule oneSpelling without running ESLint. Each case parses short texts as the files of
 * a program, runs the rule on the first and compares the names that it reports with the expected
 * ones.
 */
import type { Rule } from "eslint";
import ts from "typescript";
import { expect, test } from "vitest";
import { oneSpelling } from "./onespelling.mjs";

/** What the rule says of the first of these files. */
function complaintsAbout(...texts: string[]): unknown[] {
  const files = texts.map((text, i) => {
    // The last argument sets the parent of each node, which createSourceFile otherwise leaves out.
    return ts.createSourceFile(`${i}.ts`, text, ts.ScriptTarget.Latest, true);
  });
  const complaints: unknown[] = [];
  // Only these parts of ESLint's context are imitated. The string "first" stands for the syntax
  // tree and leads to the first file.
  const context = {
    sourceCode: {
      parserServices: {
        program: { getSourceFiles: () => files },
        esTreeNodeToTSNodeMap: new Map([["first", files[0]]]),
      },
      // Gives the word at the index in place of a location, so that complaints are readable names.
      getLocFromIndex: (index: number) => texts[0].slice(index).match(/\w+/)![0],
    },
    report: ({ loc }: { loc: unknown }) => complaints.push(loc),
  };
  const { Program } = oneSpelling.create(context as unknown as Rule.RuleContext);
  Program!("first" as never);
  return complaints;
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
  expect(complaintsAbout(first, second)).toEqual(expected);
});
