/** Works out how the voxel axes of an image lie in world space, and reorders its voxels. */
import type { NiftiFields } from "../core/niftifields.js";
import * as util from "../core/qiv_util.js";
import type { Dimensions, Vec3, VoxelArray } from "../core/types.js";
import { directions } from "../core/orientationname.js";
import { reorder } from "../core/voxelorder.js";
import type { ImageState, Orientation, Spacing } from "./imagestate.js";

/** A matrix from voxel indices to millimetres, without its last row. */
export type Rows = [x: number[], y: number[], z: number[]];

/**
 * A mark for headers of images whose place in the patient is unknown, because their file didn't
 * tell it. Their matrix only says in which order the voxels are. The mark is kept in a field that
 * other programs ignore.
 */
const placeUnknown = [..."place unknown"].map((letter) => letter.charCodeAt(0));

/** For each standard orientation, 1 for the world axes along which the voxels run backwards. */
const standardFlips: Record<string, Vec3> = { RAS: [0, 0, 0], LPS: [1, 1, 0], LAS: [1, 0, 0] };

/**
 * The voxel size on an axis. Headers of flat images often hold 0 for their missing axis, which
 * becomes 1.
 */
function usableSpacing(pixdim: number): number {
  return Math.abs(pixdim) || 1;
}

/** The voxel size in millimetres along x, y and z, exactly as in the header. */
function exactSpacing(state: ImageState): number[] {
  return state.header.struct.pixdim.slice(1, 4).map(usableSpacing);
}

/** Whether a spacing equals a recorded one, apart from rounding to 32-bit floats. */
function isSameSpacing(spacing: number, recorded: number): boolean {
  return Math.fround(spacing) === Math.fround(recorded);
}

function quaternionRows(struct: NiftiFields): Rows {
  let { quatern_b: b, quatern_c: c, quatern_d: d } = struct;
  let a = 1 - (b * b + c * c + d * d);
  if (a < 1e-7) {
    const length = Math.hypot(b, c, d);
    [a, b, c, d] = [0, b / length, c / length, d / length];
  } else {
    a = Math.sqrt(a);
  }
  const [xd, yd, zd] = struct.pixdim.slice(1, 4).map(usableSpacing);
  const kd = struct.pixdim[0] < 0 ? -zd : zd;
  return [
    [
      (a * a + b * b - c * c - d * d) * xd,
      2 * (b * c - a * d) * yd,
      2 * (b * d + a * c) * kd,
      struct.qoffset_x,
    ],
    [
      2 * (b * c + a * d) * xd,
      (a * a + c * c - b * b - d * d) * yd,
      2 * (c * d - a * b) * kd,
      struct.qoffset_y,
    ],
    [
      2 * (b * d - a * c) * xd,
      2 * (c * d + a * b) * yd,
      (a * a + d * d - c * c - b * b) * kd,
      struct.qoffset_z,
    ],
  ];
}

export function markPlaceUnknown(struct: NiftiFields): void {
  struct.db_name = [...placeUnknown, ...Array<number>(18 - placeUnknown.length).fill(0)];
}

function isMarked({ db_name }: NiftiFields): boolean {
  return placeUnknown.every((code, i) => db_name[i] === code);
}

/**
 * Whether the header says where the voxels lie in the patient. A matrix that we have added doesn't
 * count.
 */
function knowsPlace(struct: NiftiFields): boolean {
  return (struct.qform_code > 0 || struct.sform_code > 0) && !isMarked(struct);
}

/**
 * Whether the header only says how this program has reordered the voxels, not where they lie in the
 * patient.
 */
export function knowsOnlyOrder({ header }: ImageState): boolean {
  return isMarked(header.struct);
}

/**
 * The matrix from voxel indices to millimetres in the scanner, or in the template to which the
 * image was registered. Null if the header doesn't tell.
 */
export function placeInScanner({ header, spacing }: ImageState): Rows | null {
  const { struct } = header;
  if (!knowsPlace(struct)) return null;
  const rows: Rows =
    struct.sform_code > 0 ? [struct.srow_x, struct.srow_y, struct.srow_z] : quaternionRows(struct);
  const [a, b, c] = [0, 1, 2].map((voxel) => rows.map((row) => row[voxel] / spacing[voxel]));
  const volume =
    a[0] * (b[1] * c[2] - b[2] * c[1]) +
    a[1] * (b[2] * c[0] - b[0] * c[2]) +
    a[2] * (b[0] * c[1] - b[1] * c[0]);
  return Math.abs(volume) > 1e-6 && Math.abs(volume) < Infinity ? rows : null;
}

