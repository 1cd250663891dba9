/**
 * Starts the compiled library. The pack scripts carry this file in front of the library, so it
 * imports nothing but types.
 */
import type { LibraryModule } from "../src/core/types.js";

interface LibraryEntries {
  memory: WebAssembly.Memory;
  /** 1 when this build offers the plug-in's entries. */
  plugin: WebAssembly.Global<"i32">;
  allocate_js_array(bytes: number): number;
  startCall(): void;
  resultOfFailure(): number;
  codeOfFailure(): number;
  /** Frees what the call has allocated, except its result. Tells whether the result is a block. */
  finishCall(result: number): number;
}

/** The library together with what its loader adds. */
export interface LoadedLibrary extends LibraryModule {
  /** Why the last call failed, in the library's words. Empty when it broke off without a reason. */
  failure: string;
  /** The code of a failure that callers must tell apart; see assembly/base/failure.ts. */
  failureCode: number;
  /** The messages that go into a log file, in places without files. */
  messages: string[];
}

/** Reads a text of the library's own language: 16-bit units, preceded by their size in bytes. */
function readOwnText(memory: WebAssembly.Memory, address: number): string {
  if (address === 0) return "";
  const start = address >>> 0;
  const bytes = new Uint32Array(memory.buffer, start - 4, 1)[0];
  return new TextDecoder("utf-16le").decode(new Uint8Array(memory.buffer, start, bytes));
}

export async function instantiate(bytes: BufferSource, plugin = true): Promise<LoadedLibrary> {
  const { instance } = await WebAssembly.instantiate(bytes, {
    env: {
      abort(message: number, file: number, line: number) {
        library.failure = readOwnText(entries.memory, message) || "Failed check";
        throw new Error(library.failure, { cause: `${readOwnText(entries.memory, file)}:${line}` });
      },
      "console.log": (text: number) => print(readOwnText(entries.memory, text)),
    },
    library: {
      openLog(name: number) {
        const log = library.openLog(readOwnText(entries.memory, name));
        if (log) print = log;
        return log ? 1 : 0;
      },
    },
  });
  const entries = instance.exports as unknown as LibraryEntries;
  const functions = instance.exports as Record<string, (...inputs: number[]) => number>;
  entries.plugin.value = plugin ? 1 : 0;

  let print = (text: string) => console.log(text);

  /** Copies a text into the library. It is freed with the call. */
  function copyText(text: string): number {
    const characters = new TextEncoder().encode(text);
    const address = entries.allocate_js_array(characters.length + 1) >>> 0;
    const copy = new Uint8Array(entries.memory.buffer, address, characters.length + 1);
    copy.set(characters);
    copy[characters.length] = 0;
    return address;
  }

  const library: LoadedLibrary = {
    memory: entries.memory,
    failure: "",
    failureCode: 0,
    messages: [],
    openLog() {
      library.messages = [];
      return (text) => library.messages.push(text);
    },
    call(entry, ...inputs) {
      let result: number;
      library.failure = "";
      library.failureCode = 0;
      entries.startCall();
      try {
        if (typeof functions[entry] !== "function") {
          library.failure = `There is no entry ${entry}.`;
          throw new Error(library.failure);
        }
        const numbers = inputs.map((input) =>
          typeof input === "number" ? input : copyText(input),
        );
        result = functions[entry](...numbers) ?? 0;
      } catch (error) {
        result = entries.resultOfFailure();
        library.failureCode = entries.codeOfFailure();
        const { message, cause = "library" } = error as Error;
        // The debug flag comes last.
        if (Number(inputs[inputs.length - 1]) > 0) print(`${entry}: ${message} (${cause})`);
      }
      const isBlock = entries.finishCall(Number.isInteger(result) ? result : 0) !== 0;
      return isBlock ? result >>> 0 : result;
    },
  };
  return library;
}

/** Pages, workers and the command line start the library with this function. */
export async function initialize(
  done: (library: LibraryModule) => void,
  _filename: string,
  bytes: BufferSource,
  plugin = true,
): Promise<LibraryModule> {
  const library = await instantiate(bytes, plugin);
  done(library);
  return library;
}
