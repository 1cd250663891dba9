/**
 * The library as pages load it. It defines all elements, and publishes `qivaraweb`, through which a
 * page's own scripts reach everything else.
 */
import * as formcontrols from "lil-gui";
import * as webfileutil from "../coreweb/qiv_webfileutil.js";
import { setAutoColorMode, setDarkMode } from "../coreweb/qivweb_css.js";
import { QivWebPanel } from "../coreweb/qivweb_panel.js";
import * as webutil from "../coreweb/qiv_webutil.js";
import "../cloud/filesources.js";
import "../webcomponents/page/qivweb_components.js";
import * as Elements from "./elements.js";
import * as exportobject from "./qivweb_exportobject.js";

const library = {
  ...exportobject,
  webutil,
  webfileutil,
  qivwebpanel: QivWebPanel,
  formcontrols,
  Elements,
  setDarkMode: (dark?: boolean) => setDarkMode(dark),
  setAutoColorMode,
};

declare global {
  var qivaraweb: typeof library;
}
globalThis.qivaraweb = library;

webutil.registerElements();
