import { reasonText } from "../../core/reasontext.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { markAsUnsaved } from "../../coreweb/unsavedwork.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { ResliceImageModule } from "../../modules/geometry/resliceimage.js";
import type { Viewer } from "../viewer/viewer.js";

/** Puts a viewer's overlay on the grid of its image, at the place where it is shown. */
export async function resliceOverlay(viewer: Viewer): Promise<void> {
  const reference = viewer.getimage();
  const input = viewer.getobjectmap();
  if (!reference || !input) {
    return webutil.createAlert(`No ${reference ? "Overlay" : "Image"} in memory!`, true);
  }
  const xform = viewer.getOverlayMapping()!.toTransformation();
  const module = new ResliceImageModule("overlay");
  // Between two labels there is no third one.
  const interpolation = viewer.getcolortype() === "Objectmap" ? 0 : 3;
  const run = () => module.execute({ input, reference, xform }, { addgrid: false, interpolation });
  try {
    await webutil.withProgress("Reslicing the overlay", run);
    const overlay = module.getOutputObject("output") as QivWebImage;
    markAsUnsaved(overlay);
    viewer.setobjectmap(overlay, false);
  } catch (error) {
    webutil.createAlert(`Failed to reslice the overlay (${reasonText(error)})`, true);
  }
}
