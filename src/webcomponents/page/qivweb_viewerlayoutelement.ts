import type { WebGLRenderer } from "three";
import * as colormode from "../../coreweb/qivweb_css.js";
import type { PanelLayout } from "../../coreweb/qivweb_panel.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { DraggableLine } from "./draggableline.js";
import { DrawingSurface } from "./drawingsurface.js";
import {
  layOutPage,
  limitDockLine,
  limitSidebarLine,
  narrowestSidebar,
  type Box,
  type PageLayout,
} from "./pagelayout.js";
import "./viewers.css";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-viewerlayoutelement": ViewerLayoutElement;
  }
}

/** Height of the bars above and below the layout together, in pixels. */
const barsHeight = 87;
const minimizedDock = 50;
/** The smallest width in pixels that the dock gets when its line is dragged. */
const narrowestDock = 150;
/** A sidebar or dock of fewer pixels has no line to drag. */
const narrowestWithLine = 100;

/** Height of the layout in pixels, down to the end of its lowest visible part. */
function heightOf({ dock, sidebar }: PageLayout): number {
  const lowest = sidebar.width > 1 ? sidebar : dock;
  return lowest.top + lowest.height;
}

function placeBox(element: HTMLElement, box: Box): void {
  for (const side of ["left", "top", "width", "height"] as const) {
    element.style[side] = `${box[side]}px`;
  }
}

/**
 * Divides a page into a viewer area, a dock and a sidebar. Viewers draw on the surface that fills the
 * viewer area. The attributes are read once, when the element is connected.
 * @attr qiv-dockwidth width of the dock in pixels, 300 by default
 * @attr qiv-topheight height in pixels to leave free for other parts of the page above the element
 * @attr qiv-dualmode 1 makes a section of controls for each of two viewers
 * @attr qiv-fixed 1 leaves out the lines that change the widths of dock and sidebar
 * @attr qiv-noresize 1 keeps the element's own size instead of filling the window
 * @attr qiv-brightcanvas 1 keeps the viewer area bright in dark mode too
 * @attr qiv-minimizedockpanel 1 starts with a minimized dock
 * @attr qiv-defaulttext text in the viewer area until there is an image
 * @attr qiv-coreopen "true" starts with open viewer controls
 * @attr qiv-webgl 2 allows volume rendering
 */
export class ViewerLayoutElement extends HTMLElement implements PanelLayout {
  private readonly surface = new DrawingSurface();
  /** To show something on the viewer area, add a painter to one of these two canvases. */
  readonly lowerCanvas = this.surface.lower;
  readonly upperCanvas = this.surface.upper;
  /** For reading only. Whatever is drawn here directly is lost at the next painting. */
  readonly canvas = this.lowerCanvas.canvas;
  readonly context = this.lowerCanvas.context;
  readonly overlaycanvas = this.upperCanvas.canvas;
  /**
   * The context of the lower canvas, not of `overlaycanvas`: colour scales stand beside the labels.
   * @public
   */
  readonly overlaycontext = this.context;
  private allowsVolumes = false;

  private dockpanelwidth = 300;
  private originaldockwidth = 300;
  private minimizedockpanel = false;
  private sidebarwidth = 1;
  private topheight = 0;
  private noresize = false;
  private viewerArea: Box = { left: 0, top: 0, width: 800, height: 800 };

  private readonly dockbar = webutil.creatediv({
    classname: "qivlayoutpart qivlayoutdock qivwebdock",
  });
  private readonly dockbarcontent = webutil.creatediv({ classname: "qivlayoutdockcontent" });
  private readonly sidebar = webutil.creatediv({
    classname: "qivlayoutpart qivlayoutsidebar qivwebdock",
  });
  private readonly sidebarElements = {
    header: webutil.creatediv({ classname: "qivwebpanel2 qivlayoutsidebarheader" }),
    widget: webutil.creatediv({ classname: "qivwebpanel qivlayoutsidebarbody" }),
  };
  private readonly dockToggle = document.createElement("button");
  private corecontrols!: HTMLElement;
  private secondviewercontrols: HTMLElement | null = null;
  private toolbase!: HTMLElement;
  private sidebarLine: DraggableLine | null = null;
  private dockLine: DraggableLine | null = null;

