import { ChildProcess } from "node:child_process";
import { EventEmitter } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import type { Readable } from "node:stream";
import { buffer } from "node:stream/consumers";
import {
  Wire,
  type MachineAnswer,
  type Description,
  type MachineEvent,
  type MachineRequest,
} from "./wire.js";

type Callable = (...values: unknown[]) => unknown;
type Methods = Record<string, Callable>;

/** Node's side of the connection with one page, from its load until the next one. */
class Connection {
  private readonly wire = new Wire((description) => this.makeStandin(description));
  private readonly waiting = new Map<number, (failed: boolean, value: unknown) => void>();
  private readonly known = new WeakSet<EventEmitter>();
  private events: MachineEvent[] = [];
  private pieces: Uint8Array[] = [];
  private listener: ServerResponse | null = null;
  private count = 0;

  /** The message with the first object for the page. */
  begin(root: object): Uint8Array {
    return this.wire.pack({ value: [root] });
  }

  /** Keeps a part of a long message until the others are there. */
  take(piece: Uint8Array): void {
    this.pieces.push(piece);
  }

  answer(end: Uint8Array): Uint8Array {
    const message = this.pieces.length > 0 ? Buffer.concat([...this.pieces, end]) : end;
    this.pieces = [];
    let answer: MachineAnswer;
    try {
      answer = this.settle(this.perform(this.wire.unpack(message) as MachineRequest));
    } catch (thrown) {
      answer = { thrown: [thrown] };
    }
    return this.wire.pack(answer);
  }

  /** Answers with the next events, as soon as there are any. */
  listen(response: ServerResponse): void {
    this.listener = response;
    this.deliver();
  }

  end(): void {
    this.listener?.writeHead(410).end();
    this.listener = null;
  }

  private deliver(): void {
    if (!this.listener || this.events.length === 0) return;
    this.listener.end(this.wire.pack(this.events));
    this.listener = null;
    this.events = [];
  }

  private tell(event: MachineEvent): void {
    this.events.push(event);
    this.deliver();
  }

  /**
   * Holds back the events of an object until the page can listen, as if its code ran in this
   * process.
   */
  private holdEvents(emitter: EventEmitter): void {
    if (this.known.has(emitter)) return;
    this.known.add(emitter);
    const held: Parameters<EventEmitter["emit"]>[] = [];
    emitter.emit = (...event) => held.push(event) > 0;
    // Otherwise the output of a program that ends at once would be lost.
    const outputs = emitter instanceof ChildProcess ? [emitter.stdout, emitter.stderr] : [];
    const started = outputs.filter((output) => output !== null);
    for (const output of started) output.resume = () => output;
    const number = ++this.count;
    this.waiting.set(number, () => {
      for (const output of started) {
        delete (output as Partial<Readable>).resume;
        output.resume();
      }
      delete (emitter as Partial<EventEmitter>).emit;
      for (const event of held) emitter.emit(...event);
    });
    this.tell({ event: "finish", number });
  }

  /** The answer to a call. A promise is answered later. */
  private settle(value: unknown): MachineAnswer {
    if (value instanceof EventEmitter) this.holdEvents(value);
    if (!(value instanceof Promise)) return { value: [value] };
    const number = ++this.count;
    const tell = (failed: boolean) => (value: unknown) =>
      this.tell({ event: "settled", number, failed, value: [value] });
    value.then(tell(false), tell(true));
    return { promised: number };
  }

  private perform(request: MachineRequest): unknown {
    if (request.task === "answer") {
      return this.waiting.get(request.number)?.(request.failed, request.value[0]);
    }
    const owner = this.wire.find(request.id);
    switch (request.task) {
      case "get":
        return (owner as Record<string, unknown>)[request.name];
      case "iterate":
        return (owner as AsyncIterable<unknown>)[Symbol.asyncIterator]();
      case "call":
        return request.method === null
          ? (owner as Callable)(...request.values)
          : (owner as Methods)[request.method](...request.values);
      case "fill": {
        const room = Buffer.alloc(request.length);
        const values = [...request.before, room, 0, request.length, ...request.after];
        const filled = (owner as Methods)[request.method](...values);
        return filled instanceof Promise
          ? filled.then(({ bytesRead }) => room.subarray(0, bytesRead))
          : room.subarray(0, filled as number);
      }
    }
  }

  /**
   * Makes a stand-in for a function of the page, or for an object to iterate over, such as a
   * stream.
   */
  private makeStandin({ id, callable }: Description): object {
    const call = (method: string | null, values: unknown[], number?: number) =>
      this.tell({ event: "call", id, method, values, number });
    if (callable) return (...values: unknown[]) => call(null, values);
    const ask = (method: string) => () =>
      new Promise((resolve, reject) => {
        const number = ++this.count;
        this.waiting.set(number, (failed, value) => (failed ? reject : resolve)(value));
        call(method, [], number);
      });
    return { [Symbol.asyncIterator]: () => ({ next: ask("next"), return: ask("return") }) };
  }
}

/** Lends objects of Node to pages of one origin. */
export class MachineServer {
  private readonly connections = new Map<string, Connection>();
  private readonly roots = new Map<string, () => object>();
  private readonly server = createServer((request, response) => void this.serve(request, response));

  constructor(private readonly pagesOrigin: string) {}

  async listen(): Promise<void> {
    await new Promise<void>((done) => this.server.listen(0, "127.0.0.1", done));
  }

  /** Address under which a page gets what `makeRoot` makes, anew each time that the page loads. */
  open(makeRoot: () => object): string {
    const { port } = this.server.address() as AddressInfo;
    const secret = crypto.randomUUID();
    this.roots.set(secret, makeRoot);
    // Each page has a host name of its own: a browser opens few connections to each host, and each
    // page always keeps one waiting.
    return `http://page${this.roots.size}.localhost:${port}/${secret}`;
  }

  close(): void {
    for (const connection of this.connections.values()) connection.end();
    this.server.close();
    this.server.closeAllConnections();
  }

  private async serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const [, name, step] = request.url!.split("/");
    const makeRoot = this.roots.get(name);
    if (!makeRoot) return void response.writeHead(404).end();
    response.setHeader("Access-Control-Allow-Origin", this.pagesOrigin);
    const present = this.connections.get(name);
    if (step === "start") {
      present?.end();
      const connection = new Connection();
      this.connections.set(name, connection);
      response.end(connection.begin(makeRoot()));
    } else if (!present) {
      response.writeHead(410).end();
    } else if (request.method === "GET") {
      present.listen(response);
    } else if (step === "piece") {
      present.take(await buffer(request));
      response.end();
    } else {
      response.end(present.answer(await buffer(request)));
    }
  }
}
