import { Gunzip, gzipSync } from "fflate";
import { joinBytes } from "./bytes.js";
import type { Bytes } from "./types.js";

/**
 * Packs bytes for callers that can't wait. For files, the platform's codec is faster. Higher levels
 * would make an image at most one percent smaller.
 */
export function gzip(bytes: Uint8Array): Bytes {
  return gzipSync(bytes, { level: 1, mtime: 0 }) as Bytes;
}

/** How many packed bytes are unpacked at once. They can become a thousand times as many. */
const pieceSize = 1 << 12;

/**
 * The most packed bytes in a row that may hold no data, such as the file's name. The unpacker copies
 * all of them for each new piece, so longer ones would take minutes.
 */
const mostWithoutData = 1 << 20;

const damage = "The packed data are damaged or incomplete.";

/**
 * Unpacks gzip data, which may have several members, and checks each against its checksum. It
 * unpacks only as much as the caller asks for, as a few packed bytes can hold gigabytes.
 */
export function* gunzipPieces(packed: Uint8Array): Generator<Bytes> {
  const view = new DataView(packed.buffer, packed.byteOffset, packed.byteLength);
  let pieces: Uint8Array[] = [];
  let member = { crc: -1, size: 0 };

  /** Whether the member ends at this position, so that its checksum and size stand before it. */
  const isEnd = (end: number) =>
    end >= 18 &&
    end <= packed.length &&
    view.getInt32(end - 8, true) === ~member.crc &&
    view.getUint32(end - 4, true) === member.size % 2 ** 32;
  const closeMember = (...ends: number[]) => {
    if (!ends.some(isEnd)) throw new Error(damage);
    member = { crc: -1, size: 0 };
  };
  const unpacker = new Gunzip((piece) => {
    pieces.push(piece);
    member.size += piece.length;
    member.crc = updateCrc(member.crc, piece);
  });
  unpacker.onmember = closeMember;
  // Some programs pad files with zeros. Up to nine zeros can belong to the last member. The
  // unpacker doesn't need them, and would take more than three as a damaged member.
  const filled = packed.findLastIndex((byte) => byte !== 0) + 1;
  const used = packed.subarray(0, filled + 3);
  let lastData = 0;
  for (let start = 0; start < used.length; start += pieceSize) {
    const end = start + pieceSize;
    unpacker.push(used.subarray(start, end), end >= used.length);
    if (pieces.length > 0) lastData = end;
    else if (end - lastData > mostWithoutData) throw new Error(damage);
    yield* pieces as Bytes[];
    pieces = [];
  }
  closeMember(...Array.from({ length: 10 }, (_, zeros) => filled + zeros));
}

/**
 * Reads from the start of a file how many bytes it has in all. `read` gets at least `needed` bytes.
 */
export interface SizeReader {
  needed: number;
  read(start: Uint8Array): number;
}

/**
 * Unpacks all data. With `announced`, fails if there are more bytes than the file's header says.
 */
export function gunzip(packed: Uint8Array, announced: SizeReader | null = null): Bytes {
  const pieces: Uint8Array[] = [];
  let total = 0;
  let mostBytes = Infinity;
  for (const piece of gunzipPieces(packed)) {
    pieces.push(piece);
    total += piece.length;
    if (announced && mostBytes === Infinity && total >= announced.needed) {
      mostBytes = announced.read(joinBytes(pieces));
    }
    if (total > mostBytes)
      throw new Error("The packed data are longer than the file's header says.");
  }
  return joinBytes(pieces);
}

const crcTable = Int32Array.from({ length: 256 }, (_, byte) => {
  for (let bit = 0; bit < 8; bit++) byte = byte & 1 ? (byte >>> 1) ^ 0xedb88320 : byte >>> 1;
  return byte;
});

function updateCrc(crc: number, bytes: Uint8Array): number {
  for (let i = 0; i < bytes.length; i++) crc = crcTable[(crc ^ bytes[i]) & 255] ^ (crc >>> 8);
  return crc;
}
