/**
 * Carries values between a page and Node, so that a page can use Node's own modules. Data are
 * copied. Functions and other objects stay where they are, and the other side gets a stand-in for
 * them.
 */

/** What the other side must know of an object to make a stand-in for it. */
export interface Description {
  id: number;
  callable: boolean;
  /** Whether `for await` can iterate over the object. */
  iterable: boolean;
  methods: string[];
  /** Properties that are fetched anew each time they are read. */
  live: string[];
  values: Record<string, Sent>;
}

type Sent = string | number | boolean | null | SentObject;
type SentObject =
  | { kind: "undefined" }
  | { kind: "number" | "bigint"; text: string }
  | { kind: "date"; time: number }
  | { kind: "bytes"; part: number }
  | { kind: "error"; message: string; fields: Record<string, Sent> }
  | { kind: "list"; items: Sent[] }
  | { kind: "record"; fields: Record<string, Sent> }
  /** An object of the sender. */
  | { kind: "mine"; description: Description }
  /** An object of the receiver, which gets it back. */
  | { kind: "yours"; id: number };

const isPrimitive = (value: unknown) => value === null || !/object|function/.test(typeof value);

function isData(value: object): boolean {
  const prototype = Object.getPrototypeOf(value);
  // Plain objects of another realm, such as a test's, have another prototype.
  const isPlain = !prototype || Object.getPrototypeOf(prototype) === null;
  return isPlain && !Object.values(value).some((part) => typeof part === "function");
}

function describe(value: object): Omit<Description, "id" | "values"> & { own: string[] } {
  const methods = new Set<string>();
  const live = new Set<string>();
  const own: string[] = [];
  const isEmitter = "addListener" in value;
  for (let owner = value; owner && Object.getPrototypeOf(owner);) {
    for (const [name, { get, value: part }] of Object.entries(
      Object.getOwnPropertyDescriptors(owner),
    )) {
      const isHidden = name.startsWith("_") || name === "constructor";
      if (isHidden || methods.has(name) || live.has(name) || own.includes(name)) continue;
      const hasParts = typeof part === "function" && Object.keys(part).length > 0;
      if (typeof part === "function" && !hasParts) methods.add(name);
      else if (owner === value && !get && isPrimitive(part) && !isEmitter) own.push(name);
      else live.add(name);
    }
    owner = Object.getPrototypeOf(owner);
    if (typeof value === "function") break;
  }
  const builtin = (name: string) =>
    typeof value === "function" && /^(name|length|prototype|caller|arguments)$/.test(name);
  return {
    callable: typeof value === "function",
    iterable: Symbol.asyncIterator in value,
    methods: [...methods].filter((name) => !builtin(name)),
    live: [...live].filter((name) => !builtin(name)),
    own: own.filter((name) => !builtin(name)),
  };
}

export class Wire {
  private readonly lent: object[] = [];
  private readonly lentNumbers = new Map<object, number>();
  private readonly standins: object[] = [];
  private readonly borrowedNumbers = new WeakMap<object, number>();

  constructor(private readonly makeStandin: (description: Description) => object) {}

  /** The object that the other side means by the number. */
  find(id: number): object {
    return this.lent[id];
  }

  /** Gives a value as one message: the length of its text, the text, and then the bytes in it. */
  pack(value: unknown): Uint8Array<ArrayBuffer> {
    const parts: Uint8Array[] = [];
    const sent = this.send(value, parts);
    const lengths = parts.map(({ length }) => length);
    const text = new TextEncoder().encode(JSON.stringify({ sent, lengths }));
    const size = lengths.reduce((sum, length) => sum + length, 4 + text.length);
    const message = new Uint8Array(size);
    new DataView(message.buffer).setUint32(0, text.length);
    let at = 4;
    for (const part of [text, ...parts]) {
      message.set(part, at);
      at += part.length;
    }
    return message;
  }

  unpack(message: Uint8Array): unknown {
    const start = 4 + new DataView(message.buffer, message.byteOffset).getUint32(0);
    const { sent, lengths } = JSON.parse(new TextDecoder().decode(message.subarray(4, start)));
    let at = start;
    const parts = lengths.map((length: number) => message.slice(at, (at += length)));
    return this.receive(sent, parts);
  }

