/*
 * Checks how words of a command line become a start page, a tool name and files, and which Node
 * versions are refused.
 */
import { expect, test } from "vitest";
import { complaintAboutRuntime, readCommandLine } from "./commandline.js";

// In the "electron" row --inspect goes first, then the folder "build", then --no-sandbox, which
// leaves "editor" as the page. "-b.nii" stays a file because switches are removed only before the
// first other word.
test.each([
  [["qivara"], false, ["", "index", []]],
  [["qivara", "viewer"], false, ["viewer.html", "viewer", []]],
  [
    ["qivara", "viewer.html", "a.nii", "-b.nii"],
    false,
    ["viewer.html", "index", ["a.nii", "-b.nii"]],
  ],
  [["qivara", "scan.nii.gz"], false, ["scan.nii.gz.html", "scan.nii.gz", []]],
  [
    ["electron", "--inspect", "build", "--no-sandbox", "editor", "a.nii"],
    true,
    ["editor.html", "editor", ["a.nii"]],
  ],
  [["electron", "build"], true, ["", "index", []]],
])("%o", (words, isDevelopment, [startpage, toolname, files]) => {
  expect(readCommandLine(words, isDevelopment)).toEqual({ startpage, toolname, files });
});

test.each([
  ["8.8.1", "older than 8.9 (actual version=8.8.1)."],
  ["9.11.2", "that is 9.x (actual version=9.11.2)"],
])("version %s of the runtime is refused", (version, reason) => {
  expect(complaintAboutRuntime(version)).toEqual(["----", expect.stringContaining(reason)]);
});

test.each(["8.9.0", "10.0.0", "24.1.0"])("version %s of the runtime will do", (version) => {
  expect(complaintAboutRuntime(version)).toEqual([]);
});
