import type { JsonValue } from "./types.js";
import type { VoxelArrayConstructor } from "./voxeltypes.js";

/** Field name, type name and element count; the order of the fields is that of the file. */
export type FieldSpec = readonly [name: string, type: string, count: number];

/** The fields of a NIfTI-1 header. Names, units and codes are those of the format. */
export interface NiftiFields {
  sizeof_hdr: number;
  data_type: number[];
  db_name: number[];
  extents: number;
  session_error: number;
  regular: number;
  dim_info: number;
  /** Number of axes, then the counts along x, y, z, frames and components. */
  dim: number[];
  intent_p1: number;
  intent_p2: number;
  intent_p3: number;
  intent_code: number;
  datatype: number;
  bitpix: number;
  slice_start: number;
  /** Handedness of the quaternion, then the spacing along x, y and z in millimetres, and so on. */
  pixdim: number[];
  vox_offset: number;
  scl_slope: number;
  scl_inter: number;
  slice_end: number;
  slice_code: number;
  xyzt_units: number;
  cal_max: number;
  cal_min: number;
  slice_duration: number;
  toffset: number;
  glmax: number;
  glmin: number;
  descrip: number[];
  aux_file: number[];
  qform_code: number;
  sform_code: number;
  quatern_b: number;
  quatern_c: number;
  quatern_d: number;
  qoffset_x: number;
  qoffset_y: number;
  qoffset_z: number;
  /** Rows of the matrix from voxel indices to millimetres (RAS). */
  srow_x: number[];
  srow_y: number[];
  srow_z: number[];
  intent_name: number[];
  magic: number[];
  /** Says whether extensions follow. */
  blank: number[];
}

/** A NIfTI-1 header: its fields by name, and the bytes of its extensions. */
export class QivHeader {
  readonly internal: { typedefs: readonly FieldSpec[] } = { typedefs: [] };
  struct = {} as NiftiFields;
  extensions: Uint8Array | null = null;

  initializenifti(): number {
    throw new Error("not built yet");
  }
  initialize(_typedefs: readonly FieldSpec[]): number {
    throw new Error("not built yet");
  }
  getniftitype(
    _type: string | number,
  ): readonly [name: string, array: VoxelArrayConstructor, code: number] | -1 {
    throw new Error("not built yet");
  }
  gettypesize(_name: string): readonly [bytes: number, array: VoxelArrayConstructor] | undefined {
    throw new Error("not built yet");
  }
  /** Reads the fields and, up to `totallength`, the extensions. `swap`: the bytes are big-endian. */
  parse(_bytes: Uint8Array | ArrayBuffer, _totallength = 0, _swap = false): void {
    throw new Error("not built yet");
  }
  createNIFTIHeader(): void {
    throw new Error("not built yet");
  }
  createHeaderRawData(_keepextensions = false): { length: number; data: Uint8Array } {
    throw new Error("not built yet");
  }
  serialize(_dataonly = false): string {
    throw new Error("not built yet");
  }
  deserialize(_text: string, _onerror: (message: string) => void): boolean {
    throw new Error("not built yet");
  }
  setExtensions(_bytes: Uint8Array | null): void {
    throw new Error("not built yet");
  }
  getExtensions(): Uint8Array | null {
    return this.extensions;
  }
  setExtensionsFromArray(_comments: JsonValue[]): void {
    throw new Error("not built yet");
  }
  parseExtensionsToArray(): JsonValue[] {
    throw new Error("not built yet");
  }
  copyOrientationInfo(_other: QivHeader, _spacing: ArrayLike<number> | null = null): void {
    throw new Error("not built yet");
  }
  getDescription(): string {
    throw new Error("not built yet");
  }
}
