import * as util from "../../core/qiv_util.js";

/** A rectangle in pixels, measured from the top left corner of the layout. */
export interface Box {
  left: number;
  top: number;
  width: number;
  height: number;
}

export interface LayoutRequest {
  /** The size of the whole layout in pixels. */
  width: number;
  height: number;
  /** The wanted widths of dock and sidebar in pixels. */
  dock: number;
  sidebar: number;
}

export interface PageLayout {
  viewer: Box;
  dock: Box;
  /** The sidebar is one pixel wide while it is hidden. */
  sidebar: Box;
  /** Whether dock and sidebar stand beside the viewer. Otherwise they stand below it. */
  isSideBySide: boolean;
}

/** A sidebar of fewer pixels is hidden. */
export const narrowestSidebar = 10;

const narrowestPage = 768;
const narrowestViewer = 380;
/** The smallest width in pixels to which users can drag the sidebar or the dock. */
const narrowestSide = 151;
/** Pixels that stay free below a viewer of full width, so that users can scroll by touch there. */
const scrollingMargin = 100;
const gap = 10;

/** The largest width of the dock, and of the sidebar, on a page of this width. */
export function widestSide(width: number): number {
  return Math.round(0.4 * width);
}

/** The sidebar's width. It is less than wanted if the viewer would not fit beside it otherwise. */
function fitSidebar(wanted: number, width: number, free: number): number {
  const side = Math.min(wanted, widestSide(width));
  const left = free - narrowestViewer;
  return left >= narrowestSide ? Math.min(side, left) : side;
}

/** Puts the viewer between sidebar and dock, or above them if there is too little room. */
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
 * The allowed place nearest to `x` for the line between the sidebar and the viewer, which ends at
 * `viewerEnd`. A narrower viewer would move above the sidebar. The line would disappear, and the user
 * could not drag it back.
 */
export function limitSidebarLine(x: number, width: number, viewerEnd: number): number {
  return util.range(x, narrowestSide, Math.min(widestSide(width), viewerEnd - narrowestViewer));
}

/**
 * The allowed place nearest to `x` for the line between the dock and the viewer, which starts at
 * `viewerStart`.
 */
export function limitDockLine(x: number, width: number, viewerStart: number): number {
  const viewer = Math.max(widestSide(width), narrowestViewer);
  return util.range(x, viewerStart + viewer, width - narrowestSide);
}
