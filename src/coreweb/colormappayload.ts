import type { ColorMapperFunction } from "../core/qiv_util.js";

/** The ways to colour an overlay, in the order in which they are offered. */
export const overlayModes = [
  "Objectmap",
  "Overlay",
  "Overlay2",
  "Red",
  "Green",
  "Blue",
  "Orange",
  "Gray",
] as const;

export type OverlayMode = (typeof overlayModes)[number];

/** How the overlay is shown now, for the colour scale and the tools. Label maps have no thresholds. */
export interface FunctionalParameters {
  /** The overlay is a signed map with a table of colours for each sign. */
  isfunctional: boolean;
  colormode: OverlayMode;
  overlay?: boolean;
  minth?: number;
  maxth?: number;
  /** The signs that show: 1 positive, 2 negative, 3 both. */
  cmode?: number;
  /** The smallest cluster that is shown, in voxels; 0 shows all. */
  clustersize?: number;
  /**
   * Gives the colour of a value for the colour scale. `objectmap` can't do that while it hides
   * small clusters.
   */
  mapfunction?: ColorMapperFunction;
}

/** How a 3D view shows an image as a volume. Intensities are in the image's own units. */
export interface VolumeRenderingParameters {
  /** True shows the largest value along each line of sight, false the surface at `isothreshold`. */
  mip: boolean;
  isothreshold: number;
  /** The ends of the window of intensities. */
  min: number;
  max: number;
  /** 1 is fast, 2 usual, 3 fine. */
  quality: number;
  /** First and last voxel index along i, j and k. */
  crop: [number, number, number, number, number, number];
}

/** What the colormap controller sends to its viewer at every change. */
export interface ColorMapControllerPayload {
  /** Colours of the image; null keeps those that the viewer has. */
  image: ColorMapperFunction | null;
  interpolate: boolean;
  /** Colours of the overlay; null keeps those that the viewer has. */
  objectmap: ColorMapperFunction | null;
  objinterpolate: boolean;
  /** The overlay's volume may blend neighbouring entries of its colour table. */
  isfunctional: boolean;
  volumerendering: VolumeRenderingParameters;
  /** How `objectmap` colours the overlay. This is missing if `objectmap` is null. */
  functionalparams?: FunctionalParameters;
}
