/** A page with a mosaic viewer, and beside it an orthogonal viewer that is out of sight. */
import * as userpreferences from "../../src/core/qivweb_userpreferences.js";
import * as util from "../../src/core/qiv_util.js";
import * as colormode from "../../src/coreweb/qivweb_css.js";
import * as webutil from "../../src/coreweb/qivweb_webutil.js";
import { QivWebImage } from "../../src/dataobjects/qivweb_image.js";
import "../../src/webcomponents/qivweb_colormapcontrollerelement.js";
import "../../src/webcomponents/qivweb_components.js";
import "../../src/webcomponents/qivweb_mosaicviewerelement.js";
import "../../src/webcomponents/qivweb_orthogonalviewerelement.js";
import "../../src/webcomponents/qivweb_snapshotelement.js";
import "../../src/webcomponents/qivweb_viewerlayoutelement.js";

void userpreferences.initialize();
webutil.registerElements();

async function loadImage(name: string): Promise<QivWebImage> {
  const image = new QivWebImage();
  await image.load(`/images/${name}`, "None");
  return image;
}

const mosaicpage = {
  layout: document.querySelector("qivweb-viewerlayoutelement")!,
  mosaic: document.querySelector("qivweb-mosaicviewer")!,
  orthogonal: document.querySelector("qivweb-orthogonalviewer")!,
  loadImage,
  QivWebImage,
  colormode,
  util,
};
export type MosaicPage = typeof mosaicpage;
Object.assign(globalThis, { mosaicpage });
