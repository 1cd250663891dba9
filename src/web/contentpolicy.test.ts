/*
 * Checks how keys and a player's address extend the basic policy.
 */
import { expect, test } from "vitest";
import { contentPolicy, webPolicy } from "./contentpolicy.js";

test("besides the program's own files, only hosts that an installation uses are let in", () => {
  // An empty key counts as none, and an unknown name is ignored. The default player must be empty
  // too.
  expect(webPolicy({ DropboxAppKey: "", GoogleDriveClientID: "x" })).toEqual(contentPolicy);
  const policy = webPolicy({ DropboxAppKey: "key" });
  expect(policy).toContain("script-src 'self' 'wasm-unsafe-eval' https://www.dropbox.com");
  expect(policy.join()).not.toContain("google");
  // Only the player's origin is kept, without path and query.
  expect(webPolicy({}, "https://videos.example/play?id=1")).toEqual([
    ...contentPolicy,
    "frame-src https://videos.example",
  ]);
});
