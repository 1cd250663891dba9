import { binaryToComments, commentsToBinary, hasEntries, swapEntries } from "./headerextensions.js";
import { defaultFields, niftiheaderspec, type FieldSpec, type NiftiFields } from "./niftifields.js";
import type { JsonRecord, JsonValue } from "./types.js";
import {
  describeForeignType,
  findVoxelType,
  swapBytes,
  type VoxelArrayConstructor,
  type VoxelType,
} from "./voxeltypes.js";

export type { FieldSpec, NiftiFields } from "./niftifields.js";

/** Size of the fields and the extension flag. Extensions and voxels follow. */
export const headerBytes = 352;

/** The largest size that a header can hold for one axis. */
const largestCount = 65535;

const kind = "QivHeader";

type FieldValue = number | number[];

function elementType(name: string): VoxelType {
  const type = findVoxelType(name);
  if (!type) throw new Error(`A header can't hold numbers of type ${name}.`);
  return type;
}

function isFieldValue(value: unknown): value is FieldValue {
  return [value].flat().every((element) => typeof element === "number");
}

function isFieldSpec(value: unknown): value is FieldSpec {
  if (!Array.isArray(value)) return false;
  const [name, type, count] = value as unknown[];
  return typeof name === "string" && typeof type === "string" && Number.isInteger(count);
}

/** A NIfTI-1 header: its fields by name, and the bytes of its extensions. */
export class QivHeader {
  readonly internal: { typedefs: readonly FieldSpec[] } = { typedefs: [] };
  struct = {} as NiftiFields;
  extensions: Uint8Array | null = null;

  initializenifti(): number {
    return this.initialize(niftiheaderspec);
  }

  /** Takes a table of fields and clears their values. Gives their size in bytes. */
  initialize(typedefs: readonly FieldSpec[]): number {
    this.internal.typedefs = typedefs;
    this.setFields(typedefs.map(([name, , count]) => [name, count === 1 ? 0 : []]));
    return typedefs.reduce((total, [, type, count]) => total + count * elementType(type).size, 0);
  }

  /** @public */
  getniftitype(
    type: string | number,
  ): readonly [name: string, array: VoxelArrayConstructor, code: number] | -1 {
    const found = findVoxelType(type);
    return found ? [found.name, found.array, found.code] : -1;
  }

  /** @public */
  gettypesize(name: string): readonly [bytes: number, array: VoxelArrayConstructor] | undefined {
    const found = findVoxelType(name);
    return found ? [found.size, found.array] : undefined;
  }

  /**
   * Reads the fields, and the extensions up to `totallength`. `swap` means that the bytes are
   * big-endian.
   */
  parse(file: Uint8Array | ArrayBuffer, totallength = 0, swap = false): void {
    const bytes = file instanceof Uint8Array ? file : new Uint8Array(file);
    if (bytes.length < Math.max(headerBytes, totallength)) {
      throw new Error("The file ends inside its header.");
    }
    this.initializenifti();
    let offset = 0;
    this.setFields(
      niftiheaderspec.map(([name, type, count]) => {
        const { array, size } = elementType(type);
        const field = new Uint8Array(bytes.subarray(offset, (offset += count * size)));
        if (swap) swapBytes(field, size);
        const values = Array.from(new array(field.buffer));
        return [name, count === 1 ? values[0] : values];
      }),
    );

    const voxelType = findVoxelType(this.struct.datatype);
    if (!voxelType) {
      const content = describeForeignType(this.struct.datatype);
      throw new Error(`The image holds ${content}, which can't be read.`);
    }
    this.struct.bitpix = 8 * voxelType.size;

    this.extensions = null;
    if (totallength > headerBytes) {
      this.extensions = new Uint8Array(bytes.subarray(headerBytes, totallength));
      if (swap) swapEntries(this.extensions);
    }
  }

  createNIFTIHeader(): void {
    this.internal.typedefs = niftiheaderspec;
    this.struct = defaultFields();
  }

  /** The header as the bytes of a file, with its extensions if `keepextensions` is set. */
  createHeaderRawData(keepextensions = false): { length: number; data: Uint8Array<ArrayBuffer> } {
    if (this.internal.typedefs.length === 0) throw new Error("The header is empty.");
    const extensions = (keepextensions && this.extensions) || new Uint8Array(0);
    const length = headerBytes + extensions.length;
    this.struct.blank = [hasEntries(extensions) ? 1 : 0, 0, 0, 0];
    this.struct.vox_offset = length;
    this.countAxes();

    const data = new Uint8Array(length);
    let offset = 0;
    for (const [name, type, count] of this.internal.typedefs) {
      const value = this.struct[name as keyof NiftiFields];
      const values = typeof value === "number" ? [value] : value;
      if (!values?.length) throw new Error(`The field ${name} of the header is not set.`);
      const { array, size } = elementType(type);
      const elements = new array(count);
      elements.set(values.slice(0, count));
      data.set(new Uint8Array(elements.buffer), offset);
      offset += count * size;
    }
    data.set(extensions, headerBytes);
    return { length, data };
  }

  serialize(dataonly = false): string {
    const defs = dataonly ? null : this.internal.typedefs;
    return JSON.stringify({ qivformat: kind, data: this.struct, defs });
  }

  deserialize(text: string, onerror: (message: string) => void): boolean {
    let document: JsonRecord | null;
    try {
      document = JSON.parse(text) as JsonRecord | null;
    } catch {
      onerror("image header does not come from a valid JSON string");
      return false;
    }
    if (document?.qivformat !== kind) {
      onerror(`Bad JSON File element qivformat does not equal "${kind}"`);
      return false;
    }
    const { data, defs } = document;
    this.internal.typedefs = Array.isArray(defs) ? defs.filter(isFieldSpec) : [];
    const fields = Object.entries((data ?? {}) as JsonRecord);
    this.setFields(fields.filter((field): field is [string, FieldValue] => isFieldValue(field[1])));
    return true;
  }

