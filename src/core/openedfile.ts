import type { Bytes } from "./types.js";

export interface FileFacts {
  /** The name under which the file was found. */
  filename: string;
  /** Its size, or for a packed file the most that it can hold. */
  mostBytes: number;
  /** Turns a failed read into the error that the user sees. */
  explain: (reason: unknown) => unknown;
  release?: () => Promise<void>;
}

/** Fills the view with the bytes from this position on and says how many there were. */
export type Fill = (target: Uint8Array, position: number) => Promise<number>;

/** A file read from its start, unpacked on the way when its name ends in ".gz". */
export abstract class OpenedFile {
  protected taken = 0;

  constructor(private readonly facts: FileFacts) {}

  get filename(): string {
    return this.facts.filename;
  }

  /**
   * No more bytes than this can still come: hold sizes from a header against it before you
   * allocate. Exact for files that are not packed.
   */
  get remaining(): number {
    return this.facts.mostBytes - this.taken;
  }

  /** Fills the view with the next bytes and says how many came: fewer only where the file ends. */
  async readInto(target: Uint8Array): Promise<number> {
    try {
      const count = await this.fill(target, this.taken);
      this.taken += count;
      return count;
    } catch (reason) {
      throw this.facts.explain(reason);
    }
  }

  /** The next bytes, at most `count`: fewer only where the file ends. */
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

/** A file whose bytes can be asked for by their position. */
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
  /** What is left of the piece that came last; null at the end of the file. */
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
      // Looking one piece ahead brings out damage that shows only at the end of the file.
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

/** Deflate can't pack more bytes than these into one. */
const mostPacking = 1032;

/** A file that is unpacked as it is read; `fill` reads the `size` packed bytes. */
export async function openPacked(
  facts: Omit<FileFacts, "mostBytes">,
  size: number,
  fill: Fill,
  pieces: AsyncIterable<Uint8Array>,
): Promise<OpenedFile> {
  // Packed data end with the length of what they hold.
  const length = new Uint8Array(4);
  await fill(length, Math.max(0, size - length.length));
  const expectedBytes = new DataView(length.buffer).getUint32(0, true);
  return new PiecewiseFile({ ...facts, mostBytes: size * mostPacking }, pieces, expectedBytes);
}
