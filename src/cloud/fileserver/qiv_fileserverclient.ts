import { openBlob, openStream } from "../../core/blobfiles.js";
import { splitFilenames } from "../../core/fileoperations.js";
import { iscompressed } from "../../core/qiv_coregenericio.js";
import type { ModuleResult, OpenedFile } from "../../core/qiv_genericio.js";
import { filenameWindowsToUnix } from "../../core/qiv_util.js";
import type { Bytes, FileContent, JsonRecord, ReadResult } from "../../core/types.js";
import { platform } from "#platform";
import { type DirectoryListing, QivBaseServerClient } from "../qiv_baseserverclient.js";
import { receiveStream } from "./filetransfers.js";
import {
  asRecord,
  type Command,
  type Compose,
  failureOf,
  parseMessage,
  payloadText,
  readListing,
} from "./messages.js";
import {
  addEventTimeout,
  addServerEvent,
  printEvent,
  rejectServerEvent,
  resolveBinaryData,
  resolveServerEvent,
  type ServerEvent,
} from "./qiv_asyncutils.js";
import { fileTimeout, initialPort } from "./qiv_wsutil.js";
import { upload, type UploadLine } from "./uploads.js";

/** A class of sockets, for platforms without one. */
export type SocketFactory = new (address: string) => WebSocket;

const moduleTimeout = 300_000;

const localAddress = `ws://localhost:${initialPort}`;

/** Messages that mean that a request has failed, with the text for the log. */
const failures = new Map([
  ["filesystemoperationserror", "File system operation failed"],
  ["dicomConversionError", "Dicom Conversion/Tidying up Failed"],
  ["qivModuleFailed", "qivModule Failed"],
]);

const answers = new Set([
  ...["filelist", "serverbasedirectory", "servertempdirectory", "gettempfilename"],
  ...["uploadmessage", "filesystemoperations", "checksum", "initiatefilestream"],
  ...["dicomConversionDone", "qivModuleDone"],
]);

/**
 * A name in the form of the server. The server joins two names by "&&", so a name must not contain
 * that.
 */
function nameOnServer(name: string): string {
  if (name.includes("&&")) throw new Error(`The file server can't take the name ${name}.`);
  return name.includes("\\") ? filenameWindowsToUnix(name) : name;
}

function logProgress(text: unknown): void {
  console.log(text);
}

/**
 * Accesses the files of another machine, or of this one, through the file server that runs there.
 * Commands and answers use one socket. Files mostly have their own.
 */
export class QivFileServerClient extends QivBaseServerClient {
  /** The current socket for commands. */
  socket: WebSocket | null = null;
  /** The event that waits for the login. */
  authenticatingEvent: ServerEvent | null = null;
  /** The address of the connection. */
  hostname: string | null = null;
  /** The password. It is never stored, and only sent to the server. */
  password: string | null = null;
  /** The last command, which is repeated if the server asks for it. */
  lastCommand: Command | null = null;
  /** Whether the server was told to stop. Then it is no error if the connection ends. */
  terminating = false;
  /** With 1, commands and messages are logged. */
  verbose = 0;
  /** Gets the messages of running modules. */
  updateCallback: (payload: unknown) => void = logProgress;

  private pendingLogin: Promise<void> | null = null;
  /** The ids of the events that wait for an answer on the current socket. */
  private readonly waiting = new Set<number>();

  constructor(private readonly ExternalWebSocket: SocketFactory | null = null) {
    super();
  }

  override getServerType(): string {
    return "qivfileserver";
  }

  isLoggedIn(): boolean {
    return this.authenticated && this.isConnected();
  }

  isConnected(): boolean {
    return this.socket?.readyState === 1;
  }

  sendCommand(command: Command): void {
    if (!this.socket || !this.isConnected()) {
      throw new Error("There is no connection to the file server.");
    }
    const text = JSON.stringify(command);
    if (this.verbose > 0) console.log("Sending", text, text.length);
    this.socket.send(`${text} `);
    this.lastCommand = command;
    if (command.command === "terminate") this.terminating = true;
    if (command.id) addEventTimeout(command.id, command.timeout);
  }

