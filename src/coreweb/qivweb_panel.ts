import {
  activateCollapseElement,
  getCollapseHeading,
  isCollapseElementOpen,
  onCollapseShown,
  removeCollapseElement,
} from "./toolkit/collapse.js";
import { contentNode, icon, type Content } from "./toolkit/content.js";
import { addtooltip, creatediv, tooltip } from "./toolkit/widgets.js";

/** What a panel needs from the element that lays out the page. */
export interface PanelLayout {
  /** Adds a section, made by `createCollapseElement`, to the dock and gives its body. */
  createDockWidget(name: Content, open?: boolean): HTMLElement;
  /** Enlarges the dock when it is minimized. */
  openDock(): void;
  /** Sets the width in pixels; 0 hides the sidebar. */
  setsidebarwidth(width: number): void;
  getSidebarElements(): { header: HTMLElement; widget: HTMLElement };
}

export interface PanelOptions {
  name?: Content;
  /** The width in pixels, as a number or as a text such as "300px". */
  width?: number | string;
  /** Where the panel goes when it is shown. */
  mode?: "docked" | "sidebar";
  /** Whether the user can move the panel between dock and sidebar. */
  dual?: boolean;
  hasfooter?: boolean;
  /**
   * Whether the panel is always docked and can't be closed. It then doesn't count towards the limit
   * of docked panels.
   */
  permanent?: boolean;
  /** Called whenever the panel's content becomes visible. Until then a tool needn't update it. */
  onOpen?: () => unknown;
}

interface PanelSettings {
  name: Content;
  width: number;
  initialstate: "docked" | "sidebar";
  dual: boolean;
  hasfooter: boolean;
  permanent: boolean;
  onOpen: () => unknown;
}

/** Pixels by which the sidebar is wider than its panel. */
const sidebarMargin = 15;
const minimizedWidth = 60;

function readOptions(options: PanelOptions): PanelSettings {
  const permanent = options.permanent ?? false;
  return {
    name: options.name ?? "Tool",
    width: parseInt(String(options.width), 10) || 300,
    initialstate: permanent ? "docked" : (options.mode ?? "docked"),
    dual: !permanent && (options.dual ?? false),
    hasfooter: options.hasfooter ?? false,
    permanent,
    onOpen: options.onOpen ?? (() => {}),
  };
}

function createToggle(glyph: string, title: string, action: () => unknown): HTMLButtonElement {
  const button = document.createElement("button");
  button.type = "button";
  button.className = "qivtoggle";
  button.append(contentNode(icon(glyph)));
  button.addEventListener("click", () => action());
  tooltip(addtooltip(button, { tooltip: title, position: "bottom" }));
  return button;
}

/**
 * The frame around the controls of a tool. The tool draws them into `widget`, which is made once
 * and goes wherever the panel goes: into a section of the dock, or into the sidebar, which shows
 * one panel at a time.
 */
export class QivWebPanel {
  private static docked: QivWebPanel[] = [];
  private static permanent: QivWebPanel[] = [];
  private static maxDocked = 4;
  private static inSidebar: QivWebPanel | null = null;

  readonly options: PanelSettings;
  readonly widgetbase = creatediv({ classname: "qivwebpanel qivpanelbody" });
  readonly widget = creatediv({ parent: this.widgetbase });
  readonly footer = creatediv({ classname: "qivwebpanel qivpanelbody" });
  state: "empty" | "docked" | "sidebar" = "empty";

  /** The body of the panel's section while it is docked. */
  private dockWidget: HTMLElement | null = null;
  private readonly dockButtons: HTMLButtonElement[] = [];
  private readonly header = creatediv({ classname: "qivwebpanel2 qivsidebarheader" });
  /**
   * The header that remains in the sidebar when the panel is minimized. Its button enlarges the
   * panel again.
   */
  private readonly minimalHeader = creatediv({ classname: "qivwebpanel2 qivsidebarheader" });

  /**
   * Sets how many panels may be docked at a time, not counting permanent ones. The oldest makes
   * room for the next.
   */
  static setMaxDockedPanels(n: number): void {
    QivWebPanel.maxDocked = n;
  }

  /**
   * Docked panels, oldest first, followed by the permanent ones.
   * @public
   */
  static getActivePanels(): QivWebPanel[] {
    return [...QivWebPanel.docked, ...QivWebPanel.permanent];
  }

  constructor(
    readonly layoutController: PanelLayout,
    options: PanelOptions = {},
  ) {
    this.options = readOptions(options);
    this.createHeader();
  }

