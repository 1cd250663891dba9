import { objectmapcolormap } from "../../core/colortables.js";
import type { RegionMeans } from "../../algorithms/connectivity/regionmeans.js";

/** Sizes and means of the regions. The first entry of each list belongs to region 1. */
export interface RegionData {
  /** The frames, counted from 0. For a single frame, the numbers of the regions. */
  x: number[];
  /** The means of each region, one for each frame. */
  y: number[][];
  /** The number of voxels in each region; null if it is unknown. */
  numvoxels: ArrayLike<number> | null;
}

/** The data of one line, or of all bars together. */
export interface ChartSeries {
  label: string;
  data: number[];
  /** The CSS colour of the line, or one colour for each bar. */
  color: string | string[];
}

export interface RegionChart {
  type: "line" | "bar";
  title: string;
  xtitle: string;
  ytitle: string;
  /** The labels below the chart: frames, or names of regions. */
  labels: (number | string)[];
  series: ChartSeries[];
}

export function regionDataOf({ means, numvoxels }: RegionMeans): RegionData {
  const regions = Array.from(numvoxels, (_, region) => region);
  return {
    x: means.length > 1 ? means.map((_, frame) => frame) : regions.map((region) => region + 1),
    y: regions.map((region) => means.map((frame) => frame[region])),
    numvoxels,
  };
}

/** The numbers of the regions to show, counted from 1. Regions without voxels are left out. */
function shownRegions({ y, numvoxels }: RegionData): number[] {
  return y.flatMap((_, i) => (!numvoxels || numvoxels[i] > 0 ? [i + 1] : []));
}

/**
 * The colour of a region. After the end of the colour table, colours repeat every `period` regions.
 */
function colorOf(region: number, period: number): string {
  let entry = region;
  while (entry >= objectmapcolormap.length) entry -= period;
  const [red, green, blue] = objectmapcolormap[entry];
  return `rgb(${red}, ${green}, ${blue})`;
}

/**
 * Describes a chart of the regions: lines over the frames of a series, or else bars with the means
 * or the sizes of the regions.
 */
export function chartRegions(data: RegionData, showVolume: boolean): RegionChart {
  const { x, y, numvoxels } = data;
  const regions = shownRegions(data);
  const size = objectmapcolormap.length;
  if ((y[0]?.length ?? 0) > 1 && !showVolume) {
    return {
      type: "line",
      title: "Average Intensity in each Region vs Time",
      xtitle: "Frame",
      ytitle: "Intensity",
      labels: x,
      series: regions.map((region) => ({
        label: `Region ${region}`,
        data: y[region - 1],
        color: colorOf(region, size),
      })),
    };
  }
  const ytitle = showVolume ? "Volume (voxels)" : "Intensity";
  return {
    type: "bar",
    title: showVolume ? "Volume of each Region" : "Average Intensity in each Region",
    xtitle: "Region Index",
    ytitle,
    labels: regions.map((region) => `R${region}`),
    series: [
      {
        label: ytitle,
        data: regions.map((region) => (showVolume ? numvoxels![region - 1] : y[region - 1][0])),
        color: regions.map((region) => colorOf(region, size - 1)),
      },
    ],
  };
}

/** A table with a column for each region and a line for each frame. */
export function regionCSV(data: RegionData): string {
  const { x, y, numvoxels } = data;
  const regions = shownRegions(data);
  const names = regions.map((region) => `Region ${region}`).join(",");
  const sizes = regions.map((region) => numvoxels?.[region - 1] ?? "").join(",");
  const frames = (y[0] ?? []).map(
    (_, frame) => `${x[frame]}, ${regions.map((region) => y[region - 1][frame]).join(",")}`,
  );
  const lines = [` ,${names}`, `Volume,${sizes}`, "", `Frame,${names}`, ...frames];
  return lines.map((line) => `${line}\n`).join("");
}
