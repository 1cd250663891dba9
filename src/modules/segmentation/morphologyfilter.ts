/*
 * Filters a binary mask by dilation, erosion, median or connectivity to a seed, or by two of these
 * in a row. The input is first turned into a byte mask, then each pass takes the result of the one
 * before. The seed follows the cross-hairs of the viewer through setViewerCoordinates until the
 * user types another one, and followedSeed holds what is needed to tell the two apart. A new input
 * moves the seed bounds and lets the cross-hairs lead again.
 */
import type { Dimensions } from "../../core/types.js";
import { forEachBlock } from "../../core/voxelblocks.js";
import { deriveImage, forgetIntensities } from "../../dataobjects/derivedimage.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type {
  ModuleDescription,
  NamedObjects,
  ParameterChange,
  ParameterControllers,
  ParameterItem,
  ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import { SizeBoundModule } from "../framework/sizeboundmodule.js";

/**
 * The list fills both the dropdown and the accepted answers, each as a copy of its own. A mode
 * that is neither "connect" nor a key of passes goes to the library by this very name.
 */
const modes = ["dilate", "erode", "median", "connect", "dilateerode", "erodedilate"];

/** Modes that consist of two others. */
const passes = new Map<unknown, string[]>([
  ["dilateerode", ["dilate", "erode"]],
  ["erodedilate", ["erode", "dilate"]],
]);

/**
 * The order is that of the axes: setViewerCoordinates uses the position in this list as the index
 * into the coordinates.
 */
const seeds = ["seedi", "seedj", "seedk"];

/**
 * The varname has to match an entry of seeds, as "I" gives "seedi". The range of 0 to 100 holds
 * only until getChanges knows the dimensions of an input.
 */
function getSeedParam(axis: "I" | "J" | "K", priority: number): ParameterItem {
  return {
    name: `Seed ${axis} (vx)`,
    description: `${axis} - seed`,
    priority,
    advanced: true,
    gui: "slider",
    varname: `seed${axis.toLowerCase()}`,
    type: "int",
    default: 50,
    low: 0,
    high: 100,
    step: 1,
  };
}

/** Makes a mask of bytes, which the library needs: voxels above 0 become 1. */
function asMask(image: QivWebImage): QivWebImage {
  // A byte image is passed on without a copy and with its values unchanged, so the caller must not
  // write to the result.
  if (image.getImageType() === "uchar") return image;
  console.log("oooo thresholding and casting to uchar as input type is not uchar");
  const mask = deriveImage(image, { type: "uchar" });
  // Works block by block and writes each block at its own offset. Values of -3, 0, 0.5 and 7
  // become 0, 0, 1 and 1, and NaN becomes 0 because it is not above 0.
  forEachBlock([image.voxels], ([values], start) => {
    for (let i = 0; i < values.length; i++) values[i] = values[i] > 0 ? 1 : 0;
    mask.voxels.set(values, start);
  });
  return mask;
}

export class MorphologyFilterModule extends SizeBoundModule {
  override name = "morphologyFilter";
  override mouseobserver = true;
  /**
   * The seed that was last taken from the cross-hairs. If a panel holds another one, the user has
   * typed it, and it stays.
   */
  private followedSeed: unknown[] | null = null;

  override createDescription(): ModuleDescription {
    return {
      name: "Morphology Filtering",
      description: "Performs Binary Morphology Filtering on an Image",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Execute",
      shortname: "mrph",
      inputs: baseutils.getImageToImageInputs(
        "The binary mask to be filtered",
        "viewer1",
        "overlay",
      ),
      outputs: baseutils.getImageToImageOutputs("The output mask", "viewer1", "overlay"),
      params: [
        {
          name: "Operation",
          description: "Operation to perform (one of erode,dilate,median,erodedilate,dilateerode)",
          priority: 1,
          advanced: false,
          gui: "dropdown",
          varname: "mode",
          type: "string",
          default: "median",
          fields: [...modes],
          restrictAnswer: [...modes],
        },
        {
          name: "Radius",
          description: "This filter radius in voxels",
          priority: 2,
          advanced: false,
          gui: "slider",
          varname: "radius",
          type: "int",
          default: 1,
          low: 1,
          high: 3,
          step: 1,
        },
        {
          name: "Do 3D",
          description: "If true (default) do 3d filtering, else 2d",
          priority: 3,
          advanced: true,
          gui: "check",
          varname: "do3d",
          type: "boolean",
          default: true,
        },
        getSeedParam("I", 10),
        getSeedParam("J", 11),
        getSeedParam("K", 12),
        baseutils.getDebugParam(),
      ],
    };
  }

