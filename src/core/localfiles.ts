import {
  type FileFacts,
  type OpenedFile,
  openPacked,
  PiecewiseFile,
  PlainFile,
} from "./openedfile.js";
import type { LocalMachine } from "./platform/types.js";

/** The operating system reads at most 2 GiB at once. */
const largestRequest = 2 ** 30;
const pieceSize = 2 ** 20;

/** Opens a file on the disk. `packed` says whether it holds gzip data. */
export async function openLocalFile(
  { fs, zlib }: LocalMachine,
  path: string,
  packed: boolean,
  explain: FileFacts["explain"],
): Promise<OpenedFile> {
  const file = await fs.promises.open(path).catch((reason) => {
    throw explain(reason);
  });
  const fill = async (target: Uint8Array, position: number) => {
    let filled = 0;
    while (filled < target.length) {
      const count = Math.min(target.length - filled, largestRequest);
      const { bytesRead } = await file.read(target, filled, count, position + filled);
      if (bytesRead === 0) break;
      filled += bytesRead;
    }
    return filled;
  };
  async function* pieces() {
    const stream = file.createReadStream({ highWaterMark: pieceSize, autoClose: false });
    const unpacked = packed ? stream.pipe(zlib.createGunzip({ chunkSize: pieceSize })) : stream;
    stream.on("error", (error) => unpacked.destroy(error));
    try {
      yield* unpacked as AsyncIterable<Uint8Array>;
    } finally {
      stream.destroy();
    }
  }

  try {
    const { size } = await file.stat();
    const facts = { filename: path, explain, release: () => file.close() };
    if (packed) return await openPacked(facts, size, fill, pieces());
    // Pipes and devices have no size.
    return size > 0
      ? new PlainFile({ ...facts, mostBytes: size }, fill)
      : new PiecewiseFile({ ...facts, mostBytes: Infinity }, pieces());
  } catch (error) {
    await file.close();
    throw error;
  }
}

/**
 * Replaces a file safely. `write` makes a new file beside the old one, which stays whole until the
 * new one takes its place.
 */
export async function replaceFile(
  local: LocalMachine,
  path: string,
  write: (beside: string, onDisk: { flush: boolean }) => Promise<void>,
): Promise<void> {
  const replacement = startReplacing(local, path);
  try {
    await write(replacement.beside, replacement);
    replacement.finish();
  } catch (error) {
    throw replacement.abandon(error);
  }
}

/** Replaces a file by a short text, which is on the disk when this returns. */
export function replaceTextSync(local: LocalMachine, path: string, text: string): void {
  const replacement = startReplacing(local, path);
  try {
    local.fs.writeFileSync(replacement.beside, text, { flush: replacement.flush });
    replacement.finish();
  } catch (error) {
    throw replacement.abandon(error);
  }
}

function startReplacing({ fs, path: paths }: LocalMachine, path: string) {
  const present = fs.statSync(path, { throwIfNoEntry: false });
  if (present) fs.accessSync(path, fs.constants.W_OK);
  // Devices and pipes can't be replaced, so they are written directly.
  if (present && !present.isFile()) {
    return { beside: path, flush: false, finish() {}, abandon: (error: unknown) => error };
  }
  const target = present ? fs.realpathSync.native(path) : path;
  const name = `.qivara-${Math.random().toString(36).slice(2)}.part`;
  const beside = paths.join(paths.dirname(target), name);
  return {
    beside,
    // Without this, a power cut after the renaming could destroy both the old and the new bytes.
    flush: true,
    finish() {
      if (present) fs.chmodSync(beside, present.mode);
      fs.renameSync(beside, target);
    },
    /** Removes the new file. In the reason, names the file that the user knows. */
    abandon(reason: unknown) {
      fs.rmSync(beside, { force: true });
      if (reason instanceof Error) reason.message = reason.message.replaceAll(beside, path);
      return reason;
    },
  };
}

async function* gzipped({ zlib }: LocalMachine, arrays: Uint8Array[]): AsyncGenerator<Uint8Array> {
  const packer = zlib.createGzip({ chunkSize: pieceSize });
  for (const bytes of arrays) {
    for (let start = 0; start < bytes.length; start += largestRequest) {
      packer.write(bytes.subarray(start, start + largestRequest));
    }
  }
  packer.end();
  yield* packer as AsyncIterable<Uint8Array>;
}

/**
 * Writes a text or bytes, which may come in pieces. Only bytes are packed with gzip, if `packed` is
 * set.
 */
export async function writeLocalFile(
  local: LocalMachine,
  path: string,
  data: string | string[] | Uint8Array[],
  packed = false,
): Promise<void> {
  const content = packed ? gzipped(local, data as Uint8Array[]) : data;
  await replaceFile(local, path, (beside, { flush }) =>
    local.fs.promises.writeFile(beside, content, { flush }),
  );
}

/** Whether a path is this folder or lies inside it. Both must be real paths, without links. */
export function liesIn(
  { path }: Pick<LocalMachine, "path">,
  folder: string,
  name: string,
): boolean {
  const way = path.relative(folder, name);
  return !path.isAbsolute(way) && way.split(path.sep)[0] !== "..";
}
