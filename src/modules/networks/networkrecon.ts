import * as util from "../../core/qiv_util.js";
import { integerLimits } from "../../core/voxelblocks.js";
import type { Dimensions } from "../../core/types.js";
import { deriveImage } from "../../dataobjects/derivedimage.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { ModelRecord, NNWrapper } from "./nnwrapper.js";

/** Where a patch lies: its slice, its volume, and its row and column among the patches. */
export type PatchIndex = [slice: number, frame: number, row: number, column: number];

/** How an image is cut into patches. */
interface Patch {
  /** Number of patches that go through the model together. */
  batchsize: number;
  /** Voxels by which neighbours overlap. */
  padding: number;
  /** Slices above and below that the model sees too. */
  thickness: number;
  numslices: number;
  height: number;
  width: number;
  numrows: number;
  numcols: number;
  stridex: number;
  stridey: number;
  numframes: number;
  dims: Dimensions;
  /** Number of voxels of a patch, in one slice and in all its slices. */
  patchslicesize: number;
  patchslabsize: number;
}

interface PatchLimits {
  /** Index of the slice's first voxel in the image. */
  offset: number;
  begini: number;
  endi: number;
  beginj: number;
  endj: number;
}

/** The part of a patch that becomes part of the result. */
interface StoredLimits extends PatchLimits {
  imin: number;
  imax: number;
  jmin: number;
  jmax: number;
}

/** Number of patches that cover `count` voxels when they begin `stride` voxels apart. */
function countPatches(count: number, size: number, stride: number): number {
  const patches = Math.floor(count / stride) + (count % size === 0 ? 0 : 1);
  return (patches - 1) * stride + size < count ? patches + 1 : patches;
}

/**
 * Sends an image through a network in small patches. These overlap, and only the middle of each
 * result is used: near the edges of a patch the network knows little about what lies around.
 */
export class QivWebNetworkRecon {
  private readonly output: QivWebImage;
  private patch: Float32Array | null = null;
  private patchinfo: Patch | null;

  constructor(
    _wrapper: NNWrapper,
    private input: QivWebImage | null,
    private readonly model: ModelRecord,
    padding = 16,
    private readonly debug = false,
  ) {
    const [, height, width, slices = 1] = model.shape;
    if (!(padding >= 0 && padding < Math.min(height, width)))
      throw new Error(
        `A padding of ${padding} is too large for the model's patches of ${width} × ${height} voxels.`,
      );
    this.output = deriveImage(input!);
    const dims = input!.getDimensions();
    const numslices = Math.max(slices, 1);
    const [stridex, stridey] = [width - padding, height - padding];
    this.patchinfo = {
      batchsize: 1,
      padding,
      thickness: Math.max(Math.round(numslices / 2) - 1, 0),
      numslices,
      height,
      width,
      numrows: countPatches(dims[1], height, stridey),
      numcols: countPatches(dims[0], width, stridex),
      stridex,
      stridey,
      numframes: dims[3] * dims[4],
      dims,
      patchslicesize: width * height,
      patchslabsize: width * height * numslices,
    };
    console.log("PatchInfo=", this.patchinfo);
  }

  private get info(): Patch {
    if (!this.patchinfo) throw new Error("The reconstruction has been cleaned up.");
    return this.patchinfo;
  }

  /** Allocates a batch of patches. */
  createPatch(batchsize = 1): void {
    this.info.batchsize = batchsize;
    this.patch = new Float32Array(this.info.patchslabsize * batchsize);
  }

  /** Frees everything but the output. */
  cleanup(): void {
    this.patch = null;
    this.input = null;
    this.patchinfo = null;
  }

  /** @public */
  getOutput(): QivWebImage {
    return this.output;
  }

  /** @public */
  getPatchInfo(): Patch | null {
    return this.patchinfo;
  }

  /** @public */
  getPatch(): Float32Array | null {
    return this.patch;
  }

  getPatchLimits(slice: number, frame: number, row: number, column: number): PatchLimits;
  getPatchLimits(...place: [...PatchIndex, doStore: true]): StoredLimits;
  getPatchLimits(
    slice: number,
    frame: number,
    row: number,
    column: number,
    doStore = false,
  ): PatchLimits | StoredLimits {
    const { dims, width, height, stridex, stridey, numcols, numrows } = this.info;
    const [x, y, z] = dims;
    const begini = column * stridex;
    const beginj = row * stridey;
    const endi = begini + width - 1;
    const endj = beginj + height - 1;
    const limits = {
      offset: x * y * (slice + z * frame),
      begini,
      endi,
      beginj,
      endj: Math.min(endj, y - 1),
    };
    if (!doStore) return limits;
    const marginx = Math.floor((width - stridex) / 2);
    const marginy = Math.floor((height - stridey) / 2);
    return {
      ...limits,
      imin: column > 0 ? begini + marginx : begini,
      jmin: row > 0 ? beginj + marginy : beginj,
      imax: Math.min(column < numcols - 1 ? endi - marginx : endi, x - 1),
      jmax: Math.min(row < numrows - 1 ? endj - marginy : endj, y - 1),
    };
  }

