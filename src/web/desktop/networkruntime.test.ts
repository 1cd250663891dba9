import { expect, test, vi } from "vitest";
import { networkLoader } from "./networkruntime.js";

const [plain, cpu, gpu] = ["", "-node", "-node-gpu"].map((end) => `@tensorflow/tfjs${end}`);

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
  const nn = present.length > 0 ? { wanted: plain } : null;
  expect(networkLoader(load)(mode)).toEqual({ nn, name });
  const logged = log.mock.calls.map(([line]) => String(line));
  expect(logged).toEqual(lines.map((start) => expect.stringMatching(`^${start}`)));
  log.mockRestore();
});
