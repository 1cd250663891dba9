import { axisOf, isOrientation } from "../core/orientationname.js";
import * as util from "../core/qiv_util.js";
import type { JsonRecord, Vec3 } from "../core/types.js";
import { UndoStack } from "./qiv_undostack.js";
import { isVoxelMatrix, type VoxelMatrix } from "./voxelmatrix.js";

/** A change of one point: its index, the new value, and the old one for moves and renames. */
type Edit =
  | ["add", index: number, point: Vec3, name: string]
  | ["delete", index: number, point: Vec3, name: string]
  | ["move", index: number, position: Vec3, before: Vec3]
  | ["rename", index: number, name: string, before: string];

const documentKind = "Landmarks";
const legacyMagicLine = "#Landmark Data";

function isPoint(point: unknown): point is Vec3 {
  return Array.isArray(point) && point.length === 3 && point.every(Number.isFinite);
}

/** Named points in millimetres, with the colour and size in which they are shown. */
export class LandmarkSet {
  points: Vec3[] = [];
  names: string[] = [];
  /** The colour, such as "#ffff00". */
  color = "#ffff00";
  filename = "PointSet.ljson";
  /** A factor for the size of the markers. */
  size = 2;
  /** The directions of x, y and z in the patient, such as "RAS"; null if unknown. */
  orientation: string | null = null;
  /** The matrix from x, y and z to millimetres in the scanner; null if unknown. */
  place: VoxelMatrix | null = null;
  private readonly undostack: UndoStack<Edit> | null;
  private isReplaying = false;

  /** With `undosize` 0 there is no undo. */
  constructor(undosize = 0) {
    this.undostack = undosize > 0 ? new UndoStack<Edit>(undosize) : null;
  }

  getnumpoints(): number {
    return this.points.length;
  }

  isEmpty(): boolean {
    return this.points.length === 0;
  }

  /** The points and their names as a text, without colour and size. */
  getContent(): string {
    return JSON.stringify([this.points, this.names]);
  }

  resetundo(): void {
    this.undostack?.initialize();
  }

  addpoint(point: Vec3): void {
    this.insertpoint(this.points.length, point);
  }

  /**
   * Inserts a point before the one at `index`. Here and in other methods, a negative index means
   * the last point.
   */
  insertpoint(index: number, point: Vec3, name?: string): void {
    const place = index === this.points.length ? index : this.resolve(index);
    if (place === null) return;
    const label = name || "Point";
    this.points.splice(place, 0, [...point]);
    this.names.splice(place, 0, label);
    this.record(["add", place, [...point], label]);
  }

  movepoint(index: number, position: Vec3): void {
    const place = this.resolve(index);
    if (place === null) return;
    const before = this.points[place];
    const [x, y, z] = position;
    this.points[place] = [x, y, z];
    this.record(["move", place, [x, y, z], [...before]]);
  }

  renamepoint(index: number, name: string): void {
    const place = this.resolve(index);
    if (place === null) return;
    this.record(["rename", place, name, this.names[place]]);
    this.names[place] = name;
  }

  deletepoint(index: number): void {
    const place = this.resolve(index);
    if (place === null) return;
    const [point] = this.points.splice(place, 1);
    const [name] = this.names.splice(place, 1);
    this.record(["delete", place, point, name]);
  }

  clear(): void {
    this.replace([], []);
  }

  /**
   * Converts the coordinates of all points, and of those in the undo history, to another system.
   * The points stay at their places.
   */
  remeasure(convert: (point: Vec3) => Vec3): void {
    this.points = this.points.map(convert);
    this.undostack?.replaceEach((edit) => {
      const [kind, index] = edit;
      if (kind === "rename") return edit;
      if (kind === "move") return [kind, index, convert(edit[2]), convert(edit[3])];
      return [kind, index, convert(edit[2]), edit[3]];
    });
  }

  /**
   * Converts the coordinates to another orientation of the image. `lengths` are the distances
   * between its first and last voxels. Points without a known orientation are taken to have this
   * one already.
   */
  reorient(orientation: string, lengths: Vec3): void {
    const before = [...(this.orientation ?? orientation)];
    this.remeasure(
      (point) =>
        [...orientation].map((direction, axis) => {
          const from = before.findIndex((other) => axisOf(other) === axisOf(direction));
          return before[from] === direction ? point[from] : lengths[axis] - point[from];
        }) as Vec3,
    );
    this.orientation = orientation;
  }

  undo(verbose = false): boolean {
    return this.replay("undo", this.undostack?.getUndo(), verbose);
  }

  redo(verbose = false): boolean {
    return this.replay("redo", this.undostack?.getRedo(), verbose);
  }

