import { expect, test } from "vitest";
import { contentPolicy, webPolicy } from "./contentpolicy.js";

test("only the scripts of drives with a key may run beside our own", () => {
  expect(webPolicy({ DropboxAppKey: "", GoogleDriveClientID: "x" })).toEqual(contentPolicy);
  const policy = webPolicy({ DropboxAppKey: "key" });
  expect(policy).toContain("script-src 'self' 'wasm-unsafe-eval' https://www.dropbox.com");
  expect(policy.join()).not.toContain("google");
});
