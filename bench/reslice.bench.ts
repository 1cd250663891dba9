/*
 * Times how the library reslices a float volume by a rigid and by a B-spline transformation, and
 * how it computes a displacement field. The volume is packed into the library's memory once and
 * shared by the cases that reslice it. Each case serializes its transformation beforehand, which
 * keeps that step out of the measured time.
 */
import { beforeAll, test } from "vitest";
import { callForNumber, startLibrary } from "../dovozavadi/test/library.js";
import type { LoadedLibrary } from "../dovozavadi/loader.js";
import { packStructure, release_memory } from "../src/core/qiv_wasmutils.js";
import { QivWebGridTransformation } from "../src/dataobjects/qivweb_gridtransformation.js";
import { QivWebLinearTransformation } from "../src/dataobjects/qivweb_lineartransformation.js";
import { measure, tellIfSlow } from "./measure.js";

const size = 256;
const grid = { dimensions: [size, size, size], spacing: [1, 1, 1] };

let library: LoadedLibrary;
let image: number;
beforeAll(async () => {
  library = await startLibrary();
  // 7919 and 1000 share no factor, so the values run 0, 919, 838, 757 and so on through all of 0
  // to 999 before they repeat.
  const voxels = Float32Array.from({ length: size ** 3 }, (_, i) => (i * 7919) % 1000);
  image = packStructure(library, voxels, grid.dimensions, grid.spacing);
});

const rigid = new QivWebLinearTransformation();
rigid.setShifts(grid.dimensions, grid.spacing, grid.dimensions, grid.spacing);
rigid.setParameterVector([6, -4, 3, 5, 0, 8]);

const spline = new QivWebGridTransformation([14, 14, 14], [20, 20, 20]);
spline.getDisplacementField().forEach((_, n, field) => (field[n] = 8 * Math.sin(n)));

test.each([
  { name: "linear reslice, rigid", transformation: rigid, interpolation: 1, promised: 25 },
  { name: "cubic reslice, rigid", transformation: rigid, interpolation: 3, promised: 100 },
  { name: "linear reslice, B-spline", transformation: spline, interpolation: 1, promised: 80 },
  { name: "displacement field of a B-spline", transformation: spline, promised: 80 },
])("$name", async ({ name, transformation, interpolation, promised }) => {
  // A case without `interpolation` asks for the displacement field, which takes no image, only the
  // block and the grid.
  const entry = interpolation === undefined ? "computeDisplacementFieldWASM" : "resliceImageWASM";
  const inputs = interpolation === undefined ? [] : [image];
  const block = transformation.serializeWasm(library);
  const { copies } = await measure(`${name}, 256³ float`, 4 * size ** 3, () => {
    const result = callForNumber(library, entry, ...inputs, block, { ...grid, interpolation }, 0);
    // Without this each run would leave another result in the library's memory.
    release_memory(library, result);
  });
  tellIfSlow(`copies for ${name}`, copies, promised);
});
