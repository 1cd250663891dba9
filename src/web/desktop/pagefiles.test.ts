/*
 * Checks PageFiles against a real temporary folder: a page inside the application's folder is
 * served with its type and policy, and other addresses give 404.
 */
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { afterAll, expect, test } from "vitest";
import { PageFiles } from "./pagefiles.js";

const folder = fs.mkdtempSync(path.join(os.tmpdir(), "desktop-"));
afterAll(() => fs.rmSync(folder, { recursive: true }));

test("windows load what lies in the program's folder, under its policy, and nothing else", async () => {
  // The space, the # and the letter outside ASCII have a special meaning or need escaping in
  // addresses.
  const application = path.join(folder, "my app #1 ä");
  fs.mkdirSync(application);
  fs.writeFileSync(path.join(application, "viewer.html"), "page");
  // Lies right beside the application's folder, so one step up would reach it.
  fs.writeFileSync(path.join(folder, "secret.html"), "secret");
  const pages = new PageFiles("qivara://pages", application);
  const address = pages.addressOf("viewer.html");
  const answer = await pages.answer(`${address}?image=a.nii`);
  expect(await answer.text()).toBe("page");
  expect(answer.headers.get("content-type")).toMatch("text/html");
  expect(answer.headers.get("content-security-policy")).toMatch(
    "script-src 'self' 'wasm-unsafe-eval';",
  );

  // Steps upwards with escaped dots, slash and backslash, then the bare folder, then a file that
  // doesn't exist.
  const others = ["%2e%2e/secret.html", "..%2fsecret.html", "%5c..%5csecret.html", "", "gone.js"];
  for (const other of others) {
    const { status } = await pages.answer(address.replace("viewer.html", other));
    expect([other, status]).toEqual([other, 404]);
  }
  // This host merely begins with the right name.
  expect((await pages.answer("qivara://pagesx/etc/passwd")).status).toBe(404);
});
