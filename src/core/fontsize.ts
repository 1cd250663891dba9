/** Size in pixels of text on a canvas. It grows and shrinks with the canvas. */
export function getfontsize(canvas?: { width?: number } | null, large = false): number {
  const width = Math.min(canvas?.width || 600, 900);
  return Math.round(((large ? 14 : 12) * width) / 600);
}
