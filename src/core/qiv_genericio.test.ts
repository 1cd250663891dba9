import fs from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import os from "node:os";
import path from "node:path";
import { gunzipSync, gzipSync } from "node:zlib";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from "vitest";
import * as genericio from "./qiv_genericio.js";

const sample = Buffer.from(Uint8Array.from({ length: 3_000_003 }, (_, i) => (i * i) >> 7));
let folder: string;
const at = (...names: string[]) => path.join(folder, ...names);

beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), "io test [1] é-"));
  vi.spyOn(console, "log").mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  genericio.setFileServerObject(null);
  fs.rmSync(folder, { recursive: true });
});

describe("files on the disk", () => {
  test("bytes and texts come back, packed only as bytes under a .gz name", async () => {
    for (const [name, packed] of [
      ["a.nii.gz", true],
      ["a.nii", false],
      ["a.GZ", false],
    ] as const) {
      const message = await genericio.write(at(name), sample, true);
      const stored = fs.readFileSync(at(name));
      expect(message).toBe(`saved in ${at(name)} (file size=${stored.length} ${packed})`);
      expect(sample.equals(packed ? gunzipSync(stored) : stored)).toBe(true);
      const { data, filename } = await genericio.read(at(name), true);
      expect(filename).toBe(at(name));
      expect(sample.equals(data)).toBe(true);
      expect(data.buffer.byteLength).toBe(data.length);
    }
    expect(await genericio.write(at("t.gz"), "Grüße 🧠\n")).toBe(at("t.gz"));
    expect(fs.readFileSync(at("t.gz"), "utf8")).toBe("Grüße 🧠\n");
    expect((await genericio.read(at("t.gz"))).data).toBe("Grüße 🧠\n");
  });

  test("a file is read in pieces, and says how much can still come", async () => {
    const members = Buffer.concat([gzipSync(sample), gzipSync(sample)]);
    fs.writeFileSync(at("two.gz"), members);
    fs.writeFileSync(at("plain"), Buffer.concat([sample, sample]));
    for (const name of ["two.gz", "plain"]) {
      const file = await genericio.open(at(name));
      expect(file.remaining).toBeGreaterThanOrEqual(2 * sample.length);
      expect(sample.subarray(0, 352).equals(await file.read(352))).toBe(true);
      const rest = Buffer.alloc(2 * sample.length);
      expect(await file.readInto(rest)).toBe(2 * sample.length - 352);
      expect(sample.equals(rest.subarray(sample.length - 352, -352))).toBe(true);
      expect(await file.read(10)).toHaveLength(0);
      await file.close();
    }
    const whole = await genericio.read(at("two.gz"), true);
    expect(Buffer.concat([sample, sample]).equals(whole.data)).toBe(true);
    // A header may claim any size; what the file can't hold is not allocated.
    const small = await genericio.open(at("plain"));
    expect(await small.read(2 ** 52)).toHaveLength(2 * sample.length);
    await small.close();
  });

  test("damaged, cut and missing files fail with their reason", async () => {
    const packed = gzipSync(sample);
    const wrongSum = Buffer.from(packed);
    wrongSum[packed.length - 6] ^= 1;
    fs.writeFileSync(at("sum.gz"), wrongSum);
    fs.writeFileSync(at("cut.gz"), packed.subarray(0, 5000));
    fs.writeFileSync(at("empty.gz"), "");
    for (const name of ["sum.gz", "cut.gz", "empty.gz", "missing.gz", "missing"]) {
      await expect(genericio.read(at(name), true), name).rejects.toThrow(
        / failed to read binary data error=./,
      );
    }
    // Damage at the very end is told before the last byte is handed out.
    const file = await genericio.open(at("sum.gz"));
    await expect(file.readInto(new Uint8Array(sample.length))).rejects.toThrow("check");
    await file.close();
    await expect(genericio.read(at("missing"))).rejects.toMatchObject({ code: "ENOENT" });
    await expect(genericio.read("")).rejects.toThrow("no filename/url specified");
    await expect(genericio.write("", "text")).rejects.toThrow("no filename/url specified");
  });

  test("a save that fails leaves the old file and nothing else", async () => {
    fs.writeFileSync(at("a"), "old");
    vi.spyOn(fs.promises, "writeFile").mockRejectedValueOnce(new Error("disk full"));
    await expect(genericio.write(at("a"), sample, true)).rejects.toThrow(
      "failed to save : disk full",
    );
    await expect(genericio.write(at("no", "folder"), "text")).rejects.toThrow(
      `Failed to save in ${at("no", "folder")} ENOENT`,
    );
    expect(fs.readFileSync(at("a"), "utf8")).toBe("old");
    expect(fs.readdirSync(folder)).toEqual(["a"]);
  });

  test("saving keeps links, permissions and devices", async () => {
    fs.writeFileSync(at("a"), "old", { mode: 0o640 });
    fs.chmodSync(at("a"), 0o660);
    fs.symlinkSync("a", at("link"));
    await genericio.write(at("link"), "new");
    expect(fs.readlinkSync(at("link"))).toBe("a");
    expect(fs.readFileSync(at("a"), "utf8")).toBe("new");
    expect(fs.statSync(at("a")).mode & 0o777).toBe(0o660);
    await genericio.write("/dev/null", "new");
    expect(fs.statSync("/dev/null").isCharacterDevice()).toBe(true);
  });
});