  sendPassword(text: string): void {
    this.socket?.send(text);
    if (this.authenticatingEvent) addEventTimeout(this.authenticatingEvent.id);
  }

  /** @public */
  closeConnection(): void {
    if (!this.socket) return;
    console.log("---- closing connection");
    this.socket.close(1000, " Restarting connection ");
    this.hostname = null;
  }

  private openSocket(address: string): WebSocket {
    const socket = new (this.ExternalWebSocket ?? WebSocket)(address);
    // As blobs, large files are kept outside the page's memory.
    socket.binaryType = "blob";
    return socket;
  }

  /** Opens a connection. An earlier socket stays open, but is ignored from now on. */
  connectToServer(address = localAddress): void {
    const target = address.startsWith("ws://") ? address : `ws://${address}`;
    const reportFailure = () =>
      this.alertEvent(`Failed to connect to server: ${target}. It may not exist.`, true);
    let socket: WebSocket;
    try {
      socket = this.openSocket(target);
    } catch (error) {
      console.log("Failed to connect to server", error);
      reportFailure();
      // In a dialog the user can correct the address and try again.
      if (!this.hasGUI) this.failLogin("failure to authenticate");
      return;
    }
    this.forgetConnection();
    this.socket = socket;
    this.terminating = false;
    const ifInUse =
      <Event>(handle: (event: Event) => void) =>
      (event: Event) => {
        if (socket === this.socket) handle(event);
      };
    socket.addEventListener(
      "close",
      ifInUse(() => this.handleClosing(target)),
    );
    socket.addEventListener("error", ifInUse(reportFailure));
    socket.addEventListener(
      "message",
      ifInUse((event: MessageEvent) => {
        this.handleServerResponse(event);
        this.hostname = target;
      }),
    );
  }

  private forgetConnection(): void {
    this.socket = null;
    for (const id of this.waiting) {
      rejectServerEvent(id, "The connection to the file server broke off.");
    }
    this.waiting.clear();
  }

  private handleClosing(address: string): void {
    console.log("---- Socket closing");
    this.forgetConnection();
    if (this.terminating) return;
    if (this.authenticated) {
      this.alertEvent(`Connection to fileserver at ${address} closed`, true);
    }
    this.authenticated = false;
    if (!this.authenticatingEvent) return;
    this.failLogin("failure to authenticate");
    this.hideAuthenticationDialog();
  }

  private failLogin(reason: unknown): void {
    if (this.authenticatingEvent) rejectServerEvent(this.authenticatingEvent.id, reason);
  }

  /** Called when the user cancels the login. */
  cancelLogin(): void {
    this.failLogin("The login was cancelled.");
  }

  /** Logs in if necessary. Calls during a login wait for the same one. */
  authenticate(password = "", hostname = localAddress): Promise<void> {
    if (this.isLoggedIn()) return Promise.resolve();
    this.pendingLogin ??= this.logIn(password, hostname).finally(() => {
      this.authenticatingEvent = null;
      this.pendingLogin = null;
    });
    return this.pendingLogin;
  }

  private async logIn(password: string, hostname: string): Promise<void> {
    this.password = password;
    const answer = new Promise((resolve, reject) => {
      this.authenticatingEvent = addServerEvent(resolve, reject, "authenticate");
    });
    if (password || !this.hasGUI) this.connectToServer(hostname);
    else this.showAuthenticationDialog();
    try {
      await answer;
      this.serverinfo = this.hostname ?? "";
    } catch (reason) {
      this.serverinfo = "";
      throw failureOf(reason);
    }
  }

