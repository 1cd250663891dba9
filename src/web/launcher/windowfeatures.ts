import type { ApplicationEntry } from "../applicationlist.js";

/** The size of an application's window, as `window.open` takes it. */
export function createWindowFeatures(
  { width, height }: Pick<ApplicationEntry, "width" | "height">,
  scale: number,
): string {
  const pixels = (size: string | undefined, usual: number) =>
    Math.round((Number(size) || usual) * scale);
  return `height=${pixels(height, 625)},width=${pixels(width, 700)}`;
}
