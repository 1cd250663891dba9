/** Reads and writes the legacy text files of combined transformations. */
import { Combo, readCombo } from "../base/combo";
import { Grid, createGrid } from "../base/grid";
import { TextReader } from "../base/textreader";
import { TextWriter } from "../base/textwriter";

const MULTI_TITLE = "#tamvoMultiComboTransform File";
const SINGLE_TITLE = "#tamvoNewComboTransform File";
const GRID_TITLE = "#tamvoBaseGridTransform2 File";

/** The system's own grids have between `FEWEST` and `MOST` control points on an axis. */
const FEWEST = 4;
const MOST = 1000;

/** Reads the first three numbers of the next line. */
function readThree(text: TextReader): StaticArray<f64> {
  text.nextLine();
  const numbers = new StaticArray<f64>(3);
  for (let n = 0; n < 3; n++) numbers[n] = text.number();
  return numbers;
}

/** Reads a grid whose title is the current line. */
function readGrid(text: TextReader): Grid {
  if (!text.lineIs(GRID_TITLE)) throw new Error("The text holds no grid here.");
  text.nextLine();
  const origin = readThree(text);
  text.nextLine();
  const spacing = readThree(text);
  text.nextLine();
  const size = readThree(text);
  for (let n = 0; n < 3; n++) {
    if (size[n] < FEWEST || size[n] > MOST)
      throw new Error("A grid must have 4 to 1000 control points on each axis.");
  }
  text.skipLines(2);
  const isSpline = text.whole() === 4;
  text.nextLine();
  text.expectNumbers(4 * size[0] * size[1] * size[2]);
  const grid = createGrid(
    <i32>size[0],
    <i32>size[1],
    <i32>size[2],
    spacing[0],
    spacing[1],
    spacing[2],
    origin[0],
    origin[1],
    origin[2],
    isSpline,
  );
  for (let point: u32 = 0; point < grid.points; point++) {
    text.nextLine();
    text.number();
    for (let axis = 0; axis < 3; axis++) {
      store<f32>(grid.data + 4 * (axis * grid.points + point), <f32>text.number());
    }
  }
  return grid;
}

function readMatrix(text: TextReader, matrix: usize): void {
  for (let row = 0; row < 4; row++) {
    text.nextLine();
    for (let column = 0; column < 4; column++) {
      store<f64>(matrix + 8 * (4 * row + column), text.number());
    }
    text.expectLineEnd();
  }
}

function parseCombo(address: usize): Combo {
  const text = new TextReader(address);
  const combo = new Combo();
  text.nextLine();
  if (text.lineIs(GRID_TITLE)) {
    combo.grids.push(readGrid(text));
    return combo;
  }
  let grids = 1;
  if (text.lineIs(MULTI_TITLE)) {
    text.skipLines(2);
    grids = text.whole();
  } else if (!text.lineIs(SINGLE_TITLE)) {
    throw new Error("This text is not a combined transformation.");
  }
  text.skipLines(3);
  readMatrix(text, combo.matrix);
  for (let n = 0; n < grids; n++) {
    text.nextLine();
    combo.grids.push(readGrid(text));
  }
  return combo;
}

function writeThree(text: TextWriter, x: f64, y: f64, z: f64): void {
  text.fixed(x, 4);
  text.text(" ");
  text.fixed(y, 4);
  text.text(" ");
  text.fixed(z, 4);
  text.text("\n");
}

function writeGrid(text: TextWriter, grid: Grid): void {
  text.text(GRID_TITLE + "\n#Origin\n");
  writeThree(text, grid.ox, grid.oy, grid.oz);
  text.text("#Spacing\n");
  writeThree(text, grid.sx, grid.sy, grid.sz);
  text.text(`#Dimensions\n${grid.nx} ${grid.ny} ${grid.nz}\n`);
  text.text(`#Interpolation Mode\n${grid.isSpline ? 4 : 1}\n#Displacements\n`);
  const axis = 4 * <usize>grid.points;
  for (let point: u32 = 0; point < grid.points; point++) {
    const at = grid.data + 4 * point;
    text.digits(point, 1);
    text.text(" ");
    writeThree(text, load<f32>(at), load<f32>(at + axis), load<f32>(at + 2 * axis));
  }
}

function writeCombo(combo: Combo): usize {
  const text = new TextWriter();
  const grids = combo.grids;
  if (grids.length === 1) text.text(SINGLE_TITLE + "\n");
  else text.text(`${MULTI_TITLE}\n#Number of Non Linear Transformations\n${grids.length}\n`);
  text.text("#NonLinearFirst\n1\n#Linear Component\n");
  for (let n = 0; n < 16; n++) {
    text.fixed(load<f64>(combo.matrix + 8 * n), 3);
    text.text(n % 4 === 3 ? "\n" : " ");
  }
  for (let n = 0; n < grids.length; n++) writeGrid(text, grids[n]);
  return text.result();
}

export function parseComboTransformTextFileWASM(text: usize, _debug: i32): usize {
  return parseCombo(text).result();
}

export function createComboTransformationTextFileWASM(combo: usize, _debug: i32): usize {
  return writeCombo(readCombo(combo));
}

/** Reads a combined transformation and writes it again. */
export function test_mirrorComboTransformTextFileWASM(text: usize, _debug: i32): usize {
  return writeCombo(parseCombo(text));
}
