import type { BaseViewerElement } from "../viewer/qivweb_baseviewerelement.js";
import type { PlacedViewport } from "./displaymodes.js";
import type { OrthogonalFields } from "./orthogonalfields.js";

/** The members of an orthogonal viewer that its controls, buttons and labels need. */
export interface OrthogonalViewer extends BaseViewerElement {
  readonly internal: OrthogonalFields;
  readonly volumeRendering: boolean;
  getPlacedViewports(): PlacedViewport[];
  isPartnerOutside(): boolean;
  setcoordinates(voxel?: readonly number[]): void;
  stepCursor(axis: number, by: number): void;
  setrendermodeinternal(mode: number): void;
  setShow3DImage(isShown: boolean): void;
}
