import * as util from "../../core/qiv_util.js";
import type { Qiv_Viewport, SurfaceSize } from "../../coreweb/viewgeometry.js";
import { stripPart } from "../viewer/bottomstrip.js";

/** The place of a view that was made square on the canvas. */
export interface PlacedViewport extends Qiv_Viewport {
  /**
   * The corners of the square view are those of `old`, scaled, plus these shifts. The shift is 0 along
   * the shorter side.
   */
  shiftx: number;
  shifty: number;
  /** The whole place that the display mode gives the view. */
  old: Qiv_Viewport;
}

/** The places of the sagittal, coronal, axial and 3D view, and of an area that the page may fill. */
export type ViewportRow = [Qiv_Viewport, Qiv_Viewport, Qiv_Viewport, Qiv_Viewport, Qiv_Viewport];

/** The place of a view, as parts of the canvas from its bottom left corner. */
type Corners = [x0: number, y0: number, x1: number, y1: number];

/** This place and the next ones are for hidden views. They are too small to be drawn. */
const nowhere: Corners = [0, 0, 0, 0];
const hiddenAtLeft: [Corners, Corners, Corners] = [
  [0, 0, 0.01, 0.01],
  [0, 0.3, 0.01, 0.31],
  [0, 0.6, 0.01, 0.61],
];
const hiddenAtRight: Corners = [0.99, 0, 0.995, 0.01];
const single: Corners = [0.05, stripPart, 0.95, 0.99];

type Arrangement = [
  sagittal: Corners,
  coronal: Corners,
  axial: Corners,
  threeDimensional: Corners,
  extra?: Corners,
];

/** The display modes by their names, in the order of their numbers. */
const arrangements = {
  Slices: [
    [0.52, 0.55, 0.97, 1],
    [0.03, 0.55, 0.48, 1],
    [0.03, stripPart, 0.48, 0.54],
    hiddenAtRight,
  ],
  Sagittal: [single, ...hiddenAtLeft],
  Coronal: [hiddenAtLeft[0], single, hiddenAtLeft[1], hiddenAtLeft[2]],
  Axial: [hiddenAtLeft[0], hiddenAtLeft[1], single, hiddenAtLeft[2]],
  "Slices+3D": [
    [0.6, 0.81, 0.79, 1],
    [0, 0.81, 0.19, 1],
    [0, 0.2, 0.19, 0.39],
    [0.21, stripPart, 1, 0.8],
  ],
  "3D Only": [...hiddenAtLeft, [0.01, stripPart, 1, 1]],
  "Simple + 3D": [
    [0.01, 0.06, 0.26, 0.32],
    [0.01, 0.38, 0.26, 0.63],
    [0.01, 0.74, 0.26, 0.99],
    [0.29, stripPart, 0.99, 0.99],
  ],
  "Conn 2": [
    [0.05, 0.01, 0.31, 0.27],
    [0.37, 0.01, 0.63, 0.27],
    [0.69, 0, 0.95, 0.27],
    [0.6, 0.3, 0.99, 0.99],
    [0.01, 0.3, 0.59, 0.99],
  ],
  "Conn 3": [
    [0.05, 0.01, 0.31, 0.27],
    [0.37, 0.01, 0.63, 0.27],
    [0.69, 0, 0.95, 0.27],
    hiddenAtRight,
    [0, 0.29, 1, 1],
  ],
  "Simple Mode": [
    [0.05, 0.1, 0.31, 0.9],
    [0.37, 0.1, 0.63, 0.9],
    [0.69, 0.1, 0.95, 0.9],
    hiddenAtRight,
    hiddenAtRight,
  ],
  "Simple + 3D 2": [
    [0.05, stripPart, 0.36, 0.39],
    [0.37, stripPart, 0.63, 0.39],
    [0.69, stripPart, 0.95, 0.39],
    [0.01, 0.41, 0.99, 0.99],
    hiddenAtRight,
  ],
} satisfies Record<string, Arrangement>;

export type ModeName = keyof typeof arrangements;

/** The names of the modes. Scripts and saved connections use their indices in this list. */
export const displayModeNames = Object.keys(arrangements) as ModeName[];

export function modeNumber(name: ModeName): number {
  return displayModeNames.indexOf(name);
}

/** The modes that users can choose. The others are for pages that draw something themselves. */
export const offeredModes: readonly ModeName[] = [
  "Slices",
  "Sagittal",
  "Coronal",
  "Axial",
  "Slices+3D",
  "3D Only",
  "Simple Mode",
  "Simple + 3D",
  "Simple + 3D 2",
];

/** The modes in which viewers start. For an image of a single slice, its plane decides. */
export const startModes = {
  usual: modeNumber("Slices"),
  simple: modeNumber("Conn 2"),
  singleSlice: [modeNumber("Sagittal"), modeNumber("Coronal"), modeNumber("Axial")],
};

export function limitDisplayMode(mode: number): number {
  return util.range(mode, 0, displayModeNames.length - 1);
}

/** The places of a mode's views, within the viewer's part of the canvas. */
export function viewportsOf(mode: number, [start, width]: readonly number[]): ViewportRow {
  const arrangement: Arrangement = arrangements[displayModeNames[mode]];
  const [sagittal, coronal, axial, threeDimensional, extra = nowhere] = arrangement;
  return [sagittal, coronal, axial, threeDimensional, extra].map(([x0, y0, x1, y1]) => ({
    x0: x0 * width + start,
    y0,
    x1: x1 * width + start,
    y1,
  })) as ViewportRow;
}

/** Makes a view square on the canvas. Its longer side gets shorter at both ends. */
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
