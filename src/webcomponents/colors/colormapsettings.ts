import { overlayModes, type OverlayMode } from "../../coreweb/colormappayload.js";

export const signChoices = ["Positive", "Negative", "Both"] as const;
export type SignChoice = (typeof signChoices)[number];

/**
 * How an image and its overlay are shown. State files use the same names. Intensities are in the
 * units of the image, thresholds in those of the overlay.
 */
export interface ColormapSettings {
  /** Whether slices of the image blend neighbouring voxels. */
  interpolate: boolean;
  /** Whether the window of intensities leaves out the brightest hundredth of the voxels. */
  autocontrast: boolean;
  /** Opacity of the overlay, from 0 to 1. */
  opacity: number;
  minintensity: number;
  maxintensity: number;
  funcmode: OverlayMode;
  outmode: SignChoice;
  minth: number;
  maxth: number;
  /** Size of the smallest cluster that is shown, in voxels; 0 shows all. */
  clustersize: number;
  mip: boolean;
  /** Quality of volume rendering: 1 is fast, 2 usual, 3 fine. */
  volquality: number;
  isothreshold: number;
  volcropimin: number;
  volcropimax: number;
  volcropjmin: number;
  volcropjmax: number;
  volcropkmin: number;
  volcropkmax: number;
}

/** The settings for a new image. The last argument has those that stay when the image changes. */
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

/** The usual threshold for the surface of a volume, between the ends of the window of intensities. */
export function surfaceThreshold(minintensity: number, maxintensity: number): number {
  return 0.86 * minintensity + 0.14 * maxintensity;
}

/**
 * Changes settings to the values of a record, which may come from a file. Only known settings are
 * changed, and only to values of the right type.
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