  /** The seed may lie anywhere in the input, and lies in its middle at first. */
  protected override getChanges(dimensions: Dimensions): Record<string, ParameterChange> {
    // An axis of 91 voxels gives indices 0 to 90 and a start at 45. With 64 voxels the middle is
    // 31.5, which is rounded up to 32. Dimensions after the third are dropped.
    const [seedi, seedj, seedk] = dimensions.map((count) => {
      return { low: 0, high: count - 1, default: Math.round((count - 1) / 2) };
    });
    const others = { mode: {}, radius: {}, do3d: {}, debug: {} };
    return { seedi, seedj, seedk, ...others };
  }

  protected override isNewInput(inputs: NamedObjects | null): boolean {
    const isNew = super.isNewInput(inputs);
    // A seed typed for the previous image says nothing about this one, so the next cross-hair
    // position is taken whatever the panel holds.
    if (isNew) this.followedSeed = null;
    return isNew;
  }

  override setViewerCoordinates(
    controllers: ParameterControllers | null,
    guiVars: ParameterValues | null,
    coords: ArrayLike<number> | null,
  ): void {
    if (!coords) this.followedSeed = null;
    // If the last position was 10, 20, 30 and the panel now holds 12 for seedi, the seed counts as
    // typed and the new position is ignored. While followedSeed is null nothing counts as typed,
    // so the first position is always accepted.
    const isTyped = this.followedSeed?.some((index, axis) => index !== guiVars?.[seeds[axis]]);
    if (!guiVars || !coords || isTyped) return;
    const { params } = this.getDescription();
    seeds.forEach((name, axis) => {
      // The value is stored before the controller is looked up, so a panel without a widget for
      // this axis still gets the seed. The return below skips only the widget of this one axis.
      guiVars[name] = coords[axis];
      const controller = controllers?.[name];
      if (!controller) return;
      const item = params[baseutils.findParam(params, name)];
      this.updateSingleGUIElement(item, controller, guiVars, name);
    });
    // Read back from the panel values and not from coords, so that the next comparison uses
    // whatever the widget update has left there.
    this.followedSeed = seeds.map((name) => guiVars[name]);
  }

  override directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    const debug = this.parseBoolean(vals.debug);
    return this.makeOutput(vals, (library) => {
      let mask = asMask(this.getInput(QivWebImage));
      // "dilateerode" runs dilate and then erode, which closes small gaps, and "erodedilate" runs
      // them the other way round, which removes small specks. Any other mode is a single pass.
      for (const operation of passes.get(vals.mode) ?? [vals.mode]) {
        if (operation === "connect") {
          // Connectivity needs the seed but no radius, while the other operations need the radius
          // and no seed, so each branch parses only its own values.
          const [seedi, seedj, seedk] = seeds.map((name) => this.parseInteger(vals[name]));
          const parameters = { seedi, seedj, seedk, oneconnected: true };
          mask = library.seedConnectivityWASM(mask, parameters, debug);
        } else {
          const radius = this.parseInteger(vals.radius);
          const parameters = { operation, radius, do3d: this.parseBoolean(vals.do3d) };
          mask = library.morphologyOperationWASM(mask, parameters, debug);
        }
      }
      return forgetIntensities(mask);
    });
  }
}
