import type { ApplicationEntry } from "../applicationlist.js";

/** A size in pixels. */
export interface Size {
  width: number;
  height: number;
}

/** The part of the main display that windows may cover. */
export interface Display extends Size {
  /** Scale factor of the display; 1 where the system gives none. */
  scale: number;
}

/** The file name of a page without its ending; `unnamed` when the address has none. */
export function pageNameOf(address: string, unnamed: string): string {
  const [path] = address.split(/[?#]/);
  const file = path.split(/[\\/]/).at(-1)!;
  const end = file.lastIndexOf(".html");
  return (end < 0 ? file : file.slice(0, end)) || unnamed;
}

function wantedSize(name: string, tools: ApplicationEntry[], display: Display): Size {
  const scaled = (width: number, height: number) => ({
    width: Math.round(width * display.scale),
    height: Math.round(height * display.scale),
  });
  const tool = tools.find(({ url }) => url === name);
  if (tool) return scaled(Number(tool.width || 700), Number(tool.height || 900));
  // The pages with tests show long tables.
  if (name.indexOf("test") > 0) return { width: display.width, height: display.height };
  if (name.includes("index")) return scaled(650, 600);
  return { width: 1024, height: 900 };
}

/** The size of a page's window: usable even on a display that is too small for it. */
export function sizeOfPage(name: string, tools: ApplicationEntry[], display: Display): Size {
  const { width, height } = wantedSize(name, tools, display);
  return {
    width: width > display.width ? display.width : Math.max(width, 600),
    height: Math.min(Math.max(height, 600), display.height),
  };
}

export interface Place extends Size {
  /**
   * Distance from the corner of the display in pixels. It is missing where the system chooses the
   * place.
   */
  x?: number;
  y?: number;
}

/** Keeps a window on the screen, and moves it a little so that it covers no other one exactly. */
export function placeWindow(size: Size, screen: Size, isLauncher: boolean): Place {
  const width = Math.min(size.width, screen.width - 10);
  const height = Math.min(size.height, screen.height - 10);
  if (isLauncher) return { width, height };
  const [x, y] = [0, 0].map(() => 100 + Math.round(Math.random() * 10));
  return {
    width,
    height,
    ...(x + width <= screen.width && { x }),
    ...(y + height <= screen.height && { y }),
  };
}
