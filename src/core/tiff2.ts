/**
 * Reads TIFF files with uncompressed pages: the directories, and the first sample of every pixel. A
 * page is read only when it is decoded.
 */
import { decodeSamples } from "./tiffsamples.js";
import { IFD, TiffIfd, type FieldValue } from "./tiffdirectory.js";
import type { DirectoryKind } from "./tifftags.js";

export { IFD, TiffIfd, type FieldValue, type TiffSamples } from "./tiffdirectory.js";
export { tags } from "./tifftags.js";

export interface DecodeOptions {
  ignoreImageData?: boolean;
  onlyFirst?: boolean;
  /** The kind of directory, if they are not pages. */
  kind?: DirectoryKind;
}

interface FieldType {
  size: number;
  read(view: DataView, at: number, littleEndian: boolean): number;
}

const ascii = 2;

const unsignedByte: FieldType = { size: 1, read: (view, at) => view.getUint8(at) };

/** How to read each type of field, by its code. */
const fieldTypes: Readonly<Record<number, FieldType | undefined>> = {
  1: unsignedByte,
  [ascii]: unsignedByte,
  3: { size: 2, read: (view, at, little) => view.getUint16(at, little) },
  4: { size: 4, read: (view, at, little) => view.getUint32(at, little) },
  5: {
    size: 8,
    read: (view, at, little) => view.getUint32(at, little) / view.getUint32(at + 4, little),
  },
  6: { size: 1, read: (view, at) => view.getInt8(at) },
  7: unsignedByte,
  8: { size: 2, read: (view, at, little) => view.getInt16(at, little) },
  9: { size: 4, read: (view, at, little) => view.getInt32(at, little) },
  10: {
    size: 8,
    read: (view, at, little) => view.getInt32(at, little) / view.getInt32(at + 4, little),
  },
  11: { size: 4, read: (view, at, little) => view.getFloat32(at, little) },
  12: { size: 8, read: (view, at, little) => view.getFloat64(at, little) },
};

/** Splits texts at their final NUL. Anything after the last NUL is dropped. */
function splitTexts(codes: number[]): string | string[] {
  const texts = codes
    .map((code) => String.fromCharCode(code))
    .join("")
    .split("\0")
    .slice(0, -1);
  return texts.length === 1 ? texts[0] : texts;
}

const subdirectories: readonly { tag: number; kind: "exif" | "gps" }[] = [
  { tag: 34665, kind: "exif" },
  { tag: 34853, kind: "gps" },
];

const entryBytes = 12;

/**
 * Pages may share fields, such as a description. All fields together may be this many times as
 * large as the file.
 */
const mostSharing = 10;

/** Reads a file in order: first the header, then page after page. */
export class TIFFDecoder {
  private readonly view: DataView;
  private readonly visited = new Set<number>();
  private bytesRead = 0;
  private littleEndian = true;
  private next = 0;

  constructor(private readonly bytes: Uint8Array) {
    this.view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  }

  /**
   * The position of the next page's directory. 0 before the header is read, and after the last
   * page.
   * @public
   */
  get nextIFD(): number {
    return this.next;
  }

  decodeHeader(): void {
    this.requireBytes(0, 8);
    const mark = this.view.getUint16(0);
    if (mark !== 0x4949 && mark !== 0x4d4d)
      throw new Error(`invalid byte order: 0x${mark.toString(16)}`);
    this.littleEndian = mark === 0x4949;
    if (this.view.getUint16(2, this.littleEndian) !== 42) throw new Error("not a TIFF file");
    this.next = this.view.getUint32(4, this.littleEndian);
  }

  decodeIFD({ ignoreImageData = false, kind }: DecodeOptions = {}): TiffIfd {
    const page = new TiffIfd(kind);
    const end = this.readDirectory(page, this.next);
    if (!ignoreImageData) page.data = decodeSamples(page, this.bytes, this.littleEndian);
    this.next = this.view.getUint32(end, this.littleEndian);
    return page;
  }

  decode(options: DecodeOptions = {}): TiffIfd[] {
    this.decodeHeader();
    const pages: TiffIfd[] = [];
    while (this.next !== 0 && !(options.onlyFirst && pages.length === 1))
      pages.push(this.decodeIFD(options));
    return pages;
  }

  pageCount(): number {
    return this.countUpTo(Infinity);
  }

  isMultiPage(): boolean {
    return this.countUpTo(2) === 2;
  }

  private countUpTo(limit: number): number {
    this.decodeHeader();
    let count = 0;
    for (; this.next !== 0 && count < limit; count++) this.decodeIFD({ ignoreImageData: true });
    if (count === 0) throw new Error("Unsupported ifdCount: 0");
    return count;
  }

  private requireBytes(start: number, length: number): void {
    if (start + length > this.bytes.length) throw new RangeError("The TIFF file is cut off.");
  }

  /** Reads a directory. Gives the position after its last entry. */
  private readDirectory(directory: IFD, start: number): number {
    if (this.visited.has(start)) throw new Error("The TIFF file's directories form a circle.");
    this.visited.add(start);
    this.requireBytes(start, 2);
    const end = start + 2 + this.view.getUint16(start, this.littleEndian) * entryBytes;
    this.requireBytes(start, end + 4 - start);
    let valueBytes = 0;
    for (let entry = start + 2; entry < end; entry += entryBytes) {
      const size = this.readEntry(directory, entry);
      valueBytes += size;
      this.bytesRead += entryBytes + size;
      // Fields can share their bytes. A damaged file could use this to ask for far more memory than
      // its size, or for hours of work.
      if (valueBytes > this.bytes.length || this.bytesRead > mostSharing * this.bytes.length)
        throw new RangeError("The fields of the TIFF page are larger than its file.");
    }
    for (const { tag, kind } of subdirectories) {
      const position = directory.fields.get(tag);
      if (typeof position !== "number") continue;
      directory[kind] = new IFD(kind);
      this.readDirectory(directory[kind], position);
    }
    return end;
  }

  /** Reads a field. Gives its size in bytes. */
  private readEntry(directory: IFD, entry: number): number {
    const { view, littleEndian } = this;
    const tag = view.getUint16(entry, littleEndian);
    const code = view.getUint16(entry + 2, littleEndian);
    const count = view.getUint32(entry + 4, littleEndian);
    const type = fieldTypes[code];
    if (!type) return 0;
    const size = count * type.size;
    const start = size <= 4 ? entry + 8 : view.getUint32(entry + 8, littleEndian);
    this.requireBytes(start, size);
    const values = Array.from({ length: count }, (_, i) =>
      type.read(view, start + i * type.size, littleEndian),
    );
    const value: FieldValue = code === ascii ? splitTexts(values) : values;
    directory.fields.set(tag, code !== ascii && count === 1 ? values[0] : value);
    return size;
  }
}

export function newobject(bytes: Uint8Array): TIFFDecoder {
  return new TIFFDecoder(bytes);
}

export function decode(bytes: Uint8Array, options?: DecodeOptions): TiffIfd[] {
  return newobject(bytes).decode(options);
}

export function pageCount(bytes: Uint8Array): number {
  return newobject(bytes).pageCount();
}

export function isMultiPage(bytes: Uint8Array): boolean {
  return newobject(bytes).isMultiPage();
}
