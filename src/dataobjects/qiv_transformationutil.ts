/** Creates, reads and writes transformations, for callers that needn't know their kind. */
import { determinant, inverse, Matrix } from "ml-matrix";
import * as genericio from "../core/qiv_genericio.js";
import type { FileHandle } from "../core/qiv_genericio.js";
import * as util from "../core/qiv_util.js";
import type { JsonRecord, ReadResult } from "../core/types.js";
import {
  isDocument,
  joinGrids,
  swapGrids,
  type QivWebBaseTransformation,
} from "./qivweb_basetransformation.js";
import { QivWebComboTransformation } from "./qivweb_combotransformation.js";
import { QivWebGridTransformation } from "./qivweb_gridtransformation.js";
import type { QivWebImage } from "./qivweb_image.js";
import { centreOf, QivWebLinearTransformation } from "./qivweb_lineartransformation.js";
import { createForDocument } from "./qivweb_transformationcollection.js";

export function createLinearTransformation(mode = 0): QivWebLinearTransformation {
  return new QivWebLinearTransformation(mode);
}

export function createGridTransformation(
  ...shape: ConstructorParameters<typeof QivWebGridTransformation>
): QivWebGridTransformation {
  return new QivWebGridTransformation(...shape);
}

export function createComboTransformation(
  initial?: QivWebLinearTransformation | null,
): QivWebComboTransformation {
  return new QivWebComboTransformation(initial);
}

function parseRecord(text: string): JsonRecord | null {
  try {
    const document: unknown = JSON.parse(text);
    return typeof document === "object" && document !== null ? (document as JsonRecord) : {};
  } catch {
    return null;
  }
}

/**
 * Reads a transformation of any kind. False if the text can't be read, null if it holds no
 * transformation. The content decides, as people save all kinds of transformations with all
 * extensions.
 */
export function parseTransformationFromText(
  text: string,
  filename: string,
): QivWebBaseTransformation | false | null {
  const extension = util.fileExtension(filename);
  let transformation: QivWebBaseTransformation | null;
  let parsed: boolean;
  if ((extension === "matr" || extension === "grd") && !isDocument(text)) {
    const hasTitle = text.trimStart().startsWith("#");
    transformation = hasTitle ? createComboTransformation() : createLinearTransformation();
    parsed = transformation.legacyParseFromText(text, filename);
  } else {
    const record = parseRecord(text);
    if (!record) {
      console.log(`${filename} is not a valid JSON File --pick something with a .json extension`);
      return false;
    }
    transformation = createForDocument(record);
    parsed = transformation?.parseFromDictionary(record) ?? false;
  }
  if (!parsed) return null;
  transformation?.setFilename(filename);
  return transformation;
}

export function parseTransformationFromJSON(text: string): QivWebBaseTransformation | null {
  const record = parseRecord(text) ?? {};
  const transformation = createForDocument(record);
  transformation?.parseFromDictionary(record);
  return transformation;
}

export async function loadTransformation(
  file: FileHandle,
): Promise<ReadResult<QivWebBaseTransformation>> {
  const { data: text, filename } = await genericio.read(file);
  const data = parseTransformationFromText(text, filename);
  if (!data) throw new Error(`Failed to read transformation from the file:${filename}`);
  console.log(`++++\t loaded transformation from ${filename}, ${data.constructor.name}`);
  return { data, filename };
}

/**
 * Saves a transformation as JSON or in the older text form. The file's extension decides.
 * @public
 */
export function saveTransformation(
  file: FileHandle,
  transformation: QivWebBaseTransformation,
): Promise<string> {
  return transformation.save(file);
}

/** The matrix from an image's own millimetres to those of the scanner. */
function scannerMatrix(image: QivWebImage, usetranslation: boolean): Matrix {
  const { sform_code, srow_x, srow_y, srow_z } = image.getHeader().struct;
  const { IJKToRAS } = image.getOrientation();
  const [x, y, z] = image.getSpacing();
  // Some headers have a quaternion only.
  const affine =
    sform_code > 0 || !IJKToRAS
      ? [srow_x, srow_y, srow_z]
      : [0, 1, 2].map((r) => [0, 4, 8, 12].map((column) => IJKToRAS[r + column]));
  const rows = affine.map((row) => {
    return [row[0] / x, row[1] / y, row[2] / z, usetranslation ? row[3] : 0];
  });
  const matrix = new Matrix([...rows, [0, 0, 0, 1]]);
  const volume = Math.abs(determinant(matrix));
  if (!(volume > 1e-6 && volume < Infinity)) {
    throw new Error(`The header of ${image.getFilename()} gives no usable orientation.`);
  }
  return matrix;
}

/**
 * The transformation from the reference to the target that follows from their headers. Without
 * `usetranslation`, only the orientations are taken from the headers, and centre is mapped to
 * centre.
 */
export function computeHeaderTransformation(
  reference: QivWebImage,
  target: QivWebImage,
  usetranslation = false,
): QivWebLinearTransformation {
  const toScanner = scannerMatrix(reference, usetranslation);
  const matrix = inverse(scannerMatrix(target, usetranslation)).mmul(toScanner).to2DArray();
  const result = createLinearTransformation();
  result.setMatrix(matrix);
  result.joinedGrids = joinGrids(reference, target);
  if (usetranslation) return result;

  const turned = [0, 0, 0];
  result.transformPoint(centreOf(reference.getDimensions(), reference.getSpacing()), turned);
  const centre = centreOf(target.getDimensions(), target.getSpacing());
  centre.forEach((position, axis) => (matrix[axis][3] = position - turned[axis]));
  result.setMatrix(matrix);
  const description = result.getDescription();
  console.log(`oooo Using Header, I created an initial transformation = ${description}`);
  return result;
}

/** Joins two transformations. The registration acts first, then that of the headers. */
export function computeCombinedTransformation(
  registration: QivWebLinearTransformation,
  header: QivWebLinearTransformation,
): QivWebLinearTransformation {
  const product = new Matrix(header.getMatrix()).mmul(new Matrix(registration.getMatrix()));
  const result = createLinearTransformation();
  result.setMatrix(product.to2DArray());
  result.joinedGrids = header.joinedGrids;
  console.log("oooo Post combining matrix with header adjustment");
  return result;
}

/**
 * Whether an initial transformation is missing, or so close to the identity that it can be ignored.
 */
export function isTransformIdentityOrNULL(
  transformation?: QivWebBaseTransformation | null | 0 | false,
): boolean {
  if (!transformation) {
    console.log("oooo no initial transformation");
    return true;
  }
  if (!(transformation instanceof QivWebLinearTransformation)) {
    console.log("oooo not a linear transformation", transformation.constructor.name);
    return false;
  }
  return Matrix.sub(transformation.getMatrix(), Matrix.eye(4)).norm() < 0.01;
}

/** The exact inverse of a linear transformation. Fails if its matrix has none. */
export function invertLinear(
  transformation: QivWebLinearTransformation,
): QivWebLinearTransformation {
  const result = createLinearTransformation();
  const matrix = new Matrix(transformation.getMatrix());
  let inverted: Matrix | null = null;
  try {
    inverted = inverse(matrix);
  } catch {
    // The error is reported below, as it is for nearly singular matrices.
  }
  if (!inverted || !(Matrix.sub(inverted.mmul(matrix), Matrix.eye(4)).norm() < 0.001))
    throw new Error(
      "The transformation has no inverse: it moves different places to the same place.",
    );
  result.setMatrix(inverted.to2DArray());
  result.joinedGrids = swapGrids(transformation.joinedGrids);
  return result;
}
