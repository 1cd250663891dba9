/*
 * Turns the description of a region chart into a Chart.js configuration and draws it on a canvas.
 * Loading the module registers the needed chart parts and sets the page's Chart.js defaults, which
 * must happen before the first chart is made.
 */
import {
  BarController,
  BarElement,
  CategoryScale,
  Chart,
  LinearScale,
  LineController,
  LineElement,
  PointElement,
  Title,
  Tooltip,
  type ChartConfiguration,
} from "chart.js";
import type { RegionChart } from "./regionchart.js";

Chart.register(BarController, BarElement, CategoryScale, LinearScale, LineController, LineElement);
Chart.register(PointElement, Title, Tooltip);
// These defaults are global: they also apply to other charts made with the same Chart.js module.
Chart.defaults.color = "#ffffff";
Chart.defaults.borderColor = "#777777";
Chart.defaults.font.size = 16;

function configure({
  type,
  title,
  xtitle,
  ytitle,
  labels,
  series,
}: RegionChart): ChartConfiguration {
  const size = type === "line" ? 20 : 10;
  const titleOf = (text: string) => ({ title: { display: true, text, font: { size } } });
  // Bars start at zero so that their lengths can be compared; a line's axis may start near its
  // lowest value.
  return {
    type,
    data: {
      labels,
      datasets: series.map(({ label, data, color }) => ({
        label,
        data,
        borderColor: color,
        backgroundColor: color,
        borderWidth: 1,
        pointRadius: 0,
      })),
    },
    options: {
      animation: false,
      maintainAspectRatio: false,
      // The chart has no legend: the name of a line appears at the pointer.
      interaction: { mode: "nearest", intersect: false },
      plugins: { title: { display: true, text: title } },
      scales: { x: titleOf(xtitle), y: { ...titleOf(ytitle), beginAtZero: type === "bar" } },
    },
  };
}

/**
 * Chart.js refuses a canvas that another chart still holds, so the caller must destroy the
 * returned chart before drawing there again.
 */
export function drawChart(canvas: HTMLCanvasElement, content: RegionChart): Chart {
  return new Chart(canvas, configure(content));
}
