/**
 * A page with an orthogonal viewer, for tests that look at it. `?dual` adds a second viewer,
 * `?volume` and `?simple` change the first.
 */
import * as userpreferences from "../../src/core/qivweb_userpreferences.js";
import * as util from "../../src/core/qiv_util.js";
import * as colormode from "../../src/coreweb/qivweb_css.js";
import { QivWebPanel } from "../../src/coreweb/qivweb_panel.js";
import * as webutil from "../../src/coreweb/qivweb_webutil.js";
import { QivWebImage } from "../../src/dataobjects/qivweb_image.js";
import "../../src/webcomponents/qivweb_colormapcontrollerelement.js";
import "../../src/webcomponents/qivweb_components.js";
import "../../src/webcomponents/qivweb_orthogonalviewerelement.js";
import "../../src/webcomponents/qivweb_snapshotelement.js";
import "../../src/webcomponents/qivweb_viewerlayoutelement.js";

void userpreferences.initialize();

const options = new URLSearchParams(location.search);
const layout = document.querySelector("qivweb-viewerlayoutelement")!;
const viewer = document.querySelector("qivweb-orthogonalviewer")!;

function add(tag: string, attributes: Record<string, string>): Element {
  const element = document.createElement(tag);
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, value);
  document.body.append(element);
  return element;
}

if (options.has("volume")) viewer.setAttribute("qiv-volumerendering", "1");
if (options.has("simple")) viewer.setAttribute("qiv-simplemode", "1");
if (options.has("dual")) {
  layout.setAttribute("qiv-dualmode", "1");
  add("qivweb-colormapcontrollerelement", { id: "colors2" });
  add("qivweb-orthogonalviewer", {
    id: "viewer2",
    "qiv-layoutwidgetid": "#layout",
    "qiv-colormapeditorid": "#colors2",
    "qiv-otherviewer": "#viewer1",
  });
}
add("qivweb-snapshotelement", {
  "qiv-viewerid": options.has("dual") ? "#viewer2" : "#viewer1",
  "qiv-layoutwidgetid": "#layout",
});
webutil.registerElements();

async function loadImage(name: string, orientation = "None"): Promise<QivWebImage> {
  const image = new QivWebImage();
  await image.load(`/images/${name}`, orientation);
  return image;
}

const viewerpage = {
  layout,
  viewers: [...document.querySelectorAll("qivweb-orthogonalviewer")],
  snapshot: document.querySelector("qivweb-snapshotelement")!,
  loadImage,
  QivWebImage,
  QivWebPanel,
  colormode,
  util,
};
export type ViewerPage = typeof viewerpage;
Object.assign(globalThis, { viewerpage });