/**
 * The orientation of the voxels in the scanner, such as "RAS". If the quaternion and the matrix of
 * a header disagree, this follows the matrix, while the image's own orientation follows the
 * quaternion.
 */
export function orientationByPlace(state: ImageState): string | null {
  const rows = placeInScanner(state);
  return rows && matchAxes(rows, state.spacing).name;
}

/** Writes the quaternion that matches the rows. Their voxel axes must be at right angles. */
function writeQuaternion(struct: NiftiFields, rows: Rows): void {
  const [x, y, z] = [0, 1, 2].map((voxel) => {
    const column = rows.map((row) => row[voxel]);
    return column.map((value) => value / Math.hypot(...column));
  });
  const isRightHanded =
    x[0] * (y[1] * z[2] - y[2] * z[1]) +
      x[1] * (y[2] * z[0] - y[0] * z[2]) +
      x[2] * (y[0] * z[1] - y[1] * z[0]) >
    0;
  struct.pixdim[0] = isRightHanded ? 1 : -1;
  const w = isRightHanded ? z : z.map((value) => -value);
  // Each row is a multiple of the quaternion. The longest one is the most exact.
  const multiples = [
    [1 + x[0] + y[1] + w[2], y[2] - w[1], w[0] - x[2], x[1] - y[0]],
    [y[2] - w[1], 1 + x[0] - y[1] - w[2], x[1] + y[0], w[0] + x[2]],
    [w[0] - x[2], x[1] + y[0], 1 - x[0] + y[1] - w[2], y[2] + w[1]],
    [x[1] - y[0], w[0] + x[2], y[2] + w[1], 1 - x[0] - y[1] + w[2]],
  ];
  const best = multiples.reduce((a, b) => (Math.hypot(...b) > Math.hypot(...a) ? b : a));
  const length = (best[0] < 0 ? -1 : 1) * Math.hypot(...best);
  [struct.quatern_b, struct.quatern_c, struct.quatern_d] = best.slice(1).map((v) => v / length);
  [struct.qoffset_x, struct.qoffset_y, struct.qoffset_z] = rows.map((row) => row[3]);
}

/**
 * The matrix from voxel indices to millimetres. If a header has a quaternion and a matrix, the
 * quaternion is used.
 */
function affineRows(struct: NiftiFields): Rows {
  if (struct.qform_code > 0) return quaternionRows(struct);
  if (struct.sform_code > 0) return [struct.srow_x, struct.srow_y, struct.srow_z];
  const [x, y, z] = struct.pixdim.slice(1, 4).map(usableSpacing);
  return [
    [x, 0, 0, 0],
    [0, y, 0, 0],
    [0, 0, z, 0],
  ];
}

/** The rows in the form of the record: row r, column c is at r + 4c. */
function toMatrix(rows: Rows): Float32Array {
  const matrix = new Float32Array(16);
  rows.forEach((row, r) => row.forEach((value, c) => (matrix[r + 4 * c] = value)));
  matrix[15] = 1;
  return matrix;
}

function nameOf(invaxis: Vec3, invflip: Vec3): string {
  return invaxis.map((world, voxel) => directions[world][invflip[voxel]]).join("");
}

/**
 * Finds, for each world axis, the voxel axis that runs most nearly along it. The vertical axis
 * chooses first. In oblique images, the remaining parts of the other axes are scaled to their
 * former length.
 */
