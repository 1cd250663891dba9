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

export function writeLabels(context: CanvasRenderingContext2D, labels: readonly ViewLabel[]): void {
  for (const { text, x, y, room, align, baseline } of labels) {
    context.textAlign = align;
    context.textBaseline = baseline;
    context.fillText(text, x, y, room);
  }
}
