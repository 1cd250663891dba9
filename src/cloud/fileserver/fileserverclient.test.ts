/*
 * Runs the file server client against a server in the same process, over real sockets and on real
 * files in a temporary folder. Before each test a new folder, server and client are set up, and
 * the client's alerts are collected in a list. The tests provoke failures by stopping the server,
 * ending its sockets or setting its intercept functions, which replace what it would have
 * answered. They then check what the caller gets, what the server received and what is on the
 * disk. A test that restarts the server must leave a running one in the shared variable, because
 * the cleanup stops it.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { gunzipSync } from "node:zlib";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { WebSocket } from "ws";
import { startFileServer, type FileServer, type ServerOptions } from "../../../test/fileserver.js";
import { type SocketFactory, QivFileServerClient } from "./qiv_fileserverclient.js";
import { initialPort } from "./qiv_wsutil.js";

let folder: string;
let server: FileServer;
let client: QivFileServerClient;
let alerts: string[];
const at = (name: string) => join(folder, name);
/**
 * 600,000 numbers of four bytes make 2,400,000 bytes. The largest product is about 2.85e15, below
 * 2 ** 53, so it is exact before it wraps to 32 bits and the bytes are the same in every run.
 */
const noise = Buffer.from(Uint32Array.from({ length: 600_000 }, (_, i) => i * i * 7919).buffer);

async function start(options: ServerOptions = {}): Promise<void> {
  server = await startFileServer(folder, { password: "secret", ...options });
}
/**
 * The port is read at the time of the call, so this also reaches a server that was restarted.
 */
const logIn = (password = "secret") => client.authenticate(password, `localhost:${server.port}`);

beforeEach(async () => {
  vi.spyOn(console, "log").mockImplementation(() => {});
  folder = mkdtempSync(join(tmpdir(), "fileserver-"));
  await start();
  client = new QivFileServerClient(WebSocket as unknown as SocketFactory);
  alerts = [];
  client.alertEvent = (text) => alerts.push(text);
});
afterEach(async () => {
  vi.useRealTimers();
  await server.stop();
  rmSync(folder, { recursive: true });
});

test("logs in, and again after every way in which a login or a connection ends", async () => {
  await expect(logIn("wrong")).rejects.toThrow("refused the password");
  // Both calls run at once, but the server receives the password once: the second call shares the
  // login that is under way.
  await Promise.all([logIn(), client.authenticate()]);
  expect(client.getServerInfo()).toBe(`ws://localhost:${server.port}`);
  expect(server.received).toEqual(["wrong", "secret"]);

  // The end of a socket that was replaced doesn't affect the one in use.
  const [first] = server.sockets;
  // The listener is added before the socket is closed, so that the event can't be missed.
  const closed = new Promise((done) => first.on("close", done));
  first.close();
  await closed;
  expect(client.authenticated).toBe(true);

  const listing = client.requestFileList();
  // Without a reply the listing is still pending when the server stops, so it has to fail with the
  // connection.
  server.intercept = () => [];
  await server.stop();
  await expect(listing).rejects.toThrow("broke off");
  await expect(client.getServerBaseDirectory()).rejects.toThrow("no connection");
  expect(alerts.at(-1)).toBe(`Connection to fileserver at ws://localhost:${server.port} closed`);
  await expect(logIn()).rejects.toThrow("failure to authenticate");
  expect(alerts.at(-1)).toContain("It may not exist.");

  await start({ port: server.port });
  await logIn();
  client.sendCommand({ command: "terminate" });
  await vi.waitFor(() => expect(client.isConnected()).toBe(false));
  expect(alerts.at(-1)).toContain("Successful");
  // No server is started in between: the command ended the connection, not the server.
  await logIn();
  await client.getServerBaseDirectory();
  await server.stop();
  await vi.waitFor(() => expect(alerts.at(-1)).toContain("closed"));
  const logged = JSON.stringify(vi.mocked(console.log).mock.calls);
  expect(logged).not.toContain("secret");
});

