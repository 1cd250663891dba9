/*
 * Spreads a 2D image back into a 3D volume along an axis. `directInvokeAlgorithm` does its work
 * inside the callback of `makeOutput`, where `prepareImages` must finish before the library
 * projects. If there is a transformation, the flat image is first resliced onto a slice of the
 * volume, and `findPlane` tells where along the axis that slice lies. After that both images are
 * reduced by the same factor, and the reduced volume also goes into the choice of direction.
 */
import { QivWebBaseTransformation } from "../../dataobjects/qivweb_basetransformation.js";
import { takeIntensities } from "../../dataobjects/derivedimage.js";
import { placeSlice } from "../../dataobjects/imageorientation.js";
import { gridOf, matrixByPlaces } from "../../dataobjects/voxelgrid.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { chainTransformations, isPlaceholder } from "../../dataobjects/transformationchain.js";
import type {
  ModuleDescription,
  ParameterValues,
  ProcessingLibrary,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import { getInterpolationParam } from "../framework/interpolationparam.js";
import {
  axisOf,
  getAxisParam,
  getThresholdParam,
  getWindowParam,
  ProjectionModule,
} from "./projectionmodule.js";

/**
 * Position along an axis of the volume, in voxels, of the slice that a transformation was
 * registered to.
 */
function findPlane(
  transformation: QivWebBaseTransformation,
  volume: QivWebImage,
  axis: number,
): number {
  // The matrix leads from voxels of the slice to voxels of the volume, so its last column is the
  // place of the slice's first voxel. For a slice registered at k = 12, row 2 ends in 12. A
  // transformation that doesn't know its grids, or grids without a common place, give plane 0.
  const slice = transformation.joinedGrids?.reference;
  const matrix = slice && matrixByPlaces(slice, gridOf(volume));
  return matrix?.[axis][3] ?? 0;
}

export class BackProjectImageModule extends ProjectionModule {
  override name = "backProjectImage";

  override createDescription(): ModuleDescription {
    return {
      name: "BackProject 2D->3D",
      description: "Projects a 2D image back into a 3D image",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "BackProject",
      shortname: "bprj",
      inputs: [
        {
          type: "image",
          name: "Input 2D",
          description: "The image to be back-projected",
          varname: "input",
          shortname: "i",
          required: true,
          guiviewer: "viewer1",
          guiviewertype: "image",
        },
        {
          type: "image",
          name: "Target 3D",
          description: "The image to backproject to",
          varname: "target",
          shortname: "t",
          required: true,
          guiviewer: "viewer2",
          guiviewertype: "image",
        },
        {
          type: "transformation",
          name: "Reslice Transform",
          description: "The transformation to reslice the 2d image before backprojecting",
          varname: "xform",
          shortname: "x",
          required: false,
          guiviewer: "identity",
        },
      ],
      outputs: baseutils.getImageToImageOutputs("", "viewer2", "overlay"),
      params: [
        {
          name: "Flip",
          description: "If true project along the increasing axis",
          priority: 10,
          advanced: true,
          gui: "check",
          varname: "flip",
          type: "boolean",
          default: false,
        },
        {
          name: "VFlip",
          description: "If true flip the vertical axis",
          priority: 11,
          advanced: true,
          gui: "check",
          varname: "flipy",
          type: "boolean",
          default: false,
        },
        getAxisParam(),
        getThresholdParam({ default: 0.5, low: 0, high: 1000 }),
        getWindowParam(40),
        {
          name: "reduce",
          description: "Factor to reduce resolution by as 2D res >> 3d res",
          priority: 5,
          advanced: false,
          gui: "slider",
          varname: "reduce",
          type: "int",
          default: 2,
          low: 1,
          high: 8,
        },
        getInterpolationParam(
          "Which type of interpolation to use (3 = cubic, 1 = linear, 0 = nearest-neighbor) when reducing",
          6,
        ),
        baseutils.getDebugParam(),
      ],
    };
  }

  /**
   * The parameters may come as texts from a command line, so each is parsed before it reaches the
   * library.
   */
  override directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    return this.makeOutput(vals, (library) => {
      const [flat, volume] = this.prepareImages(vals, library);
      const parameters = {
        ...this.getDirection(vals.flip, volume),
        flipy: this.parseBoolean(vals.flipy),
        axis: axisOf(vals.axis),
        window: this.parseInteger(vals.window),
        threshold: this.parseNumber(vals.threshold),
      };
      const debug = this.parseBoolean(vals.debug);
      // The library takes the volume first and the flat image second, the reverse of the pair that
      // `prepareImages` returns.
      return takeIntensities(library.backProjectImageWASM(volume, flat, parameters, debug), flat);
    });
  }

  /** Brings the flat image onto the slices of the volume, and both to a lower resolution. */
  private prepareImages(
    vals: ParameterValues,
    library: ProcessingLibrary,
  ): [flat: QivWebImage, volume: QivWebImage] {
    // The variables `flat` and `volume` are replaced step by step below, while `target` keeps the
    // volume at its full resolution.
    let flat = this.getInput(QivWebImage);
    const target = this.getInput(QivWebImage, "target");
    let volume = target;
    // The third dimension is the number of slices. An input of 90 slices with a target of 1 is
    // refused as swapped; two volumes, or two flat images, pass this check.
    const [slices, targetSlices] = [flat, target].map((image) => image.getDimensions()[2]);
    if (slices > 1 && targetSlices === 1)
      throw new Error("The 2D image and the 3D one are the wrong way round. Please swap them.");
    console.log("des=", flat.getDescription(), volume.getDescription());
    // Shared by the reslicing and both reductions, so that the images are sampled in the same way.
    // Places beyond an image become 0.
    const sampling = { interpolation: this.parseInteger(vals.interpolation), backgroundValue: 0.0 };

    // Optional: without it the flat image keeps its own grid, which then has to fit the slices of
    // the volume already.
    const transformation = this.findInput(QivWebBaseTransformation, "xform");
    if (transformation) {
      console.log("oooo reslicing with transformation first");
      // An axis below 0 counts as 0 here, because a slice has to be cut across one of the three
      // axes. The projection itself still gets the axis as it was parsed.
      const plane = Math.max(axisOf(vals.axis), 0);
      const place = { frame: 0, component: 0, slice: 0, plane };
      // Cut only for its grid, so the first slice serves as well as any other: all slices across
      // one axis have the same size and spacing.
      const slice = library.extractImageSliceWASM(volume, place, vals.debug);
      console.log("ref2d=", slice.getDescription());
      const grid = {
        spacing: slice.getSpacing().slice(0, 3),
        dimensions: slice.getDimensions().slice(0, 3),
        datatype: "float",
      };
      // Moves the slice from plane 0, where it was cut, to the plane of the registration. This has
      // to come before the chain is made, since the chain is given the slice as its starting grid.
      placeSlice(slice.internal, volume.internal, plane, findPlane(transformation, volume, plane));
      const toFlat = isPlaceholder(transformation)
        ? transformation
        : chainTransformations([transformation], slice, flat);
      flat = library.resliceImageWASM(flat, toFlat, { ...grid, ...sampling }, vals.debug);
      console.log("Input=", flat.getDescription());
    }

    // A factor of 1 leaves both images at full resolution and saves the resampling.
    const factor = this.parseInteger(vals.reduce);
    if (factor > 1) {
      console.log("oooo reducing resolution by a factor of ", factor);
      // The volume gets coarser along all three axes: with the default factor 2, voxels of 1 by 1
      // by 3 become 2 by 2 by 6.
      const [x, y, z] = volume.getSpacing().map((size) => size * factor);
      volume = library.resampleImageWASM(target, { spacing: [x, y, z], ...sampling }, vals.debug);
      // The spacing across the flat image stays, as there is a single slice and nothing to merge
      // in that direction. With factor 2, pixels of 0.5 by 0.5 become 1 by 1, which keeps them in
      // step with the volume.
      const [column, row, across] = flat.getSpacing();
      const spacing = [column * factor, row * factor, across];
      flat = library.resampleImageWASM(flat, { spacing, ...sampling }, vals.debug);
    }
    return [flat, volume];
  }
}
