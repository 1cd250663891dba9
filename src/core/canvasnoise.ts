/**
 * Whether the browser returns random numbers instead of the real pixels of a canvas. Firefox does
 * so to protect against fingerprinting. Called while a click is handled, this makes Firefox ask the
 * user for permission.
 */
export function hidesCanvases(): boolean {
  // Scripts without a page have no canvas to hide.
  if (typeof OffscreenCanvas === "undefined") return false;
  const context = new OffscreenCanvas(1, 1).getContext("2d")!;
  context.fillStyle = "#102030";
  context.fillRect(0, 0, 1, 1);
  return context.getImageData(0, 0, 1, 1).data.join() !== "16,32,48,255";
}