  private createHeader(): void {
    const { name, initialstate, dual, permanent } = this.options;
    const sidebar = initialstate === "sidebar" || dual;
    if (sidebar) {
      const move = createToggle("box-arrow-right", "Move to the sidebar", () =>
        this.addToSidebar(),
      );
      move.classList.add("qivflip");
      this.dockButtons.push(move);
    }
    if ((initialstate === "docked" && !permanent) || dual) {
      this.dockButtons.push(createToggle("x-circle", "Close", () => this.remove()));
    }
    if (!sidebar) return;

    const title = document.createElement("h4");
    title.append(contentNode(name));
    this.header.append(title);
    if (dual) {
      this.header.append(
        createToggle("box-arrow-right", "Move to the dock", () => this.addToDock()),
      );
    }
    this.header.append(
      createToggle("arrows-angle-contract", "Minimize", () =>
        this.drawInSidebarWithWidth(minimizedWidth),
      ),
      createToggle("x-circle", "Close", () => this.hide()),
    );
    this.minimalHeader.append(
      createToggle("arrows-angle-expand", "Enlarge", () => this.addToSidebar()),
    );
  }

  getWidget(): HTMLElement {
    return this.widget;
  }

  getFooter(): HTMLElement {
    return this.footer;
  }

  /** Shows the panel. If it isn't on the page yet, it goes where its mode says. */
  show(): void {
    const place = this.state === "empty" ? this.options.initialstate : this.state;
    if (place === "sidebar") this.addToSidebar();
    else this.addToDock();
  }

  /** Closes the panel if it is in the sidebar. A docked panel can only be closed by `remove`. */
  hide(): void {
    if (this.state === "sidebar") this.drawInSidebarWithWidth(0);
  }

  /** Whether the user can see what the tool draws. */
  isOpen(): boolean {
    return this.state === "docked"
      ? isCollapseElementOpen(this.dockWidget)
      : this.state !== "empty";
  }

  /** Highlights a panel whose tool is working or has taken the mouse. */
  makeActive(flag = true): void {
    this.widgetbase.classList.toggle("qivwebactive", flag);
  }

  private contents(): HTMLElement[] {
    if (!this.options.hasfooter) return [this.widgetbase];
    return [this.widgetbase, document.createElement("hr"), this.footer];
  }

  /** Moves the panel to the dock. Gives true if it wasn't there before. */
  addToDock(): boolean {
    if (this.dockWidget) {
      this.revealInDock(this.dockWidget);
      return false;
    }
    this.remove();
    const { name, permanent } = this.options;
    if (permanent) {
      if (!QivWebPanel.permanent.includes(this)) QivWebPanel.permanent.push(this);
    } else {
      while (QivWebPanel.docked.length >= QivWebPanel.maxDocked) QivWebPanel.docked[0].remove();
      QivWebPanel.docked.push(this);
    }
    this.dockWidget = this.layoutController.createDockWidget(name, permanent);
    getCollapseHeading(this.dockWidget).append(...this.dockButtons);
    this.dockWidget.replaceChildren(...this.contents());
    onCollapseShown(this.dockWidget, this.options.onOpen);
    this.state = "docked";
    // A permanent panel comes with the page, which doesn't scroll for it.
    if (!permanent) this.revealInDock(this.dockWidget);
    return true;
  }

  private revealInDock(section: HTMLElement): void {
    this.layoutController.openDock();
    activateCollapseElement(section);
  }

  /**
   * Sets the width of the sidebar in pixels. Below 100 it shows only the button that enlarges it
   * again, and up to 10 nothing.
   */
  drawInSidebarWithWidth(width: number): void {
    this.layoutController.setsidebarwidth(width);
    const { header, widget } = this.layoutController.getSidebarElements();
    if (width < 100) {
      header.replaceChildren(...(width > 10 ? [this.minimalHeader] : []));
      widget.replaceChildren();
      this.state = "empty";
    } else if (this.state !== "sidebar") {
      header.replaceChildren(this.header);
      widget.replaceChildren(...this.contents());
      this.state = "sidebar";
      this.options.onOpen();
    }
  }

  /** Moves the panel to the sidebar. Gives true if it wasn't there before. */
  addToSidebar(): boolean {
    const moved = this.state !== "sidebar";
    if (moved) {
      this.remove();
      QivWebPanel.inSidebar?.remove();
      QivWebPanel.inSidebar = this;
    }
    this.drawInSidebarWithWidth(this.options.width + sidebarMargin);
    // On a narrow page the sidebar lies far below what the user sees.
    this.widgetbase.scrollIntoView({ block: "nearest" });
    return moved;
  }

  /** Takes the panel off the page, with everything in it. */
  remove(): boolean {
    if (this.dockWidget) {
      removeCollapseElement(this.dockWidget);
      this.dockWidget = null;
      QivWebPanel.docked = QivWebPanel.docked.filter((panel) => panel !== this);
    }
    if (QivWebPanel.inSidebar === this) {
      // This also removes the header of a minimized panel.
      this.drawInSidebarWithWidth(0);
      QivWebPanel.inSidebar = null;
    }
    this.state = "empty";
    return true;
  }
}
