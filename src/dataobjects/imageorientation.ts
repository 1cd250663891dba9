/** How the voxel axes of an image lie in world space, and how its voxels are reordered. */
import type { NiftiFields } from "../core/niftifields.js";
import * as util from "../core/qiv_util.js";
import type { Dimensions, Vec3, VoxelArray } from "../core/types.js";
import { directions } from "../core/orientationname.js";
import { reorder } from "../core/voxelorder.js";
import type { ImageState, Orientation, Spacing } from "./imagestate.js";

/** A matrix from voxel indices to millimetres, without its last row. */
export type Rows = [x: number[], y: number[], z: number[]];

/**
 * Stands in a field that programs leave alone. The matrix of such a header says in which order the
 * voxels are, but the file that they came from didn't tell where they belong in the patient.
 */
const placeUnknown = [..."place unknown"].map((letter) => letter.charCodeAt(0));

/** For each world axis 1 where the voxels of a standard orientation run against it. */
const standardFlips: Record<string, Vec3> = { RAS: [0, 0, 0], LPS: [1, 1, 0], LAS: [1, 0, 0] };

/** Headers of flat images often hold 0 for the axis that they lack. */
function usableSpacing(pixdim: number): number {
  return Math.abs(pixdim) || 1;
}

/** Millimetres along x, y and z as the header has them. */
function exactSpacing(state: ImageState): number[] {
  return state.header.struct.pixdim.slice(1, 4).map(usableSpacing);
}

/** Whether a spacing is that of a record, which may have come by way of 32-bit floats. */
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

/** Whether the header was told where the voxels lie, and didn't only get a matrix from us. */
function knowsPlace(struct: NiftiFields): boolean {
  return (struct.qform_code > 0 || struct.sform_code > 0) && !isMarked(struct);
}

/** Whether the header says how this program has turned the voxels, but not where they lie. */
export function knowsOnlyOrder({ header }: ImageState): boolean {
  return isMarked(header.struct);
}

/**
 * Where the voxels lie in the scanner, or in the template to which an image was registered: voxel
 * indices to millimetres. Null when the header doesn't tell.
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
 * The name of the order of the voxels by their place in the scanner. Where a header holds two matrices
 * that disagree, it isn't the image's orientation, which follows the other one.
 */
export function orientationByPlace(state: ImageState): string | null {
  const rows = placeInScanner(state);
  return rows && matchAxes(rows, state.spacing).name;
}

/** Makes the quaternion say the same as the rows, whose voxel axes stand at right angles. */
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
  // Each row is the quaternion, times four of its elements in turn: the largest is the most exact.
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

/** Voxel indices to millimetres. A header with a quaternion and a matrix means the quaternion. */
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

/** The rows as the record keeps them: row r, column c at r + 4c. */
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
 * Gives each world axis the voxel axis that runs most along it. The vertical axis chooses first;
 * what an oblique image leaves of the other axes is made as long as before.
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

/** Rounds to thousandths; what is too small for that stays as it is. */
function roundedSpacing(pixdim: number): number {
  const spacing = usableSpacing(pixdim);
  return util.scaledround(spacing, 1000) || spacing;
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
  state.spacing = [...pixdim.slice(1, 4).map(roundedSpacing), pixdim[4], pixdim[5]] as Spacing;
  updateCounts(state);
  state.orient = { IJKToRAS: toMatrix(rows), ...matchAxes(rows, state.spacing) };
}

/**
 * Sets the spacing along x, y and z in millimetres. The record keeps it rounded; when a value of
 * the record comes back, the header stays as exact as it was.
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
 * A spacing in millimetres for those who measure the image by its record, where the voxels are a
 * little larger or smaller than in world space.
 */
export function toRecordedSpacing(state: ImageState, spacing: number[]): number[] {
  const exact = exactSpacing(state);
  return spacing.map((size, axis) => {
    const own = state.spacing[axis];
    return isSameSpacing(size, own) ? own : (size * own) / exact[axis];
  });
}

/**
 * Corrects the spacing of an image that was made out of `input` by its record. Over a whole image
 * of small voxels it would add up to some of them.
 */
export function refineSpacing(state: ImageState, input: ImageState): void {
  const spacing = exactSpacing(input).map(
    (size, axis) => (size * state.spacing[axis]) / input.spacing[axis],
  );
  state.header.setSpacing(spacing);
  parseHeaderAndComputeOrientation(state);
}

/**
 * Takes over how another image lies in world space. The spacing stays; where both record the same,
 * the other's header may know it more exactly.
 */
export function copyOrientation(state: ImageState, other: ImageState): void {
  const exact = exactSpacing(other);
  const spacing = exactSpacing(state).map((size, axis) =>
    isSameSpacing(state.spacing[axis], other.spacing[axis]) ? exact[axis] : size,
  );
  state.header.copyOrientationInfo(other.header, spacing);
  parseHeaderAndComputeOrientation(state);
}

/** Sets three to five counts; the voxels are the caller's to renew. */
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

/** Lets the rows alone say how the voxels lie in world space. */
export function placeVoxels(state: ImageState, rows: Rows): void {
  const { struct } = state.header;
  if (!knowsPlace(struct)) markPlaceUnknown(struct);
  [struct.srow_x, struct.srow_y, struct.srow_z] = rows;
  struct.qform_code = 0;
  struct.sform_code = 1;
  parseHeaderAndComputeOrientation(state);
}

/**
 * Gives the first voxel the place that `voxel` has now, for an image that was cut out there. It may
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
 * Places an image where it was cut out of another, at an index on the axis that it stands across.
 * The other two axes lie in the slice, in their order.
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

/** Puts the first three dimensions and spacings into the order of the world axes. */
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
 * Fills `output` with the voxels in the order of "RAS", "LPS" or "LAS" (any other name means RAS)
 * and makes header and record agree: no voxel moves in world space. `offset` says where
 * the input's first voxel lies, in voxels. `output` may be the input: that
 * takes memory for one frame only.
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

/** For each new voxel axis the one whose place it takes, and perhaps from its other end. */
type Turn = { voxel: number; count: number; isBackwards: boolean };

function turnRow(row: number[], turns: Turn[]): number[] {
  const ends = turns.map(({ voxel, count, isBackwards }) =>
    isBackwards ? (count - 1) * row[voxel] : 0,
  );
  const steps = turns.map(({ voxel, isBackwards }) => (isBackwards ? -row[voxel] : row[voxel]));
  return [...steps, ends.reduce((sum, end) => sum + end, row[3])];
}

/** The codes of slice orders that are each other's from the other end; 0 says that it is unknown. */
const mirroredOrders = [0, 2, 1, 4, 3, 6, 5];

/**
 * Keeps what is known of the scan with its axes: two bits each for the axes of frequency, phase and
 * slices, counted from 1. Programs correct the timing of the slices by it.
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

/** Describes the new order of the voxels. Gives the turned `affine`, which the letters follow. */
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

/** Whether the request leaves the voxels as they are stored. */
export function keepsOrder(state: ImageState, orientation: string): boolean {
  return orientation === "None" || orientation === state.orient.name;
}

/** Puts the voxels into the order that is asked for, in their own memory. */
export function orientVoxels(state: ImageState, voxels: VoxelArray, orientation: string): void {
  if (keepsOrder(state, orientation)) return;
  permuteDataToMatchDesiredOrientation(state, voxels, 0, voxels, orientation);
  state.forcedorientationchange = true;
}
