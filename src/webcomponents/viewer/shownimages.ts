import * as util from "../../core/qiv_util.js";
import type { ColorMapperFunction } from "../../core/qiv_util.js";
import type { Vec3 } from "../../core/types.js";
import type {
  ColorMapControllerPayload,
  FunctionalParameters,
} from "../../coreweb/colormappayload.js";
import { imageIntensityRanges } from "../../algorithms/filters/intensityrange.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { VoxelMapping } from "../../dataobjects/voxelmapping.js";

/** Counts components as further frames, in a list of dimensions itself. */
export function foldComponents(dimensions: number[]): void {
  if (dimensions[4] > 1) dimensions.splice(3, 2, dimensions[3] * dimensions[4], 1);
}

/** Voxels along x, y and z, and frames with the components among them. */
export function foldedDimensions(image: QivWebImage): number[] {
  const dimensions = image.getDimensions();
  foldComponents(dimensions);
  return dimensions;
}

/**
 * The image that a viewer shows, the overlay upon it, and the colours of both. Only the methods change
 * them, so that they always belong together; listeners to "change" are told of each change.
 */
export class ShownImages extends EventTarget {
  readonly image: QivWebImage | null = null;
  /** Of the image: voxels along x, y and z, then frames with components among them. */
  readonly dimensions: readonly number[] = [0, 0, 0];
  /** Of the image, in millimetres. */
  readonly spacing: Vec3 = [1, 1, 1];
  readonly overlay: QivWebImage | null = null;
  readonly overlayFrames: number = 1;
  readonly imageColors: ColorMapperFunction | null = null;
  readonly overlayColors: ColorMapperFunction = util.mapobjectmapfactory(255);
  readonly overlayStyle: FunctionalParameters = { isfunctional: false, colormode: "Overlay" };
  /** What the colormap controller sent last. */
  readonly payload: ColorMapControllerPayload | null = null;
  private mapping: VoxelMapping | null = null;

  /** `mapOverlay` tells which voxels of an overlay belong to those of an image. */
  constructor(
    private readonly mapOverlay: (image: QivWebImage, overlay: QivWebImage) => VoxelMapping,
  ) {
    super();
  }

  /** Of the image or the overlay, whichever has more. */
  get frames(): number {
    return Math.max(this.dimensions[3] ?? 0, this.overlay ? this.overlayFrames : 0);
  }

  /** From the image's voxels to those of the overlay; null without one. */
  getOverlayMapping(): VoxelMapping | null {
    const { image, overlay } = this;
    if (!image || !overlay) return null;
    return (this.mapping ??= this.mapOverlay(image, overlay));
  }

  /** In grey, until `setColors`. The overlay stays. */
  setImage(image: QivWebImage): void {
    const [low, high] = imageIntensityRanges(image).full;
    this.change({
      image,
      dimensions: foldedDimensions(image),
      spacing: image.getSpacing().slice(0, 3) as Vec3,
      imageColors: util.mapstepcolormapfactory(low, high, 255),
      mapping: null,
    });
  }

  setOverlay(overlay: QivWebImage): void {
    this.change({ overlay, overlayFrames: foldedDimensions(overlay)[3], mapping: null });
  }

  clearOverlay(): void {
    this.change({
      overlay: null,
      overlayFrames: 1,
      overlayStyle: { isfunctional: false, colormode: "Objectmap" },
      mapping: null,
    });
  }

  /** Colours that the colormap controller leaves out stay. */
  setColors(payload: ColorMapControllerPayload): void {
    const { image, objectmap, functionalparams } = payload;
    this.change({
      payload,
      ...(image && { imageColors: image }),
      ...(this.overlay &&
        objectmap && { overlayColors: objectmap, overlayStyle: functionalparams }),
    });
  }

  private change(parts: Partial<ShownImages> & { mapping?: VoxelMapping | null }): void {
    Object.assign(this, parts);
    this.dispatchEvent(new Event("change"));
  }
}