  /**
   * Null leaves the extensions as they are.
   * @public
   */
  setExtensions(bytes: Uint8Array | null): void {
    if (bytes) this.extensions = bytes;
  }

  /** @public */
  getExtensions(): Uint8Array | null {
    return this.extensions;
  }

  /**
   * Replaces the extensions by the comments. Bytes that could not be read before are kept after
   * them. An empty list changes nothing.
   */
  setExtensionsFromArray(comments: JsonValue[]): void {
    if (comments.length === 0) return;
    this.extensions = commentsToBinary(comments, this.extensions ?? undefined);
  }

  /** Reads the comments from the extensions. Those of other programs come as "Legacy". */
  parseExtensionsToArray(): JsonValue[] {
    return this.extensions ? binaryToComments(this.extensions) : [];
  }

  /**
   * Copies the position and orientation of another header. With `spacing` (millimetres), the voxels
   * keep that size.
   */
  copyOrientationInfo(other: QivHeader, spacing: ArrayLike<number> | null = null): void {
    const { struct: to } = this;
    const { struct: from } = other;
    to.qform_code = from.qform_code;
    to.sform_code = from.sform_code;
    to.quatern_b = from.quatern_b;
    to.quatern_c = from.quatern_c;
    to.quatern_d = from.quatern_d;
    to.qoffset_x = from.qoffset_x;
    to.qoffset_y = from.qoffset_y;
    to.qoffset_z = from.qoffset_z;
    to.srow_x = [...from.srow_x];
    to.srow_y = [...from.srow_y];
    to.srow_z = [...from.srow_z];
    // `db_name` says whether the image's position is known at all.
    to.db_name = [...from.db_name];
    to.pixdim[0] = from.pixdim[0];
    if (!spacing) return;
    to.pixdim.splice(1, 3, ...from.pixdim.slice(1, 4));
    this.setSpacing(spacing);
  }

  /** Changes the size of the voxels. Their axes and the place of the first voxel stay the same. */
  setSpacing(spacing: ArrayLike<number>): void {
    const { pixdim, qform_code, sform_code, srow_x, srow_y, srow_z } = this.struct;
    for (let axis = 0; axis < 3; axis++) {
      const length = Math.hypot(srow_x[axis], srow_y[axis], srow_z[axis]);
      // If there is a quaternion, the matrix may lead to a template of another size. It must keep
      // that factor.
      const before = qform_code > 0 ? Math.abs(pixdim[axis + 1]) || 1 : length;
      pixdim[axis + 1] = spacing[axis];
      if (sform_code <= 0 || length === 0) continue;
      for (const row of [srow_x, srow_y, srow_z]) row[axis] *= spacing[axis] / before;
    }
  }

  getDescription(): string {
    const { struct } = this;
    const type = findVoxelType(struct.datatype)?.name;
    const fixed = (values: number[], digits: number) =>
      values.map((value) => `${value.toFixed(digits)} `).join("");
    const lines = [
      `\tData Type = ${type}(${struct.datatype}) (Bits per pixel=${struct.bitpix}), ` +
        `Vox_Offset=${struct.vox_offset}, Extension Size=${this.extensions?.length ?? 0}`,
      `\tScale=${struct.scl_slope}, Shift=${struct.scl_inter}`,
      `\tOrientation Matrix (qform_code=${struct.qform_code}, sform_code=${struct.sform_code})`,
    ];
    if (struct.qform_code > 0) {
      const { quatern_b, quatern_c, quatern_d, qoffset_x, qoffset_y, qoffset_z } = struct;
      const quaternion = [quatern_b, quatern_c, quatern_d, qoffset_x, qoffset_y, qoffset_z];
      lines.push(`    Quaternion = [ \t${fixed(quaternion, 2)} ]`);
    }
    if (struct.sform_code > 0) {
      const rows = [struct.srow_x, struct.srow_y, struct.srow_z];
      lines.push(`\tMatrix= ${rows.map((row) => ` [ ${fixed(row, 3)}] \n\t\t`).join("")}`);
    }
    const comments = this.parseExtensionsToArray();
    if (comments.length > 0) {
      lines.push("\tExtensions:\n\t-----------", ...comments.flatMap(describeComment));
    }
    return lines.join("\n") + "\n";
  }

  private setFields(fields: [name: string, value: FieldValue][]): void {
    this.struct = Object.fromEntries(fields) as unknown as NiftiFields;
  }

  /**
   * Sets `dim[0]`. Other programs read only that many axes, so it must include the last one in use.
   */
  private countAxes(): void {
    const { dim } = this.struct;
    if (!dim) return;
    const largest = Math.max(...dim);
    if (largest > largestCount) {
      throw new Error(`An image file can't hold ${largest} voxels or frames along one axis.`);
    }
    for (let axis = 1; axis <= 5; axis++) if (dim[axis] > 1) dim[0] = Math.max(dim[0], axis);
  }
}

function describeComment(comment: JsonValue): string[] {
  const indent = "\t      ";
  const record = typeof comment === "object" && comment !== null ? comment : { Comment: comment };
  return Object.entries(record).flatMap(([key, value]) => {
    if (typeof value !== "object" || value === null) {
      return [`\t  ${key}:\n${indent}${JSON.stringify(value)}\n`];
    }
    const members = Object.entries(value).map(
      ([name, member]) => `${indent}${name}: ${JSON.stringify(member)}`,
    );
    return [`\t  ${key}:`, ...members];
  });
}
