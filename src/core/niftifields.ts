/**
 * A field of a header: its name, type and number of elements. The fields stand in the order of the
 * file.
 */
export type FieldSpec = readonly [name: string, type: string, count: number];

/** The NIfTI-1 header with its extension flag: 352 bytes. */
export const niftiheaderspec = [
  ["sizeof_hdr", "uint", 1],
  ["data_type", "uchar", 10],
  ["db_name", "uchar", 18],
  ["extents", "uint", 1],
  ["session_error", "ushort", 1],
  ["regular", "uchar", 1],
  ["dim_info", "uchar", 1],
  ["dim", "ushort", 8],
  ["intent_p1", "float", 1],
  ["intent_p2", "float", 1],
  ["intent_p3", "float", 1],
  ["intent_code", "ushort", 1],
  ["datatype", "ushort", 1],
  ["bitpix", "ushort", 1],
  ["slice_start", "ushort", 1],
  ["pixdim", "float", 8],
  ["vox_offset", "float", 1],
  ["scl_slope", "float", 1],
  ["scl_inter", "float", 1],
  ["slice_end", "ushort", 1],
  ["slice_code", "uchar", 1],
  ["xyzt_units", "uchar", 1],
  ["cal_max", "float", 1],
  ["cal_min", "float", 1],
  ["slice_duration", "float", 1],
  ["toffset", "float", 1],
  ["glmax", "uint", 1],
  ["glmin", "uint", 1],
  ["descrip", "uchar", 80],
  ["aux_file", "uchar", 24],
  ["qform_code", "ushort", 1],
  ["sform_code", "ushort", 1],
  ["quatern_b", "float", 1],
  ["quatern_c", "float", 1],
  ["quatern_d", "float", 1],
  ["qoffset_x", "float", 1],
  ["qoffset_y", "float", 1],
  ["qoffset_z", "float", 1],
  ["srow_x", "float", 4],
  ["srow_y", "float", 4],
  ["srow_z", "float", 4],
  ["intent_name", "uchar", 16],
  ["magic", "uchar", 4],
  ["blank", "uchar", 4],
] as const satisfies readonly FieldSpec[];

type Spec = (typeof niftiheaderspec)[number];

/**
 * The values of the header's fields: a number, or a list if a field has several. The most important
 * ones:
 * - `dim`: the number of axes, then the counts along x, y, z, frames and components
 * - `pixdim`: the handedness of the quaternion, then the spacings in millimetres
 * - `srow_x`, `srow_y`, `srow_z`: the rows of the matrix from voxel indices to millimetres (RAS)
 * - `blank`: whether extensions follow
 */
export type NiftiFields = {
  [Field in Spec as Field[0]]: Field[2] extends 1 ? number : number[];
};

function characters(text: string, count: number): number[] {
  return Array.from({ length: count }, (_, i) => text.charCodeAt(i) || 0);
}

/** The header of a new image: 64 × 64 × 64 bytes at 1 mm. */
export function defaultFields(): NiftiFields {
  return {
    sizeof_hdr: 348,
    data_type: characters("", 10),
    db_name: characters("", 18),
    extents: 0,
    session_error: 0,
    regular: 0,
    dim_info: 0,
    dim: [3, 64, 64, 64, 1, 0, 0, 0],
    intent_p1: 0,
    intent_p2: 0,
    intent_p3: 0,
    intent_code: 0,
    datatype: 2,
    bitpix: 8,
    slice_start: 0,
    pixdim: [1, 1, 1, 1, 1, 1, 1, 1],
    vox_offset: 352,
    scl_slope: 1,
    scl_inter: 0,
    slice_end: 0,
    slice_code: 0,
    xyzt_units: 2,
    cal_max: 255,
    cal_min: 0,
    slice_duration: 1,
    toffset: 0,
    glmax: 208,
    glmin: 0,
    descrip: characters("default qivImageHeader", 80),
    aux_file: characters("none", 24),
    qform_code: 0,
    sform_code: 1,
    quatern_b: 0,
    quatern_c: 0,
    quatern_d: 1,
    qoffset_x: 0,
    qoffset_y: 0,
    qoffset_z: 0,
    srow_x: [1, 0, 0, 0],
    srow_y: [0, 1, 0, 0],
    srow_z: [0, 0, 1, 0],
    intent_name: characters("", 16),
    magic: characters("n+1", 4),
    blank: characters("", 4),
  };
}
