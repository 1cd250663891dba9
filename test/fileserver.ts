/**
 * Stands in for the file server, which is a program of its own: it speaks the whole protocol over
 * real sockets, on real files, and misbehaves when a test asks for it.
 */
import { createHash } from "node:crypto";
import * as fs from "node:fs/promises";
import type { AddressInfo } from "node:net";
import { join, resolve, sep } from "node:path";
import { WebSocket, WebSocketServer } from "ws";
import { platform } from "../src/core/platform/node.js";

type Fields = Record<string, unknown>;

export interface ServerOptions {
  password?: string;
  /** Port of the server; any free one by default. */
  port?: number;
  /** Larger files are streamed, in chunks of this many bytes. */
  frameSize?: number;
  readonly?: boolean;
  /** The modules that the server can run: parameters to output. */
  modules?: Record<string, (params: Fields, progress: (text: string) => void) => unknown>;
}

export interface FileServer {
  port: number;
  /** All messages from the control sockets, as they came. */
  received: string[];
  /**
   * Called with each command before the server handles it. What it returns is sent in place of the
   * answer: texts as they are, records as messages, and nothing for an empty list. Undefined leaves
   * the command to the server.
   */
  intercept?: (command: Fields) => (string | Fields)[] | undefined;
  /**
   * Called with each slice of an upload. May return the message that answers it, or null for no
   * answer.
   */
  interceptSlice?: (slice: Buffer, socket: WebSocket) => string | Fields | null | undefined;
  /**
   * Called with each socket for a stream before the file is sent. True keeps the server from
   * sending it.
   */
  interceptStream?: (socket: WebSocket) => boolean;
  /** Every open socket: those for commands, for uploads and for streams. */
  sockets: Set<WebSocket>;
  stop(): Promise<void>;
}

const asText = (message: string | Fields) =>
  typeof message === "string" ? message : JSON.stringify(message);

async function listen(port = 0): Promise<{ server: WebSocketServer; port: number }> {
  const server = new WebSocketServer({ host: "127.0.0.1", port, maxPayload: 2 ** 28 });
  await new Promise((ready, failed) => server.on("listening", ready).on("error", failed));
  return { server, port: (server.address() as AddressInfo).port };
}

