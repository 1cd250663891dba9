import type { UpdateOptions } from "../../coreweb/algorithmcontroller.js";
import { copyMarks, isHandwork } from "../../coreweb/unsavedwork.js";
import { packImage, unpackImage, type PackedImage } from "../../dataobjects/packedimage.js";
import { UndoStack } from "../../dataobjects/qiv_undostack.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { ObjectmapState } from "../colors/qivweb_colormapcontrollerelement.js";

/** An image, and its place in the viewers. */
export interface PlacedImage {
  /** Null if there was no overlay. */
  image: QivWebImage | null;
  options: UpdateOptions;
  /** Thresholds, cluster size and opacity of an overlay. */
  look?: ObjectmapState["settings"];
}

interface KeptImage extends PlacedImage {
  /** Takes the place of `image` for a large overlay. Objectmaps pack to almost nothing. */
  packed?: PackedImage;
}

/**
 * The images that one module has replaced in one viewer. The viewer's own image comes first, if it
 * is among them.
 */
interface Step {
  /** The line of images to which the step belongs; see `ImageHistory`. */
  line: symbol;
  images: KeptImage[];
}

/** The images on show, by the names of their viewers. */
type ImagesOnShow = Record<string, QivWebImage | null>;

/** The history leaves out images with this many bytes of voxels or more. */
const largestKept = 50 * 1024 * 1024;

/**
 * Prepares an image for the history. Gives null if it is too large, unless it was changed by hand.
 */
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
 * The images of a step that count as unsaved work: those changed by hand, and an overlay that was
 * removed together with its image. Other results that a module has replaced don't count, or every
 * module would ask a question.
 */
function workIn({ images }: Step): Work[] {
  return images.map(workOf).filter((work, i) => i > 0 || isHandwork(work));
}

/**
 * Keeps the images that modules have replaced in the viewers, for Undo. An image and the results
 * that replace it form a line. The steps of a line follow its images to another viewer. When the
 * last of these leaves the page, the steps are dropped: undoing must not bring back the scan of
 * another person.
 */
export class ImageHistory {
  private readonly steps = new UndoStack<[Step]>(5, 1, 0);
  private readonly lines = new WeakMap<object, symbol>();
  /** The line of the last step that was undone or redone. */
  private walked = Symbol();

  /** `getImages` gives the images that the viewers show. */
  constructor(private readonly getImages: () => ImagesOnShow) {}

  /**
   * The name of a viewer that shows an image of this line: `name` if that one does, else another.
   */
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

  /** The image that the viewer shows now, and the one that it showed before these were replaced. */
  private findImages([{ image, options }]: PlacedImage[]): [now: QivWebImage, before: QivWebImage] {
    const now = this.getImages()[options.viewername ?? "viewer1"] ?? image!;
    return [now, options.viewersource === "overlay" ? now : image!];
  }

  /**
   * Adds a step with the images that a module has replaced in a viewer. Gives those that are too
   * large to keep. If the first one is among them, neither this step nor earlier ones can be
   * undone.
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

  /** Takes the next step back or forward, and gives its images; null if there is none. */
  walk(undo: boolean): PlacedImage[] | null {
    this.forgetLeft();
    const [step] = (undo ? this.steps.getUndo() : this.steps.getRedo()) ?? [];
    if (!step) return null;
    const { line, images } = step;
    this.walked = line;
    const viewername = this.findViewer(line, images[0].options.viewername);
    return images.map((kept) => ({
      ...takeOut(kept),
      options: { ...kept.options, viewername },
    }));
  }

  /** Stores the images that the last step has replaced. A step the other way brings them back. */
  exchange(images: PlacedImage[]): void {
    this.steps.replaceLastWalked([{ line: this.walked, images }]);
  }

  /**
   * The work that only the history holds, and that would be lost with these images. This includes
   * the result that was undone last.
   */
  getWork(images: Iterable<object | null>): Work[] {
    const lines = new Set(Array.from(images, (image) => image && this.lines.get(image)));
    const [takenBack] = this.steps.peek(false) ?? [];
    return this.steps
      .getRecords()
      .flat()
      .filter(({ line }) => lines.has(line))
      .flatMap((step) => (step === takenBack ? step.images.map(workOf) : workIn(step)));
  }

  /** The work that could never be brought back if `keep` were called with these images. */
  getWorkLostWith(images: PlacedImage[]): Work[] {
    this.forgetLeft();
    const kept = images.map(keepImage);
    const line = this.lineOf(this.findImages(images)[1]);
    const gone = kept[0]
      ? this.steps.getNextLosses()
      : this.steps.getRecords().filter(([step]) => step.line === line);
    const left = images.filter((_, i) => !kept[0] || !kept[i]);
    return [...left.map(workOf), ...gone.flat().flatMap(workIn)];
  }
}
