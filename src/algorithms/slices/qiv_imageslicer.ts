import * as util from "../../core/qiv_util.js";
import type { ColorMapperFunction } from "../../core/qiv_util.js";
import type { Plane, Vec3, VoxelArray } from "../../core/types.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { roundPosition } from "../../dataobjects/voxelgrid.js";
import type { VoxelMapping } from "../../dataobjects/voxelmapping.js";
import { OverlaySampler } from "./overlaysampler.js";
import { colorSlice } from "./slicecoloring.js";

export interface SlicerOptions {
  /**
   * The plane: 0 is YZ, 1 is XZ and 2 is XY, the default. Other numbers mean the nearest of these.
   */
  plane?: number;
  /** Whether the image holds labels. */
  objectmap?: boolean;
  /**
   * The mapping from the image to its overlay. If it is given, the pictures show the overlay at the
   * places of the image's slices.
   */
  overlay?: VoxelMapping;
  /**
   * How many pixels a side of the overlay's pictures should have, if the image has fewer voxels.
   */
  detail?: number;
}

/** Three corners of a rectangle. The fourth is p2 − (p1 − p0). */
export type QuadPoints = [p0: Vec3, p1: Vec3, p2: Vec3];

export type SlicePicture = HTMLCanvasElement | Uint8ClampedArray<ArrayBuffer>;

/** For each plane, the image axes along the picture's columns and rows, and the axis across it. */
const pictureAxes: Record<Plane, Vec3> = { 0: [1, 2, 0], 1: [0, 2, 1], 2: [0, 1, 2] };

/**
 * Colours the slices of an image in one plane, and tells where the picture belongs in a scene.
 *
 * Positions are in millimetres from the centre of the first voxel, along the image's own axes. The
 * first row of a picture has the lowest index. The camera decides which side is up and which is
 * left, so that the same side of the patient is on the left however the image was stored.
 */
export class QivImageSlicer {
  private imagedata!: VoxelArray;
  /**
   * The number of voxels along x, y and z, and the number of volumes. Components count as further
   * frames.
   */
  private imagedim!: [x: number, y: number, z: number, volumes: number];
  private imagespa!: Vec3;
  private imageorientinvaxis!: Vec3;
  private imageorientinvflip!: Vec3;
  private plane: Plane = 0;
  private sliceindices!: Vec3;
  private currentslice = -1;
  private currentframe = -1;
  private mapfunction!: ColorMapperFunction;
  private nexttimeforce = false;
  private outputslice: Uint8ClampedArray<ArrayBuffer> | null = null;
  private canvas: HTMLCanvasElement | null = null;
  private canvasdata: ImageData | null = null;
  /** The size of a slice in voxels. The picture of an overlay may have more pixels. */
  private slicedim: [width: number, height: number] = [0, 0];
  private sampler: OverlaySampler | null = null;
  private slicespa: [column: number, row: number] = [1, 1];
  private cameradepth = 100;
  private camerabelow = false;
  private outofrange = false;

  constructor(image: QivWebImage, options: SlicerOptions = {}) {
    this.initialize(image, options);
  }

  /** Sets the canvas to the size of the picture, if this has not been done yet. */
  prepareCanvas(): void {
    if (!this.canvas || this.canvasdata) return;
    const [width, height] = this.getslicedims();
    this.canvas.width = width;
    this.canvas.height = height;
    this.canvasdata = new ImageData(width, height);
    this.outputslice = this.canvasdata.data;
  }

  /** The image axes within the slice. The one along the lower world axis comes first. */
  getminmaxaxis(): [number, number] {
    const [columns, rows] = this.sliceindices;
    const world = this.imageorientinvaxis;
    return world[columns] < world[rows] ? [columns, rows] : [rows, columns];
  }

