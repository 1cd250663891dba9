import * as util from "../../core/qiv_util.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { DraggableLine } from "../page/draggableline.js";
import type { BaseViewerElement } from "../viewer/qivweb_baseviewerelement.js";

const hint = "Drag the line to adjust the relative width of the two viewers";
const hintTime = 2000;

function showHint(): void {
  const banner = webutil.creatediv({ classname: "qivdividerhint", parent: document.body });
  banner.textContent = hint;
  setTimeout(() => banner.remove(), hintTime);
}

/** The part of the width that the first viewer gets; near the middle both get the same. */
export function divideAt(fraction: number): number {
  return fraction > 0.45 && fraction < 0.55 ? 0.5 : util.range(fraction, 0.1, 0.9);
}

/** The line by which people divide a layout between a second viewer and its master. */
export function createDivider(viewer: BaseViewerElement): DraggableLine {
  const layout = viewer.internal.layoutcontroller!;
  return new DraggableLine(layout, {
    classname: "qivdivider",
    label: hint,
    limit: (x) => {
      const [left, width] = [layout.getviewerleft(), layout.getviewerwidth()];
      return util.range(x, left + 0.1 * width, left + 0.9 * width);
    },
    drop: (x) =>
      viewer.setDualViewerMode(divideAt((x - layout.getviewerleft()) / layout.getviewerwidth())),
    pressed: showHint,
    // A smaller step from the middle would end there again.
    keyStep: () => 0.06 * layout.getviewerwidth(),
  });
}
