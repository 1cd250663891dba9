/** A text on the canvas. Places and sizes are in pixels, from the canvas's top left corner. */
export interface ViewLabel {
  text: string;
  x: number;
  y: number;
  /** The label is condensed where it would be wider. */
  room?: number;
  align: CanvasTextAlign;
  baseline: CanvasTextBaseline;
}

export interface LabelStyle {
  /** In pixels. */
  fontsize: number;
  color: string;
  /** The colour on which the labels stand. */
  background: string;
}

/** Writes labels with a rim in the colour of the background, so that they can be read upon slices. */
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
  // No rim may cover the text of another label.
  for (const write of ["strokeText", "fillText"] as const) {
    for (const { text, x, y, room, align, baseline } of labels) {
      context.textAlign = align;
      context.textBaseline = baseline;
      context[write](text, x, y, room);
    }
  }
}
