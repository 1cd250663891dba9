import type { Bytes } from "./types.js";

export interface FileFacts {
  /** The name under which the file was found. */
  filename: string;
  /** The file's size. For a packed file, the most that it can hold. */
  mostBytes: number;
  /** Turns a failed read into the error that the user sees. */
  explain: (reason: unknown) => unknown;
  release?: () => Promise<void>;
}

/** Reads the bytes from this position on into `target`. Gives the number of bytes read. */
export type Fill = (target: Uint8Array, position: number) => Promise<number>;

/** A file that is read from its start. Files with names in ".gz" are unpacked on the way. */
export abstract class OpenedFile {
  protected taken = 0;

  constructor(private readonly facts: FileFacts) {}

  get filename(): string {
    return this.facts.filename;
  }

  /**
   * The most bytes that can still come; for files that are not packed, exactly as many. Check sizes
   * from a header against this before you allocate memory.
   */
  get remaining(): number {
    return this.facts.mostBytes - this.taken;
  }

  /**
   * Reads the next bytes into `target`. Gives their number, which is smaller than the target only
   * at the end of the file.
   */
  async readInto(target: Uint8Array): Promise<number> {
    try {
      const count = await this.fill(target, this.taken);
      this.taken += count;
      return count;
    } catch (reason) {
      throw this.facts.explain(reason);
    }
  }

  /** The next `count` bytes; fewer only at the end of the file. */
  async read(count: number): Promise<Bytes> {
    const bytes = new Uint8Array(Math.min(count, this.remaining));
    const came = await this.readInto(bytes);
    return came < bytes.length ? bytes.slice(0, came) : bytes;
  }

  readRest(): Promise<Bytes> {
    return this.read(this.remaining);
  }

  async close(): Promise<void> {
    await this.facts.release?.();
  }

  protected abstract fill: Fill;
}

/** A file that can be read from any position. */
export class PlainFile extends OpenedFile {
  constructor(
    facts: FileFacts,
    protected readonly fill: Fill,
  ) {
    super(facts);
  }
}

/** A file that comes in pieces, such as a packed one. */
export class PiecewiseFile extends OpenedFile {
  private readonly pieces: AsyncIterator<Uint8Array>;
  /** The unread rest of the last piece; null at the end of the file. */
  private piece: Uint8Array | null = new Uint8Array(0);

  constructor(
    facts: FileFacts,
    pieces: AsyncIterable<Uint8Array>,
    /** The length that the file says it has. */
    private readonly expectedBytes = 0,
  ) {
    super(facts);
    this.pieces = pieces[Symbol.asyncIterator]();
  }

  override async readRest(): Promise<Bytes> {
    let bytes = new Uint8Array(
      Math.max(0, Math.min(this.expectedBytes - this.taken, this.remaining)),
    );
    let length = await this.readInto(bytes);
    while (this.piece) {
      const larger = new Uint8Array(2 * bytes.length + this.piece.length);
      larger.set(bytes);
      length += await this.readInto(larger.subarray(length));
      bytes = larger;
    }
    return length < bytes.length ? bytes.slice(0, length) : bytes;
  }

  override async close(): Promise<void> {
    await this.pieces.return?.();
    await super.close();
  }

  protected readonly fill: Fill = async (target) => {
    let filled = 0;
    for (;;) {
      // Reading one piece ahead reveals damage that shows only at the end of the file.
      while (this.piece?.length === 0) {
        const next = await this.pieces.next();
        this.piece = next.done ? null : next.value;
      }
      if (!this.piece || filled === target.length) return filled;
      const part = this.piece.subarray(0, target.length - filled);
      target.set(part, filled);
      filled += part.length;
      this.piece = this.piece.subarray(part.length);
    }
  };
}

/** Deflate packs at most this many bytes into one. */
const mostPacking = 1032;

/** Opens a packed file, which is unpacked as it is read. `fill` reads its `size` packed bytes. */
export async function openPacked(
  facts: Omit<FileFacts, "mostBytes">,
  size: number,
  fill: Fill,
  pieces: AsyncIterable<Uint8Array>,
): Promise<OpenedFile> {
  // Packed data end with the number of unpacked bytes.
  const length = new Uint8Array(4);
  await fill(length, Math.max(0, size - length.length));
  const expectedBytes = new DataView(length.buffer).getUint32(0, true);
  return new PiecewiseFile({ ...facts, mostBytes: size * mostPacking }, pieces, expectedBytes);
}
