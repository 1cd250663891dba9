import type { Vec3, VoxelArray } from "../../core/types.js";
import {
  markAsEdited,
  returnToRevision,
  revisionOf,
  type Revision,
} from "../../coreweb/unsavedwork.js";
import { UndoStack } from "../../dataobjects/qiv_undostack.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { CursorPlane } from "../viewer/viewerobservers.js";
import { OpenRecord, type EditRecord } from "./editrecord.js";

/** The settings of the brush. */
export interface Brush {
  /** The label that the brush writes. */
  currentvalue: number;
  /** The size in voxels. The brush reaches half of it, rounded down, to each side of its middle. */
  brushsize: number;
  /** True paints a cube, false a square in the slice that was clicked. */
  threed: boolean;
  /** Whether voxels with another label are painted over. */
  overwrite: boolean;
  /** Whether only voxels with intensities from `minth` to `maxth` are painted. */
  threshold: boolean;
  minth: number;
  maxth: number;
  /**
   * With `threshold`, leaves out voxels that aren't connected to the middle of the brush by their
   * faces.
   */
  connect: boolean;
}

/** One edit, with the revisions that the objectmap had before and after it. */
type Edit = [changes: EditRecord, before: Revision, after: Revision];

/** First and last voxel of a box along x, y and z. */
type Box = [first: Vec3, last: Vec3];

const nowhere: Box = [
  [0, 0, 0],
  [-1, -1, -1],
];

/**
 * Paints labels into an objectmap, and can undo it. The image lies on the same grid, and its
 * intensities can limit the brush. Only the first frames of both are used.
 */
export class ObjectmapPainter {
  private readonly undostack = new UndoStack<Edit>(100, 10);
  private readonly voxels: VoxelArray;
  private readonly dimensions: Vec3;
  private readonly currentundoarray: OpenRecord;
  /** The objectmap's revision before the first change of the open edit. */
  private before: Revision;
  private intensities: VoxelArray;
  /** The last place of the stroke. */
  private last: { x: Vec3; plane: CursorPlane } | null = null;

  constructor(
    readonly objectmap: QivWebImage,
    image: QivWebImage,
    private readonly brush: Brush,
  ) {
    this.voxels = objectmap.voxels;
    this.dimensions = objectmap.getDimensions().slice(0, 3) as Vec3;
    this.currentundoarray = new OpenRecord(this.voxels);
    this.before = revisionOf(objectmap);
    this.intensities = image.voxels;
    objectmap.copyOrientationInfo(image);
  }

  /**
   * Replaces the image by another one of the same size, whose place and orientation the objectmap
   * takes over.
   */
  setimage(image: QivWebImage): void {
    this.intensities = image.voxels;
    this.objectmap.copyOrientationInfo(image);
  }

  /** Runs `paint`, which changes labels, as a part of the open edit. */
  private change(paint: () => void): void {
    const { objectmap, currentundoarray } = this;
    const { length } = currentundoarray;
    if (length === 0) this.before = revisionOf(objectmap);
    paint();
    if (currentundoarray.length > length) markAsEdited(objectmap);
  }

  // Strokes

  /** Begins a stroke. An earlier stroke whose end wasn't reported ends here. */
  press(x: Vec3, plane: CursorPlane): void {
    this.closeStroke();
    this.change(() => this.dobrushoperation(x, plane));
    this.last = { x, plane };
  }

  /** Continues the stroke to a voxel. There are no gaps, however far the pointer has jumped. */
  drag(x: Vec3, plane: CursorPlane): void {
    const from = this.last;
    // Keys may have changed the slice. Slices in between were never on show and stay as they are.
    const isInSlice =
      from?.plane === plane && (plane === -1 || plane === 3 || from.x[plane] === x[plane]);
    const move = isInSlice ? x.map((index, axis) => index - from.x[axis]) : [0, 0, 0];
    const steps = Math.max(1, ...move.map(Math.abs));
    this.change(() => {
      let painted = nowhere;
      for (let step = 1; step <= steps; step++) {
        const rest = (steps - step) / steps;
        const dab = x.map((index, axis) => Math.round(index - rest * move[axis])) as Vec3;
        painted = this.dobrushoperation(dab, plane, painted);
      }
    });
    this.last = { x, plane };
  }

  /** Ends the stroke. It counts as an edit even if it changed nothing. */
  release(): void {
    const after = revisionOf(this.objectmap);
    const changes = this.currentundoarray.close();
    this.undostack.addOperation([changes, changes.length > 0 ? this.before : after, after]);
    this.last = null;
  }

  private closeStroke(): void {
    if (this.currentundoarray.length > 0) this.release();
    this.last = null;
  }

