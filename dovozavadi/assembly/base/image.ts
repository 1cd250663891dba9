import { IMAGE, Block, createBlock } from "./block";
import { elementBytes } from "./elements";

const HEADER_BYTES: usize = 40;

/** With longer axes the memory for a row could not be counted in 32 bits. */
const LONGEST_AXIS: i32 = 1 << 24;

/** An image: five dimensions, of which x varies fastest, five spacings, and the voxels. */
export class ImageBlock extends Block {
  readonly nx: i32;
  readonly ny: i32;
  readonly nz: i32;
  readonly frames: i32;
  readonly components: i32;
  /** Millimetres between voxels; never 0. */
  readonly sx: f32;
  readonly sy: f32;
  readonly sz: f32;
  /** Voxels of one volume. */
  readonly volume: u32;
  /** The number of volumes. They are stored frame by frame, for one component after the other. */
  readonly volumes: i32;

  constructor(address: usize) {
    super(address);
    if (this.kind !== IMAGE || this.headerBytes !== HEADER_BYTES) {
      throw new Error("This block is not an image.");
    }
    let voxels: f64 = 1;
    for (let axis = 0; axis < 5; axis++) {
      const size = this.dimension(axis);
      if (size < 1) throw new Error("An image has an empty axis.");
      if (size > LONGEST_AXIS) throw new Error("An image has too long an axis.");
      voxels *= <f64>size;
    }
    if (voxels * <f64>elementBytes(this.type) !== <f64>this.dataBytes) {
      throw new Error("An image has more or fewer voxels than its dimensions say.");
    }
    this.nx = this.dimension(0);
    this.ny = this.dimension(1);
    this.nz = this.dimension(2);
    this.frames = this.dimension(3);
    this.components = this.dimension(4);
    this.sx = this.spacing(0);
    this.sy = this.spacing(1);
    this.sz = this.spacing(2);
    this.volume = <u32>(this.nx * this.ny * this.nz);
    this.volumes = this.frames * this.components;
  }

  dimension(axis: i32): i32 {
    return load<i32>(this.header + 4 * axis);
  }

  /**
   * The spacing on an axis in millimetres, always positive; 1 where the header holds no usable
   * number.
   */
  spacing(axis: i32): f32 {
    const spacing = Mathf.abs(load<f32>(this.header + 20 + 4 * axis));
    return spacing > 0 && spacing < Infinity ? spacing : 1;
  }

  /** Address of the first voxel of a volume. */
  volumeData(index: i32): usize {
    return this.data + <usize>index * this.volume * elementBytes(this.type);
  }

  /** Address of a voxel by its index, which counts on through all volumes. */
  at(index: u32): usize {
    return this.data + <usize>index * elementBytes(this.type);
  }

  /** Index of the volume with this frame and component, clamped to the image. */
  volumeIndex(frame: i32, component: i32): i32 {
    return max(0, min(frame + component * this.frames, this.volumes - 1));
  }
}

/** Makes an image, its voxels unset. */
export function createImage(
  type: u32,
  nx: i32,
  ny: i32,
  nz: i32,
  frames: i32 = 1,
  components: i32 = 1,
  sx: f32 = 1,
  sy: f32 = 1,
  sz: f32 = 1,
): ImageBlock {
  const voxels = <f64>nx * <f64>ny * <f64>nz * <f64>frames * <f64>components;
  if (!(voxels > 0 && voxels < 4294967296)) throw new Error("An image can't have this size.");
  const address = createBlock(IMAGE, type, HEADER_BYTES, <u64>voxels * elementBytes(type));
  store<i32>(address, nx, 16);
  store<i32>(address, ny, 20);
  store<i32>(address, nz, 24);
  store<i32>(address, frames, 28);
  store<i32>(address, components, 32);
  store<f32>(address, sx, 36);
  store<f32>(address, sy, 40);
  store<f32>(address, sz, 44);
  store<f32>(address, 1, 48);
  store<f32>(address, 1, 52);
  return new ImageBlock(address);
}

/**
 * Makes an image on the grid of another one, its voxels unset. Unless told otherwise, it has as
 * many volumes.
 */
export function createLike(
  image: ImageBlock,
  type: u32,
  frames: i32 = image.frames,
  components: i32 = image.components,
): ImageBlock {
  const voxels = <u64>image.volume * frames * components;
  const address = createBlock(IMAGE, type, HEADER_BYTES, voxels * elementBytes(type));
  memory.copy(address + 16, image.header, HEADER_BYTES);
  store<i32>(address, frames, 28);
  store<i32>(address, components, 32);
  return new ImageBlock(address);
}