test("lists folders and works on files as the server names them", async () => {
  await logIn();
  writeFileSync(at("a.nii"), "12345");
  mkdirSync(at("sub"));
  const { path, data } = await client.requestFileList("[Root]");
  expect(path).toBe(folder);
  // The size is compared for the picture alone. For a folder the expression gives false, as a
  // folder's size depends on the file system.
  expect(data.map(({ text, type, size }) => [text, type, type === "picture" && size])).toEqual([
    ["a.nii", "picture", 5],
    ["sub", "directory", false],
  ]);
  const whole = { text: "d", path: "/d", type: "directory" };
  server.intercept = ({ id }) => {
    // The first two entries are dropped as incomplete. The third stays, but loses its size of
    // null, and the root of null becomes an empty string.
    const entries = [null, { text: "x" }, { ...whole, size: null }];
    return [{ type: "filelist", payload: { path: "/", root: null, data: entries, id } }];
  };
  expect(await client.requestFileList()).toEqual({ path: "/", root: "", data: [whole] });
  server.intercept = undefined;
  expect(await client.getServerTempDirectory()).toBe(at("tmp"));
  expect(await client.getServerTempFilename()).toMatch(/\.txt$/);

  expect(await client.getFileSize(at("a.nii"))).toBe(5);
  await expect(client.getFileSize(at("b.nii"))).rejects.toThrow("ENOENT");
  expect(await client.makeDirectory(at("new"))).toBe(true);
  expect(await client.makeDirectory(at("new"))).toBe(false);
  expect(await client.copyFile(`${at("a.nii")}&&${at("new/b.nii")}`)).toBe(true);
  expect(await client.getMatchingFiles(at("new/*.nii"))).toEqual([at("new/b.nii")]);
  // Source and target are joined by "&&". The last name could be split into "a" and "&b" or into
  // "a&" and "b", so it is refused as well.
  for (const names of ["a", "a&&b&&c", "a&&&b"]) {
    await expect(client.moveDirectory(names)).rejects.toThrow("one source");
  }
  for (const refused of [client.makeDirectory("a&&b"), client.uploadFile("a&&b", "")]) {
    await expect(refused).rejects.toThrow("can't take the name");
  }

  // The prepared answer lets the call succeed without such a file, since only the command that was
  // sent matters here.
  server.intercept = ({ id }) => [{ type: "filesystemoperations", payload: { id, result: 1 } }];
  await client.getFileSize("C:\\data\\a.nii");
  expect(server.received.at(-1)).toMatch(
    /^\{"command":"filesystemoperation","operation":"getFileSize","url":"\/C:\/data\/a.nii","id":\d+,"timeout":10000\} $/,
  );
});

test("what goes up comes down again, in frames and in streams", async () => {
  await logIn();
  // Only the view's own bytes must be sent, not the whole buffer.
  const view = noise.subarray(100, 2_000_000);
  expect(await client.uploadFile(at("a.nii"), view, true)).toBe(at("a.nii"));
  expect(readFileSync(at("a.nii")).equals(view)).toBe(true);
  // Several parts are stored as one file. It is compressed because of its name, and the download
  // below gives back the unpacked bytes.
  await client.uploadFile(at("a.nii.gz"), [view, noise], true);
  const both = Buffer.concat([view, noise]);
  expect(gunzipSync(readFileSync(at("a.nii.gz"))).equals(both)).toBe(true);
  await client.uploadFile(at("empty"), new Uint8Array(0), true);
  writeFileSync(at("small.nii"), "123");
  for (const [name, content] of [
    ["a.nii", view],
    ["a.nii.gz", both],
    ["small.nii", Buffer.from("123")],
    ["empty", Buffer.alloc(0)],
  ] as const) {
    const { data, filename } = await client.downloadFile(at(name), true);
    expect(filename).toBe(at(name));
    expect(Buffer.from(data as Uint8Array).equals(content), name).toBe(true);
  }
  // The second text has characters of two and three bytes in UTF-8, so a mix-up of characters and
  // bytes would show.
  for (const text of ["abc", "µm, ◊ and 脳", ["a", "b"]]) {
    await client.uploadFile(at("text.gz"), text);
    const { data } = await client.downloadFile(at("text.gz"), false);
    expect(data).toBe([text].flat().join(""));
  }
  await expect(client.downloadFile(at("missing"), true)).rejects.toThrow("ENOENT");
});

test("failed uploads are tried again in smaller slices, refused ones are not", async () => {
  await logIn();
  const sizes: number[] = [];
  let failing = 1;
  server.interceptSlice = (slice) => {
    sizes.push(slice.length);
    return failing-- > 0 ? { type: "uploadfailed", payload: "" } : undefined;
  };
  await client.uploadFile(at("a"), new Uint8Array(20_971_520), true);
  // The first try sends all 20 MiB in one slice and fails. The second sends 16 MiB and then the
  // remaining 4 MiB.
  expect(sizes).toEqual([20_971_520, 16_777_216, 4_194_304]);
  failing = Infinity;
  sizes.length = 0;
  await expect(client.uploadFile(at("b"), new Uint8Array(600), true)).rejects.toThrow(
    "could not store the file",
  );
  // Each try ends at its first slice, so 17 slices mean 17 tries. The limit only shows once it
  // falls below the 600 bytes of the file, at 512.
  expect([sizes.length, sizes.at(-1)]).toEqual([17, 512]);
  const counts = server.received.flatMap((text) => /"uploadCount":(\d+)/.exec(text)?.[1] ?? []);
  // Each try is announced with a new number. Two tries for the first file and 17 for the second
  // make 19, so the last number is 18 above the first.
  expect(Number(counts.at(-1)) - Number(counts[0])).toBe(18);

  for (const [answer, reason] of [
    ["no message", "parsing event.data"],
    [{ type: "full", payload: "no space" }, "Error-no space"],
  ] as const) {
    server.interceptSlice = () => answer;
    await expect(client.uploadFile(at("b"), "x")).rejects.toThrow(reason);
  }
  await expect(client.uploadFile("/elsewhere", "x")).rejects.toThrow("error no access");
  expect(alerts.at(-1)).toContain("no access");
  // The failed uploads leave no partial file behind.
  expect(readdirSync(folder)).toEqual(["a"]);
});