  handleServerResponse({ data }: MessageEvent): void {
    if (typeof data !== "string") return this.handleDataReceivedFromServer(data);
    const message = parseMessage(data);
    if (!message) {
      console.log("The file server sent something that is not a message");
      return;
    }
    const { type, payload } = message;
    const id = Number(asRecord(payload).id) || 0;
    if (this.verbose > 0) console.log("Received", type, id, printEvent(id));
    if (this.handleNotice(type, payload)) return;

    // After a checksum, the request still waits for its bytes.
    if (type !== "checksum") this.waiting.delete(id);
    if (type === "text")
      return this.handleDataReceivedFromServer(asRecord(payload).data, false, id);
    if (id === 0) console.log("Id Error=", id);
    if (answers.has(type)) return resolveServerEvent(id, payload);
    if (type === "error") this.alertEvent(payloadText(payload), true);
    else if (failures.has(type)) console.log(failures.get(type), payloadText(payload));
    else console.log("received a transmission with unknown type", type, "cannot interpret");
    rejectServerEvent(id, payload);
  }

  /**
   * Handles a message that doesn't answer a command. Returns false if it is another kind of
   * message.
   */
  private handleNotice(type: string, payload: unknown): boolean {
    switch (type) {
      case "authenticate":
        this.sendPassword(this.password ?? "");
        return true;
      case "goodauth":
        this.alertEvent("Login to QivWeb FileServer Successful");
        this.authenticated = true;
        if (this.authenticatingEvent) resolveServerEvent(this.authenticatingEvent.id, payload);
        this.hideAuthenticationDialog();
        return true;
      case "badauth":
        if (this.hasGUI) this.retryAuthenticationDialog();
        else this.failLogin("The file server refused the password.");
        return true;
      case "tryagain":
        if (this.lastCommand) {
          this.sendCommand({ ...this.lastCommand, taketwo: " ".repeat(14) });
        }
        return true;
      case "nogood": {
        const last = this.lastCommand;
        this.sendCommand({ command: "restart" });
        this.lastCommand = last;
        return true;
      }
      case "dicomConversionProgress":
      case "qivModuleProgress":
        this.updateCallback(payload);
        return true;
      default:
        return false;
    }
  }

  /**
   * Passes on bytes, whose request is found by their checksum, or a text for the request with this
   * id.
   */
  handleDataReceivedFromServer(data: unknown, isbinary = true, id = 0): void {
    if (isbinary) void resolveBinaryData(new Blob([data as Blob]));
    else resolveServerEvent(id, data);
  }

  /** Makes a command with the id of a new event, sends it and waits for the answer. */
  private async request<Answer>(name: string, compose: Compose): Promise<Answer> {
    try {
      return await new Promise((resolve, reject) => {
        const { id } = addServerEvent(resolve as (answer: unknown) => void, reject, name);
        try {
          this.sendCommand(compose(id));
          this.waiting.add(id);
        } catch (error) {
          rejectServerEvent(id, error);
        }
      });
    } catch (reason) {
      throw failureOf(reason);
    }
  }

  private async requestPath(name: string, command: string, details: JsonRecord = {}) {
    const { path } = await this.request<{ path: string }>(name, (id) => ({
      command,
      ...details,
      id,
    }));
    return path;
  }

  /**
   * Lists a folder, or without a name the server's default folder. "[Root]" stands for the top of
   * all folders.
   */
  async requestFileList(
    directory: string | null = null,
    showsDialog = true,
    opts: unknown = null,
  ): Promise<DirectoryListing> {
    await this.authenticate();
    const answer = await this.request("requestFileList", (id) => ({
      command: "getfilelist",
      directory,
      id,
    }));
    const listing = readListing(answer);
    if (showsDialog) this.showFileDialog(listing, opts);
    return listing;
  }

  /** @public */
  getServerBaseDirectory(): Promise<string> {
    return this.requestPath("getServerBaseDir", "getserverbasedirectory");
  }
  /** @public */
  getServerTempDirectory(): Promise<string> {
    return this.requestPath("getServerTempDir", "getservertempdirectory");
  }
  getServerTempFilename(suffix = ".txt"): Promise<string> {
    return this.requestPath("getServerTempFilename", "gettempfilename", { suffix });
  }

