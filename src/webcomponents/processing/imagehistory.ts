import type { UpdateOptions } from "../../coreweb/algorithmcontroller.js";
import { copyMarks, isHandwork } from "../../coreweb/unsavedwork.js";
import { packImage, unpackImage, type PackedImage } from "../../dataobjects/packedimage.js";
import { UndoStack } from "../../dataobjects/qiv_undostack.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { ObjectmapState } from "../colors/qivweb_colormapcontrollerelement.js";

/** An image, and where in the viewers it belongs. */
export interface PlacedImage {
  /** Null for an overlay where there was none. */
  image: QivWebImage | null;
  options: UpdateOptions;
  /** Thresholds, cluster size and opacity of an overlay. */
  look?: ObjectmapState["settings"];
}

interface KeptImage extends PlacedImage {
  /** In place of an overlay that is large as it is; objectmaps pack to almost nothing. */
  packed?: PackedImage;
}

/** What one module has replaced in one viewer: the image first, if it is among them. */
interface Step {
  /** The line of images to which it belongs. */
  line: symbol;
  images: KeptImage[];
}

/** The images that viewers show, by the names of these. */
type ImagesOnShow = Record<string, QivWebImage | null>;

/** Bytes of voxels; the history leaves out images of this size. */
const largestKept = 50 * 1024 * 1024;

/** What the history keeps of an image, or null when that would be too much: never of hand work. */
function keepImage(placed: PlacedImage): KeptImage | null {
  const { image, options } = placed;
  if (!image || image.getMemorySize() < largestKept) return placed;
  const packed = options.viewersource === "overlay" ? packImage(image, largestKept) : null;
  if (!packed) return isHandwork(image) ? placed : null;
  copyMarks(image, packed);
  return { ...placed, image: null, packed };
}

function takeOut({ packed, ...placed }: KeptImage): PlacedImage {
  if (!packed) return placed;
  const image = unpackImage(packed);
  copyMarks(packed, image);
  return { ...placed, image };
}

type Work = QivWebImage | PackedImage | null;

const workOf = ({ image, packed }: KeptImage): Work => packed ?? image;

/**
 * What counts as work in a step: what was made by hand, and an overlay that went with its image. A
 * result in whose place a module has put the next one doesn't count, or every module would ask.
 */
function workIn({ images }: Step): Work[] {
  return images.map(workOf).filter((work, i) => i > 0 || isHandwork(work));
}

/**
 * The images that modules have replaced in the viewers. An image, and those that modules make of it in
 * its place, are one line. Its steps go with it to another viewer, and with the last of it from the
 * page: undoing must not bring back the scan of another person.
 */
export class ImageHistory {
  private readonly steps = new UndoStack<[Step]>(5, 1, 0);
  private readonly lines = new WeakMap<object, symbol>();
  /** The line to which the last walk led. */
  private walked = Symbol();

  /** `getImages` gives the images on show. */
  constructor(private readonly getImages: () => ImagesOnShow) {}

  /** The viewer that shows an image of the line, if possible the one of that name. */
  private findViewer(line: symbol, name = "viewer1"): string | undefined {
    const images = Object.entries(this.getImages());
    const places = images.filter(([, image]) => image && this.lines.get(image) === line);
    return places.some(([place]) => place === name) ? name : places[0]?.[0];
  }

  private forgetLeft(): void {
    this.steps.remove(([{ line }]) => this.findViewer(line) === undefined);
  }

  private lineOf(image: QivWebImage): symbol {
    const line = this.lines.get(image) ?? Symbol();
    this.lines.set(image, line);
    return line;
  }

  /** The image that a viewer shows now, and the one before these were replaced in it. */
  private findImages([{ image, options }]: PlacedImage[]): [now: QivWebImage, before: QivWebImage] {
    const now = this.getImages()[options.viewername ?? "viewer1"] ?? image!;
    return [now, options.viewersource === "overlay" ? now : image!];
  }

  /**
   * Keeps what a module has replaced in a viewer, and gives the images that were too large for that.
   * Without the first one the step can't be undone, and neither can those before it.
   */
  keep(images: PlacedImage[]): QivWebImage[] {
    const kept = images.map(keepImage);
    const [now, before] = this.findImages(images);
    const line = kept[0] ? this.lineOf(before) : Symbol();
    this.lines.set(now, line);
    this.forgetLeft();
    if (kept[0])
      this.steps.addOperation([{ line, images: kept.filter((image) => image !== null) }]);
    return images.filter((_, i) => !kept[i]).map(({ image }) => image!);
  }

  /** The places whose images the next step back, or forward, would exchange. */
  nextPlaces(undo: boolean): UpdateOptions[] {
    this.forgetLeft();
    const [step] = this.steps.peek(undo) ?? [];
    if (!step) return [];
    const viewername = this.findViewer(step.line, step.images[0].options.viewername);
    return step.images.map(({ options }) => ({ ...options, viewername }));
  }

  /** The images of the next step back, or of the next one forward; null when there is none. */
  walk(undo: boolean): PlacedImage[] | null {
    const places = this.nextPlaces(undo);
    const [step] = (undo ? this.steps.getUndo() : this.steps.getRedo()) ?? [];
    if (!step) return null;
    this.walked = step.line;
    return step.images.map((kept, i) => ({ ...takeOut(kept), options: places[i] }));
  }

  /** What the images of the last walk have replaced: walking the other way brings it back. */
  exchange(images: PlacedImage[]): void {
    this.steps.replaceLastWalked([{ line: this.walked, images }]);
  }

  /**
   * The work that only the history holds, and that goes with these images: also the result that was
   * taken back last.
   */
  getWork(images: Iterable<object | null>): Work[] {
    const lines = new Set(Array.from(images, (image) => image && this.lines.get(image)));
    const isMeant = ({ line }: Step) => lines.has(line);
    const takenBack = (this.steps.peek(false) ?? []).filter(isMeant);
    return [
      ...this.steps.getDone().flat().filter(isMeant).flatMap(workIn),
      ...takenBack.flatMap((step) => step.images.map(workOf)),
    ];
  }

  /** The work that nobody could bring back any more once `keep` has got these images. */
  getWorkLostWith(images: PlacedImage[]): Work[] {
    this.forgetLeft();
    const kept = images.map(keepImage);
    const line = this.lineOf(this.findImages(images)[1]);
    const steps = kept[0]
      ? this.steps.getNextLosses().flat()
      : this.steps
          .getDone()
          .flat()
          .filter((step) => step.line === line);
    const left = images.filter((_, i) => !kept[0] || !kept[i]);
    return [...left.map(workOf), ...steps.flatMap(workIn)];
  }
}
