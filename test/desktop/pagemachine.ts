/*
 * Gives a page objects that live in Node, over two channels that share one Wire. Requests leave
 * through ask, which blocks until Node sends a value, an error to throw, or a number under which
 * `pending` keeps a promise. Events arrive through listen, a loop that settles those promises and
 * calls functions that the page lent. Calls with a number are answered through ask again.
 */
import {
  Wire,
  type MachineAnswer,
  type Description,
  type MachineEvent,
  type MachineRequest,
} from "./wire.js";

type Settle = { resolve(value: unknown): void; reject(reason: unknown): void };
type Callable = (...values: unknown[]) => unknown;

/**
 * Bytes that a page sends at a time. With more, the browser would wait for the page, which waits
 * for the browser.
 */
const pieceSize = 2 ** 22;

/**
 * The page's side of the connection: returns the objects that Node lends, as if they were in the
 * page.
 */
export function connect(address: string): unknown {
  const pending = new Map<number, Settle>();

  /** Waits for the answer, as calls of Node's synchronous functions must. */
  function send(step: "start" | "piece" | "ask", message: Uint8Array<ArrayBuffer>): string {
    const exchange = new XMLHttpRequest();
    exchange.open("POST", `${address}/${step}`, false);
    // A synchronous request of a page can't ask for binary data, so the bytes come as text. This
    // charset turns byte 0xE9 into U+F7E9, and ask keeps the low 8 bits, which are 0xE9 again.
    exchange.overrideMimeType("text/plain; charset=x-user-defined");
    exchange.send(message);
    return exchange.responseText;
  }

  function ask(request: MachineRequest | "start"): unknown {
    let message = wire.pack(request);
    // Of 10 MiB, two pieces of 4 MiB go ahead, and the last 2 MiB go with the request itself, at
    // which Node joins them.
    while (message.length > pieceSize) {
      send("piece", message.subarray(0, pieceSize));
      message = message.subarray(pieceSize);
    }
    const answered = send(request === "start" ? "start" : "ask", message);
    const bytes = Uint8Array.from(answered, (letter) => letter.charCodeAt(0));
    const result = wire.unpack(bytes) as MachineAnswer;
    if ("thrown" in result) throw result.thrown[0];
    if ("value" in result) return result.value[0];
    // The entry is there before the loop in listen can run again, so the settling event finds it.
    return new Promise((resolve, reject) => pending.set(result.promised, { resolve, reject }));
  }

  /**
   * Calls a function that fills memory. Node fills memory of its own, whose content is then copied
   * here.
   */
  function fill(id: number, method: string, values: unknown[], index: number): unknown {
    // For read(fd, target, 10, 100, 0) the index is 1: `before` is [fd] and `after` is [0]. Node
    // fills 100 bytes from the start of its own memory, and they are put into the target from byte
    // 10.
    const [target, offset = 0, length, ...after] = values.slice(index) as [
      Uint8Array,
      number?,
      number?,
      ...unknown[],
    ];
    const most = length ?? target.byteLength - offset;
    const before = values.slice(0, index);
    const filled = ask({ task: "fill", id, method, before, length: most, after });
    const take = (bytes: Uint8Array) => {
      new Uint8Array(target.buffer, target.byteOffset, target.byteLength).set(bytes, offset);
      return bytes.length;
    };
    if (!(filled instanceof Promise)) return take(filled as Uint8Array);
    return filled.then((bytes) => ({ bytesRead: take(bytes), buffer: target }));
  }

  function makeStandin({ id, callable, iterable, methods, live }: Description): object {
    const call = (method: string | null, values: unknown[]) =>
      ask({ task: "call", id, method, values });
    const standin = callable ? (...values: unknown[]) => call(null, values) : {};
    for (const name of methods) {
      const value = (...values: unknown[]) => {
        // Arguments are copied to Node, so what a method writes into them would not come back.
        // These two names go through fill instead, unless no argument is a view of memory.
        const index = /^read(Sync)?$/.test(name) ? values.findIndex(ArrayBuffer.isView) : -1;
        return index < 0 ? call(name, values) : fill(id, name, values, index);
      };
      Object.defineProperty(standin, name, { value, enumerable: true });
    }
    for (const name of live) {
      const get = () => ask({ task: "get", id, name });
      Object.defineProperty(standin, name, { get, enumerable: true });
    }
    if (iterable) {
      const value = () => ask({ task: "iterate", id });
      Object.defineProperty(standin, Symbol.asyncIterator, { value });
    }
    return standin;
  }

  const wire = new Wire(makeStandin);

  const answer = (number: number, failed: boolean, value: unknown) =>
    ask({ task: "answer", number, failed, value: [value] });

  async function run({ id, method, values, number }: Extract<MachineEvent, { event: "call" }>) {
    let failed = false;
    let value: unknown;
    try {
      const owner = wire.find(id);
      value = await (method === null
        ? (owner as Callable)(...values)
        : (owner as Record<string, Callable>)[method](...values));
    } catch (error) {
      if (number === undefined) return reportError(error);
      failed = true;
      value = error;
    }
    if (number !== undefined) answer(number, failed, value);
  }

  async function listen() {
    for (;;) {
      const response = await fetch(address).catch(() => null);
      // The program has ended.
      if (!response?.ok) return;
      const message = new Uint8Array(await response.arrayBuffer());
      for (const event of wire.unpack(message) as MachineEvent[]) {
        // Not awaited, because the function may itself wait for a promise that a later turn of
        // this loop settles.
        if (event.event === "call") void run(event);
        else if (event.event === "finish") answer(event.number, false, null);
        else if (event.failed) pending.get(event.number)?.reject(event.value[0]);
        else pending.get(event.number)?.resolve(event.value[0]);
      }
    }
  }

  // Must come before listen, since Node answers 410 to a page without a connection, and that ends
  // the loop.
  const root = ask("start");
  void listen();
  return root;
}
