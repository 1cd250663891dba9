/*
 * Checks that only a top document under the pages' own address gets the bridge.
 */
import { expect, test } from "vitest";
import { mayHaveBridge } from "./pagebridge.js";

test.each([
  ["qivara://pages/app/viewer.html", false, true],
  ["qivara://pages/app/viewer.html", true, false],
  ["qivara://pages.example.org/app/viewer.html", false, false],
  ["https://example.org/qivara://pages/", false, false],
  ["file:///app/viewer.html", false, false],
])("a document from %s, in a frame: %s", (href, isFrame, isAllowed) => {
  const page = { location: { href } } as Window;
  // Object.assign returns page itself, so without a frame top and page are the same object, as in
  // a real top window.
  const document = Object.assign(page, { top: isFrame ? ({} as Window) : page });
  expect(mayHaveBridge(document, "qivara://pages")).toBe(isAllowed);
});