  /**
   * Copies a patch to its place in the batch; the first patch clears the whole batch. The slices of
   * each voxel lie side by side. Outside the image the patch holds zeros, and beyond the first or
   * last slice that slice again.
   */
  extractPatch([slice, frame, row, column]: PatchIndex, batchIndex = 0): Float32Array {
    const { patch } = this;
    if (!patch) throw new Error("Call allocate Patch before");
    const { batchsize, thickness, dims, width, numslices, patchslabsize } = this.info;
    const { voxels } = this.input!;
    const batch = util.range(batchIndex, 0, batchsize - 1);
    if (batch === 0) patch.fill(0);
    if (this.debug) console.log("Extracting patch", slice, frame, row, column, "to", batch);
    for (let channel = 0; channel <= 2 * thickness; channel++) {
      const from = util.range(slice - thickness + channel, 0, dims[2] - 1);
      const limits = this.getPatchLimits(from, frame, row, column);
      const endi = Math.min(limits.endi, dims[0] - 1);
      for (let j = limits.beginj; j <= limits.endj; j++) {
        const start = limits.offset + j * dims[0];
        let at = batch * patchslabsize + (j - limits.beginj) * width * numslices + channel;
        for (let i = limits.begini; i <= endi; i++, at += numslices) patch[at] = voxels[start + i];
      }
    }
    return patch;
  }

  /** Puts the middle of a predicted patch into the output, within the range of its type. */
  storePatch(
    predicted: ArrayLike<number>,
    [slice, frame, row, column]: PatchIndex,
    batchIndex = 0,
  ): true {
    const { batchsize, width, dims, patchslicesize } = this.info;
    const { voxels } = this.output;
    const [least, greatest] = integerLimits(voxels) ?? [-Infinity, Infinity];
    const limits = this.getPatchLimits(slice, frame, row, column, true);
    const { offset, begini, beginj, imin, imax, jmin, jmax } = limits;
    if (this.debug) console.log("Storing patch", slice, frame, row, column, limits);
    const first = util.range(batchIndex, 0, batchsize - 1) * patchslicesize;
    for (let j = jmin; j <= jmax; j++) {
      const from = first + (j - beginj) * width - begini;
      const to = offset + j * dims[0];
      for (let i = imin; i <= imax; i++)
        voxels[to + i] = Math.min(Math.max(predicted[from + i], least), greatest);
    }
    return true;
  }

  /** All patches, slice after slice. */
  getPatchIndices(): PatchIndex[] {
    const { dims, numframes, numrows, numcols } = this.info;
    const indices: PatchIndex[] = [];
    for (let slice = 0; slice < dims[2]; slice++)
      for (let frame = 0; frame < numframes; frame++)
        for (let row = 0; row < numrows; row++)
          for (let column = 0; column < numcols; column++)
            indices.push([slice, frame, row, column]);
    return indices;
  }

  /**
   * Sends all patches through the network. `onProgress` is told now and then how much is done, from
   * 0 to 1.
   */
  async reconstruct(
    wrapper: NNWrapper,
    batchsize = 2,
    doCleanup = true,
    onProgress: ((fraction: number) => void) | null = null,
  ): Promise<QivWebImage> {
    const indices = this.getPatchIndices();
    const count = indices.length;
    const most = util.range(batchsize, 1, count);
    console.log(
      `+++\n+++ Beginning Prediction: numpatches=${count}, batchsize=${most}, padding=${this.info.padding}\n+++`,
    );
    const started = performance.now();
    const progressStep = Math.round(count / 20);
    let told = 0;
    for (let start = 0; start < count; start += most) {
      const batch = indices.slice(start, start + most);
      if (start === 0 || batch.length < most) this.createPatch(batch.length);
      if (this.debug || start === 0 || start - told > progressStep) {
        const percent = Math.round((100 * start) / count);
        const last = start + batch.length - 1;
        console.log(`+++ ${util.getTime()}\t ${percent}%. Patches ${start}:${last}/${count}.`);
        told = start;
        onProgress?.(start / count);
      }
      batch.forEach((index, place) => this.extractPatch(index, place));
      await this.predictBatch(wrapper, batch);
    }
    const seconds = (performance.now() - started) / 1000;
    console.log(
      `+++ Total time ${seconds.toFixed(2)}s, ${((1000 * seconds) / count).toFixed(1)}ms per patch`,
    );
    if (doCleanup) this.cleanup();
    return this.output;
  }

  private async predictBatch(wrapper: NNWrapper, batch: PatchIndex[]): Promise<void> {
    this.model.shape[0] = batch.length;
    const result = await wrapper.predict(this.model, this.patch!, this.model.shape, this.debug);
    let predicted: ArrayLike<number>;
    try {
      // The page stays responsive meanwhile.
      predicted = (await result.data()) as ArrayLike<number>;
    } finally {
      wrapper.disposeTensor(result);
    }
    const wanted = batch.length * this.info.patchslicesize;
    if (predicted.length !== wanted)
      throw new Error(
        `The model gives ${predicted.length} values for patches of ${wanted} voxels, but one for each voxel is needed.`,
      );
    batch.forEach((index, place) => this.storePatch(predicted, index, place));
  }
}