  initialize(image: QivWebImage, options: SlicerOptions = {}): void {
    const { overlay, detail = 0 } = options;
    const shown = overlay?.to ?? image;
    const voxels = shown.getImageData();
    const [x, y, z] = image.getDimensions();
    const [, , , frames, components] = shown.getDimensions();
    if (!voxels || x * y * z * frames * components === 0) {
      throw new Error("Cannot initialize slicer, bad image ");
    }
    this.imagedata = voxels;
    this.imagedim = [x, y, z, frames * components];
    this.imagespa = image.getSpacing().slice(0, 3) as Vec3;
    const { invaxis, invflip } = image.getOrientation();
    this.imageorientinvaxis = invaxis;
    this.imageorientinvflip = invflip;

    this.plane = util.range(options.plane ?? 2, 0, 2) as Plane;
    this.sliceindices = pictureAxes[this.plane];
    const [columns, rows] = this.sliceindices;
    this.slicedim = [this.imagedim[columns], this.imagedim[rows]];
    this.slicespa = [this.imagespa[columns], this.imagespa[rows]];
    this.sampler =
      overlay && !overlay.isVoxelOnVoxel()
        ? new OverlaySampler(overlay, this.sliceindices as [Plane, Plane, Plane], detail)
        : null;
    this.currentslice = -1;
    this.outputslice = null;
    this.canvasdata = null;

    const depth = 2 * Math.max(...image.getImageSize());
    this.cameradepth = Math.round(depth) || depth;
    this.mapfunction = options.objectmap
      ? util.mapobjectmapfactory(255)
      : util.mapstepcolormapfactory(...shown.getIntensityRange(), 255);

    // Only from one side of the slice are left and right as expected. From the other they are
    // exchanged.
    const [across, up] = this.getminmaxaxis();
    const isRightHanded = (this.plane - up + 3) % 3 === 1;
    const isUpNegative = invflip[up] === 0;
    this.camerabelow = (isRightHanded === isUpNegative) === (invflip[across] === 1);
  }

  /**
   * Sets the canvas for the pictures.
   * @public
   */
  setcanvas(canvas: HTMLCanvasElement): void {
    this.canvas = canvas;
    this.outputslice = null;
    this.canvasdata = null;
  }

  setnexttimeforce(): void {
    this.nexttimeforce = true;
  }

  private limitFrame(frame: number): number {
    return util.range(frame, 0, this.imagedim[3] - 1);
  }

  /**
   * Whether the slice has to be painted again. Frame 0 always counts as changed, since tools paint
   * in it without telling anybody. They only paint in images whose voxels are shown directly.
   */
  doineedtoupdate(slice: number, frame = 0): boolean {
    return (
      this.nexttimeforce ||
      !this.outputslice ||
      (frame === 0 && !this.sampler) ||
      slice !== this.currentslice ||
      this.limitFrame(frame) !== this.currentframe
    );
  }

  /**
   * Paints a slice. Returns the canvas, or without one the picture's bytes, which the next call
   * overwrites.
   * @public
   */
  getslice(slice: number, frame = 0, mapfunction?: ColorMapperFunction | null): SlicePicture {
    this.moveTo(slice, frame);
    return this.paint(mapfunction);
  }

  /** Makes this the current slice. Call `paint` when it becomes visible. */
  moveTo(slice: number, frame = 0): void {
    this.nexttimeforce = false;
    this.currentslice = slice;
    this.currentframe = this.limitFrame(frame);
    this.outofrange = !(slice >= 0 && slice < this.imagedim[this.plane]);
  }

  /** Colours the current slice. */
  paint(mapfunction?: ColorMapperFunction | null): SlicePicture {
    this.prepareCanvas();
    const [width, height] = this.getslicedims();
    this.outputslice ??= new Uint8ClampedArray(4 * width * height);

    const [x, y, z] = this.imagedim;
    const [columns, rows] = this.sliceindices;
    const { mapping } = mapfunction ?? this.mapfunction;
    const pixels = new Uint32Array(this.outputslice.buffer);
    if (this.outofrange) {
      pixels.fill(0);
    } else if (this.sampler) {
      this.sampler.paint(this.currentslice, this.currentframe, mapping, pixels);
    } else {
      const steps = [1, x, x * y];
      const layout = {
        width,
        height,
        first: this.currentframe * x * y * z + this.currentslice * steps[this.plane],
        columnStep: steps[columns],
        rowStep: steps[rows],
      };
      colorSlice(this.imagedata, layout, mapping, pixels);
    }

    if (!this.canvas || !this.canvasdata) return this.outputslice;
    this.canvas.getContext("2d")!.putImageData(this.canvasdata, 0, 0);
    return this.canvas;
  }