  serialize(): string {
    const { points, names, color, size, orientation, place } = this;
    const known = { ...(orientation && { orientation }), ...(place && { place }) };
    return JSON.stringify({ qivformat: documentKind, points, names, color, size, ...known });
  }

  /** Writes the older text form: only the points, rounded to a hundredth of a millimetre. */
  legacyserialize(): string {
    const points = this.points.map((point) =>
      point.map((value) => util.scaledround(value, 100)).join(" "),
    );
    const lines = [
      legacyMagicLine,
      "#Number of Landmarks Mode",
      `${points.length} 0`,
      "#Origin",
      " 0.0 0.0 0.0",
      "#Spacing",
      " 1.0 1.0 1.0",
      "#Landmarks",
      ...points,
    ];
    return lines.join("\n") + "\n";
  }

  /**
   * Reads a file of either form, which its extension tells. If the file is refused, the set stays
   * as it is.
   */
  deserialize(text: string, filename: string): void {
    if (util.fileExtension(filename) === "land") {
      this.legacydeserialize(text, filename);
      return;
    }
    let document: JsonRecord | null;
    try {
      document = JSON.parse(text) as JsonRecord | null;
    } catch {
      throw new Error(
        `${filename} is not a valid JSON File --pick something with a .json extension`,
      );
    }
    if (document?.qivformat !== documentKind)
      throw new Error(
        `Bad JSON File ${filename} element qivformat does not equal "${documentKind}"`,
      );

    const { points, names, color, size, orientation, place } = document;
    if (!Array.isArray(points) || !points.every(isPoint))
      throw new Error(`The points in ${filename} are not lists of three numbers.`);
    if (!Array.isArray(names) || points.some((_, i) => typeof names[i] !== "string"))
      throw new Error(`The points in ${filename} do not all have names.`);
    this.replace(points, names.slice(0, points.length) as string[]);
    this.orientation = isOrientation(orientation) ? orientation : null;
    this.place = isVoxelMatrix(place) ? place : null;
    this.filename = filename;
    if (typeof color === "string" && /^#[0-9a-f]{6}$/i.test(color)) this.color = color;
    if (typeof size === "number" && size > 0 && size < Infinity) this.size = size;
  }

  legacydeserialize(text: string, filename: string): void {
    const lines = text.split("\n").map((line) => line.trim());
    if (lines[0] !== legacyMagicLine)
      throw new Error(`${filename} is not a valid legacy .land file`);
    const vectorIn = (line = "") => line.split(/\s+/).slice(0, 3).map(parseFloat);
    const count = parseInt(lines[2], 10);
    const origin = vectorIn(lines[4]);
    const spacing = vectorIn(lines[6]);
    console.log("Landmarks:", count, "origin:", origin, "spacing:", spacing);
    const points = lines
      .slice(8, 8 + count)
      .map((line) => vectorIn(line).map((value, axis) => value * spacing[axis] + origin[axis]));
    if (points.length !== count || !points.every(isPoint))
      throw new Error(`${filename} does not hold ${count} points of three numbers.`);
    this.replace(
      points,
      points.map(() => "Pt"),
    );
    this.orientation = null;
    this.place = null;
  }

  print(): void {
    console.log("landmark set=", this.points.length);
    this.points.forEach((point, i) => console.log(`${this.names[i]}(${point.join(",")})`));
  }

  /** The index of an existing point, or null. */
  private resolve(index: number): number | null {
    const last = this.points.length - 1;
    const place = index < 0 ? last : index;
    return place >= 0 && place <= last ? place : null;
  }

  private record(edit: Edit): void {
    if (!this.isReplaying) this.undostack?.addOperation(edit);
  }

  private replace(points: Vec3[], names: string[]): void {
    this.points = points;
    this.names = names;
    this.resetundo();
  }

  private replay(
    direction: "undo" | "redo",
    edit: Edit | null | undefined,
    verbose: boolean,
  ): boolean {
    if (verbose) console.log(this.undostack ? `${direction} =` : `can not ${direction}`, edit);
    if (!edit) return false;
    this.isReplaying = true;
    try {
      this.apply(edit, direction === "undo");
    } finally {
      this.isReplaying = false;
    }
    return true;
  }

  private apply(edit: Edit, backwards: boolean): void {
    const [kind, index] = edit;
    switch (kind) {
      case "add":
      case "delete":
        if ((kind === "add") === backwards) this.deletepoint(index);
        else this.insertpoint(index, edit[2], edit[3]);
        break;
      case "move":
        this.movepoint(index, edit[backwards ? 3 : 2]);
        break;
      case "rename":
        this.renamepoint(index, edit[backwards ? 3 : 2]);
        break;
    }
  }
}