test("repeats a command when the server asks for it, and gives up in time", async () => {
  await logIn();
  const asked: string[] = [];
  server.intercept = ({ command, taketwo }) => {
    asked.push(`${command}${taketwo ?? ""}`);
    const replies = ["nogood", "tryagain"].map((type) => ({ type, payload: "" }));
    return command === "getfilelist" && !taketwo ? replies : command === "restart" ? [] : undefined;
  };
  expect((await client.requestFileList()).data).toEqual([]);
  // The two replies lead to a single repetition. The client sends a restart first, then the same
  // command with a field of 14 spaces, which tells the server that it is the second try.
  expect(asked).toEqual(["getfilelist", "restart", `getfilelist${" ".repeat(14)}`]);

  server.intercept = () => ["no message", { type: "odd", payload: "" }];
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  // The expectation is attached before the clock moves, so that the rejection is already handled
  // when it comes.
  const waiting = expect(client.getServerBaseDirectory()).rejects.toThrow("timeout");
  await vi.advanceTimersByTimeAsync(10_000);
  await waiting;
});

test("transfers fail when their socket ends or falls silent", async () => {
  await logIn();
  writeFileSync(at("b"), noise);
  server.interceptStream = (socket) => {
    // No empty chunk follows, so the client must not take the bytes it got for the whole file.
    socket.send(noise, () => socket.terminate());
    return true;
  };
  server.interceptSlice = (_slice, socket) => (socket.terminate(), null);
  const upload = () => client.uploadFile(at("a"), "x");
  await expect(client.downloadFile(at("b"), true)).rejects.toThrow("broke off");
  await expect(upload()).rejects.toThrow("broke off");

  let heard = () => {};
  const silent = new Promise<void>((resolve) => (heard = resolve));
  server.interceptSlice = () => (heard(), null);
  // The clock is replaced before the upload starts, because the transfer sets its interval at
  // once.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  const failed = expect(upload()).rejects.toThrow("does not answer");
  await silent;
  const [, transfer] = server.sockets;
  const closed = new Promise((done) => transfer.on("close", done));
  // The transfer looks every 5 seconds and fails after 60 seconds of silence. If the first look
  // still finds data draining, the count starts again there, and the limit is reached at 65
  // seconds.
  await vi.advanceTimersByTimeAsync(65_000);
  await failed;
  // An open socket might complete the transfer later, and overwrite what the user has saved since.
  await closed;
});

test("connections that break at any moment leave whole files, and failures with a reason", async () => {
  let seed = 1;
  // A seeded generator repeats the same sequence of numbers. The seed keeps its full value and
  // only the result is reduced: the first call gives 48271 % 20, a cut after 11 milliseconds.
  const random = (range: number) => (seed = (seed * 48271) % 2147483647) % range;
  const outcomes = { whole: 0, failed: 0 };
  await server.stop();
  await start({ frameSize: 2 ** 16 });
  writeFileSync(at("source"), noise);
  writeFileSync(at("a"), "old");
  for (let run = 0; run < 200; run++) {
    await logIn();
    // Ends one of the two newest sockets, so that either the transfer or the connection for
    // commands can be hit.
    const cut = setTimeout(() => [...server.sockets].at(-1 - random(2))?.terminate(), random(20));
    const content = noise.subarray(0, random(noise.length));
    const isUpload = run % 2 === 0;
    try {
      if (isUpload) await client.uploadFile(at("a"), content, true);
      const { data } = await client.downloadFile(at(isUpload ? "a" : "source"), true);
      expect((isUpload ? content : noise).equals(data as Uint8Array)).toBe(true);
      outcomes.whole += 1;
    } catch (error) {
      // A failed comparison above also lands here. Its message doesn't match, so damaged content
      // still fails the test.
      expect((error as Error).message).toMatch(/broke off|no connection/);
      outcomes.failed += 1;
    }
    // A cut that is still waiting would otherwise hit the next run.
    clearTimeout(cut);
  }
  // If all runs had ended the same way, the loop would have shown only half of what it is for.
  expect(Math.min(outcomes.whole, outcomes.failed)).toBeGreaterThan(0);
});

test("runs modules and hands on what they say", async () => {
  await server.stop();
  await start({
    modules: {
      makechecksum: ({ url }, progress) => {
        progress("a");
        progress("b");
        return { hash: "1", filename: url };
      },
    },
  });
  await logIn();
  const heard: string[] = [];
  const run = client.runModule("makechecksum", { url: "x" }, (text) => heard.push(text));
  // The log joins the progress texts in their order, while the callback gets them one by one.
  expect(await run).toEqual({ output: { hash: "1", filename: "x" }, log: "ab" });
  expect(heard).toEqual(["a", "b"]);
  await expect(client.runModule("none", {})).rejects.toThrow("no such module");
  expect(await client.dicom2BIDS("in", "out")).toBe("out");
  expect(initialPort).toBe(24000);
});