function matchAxes(rows: Rows, spacing: Spacing): Omit<Orientation, "IJKToRAS"> {
  const rest = rows.map((row) => row.slice(0, 3).map((value, voxel) => value / spacing[voxel]));
  const axis: Vec3 = [0, 1, 2];
  const flip: Vec3 = [0, 0, 0];
  const invaxis: Vec3 = [0, 1, 2];
  const invflip: Vec3 = [0, 0, 0];
  let candidates = [2, 0, 1];
  for (const world of [2, 0, 1]) {
    const row = rest[world];
    const chosen = candidates.reduce((best, voxel) =>
      Math.abs(row[voxel]) > Math.abs(row[best]) ? voxel : best,
    );
    axis[world] = chosen;
    flip[world] = row[chosen] < 0 ? 1 : 0;
    invaxis[chosen] = world;
    invflip[chosen] = flip[world];

    candidates = candidates.filter((voxel) => voxel !== chosen);
    row.fill(0);
    for (const voxel of candidates) {
      const length = Math.hypot(...rest.map((values) => values[voxel]));
      if (length > 0) for (const values of rest) values[voxel] /= length;
    }
  }
  return { axis, flip, invaxis, invflip, name: nameOf(invaxis, invflip) };
}

function updateCounts(state: ImageState): void {
  const [x, y, z, frames, components] = state.dimensions;
  state.offsets = [1, x, x * y, x * y * z, x * y * z * frames];
  state.volsize = x * y * z * frames * components;
}

/**
 * Rounds a voxel size to thousandths of a millimetre. Those of microscopes would become another size
 * by that, so they keep four digits.
 */
export function roundSpacing(spacing: number): number {
  return spacing < 0.05 ? Number(spacing.toPrecision(4)) : util.scaledround(spacing, 1000);
}

/** Takes dimensions, spacing and orientation from the header. */
export function parseHeaderAndComputeOrientation(state: ImageState): void {
  const { struct } = state.header;
  const { dim, pixdim } = struct;
  const rows = affineRows(struct);
  if (struct.qform_code <= 0 && struct.sform_code > 0) {
    for (let c = 0; c < 3; c++) pixdim[c + 1] = Math.hypot(...rows.map((row) => row[c]));
  }
  for (let i = 2; i <= 5; i++) dim[i] ||= 1;
  pixdim[5] ||= 1;
  state.dimensions = dim.slice(1, 6) as Dimensions;
  state.spacing = [...exactSpacing(state).map(roundSpacing), pixdim[4], pixdim[5]] as Spacing;
  updateCounts(state);
  state.orient = { IJKToRAS: toMatrix(rows), ...matchAxes(rows, state.spacing) };
}

/**
 * Sets the spacing along x, y and z in millimetres. The record keeps it rounded. If a rounded value
 * is set again, the header keeps its exact one.
 */
export function changeSpacing(state: ImageState, spacing: ArrayLike<number>): void {
  const exact = exactSpacing(state);
  for (let axis = 0; axis < 3; axis++) {
    if (isSameSpacing(spacing[axis], state.spacing[axis])) continue;
    state.spacing[axis] = exact[axis] = spacing[axis];
  }
  state.header.setSpacing(exact);
  state.orient.IJKToRAS = toMatrix(affineRows(state.header.struct));
}

/**
 * Converts a spacing for callers that measure the image by its record. There, voxels are slightly
 * larger or smaller than in world space.
 */
export function toRecordedSpacing(state: ImageState, spacing: number[]): number[] {
  const exact = exactSpacing(state);
  return spacing.map((size, axis) => {
    const own = state.spacing[axis];
    return isSameSpacing(size, own) ? own : (size * own) / exact[axis];
  });
}

/**
 * Corrects the spacing of an image that was computed from the rounded spacing of `input`. With
 * small voxels, the rounding error would add up to several voxels across the image.
 */
export function refineSpacing(state: ImageState, input: ImageState): void {
  const spacing = exactSpacing(input).map(
    (size, axis) => (size * state.spacing[axis]) / input.spacing[axis],
  );
  state.header.setSpacing(spacing);
  parseHeaderAndComputeOrientation(state);
}

/**
 * Copies the position and orientation of another image, but not its spacing. If both have the same
 * rounded spacing, the exact one of the other image is used.
 */
export function copyOrientation(state: ImageState, other: ImageState): void {
  const exact = exactSpacing(other);
  const spacing = exactSpacing(state).map((size, axis) =>
    isSameSpacing(state.spacing[axis], other.spacing[axis]) ? exact[axis] : size,
  );
  state.header.copyOrientationInfo(other.header, spacing);
  parseHeaderAndComputeOrientation(state);
}

