/*
 * Checks which runtime networkLoader picks and what it logs, using a false loader, and checks
 * packageLoader with real packages in a temporary folder.
 */
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { expect, test, vi } from "vitest";
import { networkLoader, packageLoader } from "./networkruntime.js";

const [plain, cpu, gpu] = ["", "-node", "-node-gpu"].map((end) => `@tensorflow/tfjs${end}`);

// Columns are the mode, the packages present, the expected name, and the beginnings of the logged
// lines. With mode 2 and no gpu package, the loader falls back to the cpu one and logs both steps.
test.each([
  [2, [plain, cpu, gpu], "desktop gpu", []],
  [2, [plain, cpu], "desktop cpu", ["Failed to load gpu", "Loaded the cpu"]],
  [2, [plain], "desktop browser", ["Failed to load gpu", "Failed to load cpu", "----"]],
  [1, [plain, cpu, gpu], "desktop cpu", ["Loaded the cpu"]],
  [0, [plain, cpu, gpu], "desktop browser", []],
  [2, [], "", ["----"]],
] as const)("mode %d with %o beside the program is called %s", (mode, present, name, lines) => {
  const log = vi.spyOn(console, "log").mockImplementation(() => {});
  const load = (wanted: string) => {
    if ((present as readonly string[]).includes(wanted)) return { wanted };
    throw new Error("Cannot find module");
  };
  // The result is the plain package even if a native one loads, because native ones only add
  // themselves to it.
  const nn = present.length > 0 ? { wanted: plain } : null;
  expect(networkLoader(load)(mode)).toEqual({ nn, name });
  const logged = log.mock.calls.map(([line]) => String(line));
  // Comparing whole arrays also fixes the number and order of lines.
  expect(logged).toEqual(lines.map((start) => expect.stringMatching(`^${start}`)));
  log.mockRestore();
});

test("packages come from their own folder, and not from those above", () => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), "packages-"));
  const addPackage = (place: string, name: string) => {
    fs.mkdirSync(path.join(folder, place, name), { recursive: true });
    fs.writeFileSync(path.join(folder, place, name, "index.js"), `module.exports = "${name}"`);
  };
  addPackage("program/node_modules", "@a/own");
  // This lies one level above the program, where Node's usual search from program/node_modules
  // would find it.
  addPackage("node_modules", "strange");
  const load = packageLoader(path.join(folder, "program/node_modules"));
  expect(load("@a/own")).toBe("@a/own");
  expect(() => load("strange")).toThrow("Cannot find module");
  fs.rmSync(folder, { recursive: true });
});
