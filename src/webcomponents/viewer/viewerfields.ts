import type { Controller, GUI } from "lil-gui";
import * as util from "../../core/qiv_util.js";
import type { ColorMapperFunction } from "../../core/qiv_util.js";
import type { Vec3 } from "../../core/types.js";
import type {
  ColorMapControllerPayload,
  FunctionalParameters,
} from "../../coreweb/colormappayload.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { VoxelMapping } from "../../dataobjects/voxelmapping.js";
import type { ColormapControllerElement } from "../colors/qivweb_colormapcontrollerelement.js";
import type { ViewerLayoutElement } from "../page/qivweb_viewerlayoutelement.js";
import type { SnapShotController } from "./viewerobservers.js";
import type { ViewerElementState } from "./viewerstate.js";

/** What a viewer's own controls edit. */
export interface ViewerControls {
  /** Frames a second. */
  rate?: number;
  playing?: boolean;
}

/** What every viewer knows; the kinds of viewers add fields of their own. */
export interface ViewerFields {
  name: string;
  layoutcontroller: ViewerLayoutElement | null;
  cmapcontroller: ColormapControllerElement | null;

  volume: QivWebImage | null;
  objectmap: QivWebImage | null;
  /** In millimetres. */
  imagespa: Vec3;
  /** Voxels along x, y and z, then frames with components counted as further frames. */
  imagedim: number[];
  /** Made when it is first needed, and dropped with the image or the overlay. */
  overlayMapping: VoxelMapping | null;
  /** What people were told last about sides and places. */
  placeWarning: string;
  objectmapnumframes: number;
  /** Of the image or the overlay, whichever has more. */
  maxnumframes: number;
  /** Labels, outlines and cross-hairs are shown. */
  showdecorations: boolean;
  /** The mouse doesn't move the cursor. */
  lockcursor: boolean;

  /** The viewer's own controls: what they edit, their form, and its folder "Core". */
  datgui: { data: ViewerControls; gui: GUI | null; coords: GUI | null };
  framecontroller: Controller | null;

  ismosaic: boolean;
  simplemode: boolean;
  snapshotcontroller: SnapShotController | null;
  colormapControllerPayload: ColorMapControllerPayload | null;
  imagetransferfunction: ColorMapperFunction | null;
  objectmaptransferfunction: ColorMapperFunction;
  objectmaptransferinfo: FunctionalParameters;
  saveState: ViewerElementState | null;
  /** The part of the width that the first of two viewers has. */
  viewerleft: number | null;
}

export function createViewerFields(): ViewerFields {
  return {
    name: "viewer",
    layoutcontroller: null,
    cmapcontroller: null,
    volume: null,
    objectmap: null,
    imagespa: [1, 1, 1],
    imagedim: [0, 0, 0],
    overlayMapping: null,
    placeWarning: "",
    objectmapnumframes: 1,
    maxnumframes: 0,
    showdecorations: true,
    lockcursor: false,
    datgui: { data: {}, gui: null, coords: null },
    framecontroller: null,
    ismosaic: false,
    simplemode: false,
    snapshotcontroller: null,
    colormapControllerPayload: null,
    imagetransferfunction: null,
    objectmaptransferfunction: util.mapobjectmapfactory(255),
    objectmaptransferinfo: { isfunctional: false, colormode: "Overlay" },
    saveState: null,
    viewerleft: null,
  };
}
