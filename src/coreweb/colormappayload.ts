import type { ColorMapperFunction } from "../core/qiv_util.js";

/** How an overlay is coloured, in the order in which people choose from them. */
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
  /** Voxels of the smallest cluster that shows; 0 shows all. */
  clustersize?: number;
  /** The colours of values wherever they stand, when `objectmap` leaves small clusters out. */
  mapfunction?: ColorMapperFunction;
}

/** Intensities are in the image's own units. */
export interface VolumeRenderingParameters {
  /** Shows the largest value along each line of sight, else the surface at `isothreshold`. */
  mip: boolean;
  isothreshold: number;
  /** The window of intensities. */
  min: number;
  max: number;
  /** 1 fast, 2 usual, 3 fine. */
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
  /** Comes with `objectmap`. */
  functionalparams?: FunctionalParameters;
}
