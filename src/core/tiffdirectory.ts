import { tags, type DirectoryKind } from "./tifftags.js";

export type FieldValue = number | string | number[] | string[];

/** One number for each pixel. The type of the array is that of the file. */
export type TiffSamples = Uint8Array | Uint16Array | Int16Array | Float32Array;

/** A directory of a TIFF file: its fields by tag number. */
export class IFD {
  readonly fields = new Map<number, FieldValue>();
  exif?: IFD;
  gps?: IFD;
  private named?: Readonly<Record<string, FieldValue>>;

  constructor(readonly kind: DirectoryKind) {
    if (!kind) throw new Error("missing kind");
  }

  /** A field by tag number or name. */
  get(tag: number | string): FieldValue | undefined {
    if (typeof tag !== "number" && typeof tag !== "string")
      throw new TypeError("expected a number or string");
    const number = typeof tag === "string" ? tags[this.kind].tagsByName.get(tag) : tag;
    return number === undefined ? undefined : this.fields.get(number);
  }

  /** The fields by their names. Fields without a known name are left out. */
  get map(): Readonly<Record<string, FieldValue>> {
    this.named ??= Object.fromEntries(
      Array.from(this.fields).flatMap(([tag, value]) => {
        const name = tags[this.kind].tagsById.get(tag);
        return name ? [[name, value]] : [];
      }),
    );
    return this.named;
  }
}

/**
 * The directory of a page.
 * @public
 */
export class TiffIfd extends IFD {
  /** The page's samples, row after row; empty until they are decoded. */
  data: TiffSamples = new Uint8Array(0);

  constructor(kind: DirectoryKind = "standard") {
    super(kind);
  }

  get newSubfileType() {
    return this.number(254);
  }
  get width() {
    return this.number(256);
  }
  get imageWidth() {
    return this.width;
  }
  get height() {
    return this.number(257);
  }
  get imageLength() {
    return this.height;
  }
  get size() {
    return (this.width ?? 0) * (this.height ?? 0);
  }
  /** One number, or one for each sample of a pixel. */
  get bitsPerSample() {
    return this.numberOrNumbers(258);
  }
  get compression() {
    return this.number(259) || 1;
  }
  /** PhotometricInterpretation: 1 black is zero, 2 RGB. */
  get type() {
    return this.number(262);
  }
  get fillOrder() {
    return this.number(266) || 1;
  }
  get documentName() {
    return this.fields.get(269);
  }
  get imageDescription() {
    return this.fields.get(270);
  }
  get stripOffsets() {
    return this.numbers(273);
  }
  get orientation() {
    return this.number(274);
  }
  get samplesPerPixel() {
    return this.number(277);
  }
  get components() {
    return this.samplesPerPixel;
  }
  get rowsPerStrip() {
    return this.number(278);
  }
  get stripByteCounts() {
    return this.numbers(279);
  }
  get minSampleValue() {
    return this.number(280) || 0;
  }
  get maxSampleValue() {
    return this.number(281) || 2 ** (this.numbers(258)?.[0] ?? 0) - 1;
  }
  /** Pixels per resolution unit, as stored. */
  get xResolution() {
    return this.number(282);
  }
  get yResolution() {
    return this.number(283);
  }
  /** 1 when the samples of each pixel are stored together. */
  get planarConfiguration() {
    return this.number(284) || 1;
  }
  get resolutionUnit() {
    return this.number(296) || 2;
  }
  get dateTime() {
    return this.fields.get(306);
  }
  /** The date and time, in the local time zone. */
  get date(): Date {
    const parts = /^(\d{4}):(\d\d):(\d\d) (\d\d):(\d\d):(\d\d)$/.exec(String(this.dateTime));
    if (!parts) throw new Error(`Unsupported date: ${this.dateTime}`);
    const [year, month, day, hours, minutes, seconds] = parts.slice(1).map(Number);
    return new Date(year, month - 1, day, hours, minutes, seconds);
  }
  get predictor() {
    return this.number(317) || 1;
  }
  /**
   * Whether the page is stored in tiles instead of strips. Only then has it the field TileOffsets
   * (324).
   */
  get isTiled() {
    return this.fields.has(324);
  }
  get sampleFormat() {
    return this.numberOrNumbers(339) || 1;
  }
  get sMinSampleValue() {
    return this.number(340) || this.minSampleValue;
  }
  get sMaxSampleValue() {
    return this.number(341) || this.maxSampleValue;
  }

  private number(tag: number): number | undefined {
    const value = this.fields.get(tag);
    return typeof value === "number" ? value : undefined;
  }

  private numberOrNumbers(tag: number): number | number[] | undefined {
    return this.number(tag) ?? this.numbers(tag);
  }

  private numbers(tag: number): number[] | undefined {
    const value = this.fields.get(tag);
    if (typeof value === "number") return [value];
    return Array.isArray(value) ? value.map(Number) : undefined;
  }
}