  getsliceframecoords(): [slice: number, frame: number] {
    return [this.currentslice, this.currentframe];
  }

  /** The size of the picture in pixels. */
  getslicedims(): [width: number, height: number] {
    return [...(this.sampler?.dimensions ?? this.slicedim)];
  }

  /**
   * Sets whether an overlay on another grid is interpolated between its voxels. Labels must not be.
   */
  setBlending(isBlended: boolean): void {
    if (this.sampler) this.sampler.isBlended = isBlended;
  }

  /** The extent of a slice, up to the outer edges of its voxels. */
  getsliceextent(): [xmin: number, ymin: number, xmax: number, ymax: number] {
    const [width, height] = this.slicedim;
    const [column, row] = this.slicespa;
    return [-0.5 * column, -0.5 * row, (width - 0.5) * column, (height - 0.5) * row];
  }

  /** The point at these positions along the picture's columns and rows, and across it. */
  private place(column: number, row: number, across: number): Vec3 {
    const point: Vec3 = [0, 0, 0];
    [column, row, across].forEach((value, i) => (point[this.sliceindices[i]] = value));
    return point;
  }

  private getNormalPosition(): number {
    return this.currentslice * this.imagespa[this.plane];
  }

  getsliceoffset(): Vec3 {
    return this.place(0, 0, roundPosition(this.getNormalPosition(), this.imagespa[this.plane]));
  }

  getslicecenter(): Vec3 {
    const [width, height] = this.slicedim;
    const [column, row] = this.slicespa;
    return this.place(
      0.5 * (width - 1) * column,
      0.5 * (height - 1) * row,
      this.getNormalPosition(),
    );
  }

  private getCorners(margin: number): QuadPoints {
    const [column, row] = this.slicespa.map((spacing) => margin * spacing);
    const [x0, y0, x1, y1] = this.getsliceextent();
    return [
      this.place(x0 - column, y0 - row, 0),
      this.place(x0 - column, y1 + row, 0),
      this.place(x1 + column, y1 + row, 0),
    ];
  }

  /** The picture's corners in slice 0. Add `getsliceoffset` for the current slice. */
  getplanepoints(): QuadPoints {
    return this.getCorners(0);
  }

  /** The corners of an outline half a voxel outside the picture. */
  getoutlineplanepoints(): QuadPoints {
    return this.getCorners(0.5);
  }

  /**
   * Two strips along the columns' axis and along the rows' axis. They are one voxel deep across the
   * slice.
   */
  getaxispoints(): [QuadPoints, QuadPoints] {
    const [width, height] = this.slicedim;
    const [column, row] = this.slicespa;
    const half = 0.5 * this.imagespa[this.plane];
    const [near, far] = [this.place(0, 0, -half), this.place(0, 0, half)];
    return [
      [near, far, this.place((width - 1) * column, 0, half)],
      [near, far, this.place(0, (height - 1) * row, half)],
    ];
  }

  /** Whether the camera is on the negative side of the image. */
  getcamerabelow(): boolean {
    return this.camerabelow;
  }

  getcamerapos(): Vec3 {
    const position = this.getslicecenter();
    const extent = this.imagedim[this.plane] * this.imagespa[this.plane];
    const distance = 0.5 * this.cameradepth;
    position[this.plane] = this.camerabelow ? -distance : extent + distance;
    return position;
  }

  /**
   * The camera's up vector. It points down on the screen, as the viewers' cameras have their
   * frustum upside down.
   */
  getcameraup(): Vec3 {
    const [, up] = this.getminmaxaxis();
    const vector: Vec3 = [0, 0, 0];
    vector[up] = this.imageorientinvflip[up] === 1 ? 1 : -1;
    return vector;
  }

  getoutofrange(): boolean {
    return this.outofrange;
  }
}
