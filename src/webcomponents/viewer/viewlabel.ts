/** A text on the canvas. All numbers are in pixels, from the top left corner of the canvas. */
export interface ViewLabel {
  text: string;
  x: number;
  y: number;
  /** The largest width of the label. A longer text is condensed. */
  room?: number;
  align: CanvasTextAlign;
  baseline: CanvasTextBaseline;
}

export interface LabelStyle {
  /** Font size in pixels. */
  fontsize: number;
  color: string;
  /** The background colour, in which the letters get a rim. */
  background: string;
}

/** Writes labels. A rim in the background colour keeps them readable on slices. */
export function writeLabels(
  context: CanvasRenderingContext2D,
  labels: readonly ViewLabel[],
  { fontsize, color, background }: LabelStyle,
): void {
  context.font = `${fontsize}px Arial`;
  context.fillStyle = color;
  context.strokeStyle = background;
  context.lineWidth = 3;
  context.lineJoin = "round";
  // All rims are drawn before the letters, so that no rim covers another label.
  for (const write of ["strokeText", "fillText"] as const) {
    for (const { text, x, y, room, align, baseline } of labels) {
      context.textAlign = align;
      context.textBaseline = baseline;
      context[write](text, x, y, room);
    }
  }
}
