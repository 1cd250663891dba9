import * as webutil from "../coreweb/qivweb_webutil.js";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-topmenubar": TopMenuBarElement;
    "qivweb-botmenubar": BottomMenuBarElement;
  }
}

/**
 * The bar at the top of a page, with the logo and the list that takes the menus.
 * @attr logo address of the picture
 * @attr logoheight its height, "50px" by default
 * @attr logolink what a click on it opens, the launcher by default
 * @attr qiv-content markup that takes the place of the empty list
 */
export class TopMenuBarElement extends HTMLElement {
  /** The list that `createTopMenuBarMenu` adds to; null before the bar stands in a page. */
  getMenuBar(): HTMLElement | null {
    throw new Error("not built yet");
  }
}

/**
 * The thin bar at the foot of a page that names the release.
 * @attr content markup to show in its place
 */
export class BottomMenuBarElement extends HTMLElement {}

webutil.defineElement("qivweb-topmenubar", TopMenuBarElement);
webutil.defineElement("qivweb-botmenubar", BottomMenuBarElement);
