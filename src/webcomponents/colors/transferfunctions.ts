/** Computes colours from the colormap settings. */
import * as util from "../../core/qiv_util.js";
import type { ColorMapperFunction } from "../../core/qiv_util.js";
import type { VoxelArray, VoxelTypeName } from "../../core/types.js";
import {
  overlayModes,
  type ColorMapControllerPayload,
  type FunctionalParameters,
  type OverlayMode,
} from "../../coreweb/colormappayload.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import {
  clusterFilter,
  createClusterNumberImage,
  type ClusterRecord,
} from "../../algorithms/filters/clusters.js";
import type { ColormapSettings } from "./colormapsettings.js";

type Range = [low: number, high: number];

/** The numbers by which `mapstepcolormapfactory` knows its hues. */
const hues = { Red: 1, Green: 2, Blue: 4, Orange: 3, Gray: 7 };

/** Whether the mode shows signed values, with thresholds for their size. */
export function isFunctionalMode(mode: string): boolean {
  return ["overlay", "overlay2"].includes(mode.toLowerCase());
}

/** Whether the values can be labels, which are whole numbers from 0 to `limit`. */
export function looksLikeLabels(type: VoxelTypeName, [low, high]: Range, limit: number): boolean {
  return type !== "float" && type !== "double" && low >= 0 && high <= limit;
}

/**
 * The mode that was asked for, or one that suits the values. `isAtlas` is only called if there are
 * more labels than usual.
 */
export function chooseOverlayMode(
  wanted: string | undefined,
  type: VoxelTypeName,
  range: Range,
  isAtlas: () => boolean,
): OverlayMode {
  const known = overlayModes.find((mode) => mode === wanted);
  if (known) return known;
  if (looksLikeLabels(type, range, 160) || isAtlas()) return "Objectmap";
  return range[0] < 0 ? "Overlay" : "Orange";
}

/** Adds 0 to the range if all values are the same. So an overlay that is 0 everywhere stays invisible. */
function widened([low, high]: Range): Range {
  if (low !== high) return [low, high];
  return high === 0 ? [0, 1] : [Math.min(low, 0), Math.max(high, 0)];
}

/** The limits of the threshold sliders, and the usual values of both thresholds. */
export function usualThresholds(
  mode: string,
  range: Range,
): { limits: Range; minth: number; maxth: number } {
  const [low, high] = widened(range);
  if (!isFunctionalMode(mode)) {
    return { limits: [low, high], minth: 0.95 * low + 0.05 * high, maxth: high };
  }
  const largest = Math.max(Math.abs(low), Math.abs(high));
  return { limits: [0, largest], minth: 0.5 * largest, maxth: 0.9 * largest };
}

export function imageColors(
  { minintensity, maxintensity }: ColormapSettings,
  hasOverlay: boolean,
): ColorMapperFunction {
  // Under an overlay the image is a little fainter.
  const alpha = hasOverlay ? 240 : 255;
  return util.mapstepcolormapfactory(minintensity, maxintensity, alpha, hues.Gray);
}

/** Makes a payload that has no colours yet. */
export function createPayload(
  settings: ColormapSettings,
  showsLabels: boolean,
): ColorMapControllerPayload {
  const { minintensity: min, maxintensity: max, mip, isothreshold, volquality } = settings;
  return {
    image: null,
    interpolate: settings.interpolate,
    objectmap: null,
    objinterpolate: !showsLabels,
    isfunctional: false,
    volumerendering: {
      mip,
      isothreshold,
      min,
      max,
      quality: volquality,
      crop: [
        settings.volcropimin,
        settings.volcropimax,
        settings.volcropjmin,
        settings.volcropjmax,
        settings.volcropkmin,
        settings.volcropkmax,
      ],
    },
  };
}

/** An overlay's clusters at a threshold, and its voxels without the clusters below a size. */
export interface FilteredClusters {
  record: ClusterRecord;
  threshold: number;
  size: number;
  voxels: VoxelArray;
}

/** Hides small clusters. With an earlier result in `known`, only computes what has changed. */
export function filterClusters(
  overlay: QivWebImage,
  threshold: number,
  wantedSize: number,
  known: FilteredClusters | null,
): FilteredClusters {
  const isKnown = known?.threshold === threshold;
  const record = isKnown ? known.record : createClusterNumberImage(overlay, threshold);
  const size = Math.min(wantedSize, record.maxsize);
  if (isKnown && known.size === size) return known;
  return { record, threshold, size, voxels: clusterFilter(overlay, record, size).voxels };
}

export interface OverlayColors {
  objectmap: ColorMapperFunction;
  functionalparams: FunctionalParameters;
}

/** The colours of the overlay. If small clusters are hidden, `clusters` has the voxels to show. */
export function overlayColors(
  settings: ColormapSettings,
  clusters: FilteredClusters | null = null,
): OverlayColors {
  const { funcmode: colormode, outmode, minth, maxth, opacity } = settings;
  if (colormode === "Objectmap") {
    return {
      objectmap: util.mapobjectmapfactory(255 * opacity),
      functionalparams: { isfunctional: false, colormode },
    };
  }
  const alpha = Math.round(Math.sqrt(opacity) * 255);
  if (colormode !== "Overlay" && colormode !== "Overlay2") {
    return {
      objectmap: util.mapstepcolormapfactory(minth, maxth, alpha, hues[colormode]),
      functionalparams: {
        minth,
        maxth,
        isfunctional: false,
        colormode,
        overlay: false,
        clustersize: 0,
      },
    };
  }
  const cmode = { Positive: 1, Negative: 2, Both: 3 }[outmode];
  const mapperOf = (voxels?: VoxelArray) =>
    util.mapoverlayfactory(minth, maxth, alpha, cmode, colormode === "Overlay2", voxels);
  const functionalparams: FunctionalParameters = {
    minth,
    maxth,
    isfunctional: true,
    overlay: true,
    cmode,
    colormode,
    clustersize: clusters?.size ?? 0,
  };
  if (!clusters) return { objectmap: mapperOf(), functionalparams };
  return {
    objectmap: mapperOf(clusters.voxels),
    functionalparams: { ...functionalparams, mapfunction: mapperOf() },
  };
}
