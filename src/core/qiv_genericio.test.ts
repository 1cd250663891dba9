import { createHash } from "node:crypto";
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

describe("files from the web", () => {
  const packed = gzipSync(sample);
  const answers: Record<string, [status: number, body: Buffer | string]> = {
    "/a.nii.gz": [200, packed],
    "/unpacked.nii.gz": [200, sample],
    "/download?id=7": [200, packed],
    "/a.nii.gz?key=s.x": [200, packed],
    "/download?file=%2Fscans%2Fa.nii.gz&key=s.x": [200, packed],
    "/text.json": [200, '{"qivformat":"A","é":1}'],
    "/gone?key=secret": [404, "a page that says so"],
  };
  const server = createServer((request, response) => {
    const [status, body] = answers[request.url!] ?? [200, request.headers.authorization];
    response.writeHead(status).end(body);
  });
  let address: string;
  beforeAll(async () => {
    await new Promise<void>((done) => server.listen(0, "127.0.0.1", done));
    address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  });
  afterAll(() => new Promise((done) => server.close(done)));

  test("are unpacked by their name, unless the server has done so", async () => {
    const reads = {
      packed: genericio.read(`${address}/a.nii.gz`, true),
      signed: genericio.read(`${address}/a.nii.gz?key=s.x`, true),
      named: genericio.read(`${address}/download?file=%2Fscans%2Fa.nii.gz&key=s.x`, true),
      unpacked: genericio.read(`${address}/unpacked.nii.gz`, true),
      renamed: genericio.readbinarydatafromurl(`${address}/download?id=7`, "", "b.nii.gz"),
    };
    for (const [kind, read] of Object.entries(reads)) {
      expect(sample.equals((await read).data), kind).toBe(true);
    }
    expect((await reads.renamed).filename).toBe("b.nii.gz");
    expect((await reads.named).filename).toBe("a.nii.gz");
    expect((await reads.signed).filename).toBe(`${address}/a.nii.gz`);
    expect((await genericio.read(`${address}/download?id=7`, true)).data).toHaveLength(
      packed.length,
    );
    const { data, filename } = await genericio.readJSON(`${address}/text.json`, "A");
    expect([data, filename]).toEqual([{ qivformat: "A", é: 1 }, `${address}/text.json`]);
  });

  test("an error page is no data, and the error keeps secrets", async () => {
    const gone = `${address}/gone`;
    const unreachable = "http://127.0.0.1:1/a";
    const fail = (read: Promise<unknown>, message: string) =>
      expect(read).rejects.toThrow(new Error(message));
    await fail(genericio.read(`${gone}?key=secret`), `failed to read ${gone}`);
    await fail(genericio.read(`${gone}?key=secret`, true), `failed to read ${gone}`);
    await fail(genericio.read(`${unreachable}?key=secret`), `Failed to get url=${unreachable}`);
  });

  test("a user and password in the address go to the server, and nowhere else", async () => {
    const place = `${address}/for-users`;
    const { data, filename } = await genericio.read(place.replace("//", "//zo%C3%AB:p%40s%@"));
    expect(data).toBe(`Basic ${Buffer.from("zoë:p@s%").toString("base64")}`);
    expect(filename).toBe(place);
    const unprotected = await genericio.read(place.replace("//", "//guest@"));
    expect(unprotected.data).toBe(`Basic ${Buffer.from("guest:").toString("base64")}`);
  });

  test("a token travels over https only", async () => {
    const request = vi.fn(async () => new Response("text"));
    vi.stubGlobal("fetch", request);
    await genericio.readtextdatafromurl("https://a.org/b", "secret");
    await genericio.readtextdatafromurl("http://a.org/b", "secret");
    expect(request.mock.calls).toEqual([
      ["https://a.org/b", { headers: { Authorization: "Bearer secret" } }],
      ["http://a.org/b", { headers: undefined }],
    ]);
  });
});

