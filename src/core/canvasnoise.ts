/**
 * Whether the browser gives random numbers in place of what was drawn or computed on a canvas, as
 * Firefox does when it protects against fingerprinting. It asks for permission if this is called while
 * a click is dealt with.
 */
export function hidesCanvases(): boolean {
  // Scripts without a page have no canvas to hide.
  if (typeof OffscreenCanvas === "undefined") return false;
  const context = new OffscreenCanvas(1, 1).getContext("2d")!;
  context.fillStyle = "#102030";
  context.fillRect(0, 0, 1, 1);
  return context.getImageData(0, 0, 1, 1).data.join() !== "16,32,48,255";
}
