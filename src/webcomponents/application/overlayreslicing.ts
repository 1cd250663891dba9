import { reasonText } from "../../core/reasontext.js";
import { offerResult } from "../../coreweb/resultoffer.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { markAsUnsaved, replaceWork } from "../../coreweb/unsavedwork.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { runTask } from "../../modules/framework/tasks.js";
import { ResliceImageModule } from "../../modules/geometry/resliceimage.js";
import type { ObjectmapState } from "../colors/qivweb_colormapcontrollerelement.js";
import type { Viewer } from "../viewer/viewer.js";

function volumeOfVoxel(image: QivWebImage): number {
  const [x, y, z] = image.getSpacing();
  return x * y * z;
}

/**
 * Adapts the settings of an overlay to the same overlay on another grid. The cluster size is in voxels,
 * so it changes with their volume.
 */
function moveLook(look: ObjectmapState, objectmap: QivWebImage): ObjectmapState {
  const { clustersize = 0 } = look.settings;
  const share = volumeOfVoxel(look.objectmap) / volumeOfVoxel(objectmap);
  const size = clustersize > 0 ? Math.max(Math.round(clustersize * share), 1) : 0;
  return { ...look, objectmap, settings: { ...look.settings, clustersize: size } };
}

/** Reslices a viewer's overlay to the grid of its image. The overlay keeps its place. */
export async function resliceOverlay(viewer: Viewer): Promise<void> {
  const reference = viewer.getimage();
  const input = viewer.getobjectmap();
  if (!reference || !input) {
    return webutil.createAlert(`No ${reference ? "Overlay" : "Image"} in memory!`, true);
  }
  const xform = viewer.getOverlayMapping()!.toTransformation();
  // Labels can't be interpolated: a value between two labels would be a different label.
  const interpolation = viewer.getcolortype() === "Objectmap" ? 0 : 3;
  const task = {
    module: new ResliceImageModule(),
    inputs: { input, reference, xform },
    parameters: { addgrid: false, interpolation },
  };
  const getLook = () => viewer.getColormapController()!.getObjectmapState()!;
  const lookBefore = getLook();
  const reslice = async () => {
    const { output } = await runTask(task);
    const overlay = output as QivWebImage;
    markAsUnsaved(overlay);
    const isAwaited = viewer.getimage() === reference && viewer.getobjectmap() === input;
    const look = moveLook(isAwaited ? getLook() : lookBefore, overlay);
    const put = () =>
      replaceWork(
        () => [viewer.getobjectmap()],
        () => viewer.restoreOverlay(look),
      );
    if (isAwaited) await put();
    else offerResult(overlay, "its viewer shows other images by now", put);
  };
  await webutil.withProgress("Reslicing the overlay", reslice).catch((error: unknown) => {
    webutil.createAlert(`Failed to reslice the overlay (${reasonText(error)})`, true);
  });
}
