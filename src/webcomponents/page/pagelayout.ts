import * as util from "../../core/qiv_util.js";

/** In pixels, from the top left corner of the layout. */
export interface Box {
  left: number;
  top: number;
  width: number;
  height: number;
}

export interface LayoutRequest {
  /** What there is to fill, in pixels. */
  width: number;
  height: number;
  /** The widths that dock and sidebar would like to have. */
  dock: number;
  sidebar: number;
}

export interface PageLayout {
  viewer: Box;
  dock: Box;
  /** One pixel wide while it is hidden. */
  sidebar: Box;
  /** Dock and sidebar stand beside the viewer, else below it. */
  isSideBySide: boolean;
}

/** Narrower sidebars are hidden. */
export const narrowestSidebar = 10;

const narrowestPage = 768;
const narrowestViewer = 380;
/** What a separator leaves to the sidebar or dock beside it, at least. */
const narrowestSide = 151;
/** What a page must leave free below a viewer, so that fingers can scroll there. */
const scrollingMargin = 100;
const gap = 10;

/** Neither dock nor sidebar takes more than this of the page. */
export function widestSide(width: number): number {
  return Math.round(0.4 * width);
}

/** Makes the sidebar narrower rather than let the viewer go above it. */
function fitSidebar(wanted: number, width: number, free: number): number {
  const side = Math.min(wanted, widestSide(width));
  const left = free - narrowestViewer;
  return left >= narrowestSide ? Math.min(side, left) : side;
}

/** Puts the viewer between sidebar and dock or, where that leaves no room, above them. */
export function layOutPage(request: LayoutRequest): PageLayout {
  const { width } = request;
  const height = Math.max(request.height, 1);
  const isOpen = request.sidebar >= narrowestSidebar;
  const dock = Math.min(request.dock, widestSide(width));
  const side = isOpen ? fitSidebar(request.sidebar, width, width - dock) : 1;
  const between = width - dock - side;

  if (width >= narrowestPage && between >= narrowestViewer) {
    return {
      viewer: { left: side, top: 0, width: between, height },
      dock: { left: width - dock, top: 0, width: dock, height },
      sidebar: { left: 0, top: 0, width: isOpen ? side - 1 : 1, height },
      isSideBySide: true,
    };
  }
  const viewerheight = Math.max(height - scrollingMargin, 1);
  const dockHeight = 1.5 * viewerheight;
  const dockTop = viewerheight + gap;
  return {
    viewer: { left: 0, top: 0, width, height: viewerheight },
    dock: { left: 0, top: dockTop, width, height: dockHeight },
    sidebar: {
      left: 0,
      top: dockTop + dockHeight + gap,
      width: isOpen ? width - 1 : 1,
      height: dockHeight,
    },
    isSideBySide: false,
  };
}

/**
 * Where the line between the sidebar and a viewer that ends at `viewerEnd` may stand. Were the viewer
 * left with less, it would go above the others, and the line with which to undo that would be gone.
 */
export function limitSidebarLine(x: number, width: number, viewerEnd: number): number {
  return util.range(x, narrowestSide, Math.min(widestSide(width), viewerEnd - narrowestViewer));
}

/** Where the line between the dock and a viewer that starts at `viewerStart` may stand. */
export function limitDockLine(x: number, width: number, viewerStart: number): number {
  const viewer = Math.max(widestSide(width), narrowestViewer);
  return util.range(x, viewerStart + viewer, width - narrowestSide);
}