/** Sets three to five dimensions. The caller has to replace the voxels. */
export function changeDimensions(state: ImageState, dimensions: ArrayLike<number>): void {
  const counts = Array.from(dimensions);
  if (counts.length < 3 || counts.length > 5) {
    throw new Error(`Cannot change dimensions to ${counts.join(",")} bad array`);
  }
  counts.forEach((count, axis) => {
    state.dimensions[axis] = count;
    state.header.struct.dim[axis + 1] = count;
  });
  updateCounts(state);
}

/** Sets the position and orientation to these rows, and removes the quaternion. */
export function placeVoxels(state: ImageState, rows: Rows): void {
  const { struct } = state.header;
  if (!knowsPlace(struct)) markPlaceUnknown(struct);
  [struct.srow_x, struct.srow_y, struct.srow_z] = rows;
  struct.qform_code = 0;
  struct.sform_code = 1;
  parseHeaderAndComputeOrientation(state);
}

/**
 * Moves the first voxel to the place of `voxel`, for an image that was cut out there. `voxel` may
 * lie between voxels or outside the image.
 */
export function moveFirstVoxel(state: ImageState, voxel: ArrayLike<number>): void {
  const { struct } = state.header;
  const placeIn = (row: number[]) => {
    return row[0] * voxel[0] + row[1] * voxel[1] + row[2] * voxel[2] + row[3];
  };
  if (struct.qform_code > 0) {
    const [x, y, z] = quaternionRows(struct).map(placeIn);
    Object.assign(struct, { qoffset_x: x, qoffset_y: y, qoffset_z: z });
  }
  if (struct.sform_code > 0) {
    for (const row of [struct.srow_x, struct.srow_y, struct.srow_z]) row[3] = placeIn(row);
  }
  state.orient.IJKToRAS = toMatrix(affineRows(struct));
}

/**
 * Places a slice where it was cut out of a volume: at `index` on the axis `across`. The slice has
 * the other two axes in the same order.
 */
export function placeSlice(
  slice: ImageState,
  volume: ImageState,
  across: number,
  index: number,
): void {
  const { header } = slice;
  header.copyOrientationInfo(volume.header, exactSpacing(volume));
  if (across !== 2) {
    const axes = [...[0, 1, 2].filter((axis) => axis !== across), across];
    const turns = axes.map((voxel) => ({ voxel, count: 1, isBackwards: false }));
    turnHeader(header.struct, affineRows(header.struct), turns);
    header.struct.pixdim.splice(1, 3, ...axes.map((voxel) => exactSpacing(volume)[voxel]));
  }
  parseHeaderAndComputeOrientation(slice);
  moveFirstVoxel(slice, [0, 0, index]);
}

/** Reorders the first three dimensions and spacings like the world axes. */
export function permuteHeaderDimensionsSpacing(state: ImageState): void {
  const { axis } = state.orient;
  const { dimensions, spacing, header } = state;
  const exact = exactSpacing(state);
  state.spacing = [...axis.map((voxel) => spacing[voxel]), spacing[3], spacing[4]] as Spacing;
  header.struct.pixdim.splice(1, 3, ...axis.map((voxel) => exact[voxel]));
  changeDimensions(
    state,
    axis.map((voxel) => dimensions[voxel]),
  );
}

/**
 * Fills `output` with the voxels in the order "RAS", "LPS" or "LAS"; other names mean RAS. Adjusts
 * the header and the record, so that no voxel moves in world space. `offset` is the index of the
 * input's first voxel. If `output` is the input, this needs extra memory for only one frame.
 */