  /**
   * Applies the brush once, with voxel `x` in its middle, and gives the box that it covered.
   * Outside the image it paints nothing. It leaves out the box `painted`, which it has just
   * covered.
   */
  dobrushoperation(x: Vec3, plane: CursorPlane, painted: Box = nowhere): Box {
    const { intensities, dimensions } = this;
    if (x.some((index, axis) => index < 0 || index >= dimensions[axis])) return nowhere;
    const { threshold, connect, minth, maxth } = this.brush;
    const box = this.boxAround(x, plane);
    const [[x0, y0, z0], [x1, y1, z1]] = box;
    const [width, height] = dimensions;

    let mask: Uint8Array | null = null;
    if (connect && threshold) {
      const intensity = intensities[x[0] + width * (x[1] + height * x[2])];
      if (!(intensity >= minth && intensity <= maxth)) return nowhere;
      mask = this.createconnectmask(intensities, x, box, minth, maxth);
    }
    // Which voxels are connected depends on the middle of the brush, so then nothing can be left
    // out.
    const [[p0, q0, r0], [p1, q1, r1]] = mask ? nowhere : painted;
    let place = 0;
    for (let k = z0; k <= z1; k++) {
      for (let j = y0; j <= y1; j++) {
        const row = width * (j + height * k);
        if (k < r0 || k > r1 || j < q0 || j > q1) {
          this.paintRow(row + x0, row + x1, mask, place);
        } else {
          this.paintRow(row + x0, row + Math.min(x1, p0 - 1));
          this.paintRow(row + Math.max(x0, p1 + 1), row + x1);
        }
        place += x1 - x0 + 1;
      }
    }
    return box;
  }

  /**
   * Paints the voxels of a row from index `first` to `last`. `place` is the index of the first one
   * in the mask.
   */
  private paintRow(first: number, last: number, mask: Uint8Array | null = null, place = 0): void {
    const { voxels, intensities, currentundoarray } = this;
    const { currentvalue, overwrite, threshold, minth, maxth } = this.brush;
    const isSelective = threshold && !mask;
    for (let index = first; index <= last; index++) {
      if (mask && !mask[place + index - first]) continue;
      const before = voxels[index];
      if (before === currentvalue || !(overwrite || before === 0)) continue;
      if (isSelective && !(intensities[index] >= minth && intensities[index] <= maxth)) continue;
      voxels[index] = currentvalue;
      currentundoarray.add(index, currentvalue, before);
    }
  }

  /** The part of the image that the brush covers. */
  private boxAround(x: Vec3, plane: CursorPlane): Box {
    const half = Math.floor(this.brush.brushsize / 2);
    const reach = x.map((_, axis) => (axis === plane && !this.brush.threed ? 0 : half));
    return [
      x.map((index, axis) => Math.max(index - reach[axis], 0)) as Vec3,
      x.map((index, axis) => Math.min(index + reach[axis], this.dimensions[axis] - 1)) as Vec3,
    ];
  }

  /**
   * Marks with 1 the voxels of a box that are connected to voxel `x`: by their faces, through
   * voxels in the box whose intensities also lie within the bounds. In the mask, x runs fastest.
   */
  createconnectmask(
    intensities: VoxelArray,
    x: Vec3,
    [first, last]: Box,
    minth: number,
    maxth: number,
  ): Uint8Array {
    const [width, height] = this.dimensions;
    const [columns, rows, slices] = last.map((end, axis) => end - first[axis] + 1);
    // A rim of zeros around the box saves checking each step for leaving it.
    const [down, back] = [columns + 2, (columns + 2) * (rows + 2)];
    const candidates = new Uint8Array(back * (slices + 2));
    for (let k = 0; k < slices; k++) {
      for (let j = 0; j < rows; j++) {
        const index = first[0] + width * (first[1] + j + height * (first[2] + k));
        const place = 1 + down * (j + 1) + back * (k + 1);
        for (let i = 0; i < columns; i++) {
          const intensity = intensities[index + i];
          candidates[place + i] = intensity >= minth && intensity <= maxth ? 1 : 0;
        }
      }
    }

    const steps = [1, -1, down, -down, back, -back];
    const joined = new Uint8Array(candidates.length);
    const waiting = new Int32Array(columns * rows * slices + 1);
    const [i, j, k] = x.map((index, axis) => index - first[axis] + 1);
    let left = 1;
    waiting[0] = i + down * j + back * k;
    candidates[waiting[0]] = 0;
    while (left > 0) {
      const place = waiting[--left];
      joined[place] = 1;
      for (const step of steps) {
        if (!candidates[place + step]) continue;
        candidates[place + step] = 0;
        waiting[left++] = place + step;
      }
    }

    const mask = new Uint8Array(columns * rows * slices);
    for (let n = 0; n < rows * slices; n++) {
      const place = 1 + down * ((n % rows) + 1) + back * (Math.floor(n / rows) + 1);
      mask.set(joined.subarray(place, place + columns), n * columns);
    }
    return mask;
  }

  // Other edits

  /** Replaces all labels in one edit, and gives the number of voxels that changed. */
  replaceLabels(labels: VoxelArray): number {
    const { voxels, currentundoarray } = this;
    this.closeStroke();
    let changed = 0;
    this.change(() => {
      for (let index = 0; index < voxels.length; index++) {
        const before = voxels[index];
        if (labels[index] === before) continue;
        voxels[index] = labels[index];
        currentundoarray.add(index, labels[index], before);
        changed++;
      }
    });
    this.release();
    return changed;
  }

  // The history

  undo(): void {
    this.closeStroke();
    const edit = this.undostack.getUndo();
    if (!edit) return;
    const [changes, before] = edit;
    // Go backwards, since a voxel may have changed more than once.
    for (let entry = changes.length - 3; entry >= 0; entry -= 3) {
      this.voxels[changes[entry]] = changes[entry + 2];
    }
    returnToRevision(this.objectmap, before);
  }

  redo(): void {
    this.closeStroke();
    const edit = this.undostack.getRedo();
    if (!edit) return;
    const [changes, , after] = edit;
    for (let entry = 0; entry < changes.length; entry += 3) {
      this.voxels[changes[entry]] = changes[entry + 1];
    }
    returnToRevision(this.objectmap, after);
  }
}
