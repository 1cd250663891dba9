import { objectmapcolormap } from "../../core/colortables.js";
import type { RegionMeans } from "../../algorithms/connectivity/regionmeans.js";

/** What is known of regions 1, 2 and so on, whose entries stand in this order. */
export interface RegionData {
  /** Frames from 0 on; for a single frame the numbers of the regions. */
  x: number[];
  /** For each region its mean in each frame. */
  y: number[][];
  /** Voxels of each region, where that is known. */
  numvoxels: ArrayLike<number> | null;
}

/** A line, or all bars together. */
export interface ChartSeries {
  label: string;
  data: number[];
  /** For CSS: that of the line, or one for each bar. */
  color: string | string[];
}

export interface RegionChart {
  type: "line" | "bar";
  title: string;
  xtitle: string;
  ytitle: string;
  /** What stands below the chart: its frames, or names of regions. */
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

/** The numbers from 1 on of those regions that have voxels, or may have some. */
function shownRegions({ y, numvoxels }: RegionData): number[] {
  return y.flatMap((_, i) => (!numvoxels || numvoxels[i] > 0 ? [i + 1] : []));
}

/** Beyond the table its colours come again, `period` regions later. */
function colorOf(region: number, period: number): string {
  let entry = region;
  while (entry >= objectmapcolormap.length) entry -= period;
  const [red, green, blue] = objectmapcolormap[entry];
  return `rgb(${red}, ${green}, ${blue})`;
}

/** Lines over the frames of a series; else bars, as high as the means or the sizes of regions. */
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