export async function startFileServer(
  folder: string,
  options: ServerOptions = {},
): Promise<FileServer> {
  const { password = "", frameSize = 2 ** 20 } = options;
  const { server, port } = await listen(options.port);
  const helpers = new Set<WebSocketServer>([server]);
  const running: FileServer = {
    port,
    received: [],
    sockets: new Set(),
    async stop() {
      for (const socket of running.sockets) socket.terminate();
      await Promise.all([...helpers].map((helper) => new Promise((done) => helper.close(done))));
    },
  };
  const track = (socket: WebSocket) => {
    running.sockets.add(socket);
    socket.on("close", () => running.sockets.delete(socket));
    socket.on("error", () => {});
  };

  /** A socket for one transfer, on a port of its own. */
  async function serveOnce(serve: (socket: WebSocket) => void): Promise<number> {
    const { server: helper, port: helperPort } = await listen();
    helpers.add(helper);
    helper.on("connection", (socket) => {
      track(socket);
      serve(socket);
      socket.on("close", () => {
        helper.close();
        helpers.delete(helper);
      });
    });
    return helperPort;
  }

  const place = (name: unknown) => {
    const path = resolve(folder, String(name));
    if (path !== folder && !path.startsWith(folder + sep)) throw new Error(`no access to ${path}`);
    return path;
  };

  async function list(directory: unknown) {
    const path = directory === null || directory === "[Root]" ? folder : place(directory);
    const entries = await fs.readdir(path, { withFileTypes: true });
    const data = entries.map(async (entry) => ({
      text: entry.name,
      path: join(path, entry.name),
      type: entry.isDirectory()
        ? "directory"
        : /\.nii(\.gz)?$/.test(entry.name)
          ? "picture"
          : "file",
      size: (await fs.stat(join(path, entry.name))).size,
    }));
    return { path, root: folder, data: await Promise.all(data) };
  }

  /**
   * Receives the slices of an upload, and puts the file in place when it is complete and undamaged.
   */
  function receive(socket: WebSocket, command: Fields): void {
    const hash = createHash("sha256");
    const slices: Buffer[] = [];
    let size = 0;
    socket.on("message", (slice: Buffer) => {
      const answer = running.interceptSlice?.(slice, socket);
      if (answer === null) return;
      if (answer !== undefined) return socket.send(asText(answer));
      slices.push(slice);
      hash.update(slice);
      size += slice.length;
      if (size < Number(command.totalSize)) {
        socket.send(JSON.stringify({ type: "nextpacket", payload: "" }));
        return;
      }
      const isWhole = size === command.totalSize && hash.digest("hex") === command.checksum;
      const keep = async () => {
        const path = place(command.filename);
        const content = Buffer.concat(slices);
        // A text comes as a byte for each character, and then a blank and a zero that don't belong
        // to it.
        const text = () => content.subarray(0, -2).toString("latin1");
        await fs.writeFile(`${path}.part`, command.isbinary ? content : text());
        await fs.rename(`${path}.part`, path);
      };
      void (isWhole ? keep() : Promise.reject(new Error())).then(
        () => socket.send(JSON.stringify({ type: "uploadcomplete", payload: "" })),
        () => socket.send(JSON.stringify({ type: "uploadfailed", payload: "" })),
      );
    });
  }

  async function download(command: Fields, control: WebSocket): Promise<Fields> {
    const content = await fs.readFile(place(command.filename));
    if (!command.isbinary) return { type: "text", payload: { data: content.toString() } };
    if (command.command === "readfilestream" && content.length > frameSize) {
      const streamPort = await serveOnce((socket) => {
        if (running.interceptStream?.(socket)) return;
        for (let at = 0; at < content.length; at += frameSize) {
          socket.send(content.subarray(at, at + frameSize));
        }
        socket.send(Buffer.alloc(0));
      });
      return { type: "initiatefilestream", payload: { host: "127.0.0.1", port: streamPort } };
    }
    control.send(content);
    const checksum = createHash("sha256").update(content).digest("hex");
    return { type: "checksum", payload: { checksum } };
  }

  const operations: Record<string, (path: string, other: string) => Promise<unknown>> = {
    getFileSize: async (path) => (await fs.stat(path)).size,
    getFileStats: (path) => fs.stat(path),
    isDirectory: async (path) => (await fs.stat(path)).isDirectory(),
    makeDirectory: (path) =>
      fs.mkdir(path).then(
        () => true,
        () => false,
      ),
    deleteDirectory: (path) => fs.rm(path, { recursive: true }).then(() => true),
    moveDirectory: (path, other) => fs.rename(path, other).then(() => true),
    copyFile: (path, other) => fs.copyFile(path, other).then(() => true),
    getMatchingFiles: (pattern) => platform.local!.filematch(pattern),
  };

  async function answer(command: Fields, control: WebSocket): Promise<Fields | null> {
    const { id } = command;
    const notify = (text: string) =>
      control.send(JSON.stringify({ type: "qivModuleProgress", payload: text }));
    switch (command.command) {
      case "getfilelist":
        return { type: "filelist", payload: await list(command.directory) };
      case "getserverbasedirectory":
        return { type: "serverbasedirectory", payload: { path: folder } };
      case "getservertempdirectory":
        return { type: "servertempdirectory", payload: { path: join(folder, "tmp") } };
      case "gettempfilename": {
        const path = join(folder, `tmp/${id}${command.suffix}`);
        return { type: "gettempfilename", payload: { path } };
      }
      case "uploadfile": {
        if (options.readonly) return { type: "uploadmessage", payload: { name: "serverreadonly" } };
        try {
          place(command.filename);
        } catch (error) {
          const payload = { name: "badfilename", payload: (error as Error).message };
          return { type: "uploadmessage", payload };
        }
        const dataPort = await serveOnce((socket) => receive(socket, command));
        return { type: "uploadmessage", payload: { name: "datasocketready", port: dataPort } };
      }
      case "filesystemoperation": {
        const [path, other] = String(command.url).split("&&").map(place);
        try {
          const result = await operations[String(command.operation)](path, other);
          return { type: "filesystemoperations", payload: { result } };
        } catch (error) {
          const payload = { error: (error as Error).message };
          return { type: "filesystemoperationserror", payload };
        }
      }
      case "readfile":
      case "readfilestream":
        return download(command, control);
      case "runModule": {
        const run = options.modules?.[String(command.modulename)];
        if (!run) return { type: "qivModuleFailed", payload: { error: "no such module" } };
        const output = await run(command.params as Fields, notify);
        return { type: "qivModuleDone", payload: { output } };
      }
      case "dicom2BIDS":
        return { type: "dicomConversionDone", payload: { output: command.outdir } };
      case "terminate":
        control.close();
        return null;
      default:
        return null;
    }
  }

  server.on("connection", (control) => {
    track(control);
    let isKnown = false;
    const send = (message: string | Fields) => {
      if (control.readyState === WebSocket.OPEN) control.send(asText(message));
    };
    send({ type: "authenticate", payload: "" });
    control.on("message", (data) => {
      const text = String(data);
      running.received.push(text);
      if (!isKnown) {
        isKnown = text === password;
        return send({ type: isKnown ? "goodauth" : "badauth", payload: "" });
      }
      const command = JSON.parse(text) as Fields;
      const replies = running.intercept?.(command);
      if (replies) return replies.forEach(send);
      void answer(command, control)
        .catch((error: Error) => ({ type: "error", payload: { text: error.message } }))
        .then((reply) => {
          if (reply) send({ ...reply, payload: { ...(reply.payload as Fields), id: command.id } });
        });
    });
  });
  return running;
}