  override async fileSystemOperation(
    operation: string,
    url: string,
    timeout = 10_000,
  ): Promise<unknown> {
    const takesTwo = operation === "moveDirectory" || operation === "copyFile";
    const names = takesTwo ? splitFilenames(url) : [url];
    const { result } = await this.request<{ result: unknown }>("fileSystemOperation", (id) => ({
      command: "filesystemoperation",
      operation,
      url: names.map(nameOnServer).join("&&"),
      id,
      timeout,
    }));
    return result;
  }

  /** Sorts converted DICOM images into another folder with the BIDS layout. */
  async dicom2BIDS(indir: string, outdir: string): Promise<unknown> {
    const { output } = await this.request<{ output: unknown }>("dicom2BIDS", (id) => ({
      command: "dicom2BIDS",
      operation: "dicom2BIDS",
      indir: nameOnServer(indir),
      outdir: nameOnServer(outdir),
      id,
    }));
    return output;
  }

  /**
   * Sends any command. The id of its event is added to the caller's record.
   * @public
   */
  sendCommandPromise(command: Command): Promise<unknown> {
    return this.request("direct", (id) => Object.assign(command, { id }));
  }

  /** Runs a module on the server. `upd` gets its progress messages, which also form the log. */
  async runModule(
    modulename: string,
    params: JsonRecord,
    upd: ((text: string) => void) | null = logProgress,
    debug = false,
  ): Promise<ModuleResult> {
    let log = "";
    this.updateCallback = (payload) => {
      const text = String(payload);
      log += text;
      upd?.(text);
    };
    try {
      const { output } = await this.request<{ output: unknown }>("qivModule", (id) => ({
        command: "runModule",
        operation: "runModule",
        modulename,
        params,
        debug,
        id,
        timeout: moduleTimeout,
      }));
      return { output, log };
    } finally {
      this.updateCallback = logProgress;
    }
  }

  private openPort(port: number): WebSocket {
    const address = this.hostname ?? localAddress;
    return this.openSocket(`${address.slice(0, address.lastIndexOf(":"))}:${port}`);
  }

  override async uploadFile(url: string, data: FileContent, isbinary = false): Promise<string> {
    const filename = nameOnServer(url);
    const line: UploadLine = {
      request: (name, compose) => this.request(name, compose),
      openPort: (port) => this.openPort(port),
      alertEvent: (text, error) => this.alertEvent(text, error),
    };
    const display = this.showTransfer(`Saving ${filename}`);
    try {
      await upload(line, filename, data, isbinary, display);
      return filename;
    } finally {
      display.end();
    }
  }

  /** Opens a file. Its bytes stay outside the page's memory until they are read. */
  async openFile(url: string): Promise<OpenedFile> {
    const filename = nameOnServer(url);
    const answer = await this.request<Blob | { host: string; port: number }>(
      "downloadFile",
      (id) => ({ command: "readfilestream", filename, timeout: fileTimeout, id, isbinary: true }),
    );
    const codec = iscompressed(filename) && platform.codec;
    if (answer instanceof Blob) return openBlob(answer, filename, codec);
    const size = await this.getFileSize(filename).catch(() => 0);
    const socket = this.openSocket(`ws://${answer.host}:${answer.port}`);
    const display = this.showTransfer(`Loading ${filename}`);
    return openStream(receiveStream({ socket, display }, size), filename, size, codec);
  }

  override async downloadFile(url: string, isbinary: boolean): Promise<ReadResult<string | Bytes>> {
    if (!isbinary) return this.downloadFileSimple(url);
    const file = await this.openFile(url);
    try {
      return { data: await file.readRest(), filename: file.filename };
    } finally {
      await file.close();
    }
  }

  private async downloadFileSimple(url: string): Promise<ReadResult<string>> {
    const filename = nameOnServer(url);
    const data = await this.request<string>("downloadFile", (id) => ({
      command: "readfile",
      filename,
      timeout: fileTimeout,
      id,
      isbinary: false,
    }));
    return { data, filename };
  }
}