export function permuteDataToMatchDesiredOrientation(
  state: ImageState,
  input: VoxelArray,
  offset: number,
  output: VoxelArray,
  orientation: string,
): void {
  const name = Object.hasOwn(standardFlips, orientation) ? orientation : "RAS";
  const flips = standardFlips[name];
  const { axis, flip } = state.orient;
  const steps = state.offsets;
  const affine = affineRows(state.header.struct);
  permuteHeaderDimensionsSpacing(state);

  const { dimensions, volsize } = state;
  const volume = dimensions[0] * dimensions[1] * dimensions[2];
  const turns = [0, 1, 2].map((world) => {
    const isBackwards = flip[world] !== flips[world];
    return { voxel: axis[world], count: dimensions[world], isBackwards };
  });
  let first = offset;
  let toStep = 1;
  const walks = turns.map(({ voxel, count, isBackwards }) => {
    const walk = { count, fromStep: isBackwards ? -steps[voxel] : steps[voxel], toStep };
    if (isBackwards) first += (count - 1) * steps[voxel];
    toStep *= count;
    return walk;
  });
  if (output === input) {
    const frame = new state.imginfo.array(volume);
    for (let start = 0; start < volsize; start += volume) {
      reorder(input, first + start, frame, walks);
      output.set(frame, start);
    }
  } else {
    walks.push({ count: volsize / volume, fromStep: volume, toStep: volume });
    reorder(input, first, output, walks);
  }

  state.orient = {
    IJKToRAS: toMatrix(turnHeader(state.header.struct, affine, turns)),
    axis: [0, 1, 2],
    flip: [...flips],
    invaxis: [0, 1, 2],
    invflip: [...flips],
    name,
  };
}

/** For each new voxel axis, the old axis that it replaces, and whether it runs backwards. */
type Turn = { voxel: number; count: number; isBackwards: boolean };

function turnRow(row: number[], turns: Turn[]): number[] {
  const ends = turns.map(({ voxel, count, isBackwards }) =>
    isBackwards ? (count - 1) * row[voxel] : 0,
  );
  const steps = turns.map(({ voxel, isBackwards }) => (isBackwards ? -row[voxel] : row[voxel]));
  return [...steps, ends.reduce((sum, end) => sum + end, row[3])];
}

/**
 * For each code of a slice order, the code of the same order seen from the other end. 0 means
 * unknown.
 */
const mirroredOrders = [0, 2, 1, 4, 3, 6, 5];

/**
 * Adjusts what the header says about the scan to the new order of the axes. It names the axes of
 * frequency, phase and slices with two bits each, counted from 1. Other programs need this to
 * correct the timing of the slices.
 */
function turnScanOrder(struct: NiftiFields, turns: Turn[]): void {
  const { dim_info, slice_code, slice_start, slice_end } = struct;
  const newAxis = (bits: number) => turns.findIndex(({ voxel }) => voxel === (bits & 3) - 1) + 1;
  const [frequency, phase, slices] = [0, 2, 4].map((shift) => newAxis(dim_info >> shift));
  struct.dim_info = frequency | (phase << 2) | (slices << 4);
  const { count, isBackwards } = turns[slices - 1] ?? {};
  if (!isBackwards || slice_end === 0 || slice_end >= count) return;
  struct.slice_code = mirroredOrders[slice_code] ?? 0;
  struct.slice_start = count - 1 - slice_end;
  struct.slice_end = count - 1 - slice_start;
}

/**
 * Adjusts the header to the new order of the voxels. Returns the reordered `affine`, which decides
 * the orientation's name.
 */
function turnHeader(struct: NiftiFields, affine: Rows, turns: Turn[]): Rows {
  const turned = affine.map((row) => turnRow(row, turns)) as Rows;
  const hasBoth = struct.qform_code > 0 && struct.sform_code > 0;
  const matrix = [struct.srow_x, struct.srow_y, struct.srow_z].map((row) => turnRow(row, turns));
  const isSame = matrix.flat().every((v, i) => Math.abs(v - turned.flat()[i]) < 1e-3);
  turnScanOrder(struct, turns);
  if (!knowsPlace(struct)) markPlaceUnknown(struct);
  [struct.srow_x, struct.srow_y, struct.srow_z] = hasBoth ? matrix : turned;
  struct.sform_code = 1;
  if (hasBoth && !isSame) writeQuaternion(struct, turned);
  else struct.qform_code = 0;
  return turned;
}

/** Whether this orientation leaves the voxels as they are stored. */
export function keepsOrder(state: ImageState, orientation: string): boolean {
  return orientation === "None" || orientation === state.orient.name;
}

/** Reorders the voxels in place, if needed. */
export function orientVoxels(state: ImageState, voxels: VoxelArray, orientation: string): void {
  if (keepsOrder(state, orientation)) return;
  permuteDataToMatchDesiredOrientation(state, voxels, 0, voxels, orientation);
  state.forcedorientationchange = true;
}
