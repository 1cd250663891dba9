import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import {
  addFilterDirectories,
  validateDirectories,
  validateFilename,
} from "./qiv_filesystemutils.js";

let folder: string;
const at = (name: string) => `${folder}/${name}`;

beforeAll(() => {
  vi.spyOn(console, "log").mockImplementation(() => {});
  folder = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), "checks-")));
  for (const name of ["user/data", "user2"]) fs.mkdirSync(at(name), { recursive: true });
  fs.writeFileSync(at("user/file"), "");
  fs.symlinkSync("../user2", at("user/link"));
  fs.symlinkSync("../user2/nothing", at("user/nowhere"));
});
afterAll(() => fs.rmSync(folder, { recursive: true }));

function accepted(names: string[]): string[] {
  return names.filter((name) => validateFilename(name && at(name)));
}

test("names are checked for links, and for the allowed folders once there are some", () => {
  const names = [
    "user/file",
    "user/data/new",
    "user/link",
    "user/nowhere",
    "user2/x",
    "user/../user2/x",
    "user/data/../../user2/x",
    "user/link/x",
    "user/missing/x",
    "",
  ];
  expect(accepted(names)).toEqual(names.slice(0, 7));
  expect(validateFilename(`${at("user/a")}&&${at("user2/b")}`)).toBe(true);

  addFilterDirectories([at("user")]);
  expect(accepted(names)).toEqual(names.slice(0, 2));
  expect(validateFilename(`${at("user/a")}&&${at("user/b")}`)).toBe(true);
  expect(validateFilename(`${at("user/a")}&&${at("user2/b")}`)).toBe(false);
  expect(validateFilename(`${at("user/a")}&&${at("user/b")}&&${at("user2/c")}`)).toBe(false);
});

test("only real folders away from the root may become allowed ones", () => {
  const folders = ["/", "/usr", "/tmp", at("user/"), at("user/file"), at("user/link/"), at("none")];
  expect(validateDirectories(folders)).toEqual(["/tmp", at("user")]);
});
