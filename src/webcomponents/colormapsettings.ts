import type { OverlayMode } from "../coreweb/colormappayload.js";

export const signChoices = ["Positive", "Negative", "Both"] as const;
export type SignChoice = (typeof signChoices)[number];

/**
 * How an image and its overlay are shown; viewer states keep it under these names. Intensities are
 * in the image's units and thresholds in the overlay's.
 */
export interface ColormapSettings {
  /** Image slices blend neighbouring voxels. */
  interpolate: boolean;
  /** The window ends where the brightest hundredth of the voxels begins. */
  autocontrast: boolean;
  /** Of the overlay, from 0 to 1. */
  opacity: number;
  minintensity: number;
  maxintensity: number;
  funcmode: OverlayMode;
  outmode: SignChoice;
  minth: number;
  maxth: number;
  /** Voxels of the smallest cluster that shows; 0 shows all. */
  clustersize: number;
  mip: boolean;
  /** 1 fast, 2 usual, 3 fine. */
  volquality: number;
  isothreshold: number;
  volcropimin: number;
  volcropimax: number;
  volcropjmin: number;
  volcropjmax: number;
  volcropkmin: number;
  volcropkmax: number;
}
