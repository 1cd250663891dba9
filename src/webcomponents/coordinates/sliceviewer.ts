import type { Plane, Vec3 } from "../../core/types.js";
import { convertSliceToMNI, DIMENSIONS } from "../../coreweb/qivweb_mni2talbase.js";
import type { BrainMosaic } from "./brainmosaic.js";

/** For each plane, the axes along the view's width and height. */
const axes: readonly [Plane, Plane][] = [
  [1, 2],
  [0, 2],
  [0, 1],
];
/** The colours of the cursor's lines along x, y and z. */
const linecolors = ["#ee0000", "#00ee00", "#0000ee"];
const labelColor = "#cc6600";
/** The background until a slice is drawn. */
const emptyColor = "#777000";

/**
 * Pixels along each side of a voxel. With several, lines and labels stay sharp in a large window.
 */
const sharpness = 3;

/** The opacity of black pixels, from 0 to 255. The page shows through them. */
const blackOpacity = 10;

/**
 * The row of a view for an index along an axis, or the reverse. z runs upwards, so its last slice
 * is at the top.
 */
function rowOf(axis: Plane, index: number): number {
  return axis === 2 ? DIMENSIONS[2] - 1 - index : index;
}

function prepare(surface: HTMLCanvasElement, width: number, height: number) {
  surface.width = width * sharpness;
  surface.height = height * sharpness;
  const context = surface.getContext("2d")!;
  context.scale(sharpness, sharpness);
  return context;
}

/**
 * Shows one slice of the brain template, and the cursor as two lines on a canvas above it. All
 * places are slice indices, and one unit of the drawing is a voxel.
 */
export class SliceViewer {
  readonly width: number;
  readonly height: number;
  private readonly context: CanvasRenderingContext2D;
  private readonly lines: CanvasRenderingContext2D;
  private readonly slice: CanvasRenderingContext2D;
  private mosaic: BrainMosaic | null = null;
  private current_slice = -1;

  constructor(
    private readonly myplane: Plane,
    myCanvas: HTMLCanvasElement,
    private readonly lineCanvas: HTMLCanvasElement,
  ) {
    [this.width, this.height] = axes[myplane].map((axis) => DIMENSIONS[axis]);
    this.context = prepare(myCanvas, this.width, this.height);
    this.context.fillStyle = emptyColor;
    this.context.fillRect(0, 0, this.width, this.height);
    this.lines = prepare(lineCanvas, this.width, this.height);
    const slice = document.createElement("canvas");
    slice.width = this.width;
    slice.height = this.height;
    this.slice = slice.getContext("2d")!;
  }

  /** Chooses the picture that the slices come from. */
  SetImage(mosaic: BrainMosaic): void {
    this.mosaic = mosaic;
    this.draw();
  }

  SetSlice(slice: number): void {
    if (slice === this.current_slice) return;
    this.current_slice = slice;
    this.draw();
  }

  private draw(): void {
    const { mosaic, width, height, myplane, current_slice: slice } = this;
    if (!mosaic || slice < 0) return;
    const [across, down] = axes[myplane];
    const picture = this.slice.createImageData(width, height);
    const { data } = picture;
    const voxel: Vec3 = [0, 0, 0];
    voxel[myplane] = slice;
    let place = 0;
    for (let row = 0; row < height; row++) {
      voxel[down] = rowOf(down, row);
      for (let column = 0; column < width; column++, place += 4) {
        voxel[across] = column;
        mosaic.copyColor(voxel[0], voxel[1], voxel[2], data, place);
        const isBlack = data[place] + data[place + 1] + data[place + 2] === 0;
        data[place + 3] = isBlack ? blackOpacity : 255;
      }
    }
    this.slice.putImageData(picture, 0, 0);
    this.context.clearRect(0, 0, width, height);
    this.context.drawImage(this.slice.canvas, 0, 0);
    this.drawSides();
  }

  private drawSides(): void {
    const { context, width, height, myplane, current_slice: slice } = this;
    context.fillStyle = labelColor;
    context.font = "14px Arial";
    if (myplane !== 0) {
      context.textAlign = "right";
      context.fillText("L", width, height / 2);
      context.textAlign = "left";
      context.fillText("R", 0, height / 2);
    }
    context.textAlign = "left";
    context.fillText(`MNI ${"XYZ"[myplane]}=${convertSliceToMNI(myplane, slice)}`, 5, 25);
  }

  /** Draws the cursor. Each line lies one voxel further than its index. */
  SetCrossHairs(cursor: Vec3): void {
    const { lines, width, height } = this;
    const [across, down] = axes[this.myplane];
    lines.clearRect(0, 0, width, height);
    lines.fillStyle = linecolors[across];
    lines.fillRect(0, rowOf(down, cursor[down]) + 1, width, 1);
    lines.fillStyle = linecolors[down];
    lines.fillRect(cursor[across] + 1, 0, 1, height);
  }

  /** The voxel at the pointer, in the slice on show. */
  findVoxel({ clientX, clientY }: PointerEvent): Vec3 {
    const shown = this.lineCanvas.getBoundingClientRect();
    const scale = shown.width / this.width;
    const [across, down] = axes[this.myplane];
    const clamp = (value: number, count: number) =>
      Math.min(Math.max(Math.round(value / scale), 0), count - 1);
    const voxel: Vec3 = [0, 0, 0];
    voxel[this.myplane] = this.current_slice;
    voxel[across] = clamp(clientX - shown.left, this.width);
    voxel[down] = rowOf(down, clamp(clientY - shown.top, this.height));
    return voxel;
  }
}