  private send(value: unknown, parts: Uint8Array[]): Sent {
    const sendFields = (fields: object) =>
      Object.fromEntries(
        Object.entries(fields).map(([name, field]) => [name, this.send(field, parts)]),
      );
    if (value === undefined) return { kind: "undefined" };
    if (value === null || typeof value === "string" || typeof value === "boolean") return value;
    if (typeof value === "number") {
      return Number.isFinite(value) ? value : { kind: "number", text: String(value) };
    }
    if (typeof value === "bigint") return { kind: "bigint", text: String(value) };
    if (typeof value === "symbol") throw new Error("Symbols can't be sent.");
    if (ArrayBuffer.isView(value) || value instanceof ArrayBuffer) {
      const bytes = ArrayBuffer.isView(value)
        ? new Uint8Array(value.buffer, value.byteOffset, value.byteLength)
        : new Uint8Array(value);
      return { kind: "bytes", part: parts.push(bytes) - 1 };
    }
    if (value instanceof Date) return { kind: "date", time: value.getTime() };
    if (value instanceof Error) {
      return { kind: "error", message: value.message, fields: sendFields(value) };
    }
    if (Array.isArray(value)) {
      return { kind: "list", items: value.map((item) => this.send(item, parts)) };
    }
    const home = this.borrowedNumbers.get(value);
    if (home !== undefined) return { kind: "yours", id: home };
    if (isData(value)) return { kind: "record", fields: sendFields(value) };
    return { kind: "mine", description: this.lend(value, parts) };
  }

  private lend(value: object, parts: Uint8Array[]): Description {
    let id = this.lentNumbers.get(value);
    if (id === undefined) {
      id = this.lent.push(value) - 1;
      this.lentNumbers.set(value, id);
    }
    const { own, ...description } = describe(value);
    const fields = value as Record<string, unknown>;
    const values = Object.fromEntries(own.map((name) => [name, this.send(fields[name], parts)]));
    return { id, ...description, values };
  }

  private receive(sent: Sent, parts: Uint8Array[]): unknown {
    const receiveFields = (fields: Record<string, Sent>) =>
      Object.fromEntries(
        Object.entries(fields).map(([name, field]) => [name, this.receive(field, parts)]),
      );
    if (typeof sent !== "object" || sent === null) return sent;
    switch (sent.kind) {
      case "undefined":
        return undefined;
      case "number":
        return Number(sent.text);
      case "bigint":
        return BigInt(sent.text);
      case "date":
        return new Date(sent.time);
      case "bytes":
        return parts[sent.part];
      case "error":
        return Object.assign(new Error(sent.message), receiveFields(sent.fields));
      case "list":
        return sent.items.map((item) => this.receive(item, parts));
      case "record":
        return receiveFields(sent.fields);
      case "yours":
        return this.lent[sent.id];
      case "mine":
        return this.borrow(sent.description, parts);
    }
  }

  private borrow(description: Description, parts: Uint8Array[]): object {
    const { id, values } = description;
    if (!this.standins[id]) {
      this.standins[id] = this.makeStandin(description);
      this.borrowedNumbers.set(this.standins[id], id);
    }
    const standin = this.standins[id];
    for (const [name, value] of Object.entries(values)) {
      Object.defineProperty(standin, name, {
        value: this.receive(value, parts),
        configurable: true,
        enumerable: true,
      });
    }
    return standin;
  }
}

/**
 * Requests of a page to Node. A single value is sent in a list, since a record that contains a
 * function would not be copied.
 */
export type MachineRequest =
  | { task: "call"; id: number; method: string | null; values: unknown[] }
  | { task: "get"; id: number; name: string }
  | { task: "iterate"; id: number }
  /**
   * Calls a method that fills memory. The memory has `length` bytes, and stands between the values
   * before and after it.
   */
  | {
      task: "fill";
      id: number;
      method: string;
      before: unknown[];
      length: number;
      after: unknown[];
    }
  /** Answers an event that had a number. */
  | { task: "answer"; number: number; failed: boolean; value: [unknown] };

/** The immediate answer of Node. */
export type MachineAnswer = { value: [unknown] } | { thrown: [unknown] } | { promised: number };

/** Later messages of Node to a page. */
export type MachineEvent =
  | { event: "settled"; number: number; failed: boolean; value: [unknown] }
  /** Asks for an answer once the page has finished what it is doing. */
  | { event: "finish"; number: number }
  /** Calls a function or method of the page; with a number it wants an answer. */
  | { event: "call"; id: number; method: string | null; values: unknown[]; number?: number };
