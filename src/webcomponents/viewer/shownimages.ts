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

/** Changes a list of dimensions so that components count as further frames. */
export function foldComponents(dimensions: number[]): void {
  if (dimensions[4] > 1) dimensions.splice(3, 2, dimensions[3] * dimensions[4], 1);
}

/** The number of voxels along x, y and z, and of frames. Components count as frames. */
export function foldedDimensions(image: QivWebImage): number[] {
  const dimensions = image.getDimensions();
  foldComponents(dimensions);
  return dimensions;
}

/**
 * The image and the overlay that a viewer shows, with their colours. Only the methods here change them,
 * so that they always belong together. Each change sends a "change" event.
 */
export class ShownImages extends EventTarget {
  readonly image: QivWebImage | null = null;
  /** The image's number of voxels along x, y and z, and of frames. Components count as frames. */
  readonly dimensions: readonly number[] = [0, 0, 0];
  /** Size of the image's voxels, in millimetres. */
  readonly spacing: Vec3 = [1, 1, 1];
  readonly overlay: QivWebImage | null = null;
  readonly overlayFrames: number = 1;
  readonly imageColors: ColorMapperFunction | null = null;
  readonly overlayColors: ColorMapperFunction = util.mapobjectmapfactory(255);
  readonly overlayStyle: FunctionalParameters = { isfunctional: false, colormode: "Overlay" };
  /** The last message from the colormap controller. */
  readonly payload: ColorMapControllerPayload | null = null;
  private mapping: VoxelMapping | null = null;

  /** `mapOverlay` finds the voxels of an overlay that belong to those of an image. */
  constructor(
    private readonly mapOverlay: (image: QivWebImage, overlay: QivWebImage) => VoxelMapping,
  ) {
    super();
  }

  /** The number of frames of the image or of the overlay, whichever has more. */
  get frames(): number {
    return Math.max(this.dimensions[3] ?? 0, this.overlay ? this.overlayFrames : 0);
  }

  /** The mapping from the image's voxels to those of the overlay; null without an overlay. */
  getOverlayMapping(): VoxelMapping | null {
    const { image, overlay } = this;
    if (!image || !overlay) return null;
    return (this.mapping ??= this.mapOverlay(image, overlay));
  }

  /** Changes the image, which is grey until `setColors` is called. The overlay stays. */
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

  /** Takes colours from the colormap controller. Colours that it leaves out stay as they are. */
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
