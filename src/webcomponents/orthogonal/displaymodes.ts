import * as util from "../../core/qiv_util.js";
import type { Qiv_Viewport, SurfaceSize } from "../../coreweb/viewgeometry.js";
import { stripPart } from "../viewer/bottomstrip.js";

/** Where a view stands on the canvas, with equal scales across and up. */
export interface PlacedViewport extends Qiv_Viewport {
  /** What a side of `old` moved by when the view became square: 0 along its shorter side. */
  shiftx: number;
  shifty: number;
  /** The place that the display mode gives it. */
  old: Qiv_Viewport;
}

/** For the sagittal, coronal, axial and 3D view, and an area that a page may draw in itself. */
export type ViewportRow = [Qiv_Viewport, Qiv_Viewport, Qiv_Viewport, Qiv_Viewport, Qiv_Viewport];

type Corners = [x0: number, y0: number, x1: number, y1: number];

/** Too small to be drawn. */
const nowhere: Corners = [0, 0, 0, 0];
const hiddenAtLeft: [Corners, Corners, Corners] = [
  [0, 0, 0.01, 0.01],
  [0, 0.3, 0.01, 0.31],
  [0, 0.6, 0.01, 0.61],
];
const hiddenAtRight: Corners = [0.99, 0, 0.995, 0.01];
const single: Corners = [0.05, stripPart, 0.95, 0.99];

interface ViewArrangement {
  name: string;
  views: [
    sagittal: Corners,
    coronal: Corners,
    axial: Corners,
    threeDimensional: Corners,
    extra?: Corners,
  ];
}

const modes: ViewArrangement[] = [
  {
    name: "Slices",
    views: [
      [0.52, 0.55, 0.97, 1],
      [0.03, 0.55, 0.48, 1],
      [0.03, stripPart, 0.48, 0.54],
      hiddenAtRight,
    ],
  },
  { name: "Sagittal", views: [single, ...hiddenAtLeft] },
  { name: "Coronal", views: [hiddenAtLeft[0], single, hiddenAtLeft[1], hiddenAtLeft[2]] },
  { name: "Axial", views: [hiddenAtLeft[0], hiddenAtLeft[1], single, hiddenAtLeft[2]] },
  {
    name: "Slices+3D",
    views: [
      [0.6, 0.81, 0.79, 1],
      [0, 0.81, 0.19, 1],
      [0, 0.2, 0.19, 0.39],
      [0.21, stripPart, 1, 0.8],
    ],
  },
  { name: "3D Only", views: [...hiddenAtLeft, [0.01, stripPart, 1, 1]] },
  {
    name: "Simple + 3D",
    views: [
      [0.01, 0.06, 0.26, 0.32],
      [0.01, 0.38, 0.26, 0.63],
      [0.01, 0.74, 0.26, 0.99],
      [0.29, stripPart, 0.99, 0.99],
    ],
  },
  {
    name: "Conn 2",
    views: [
      [0.05, 0.01, 0.31, 0.27],
      [0.37, 0.01, 0.63, 0.27],
      [0.69, 0, 0.95, 0.27],
      [0.6, 0.3, 0.99, 0.99],
      [0.01, 0.3, 0.59, 0.99],
    ],
  },
  {
    name: "Conn 3",
    views: [
      [0.05, 0.01, 0.31, 0.27],
      [0.37, 0.01, 0.63, 0.27],
      [0.69, 0, 0.95, 0.27],
      hiddenAtRight,
      [0, 0.29, 1, 1],
    ],
  },
  {
    name: "Simple Mode",
    views: [
      [0.05, 0.1, 0.31, 0.9],
      [0.37, 0.1, 0.63, 0.9],
      [0.69, 0.1, 0.95, 0.9],
      hiddenAtRight,
      hiddenAtRight,
    ],
  },
  {
    name: "Simple + 3D 2",
    views: [
      [0.05, stripPart, 0.36, 0.39],
      [0.37, stripPart, 0.63, 0.39],
      [0.69, stripPart, 0.95, 0.39],
      [0.01, 0.41, 0.99, 0.99],
      hiddenAtRight,
    ],
  },
];

/** The names of the modes by their numbers. */
export const displayModeNames: readonly string[] = modes.map(({ name }) => name);

/** The modes that people choose from; the others serve pages that draw something of their own. */
export const offeredModes: readonly string[] = [0, 1, 2, 3, 4, 5, 9, 6, 10].map(
  (mode) => displayModeNames[mode],
);

/** The modes in which viewers start; a single slice has one for each direction that it may lie in. */
export const startModes = { usual: 0, simple: 7, singleSlice: [1, 2, 3] };

export function limitDisplayMode(mode: number): number {
  return util.range(mode, 0, modes.length - 1);
}

/** The views of a mode within the part of the canvas that its viewer has. */
export function viewportsOf(mode: number, [start, width]: readonly number[]): ViewportRow {
  const { views } = modes[mode];
  const [sagittal, coronal, axial, threeDimensional, extra = nowhere] = views;
  return [sagittal, coronal, axial, threeDimensional, extra].map(([x0, y0, x1, y1]) => ({
    x0: x0 * width + start,
    y0,
    x1: x1 * width + start,
    y1,
  })) as ViewportRow;
}

/** Shortens the longer side of a view about its middle, until the view is square on the canvas. */
export function makeSquare(view: Qiv_Viewport, canvas: SurfaceSize): PlacedViewport {
  const width = canvas.width * (view.x1 - view.x0);
  const height = canvas.height * (view.y1 - view.y0);
  const ratiox = width > height ? height / width : 1;
  const ratioy = height > width ? width / height : 1;
  const shiftx = 0.5 * (view.x0 + view.x1) * (1 - ratiox);
  const shifty = 0.5 * (view.y0 + view.y1) * (1 - ratioy);
  return {
    x0: ratiox * view.x0 + shiftx,
    y0: ratioy * view.y0 + shifty,
    x1: ratiox * view.x1 + shiftx,
    y1: ratioy * view.y1 + shifty,
    shiftx,
    shifty,
    old: view,
  };
}
