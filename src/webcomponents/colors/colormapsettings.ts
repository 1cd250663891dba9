import { overlayModes, type OverlayMode } from "../../coreweb/colormappayload.js";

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

/** The settings of a new image; how slices are blended and stretched stays as it was. */
export function createColormapSettings(
  [x, y, z]: readonly number[] = [1, 1, 1],
  opacity = 0.8,
  { interpolate, autocontrast } = { interpolate: true, autocontrast: true },
): ColormapSettings {
  return {
    interpolate,
    autocontrast,
    opacity,
    minintensity: 0,
    maxintensity: 255,
    funcmode: "Objectmap",
    outmode: "Both",
    minth: 1,
    maxth: 100,
    clustersize: 0,
    mip: false,
    volquality: 2,
    isothreshold: surfaceThreshold(0, 255),
    volcropimin: 0,
    volcropimax: x - 1,
    volcropjmin: 0,
    volcropjmax: y - 1,
    volcropkmin: 0,
    volcropkmax: z - 1,
  };
}

/** Where a volume's surface lies in a window of intensities, unless someone moves it. */
export function surfaceThreshold(minintensity: number, maxintensity: number): number {
  return 0.86 * minintensity + 0.14 * maxintensity;
}

/**
 * Takes from a record, perhaps of a file, what has the name and the kind of a present setting. The
 * others stay.
 */
export function takeSettings<Settings extends Partial<ColormapSettings>>(
  settings: Settings,
  record: object,
): Settings {
  const choices: Partial<Record<string, readonly unknown[]>> = {
    funcmode: overlayModes,
    outmode: signChoices,
  };
  const taken = Object.entries(record).filter(([key, value]) => {
    if (!Object.hasOwn(settings, key)) return false;
    if (choices[key]) return choices[key].includes(value);
    const present: unknown = settings[key as keyof Settings];
    return typeof value === typeof present && (typeof value !== "number" || Number.isFinite(value));
  });
  return { ...settings, ...Object.fromEntries(taken) };
}