describe("file operations", () => {
  const write = (names: string[]) => {
    for (const name of names) {
      fs.mkdirSync(path.dirname(at(name)), { recursive: true });
      fs.writeFileSync(at(name), name);
    }
  };
  const pair = (source: string, destination: string) => `${at(source)}&&${at(destination)}`;

  test("patterns find names in order, and only names", async () => {
    write(["s/2/pd/x", "s/10/pd/x", "s/b.nii.gz", "s/a.nii", "s/.hidden", "s/a+nii", "s/2/[1]*"]);
    const find = async (pattern: string) => {
      const found = await genericio.getMatchingFiles(genericio.escapePattern(folder) + pattern);
      return found.map((name) => path.relative(folder, name));
    };
    expect(await find("/s/*")).toEqual(["s/10", "s/2", "s/a+nii", "s/a.nii", "s/b.nii.gz"]);
    expect(await find("/*/*.nii*")).toEqual(["s/a.nii", "s/b.nii.gz"]);
    expect(await find("/s/*/pd/x")).toEqual(["s/10/pd/x", "s/2/pd/x"]);
    expect(await find("/s/[!ab]?")).toEqual(["s/10"]);
    expect(await find(`/s/2/${genericio.escapePattern("[1]*")}`)).toEqual(["s/2/[1]*"]);
    expect(await find("/none/*")).toEqual([]);
  });

  test("copying and moving keep the content, also onto the same file", async () => {
    write(["a", "b"]);
    fs.symlinkSync("a", at("link"));
    await genericio.copyFile(pair("a", "a"));
    await genericio.copyFile(pair("a", "link"));
    expect(await genericio.moveDirectory(pair("a", "a"))).toBe(true);
    expect(await genericio.moveDirectory(pair("a", "link"))).toBe(true);
    expect(fs.readdirSync(folder)).toEqual(["a", "b", "link"]);
    await genericio.copyFile(pair("a", "c"));
    expect(await genericio.moveDirectory(pair("a", "b"))).toBe(true);
    expect(["b", "c"].map((name) => fs.readFileSync(at(name), "utf8"))).toEqual(["a", "a"]);
    expect(fs.existsSync(at("a"))).toBe(false);

    await expect(genericio.copyFile(`${pair("b", "d")}&&e`)).rejects.toThrow("one destination");
    await expect(genericio.moveDirectory(at("b"))).rejects.toThrow("one destination");
    await expect(genericio.moveDirectory(pair("link", "d"))).rejects.toThrow(
      `${at("link")} does not describe a file, cannot move it.`,
    );
  });

  test("folders are made once, and removed unless they hold the home folder", async () => {
    expect(await genericio.makeDirectory(at("home"))).toBe(true);
    expect(await genericio.makeDirectory(at("home"))).toBe(false);
    await expect(genericio.makeDirectory(at("no", "parent"))).rejects.toThrow("ENOENT");
    write(["home/user/file", "other/file"]);
    fs.symlinkSync("other", at("link"));
    expect(await genericio.isDirectory(at("link"))).toBe(false);
    for (const link of [at("link"), at("link/")])
      await expect(genericio.deleteDirectory(link)).rejects.toThrow("is not a directory");

    vi.spyOn(os, "homedir").mockReturnValue(at("home", "user"));
    for (const name of ["", "/", at("home"), at("home", "user"), at("other", "..", "home")]) {
      await expect(genericio.deleteDirectory(name), name).rejects.toThrow();
    }
    expect(await genericio.deleteDirectory(at("other"))).toBe(`removed ${at("other")}`);
    expect(fs.readdirSync(folder)).toEqual(["home", "link"]);
    expect(fs.existsSync(at("home/user/file"))).toBe(true);
  });

  test("checksums are of the unpacked bytes", async () => {
    fs.writeFileSync(at("a.gz"), gzipSync(sample));
    const hash = createHash("sha256").update(sample).digest("hex");
    expect(await genericio.makeFileChecksum(at("a.gz"))).toEqual({
      output: { hash, filename: at("a.gz") },
    });
  });
});

test("plain names go to the server that is set, cloud picks to their own reader", async () => {
  const server = {
    downloadFile: vi.fn(async (name: string) => ({ data: sample, filename: name })),
    uploadFile: vi.fn(async () => "stored"),
  };
  genericio.setFileServerObject(server as unknown as genericio.ServerClient);
  const file = await genericio.open("a.nii.gz");
  expect(sample.equals(await file.readRest())).toBe(true);
  const pieces = [sample.subarray(1, 4), sample];
  expect(await genericio.write("b", pieces, true)).toBe("stored");
  expect(server.uploadFile).toHaveBeenCalledWith("b", pieces, true);

  const responseFunction = vi.fn(async () => ({ data: "text", filename: "c" }));
  const pick = { name: "c", url: "", id: "", mimeType: "", sourcetype: "", responseFunction };
  expect(await genericio.read(pick)).toEqual({ data: "text", filename: "c" });
  expect(responseFunction).toHaveBeenCalledWith(pick, false);
  expect(server.downloadFile).toHaveBeenCalledTimes(1);
  await expect(genericio.copyFile("a&&b")).rejects.toThrow("No copy file functionality");
  await expect(genericio.runFileConversion({ fileType: "dicom" })).rejects.toThrow(
    "No fileserver client defined",
  );
});

test("names are shown and cut as users expect", () => {
  const shown: [Parameters<typeof genericio.getFixedLoadFileName>[0], string][] = [
    ["https://a.org/dir/a.nii.gz", "a.nii.gz"],
    ["https://a.org/dir/?=realname=b.nii", "b.nii"],
    ["https://a.org/dir/", ""],
    ["https://a.org/get.php?key=s.x&file=dir/b.tif", "b.tif"],
    ["https://a.org/get?as=attachment;%20filename%3D%22b%20c.nii.gz%22", "b c.nii.gz"],
    ["https://a.org/a.nii?from=b.tif", "a.nii"],
    ["https://me:secret@a.org/get?secret.x", "get"],
    ["https://dl.dropboxusercontent.com/1/view/secret/y/z.nii", "z.nii"],
    ["?=realname=b.nii", "?=realname=b.nii"],
    [{ name: "picked.nii" }, "picked.nii"],
    [{ filename: "/a/b", title: "", filters: [] }, "/a/b"],
    [null, ""],
  ];
  for (const [handle, name] of shown) expect(genericio.getFixedLoadFileName(handle)).toBe(name);
  expect(genericio.getFixedSaveFileName("", "x")).toBe("");
  expect(genericio.getFixedSaveFileName(new Event("click"), "x")).toBe("x");

  const normalized = {
    "/a/b/../c": "/a/c",
    "a/b": "/a/b",
    "../../a": "/a",
    "/a//b": "/a//b",
    "/a//b/..": "/a",
    "C:\\x\\..\\y": "/C:/y",
    "./a": "/./a",
  };
  for (const [name, result] of Object.entries(normalized)) {
    expect(genericio.getNormalizedFilename(name, "", true)).toBe(result);
  }
  expect(genericio.getBaseName("a/b/", true)).toBe("");
  expect(genericio.getDirectoryName("a", true)).toBe("a");
  expect(genericio.getDirectoryName("/a", true)).toBe("");
  expect(genericio.joinFilenames("a/", "/b", true)).toBe("a///b");
  expect(genericio.joinFilenames("a/", "/b")).toBe("a/b");
});