  connectedCallback(): void {
    // When the element is moved within the page, it keeps its content.
    if (this.dockbar.parentElement) return;
    const dark = colormode.setAutoColorMode();
    this.originaldockwidth = this.dockpanelwidth = this.readNumber("qiv-dockwidth") || 300;
    this.topheight = this.readNumber("qiv-topheight");
    this.noresize = this.readNumber("qiv-noresize") !== 0;
    if (this.readNumber("qiv-brightcanvas") !== 0) this.surface.keepBright();
    this.minimizedockpanel = this.readNumber("qiv-minimizedockpanel") !== 0;

    this.classList.add("qivwebpanel");
    webutil.disableDrag(this);
    const { renderer, canvases } = this.surface.elements;
    this.append(renderer, canvases, this.dockbar, this.sidebar);
    this.setDarkMode(dark);
    this.sidebar.append(this.sidebarElements.header, this.sidebarElements.widget);
    this.fillDock();
    const canDraw = this.surface.start(() => this.askForLayout());
    this.allowsVolumes = canDraw && this.readNumber("qiv-webgl") === 2;
    if (this.readNumber("qiv-fixed") === 0) this.createLines();

    this.handleresize();
    webutil.runAfterAllLoaded(() => {
      if (this.noresize) this.measureAgain();
      this.surface.showPrompt(this.getAttribute("qiv-defaulttext") ?? "");
    });
  }

  /** Lays the page out with its final styles. WebKit may connect the element before they are loaded. */
  private measureAgain(): void {
    this.handleresize();
    this.askForLayout();
  }

  private readNumber(attribute: string): number {
    return parseInt(this.getAttribute(attribute) ?? "", 10) || 0;
  }

  private fillDock(): void {
    this.dockbar.setAttribute("role", "region");
    this.dockbar.setAttribute("aria-label", "viewer_dockbar");
    const strip = webutil.creatediv({ classname: "qivlayoutdockstrip", parent: this.dockbar });
    const toggle = this.dockToggle;
    toggle.type = "button";
    toggle.className = "qivtoggle";
    toggle.addEventListener("click", () => this.minimizeDock(!this.minimizedockpanel));
    this.showDockState();
    strip.append(toggle);
    webutil.tooltip(
      webutil.addtooltip(toggle, { tooltip: "Minimize or enlarge the dock", position: "left" }),
    );

    this.dockbar.append(this.dockbarcontent);
    const controls = webutil.createpanelgroup(this.dockbarcontent);
    const isopen = this.getAttribute("qiv-coreopen") === "true";
    const isDual = this.readNumber("qiv-dualmode") > 0;
    const title = isDual ? "Viewer 1 Controls" : "Viewer Controls";
    this.corecontrols = webutil.createCollapseElement(controls, title, isopen);
    if (isDual) {
      this.secondviewercontrols = webutil.createCollapseElement(controls, "Viewer 2 Controls");
    }
    this.toolbase = webutil.createpanelgroup(this.dockbarcontent, 2);
  }

  private createLines(): void {
    this.sidebarLine = new DraggableLine(this, {
      label: "Drag to change the width of the sidebar",
      limit: (x) => {
        const { left, width } = this.viewerArea;
        return limitSidebarLine(x, this.getInnerWidth(), left + width);
      },
      drop: (x) => this.setsidebarwidth(x),
    });
    this.dockLine = new DraggableLine(this, {
      label: "Drag to change the width of the dock",
      limit: (x) => limitDockLine(x, this.getInnerWidth(), this.viewerArea.left),
      drop: (x) => {
        this.dockpanelwidth = Math.max(this.getInnerWidth() - x, narrowestDock);
        this.askForLayout();
      },
    });
  }

  /** Sends a "resize" event, at which the viewers lay out the page and themselves again. */
  private askForLayout(): void {
    window.dispatchEvent(new Event("resize"));
  }

  /** Removes the text on how to begin. Viewers call this whenever they get an image. */
  endPrompt(): void {
    this.surface.endPrompt();
  }

  /** The renderer that all viewers of this layout share. It is transparent where nothing is drawn. */
  get renderer(): WebGLRenderer {
    return this.surface.renderer;
  }

  getrenderer(): WebGLRenderer {
    return this.renderer;
  }

  takePicture(draw: () => void, scale = 1): string {
    return this.surface.takePicture(draw, scale);
  }

  addCanvases(picture: CanvasRenderingContext2D, scale = 1): void {
    this.surface.addCanvases(picture, scale);
  }

  getcanvas(): HTMLCanvasElement {
    return this.canvas;
  }

  /** @public */
  getoverlaycanvas(): HTMLCanvasElement {
    return this.overlaycanvas;
  }

  /** The element for a viewer's controls. `second` asks for the second viewer of a pair. */
  getcorecontrols(second = false): HTMLElement {
    return (second && this.secondviewercontrols) || this.corecontrols;
  }

  /** The group of docked tools. */
  getdockbar(): HTMLElement {
    return this.toolbase;
  }

  /** @public */
  getsidebar(): HTMLElement {
    return this.sidebar;
  }

  getSidebarElements(): { header: HTMLElement; widget: HTMLElement } {
    return this.sidebarElements;
  }

  createDockWidget(name: webutil.Content, open = false): HTMLElement {
    return webutil.createCollapseElement(this.toolbase, name, open);
  }

