/**
 * The size of a canvas in the units of its drawing commands. On high-resolution screens and in
 * magnified pictures, one unit covers several pixels.
 */
export function drawingSize(context: Pick<CanvasRenderingContext2D, "canvas" | "getTransform">): {
  width: number;
  height: number;
} {
  const { a, d } = context.getTransform();
  return { width: context.canvas.width / a, height: context.canvas.height / d };
}
