/**
 * What the canvas of a context measures in the units in which is drawn on it. On fine screens, and in
 * pictures that are magnified, such a unit is larger than a pixel.
 */
export function drawingSize(context: Pick<CanvasRenderingContext2D, "canvas" | "getTransform">): {
  width: number;
  height: number;
} {
  const { a, d } = context.getTransform();
  return { width: context.canvas.width / a, height: context.canvas.height / d };
}