  openDock(): void {
    if (this.minimizedockpanel) this.minimizeDock(false);
  }

  private minimizeDock(isMinimized: boolean): void {
    if (!isMinimized) this.dockpanelwidth = this.originaldockwidth;
    this.minimizedockpanel = isMinimized;
    this.showDockState();
    this.askForLayout();
  }

  private showDockState(): void {
    const glyph = this.minimizedockpanel ? "arrows-angle-expand" : "arrows-angle-contract";
    this.dockToggle.replaceChildren(webutil.contentNode(webutil.icon(glyph)));
    this.dockToggle.ariaExpanded = String(!this.minimizedockpanel);
  }

  /** Sets the sidebar's width in pixels. Less than 10 hides the sidebar. */
  setsidebarwidth(width: number): void {
    const widest = Math.round(0.5 * this.getInnerWidth());
    this.sidebarwidth = width < narrowestSidebar ? 0 : Math.min(width, widest);
    this.askForLayout();
  }

  /** @public */
  getsidebarwidth(): number {
    return this.sidebarwidth;
  }

  /** Width of the viewer area in pixels, as of the last layout. */
  getviewerwidth(): number {
    return this.viewerArea.width;
  }

  getviewerheight(): number {
    return this.viewerArea.height;
  }

  getviewertop(): number {
    return this.viewerArea.top;
  }

  getviewerleft(): number {
    return this.viewerArea.left;
  }

  /** Lays the page out again. */
  handleresize(): void {
    const width = this.getInnerWidth();
    const height = this.getInnerHeight() - (this.noresize ? 0 : this.topheight + barsHeight);
    const dock = this.minimizedockpanel ? minimizedDock : this.dockpanelwidth;
    const request = { width, height, dock, sidebar: this.sidebarwidth };
    let layout = layOutPage(request);
    if (!this.noresize) this.style.height = `${heightOf(layout)}px`;
    if (!layout.isSideBySide && !this.noresize) {
      // The page scrolls now, and its scroll bar takes some of the width.
      const { clientWidth } = document.documentElement;
      layout = layOutPage({ ...request, width: Math.min(width, clientWidth) });
    }
    this.viewerArea = layout.viewer;
    this.fitMenus(width);

    for (const part of Object.values(this.surface.elements)) placeBox(part, layout.viewer);
    placeBox(this.dockbar, layout.dock);
    placeBox(this.sidebar, layout.sidebar);
    this.dockbarcontent.inert = this.minimizedockpanel;
    this.sidebar.style.opacity = this.sidebarwidth < narrowestSidebar ? "0.01" : "1";

    this.surface.setSize(layout.viewer);
    this.placeLines(layout);
  }

  private fitMenus(width: number): void {
    const menus = document.getElementById("qivmenuparent");
    if (!menus) return;
    const isWide = width > 767;
    if (isWide) menus.style.width = `${width - 90}px`;
    menus.style.maxWidth = isWide ? `${2 * (width - 90)}px` : "100%";
  }

  private placeLines({ viewer, dock, isSideBySide }: PageLayout): void {
    const place = (line: DraggableLine | null, x: number, sidewidth: number) => {
      if (isSideBySide && sidewidth >= narrowestWithLine) line?.show(x, viewer.top, viewer.height);
      else line?.hide();
    };
    place(this.sidebarLine, viewer.left, viewer.left);
    place(this.dockLine, dock.left, dock.width);
  }

  setDarkMode(dark: boolean): void {
    this.surface.setDarkMode(dark);
  }

  isCanvasDark(): boolean {
    return this.surface.isDark();
  }

  /** The background colour of the viewer area. */
  getBackground(): string {
    return this.surface.background;
  }

  withBackground<Result>(dark: boolean, draw: () => Result): Result {
    return this.surface.withBackground(dark, draw);
  }

  /** Whether the page asks for volume rendering and the browser supports it. */
  usesWEBGL2(): boolean {
    return this.allowsVolumes;
  }

  /** The width in pixels that the layout can fill. */
  getInnerWidth(): number {
    return this.noresize ? this.getCSSLength("width") : window.innerWidth;
  }

  getInnerHeight(): number {
    return this.noresize ? this.getCSSLength("height") || 700 : window.innerHeight;
  }

  /** A computed CSS length of the element in pixels. If it is "auto", the parent's length. */
  getCSSLength(property = "width"): number {
    const own = getComputedStyle(this).getPropertyValue(property);
    const parent = this.parentElement;
    const length =
      own === "auto" && parent ? getComputedStyle(parent).getPropertyValue(property) : own;
    return parseFloat(length) || 0;
  }
}

webutil.defineElement("qivweb-viewerlayoutelement", ViewerLayoutElement);
