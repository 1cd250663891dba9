/*
 * Runs the block functions against a real instance of the processing library, which all tests
 * share. Numbers are packed into its memory, then read back either as raw integers and floats, to
 * pin down the byte layout, or through the unpacking functions. Each test starts from emptied
 * memory, so a block count of 0 at its end shows that it released what it allocated.
 */
import { beforeAll, beforeEach, describe, expect, it } from "vitest";
import { startLibrary } from "../../dovozavadi/test/library.js";
import type { LibraryModule, VoxelArray } from "./types.js";
import * as wasmutils from "./qiv_wasmutils.js";

describe("blocks in library memory", () => {
  let library: LibraryModule;
  beforeAll(async () => {
    library = await startLibrary();
  });
  beforeEach(() => {
    library.call("delete_all_memory");
  });

  // The spread copies the integers out of library memory, so the result outlives later calls that
  // may invalidate the view.
  function headOf(address: number, integers: number): number[] {
    return [...wasmutils.get_array_view(library, Int32Array, address, integers)];
  }

  it("lie as the library expects them", () => {
    const data = Float32Array.from({ length: 12 }, (_, i) => i / 4);
    const matrix = wasmutils.packStructure(library, data, [3, 4]);
    // Type 16 is a 32-bit float, 8 the header size and 48 the data size (12 × 4 bytes). Rows and
    // columns follow, so the data begin at 16 + 8 = 24.
    expect(headOf(matrix, 6)).toEqual([wasmutils.get_matrix_magic_code(library), 16, 8, 48, 3, 4]);
    expect(wasmutils.get_array_view(library, Float32Array, matrix + 24, 12)).toEqual(data);

    const image = wasmutils.packStructure(library, new Int16Array(24), [4, 3, 2], [2, 2.5]);
    const imageCode = wasmutils.get_image_magic_code(library);
    expect(headOf(image, 9)).toEqual([imageCode, 4, 40, 48, 4, 3, 2, 1, 1]);
    // The spacings follow the 16-byte head and five 4-byte dimensions: 16 + 20 = 36. Axes without
    // a given spacing get 1.
    const spacing = wasmutils.get_array_view(library, Float32Array, image + 36, 5);
    expect([...spacing]).toEqual([2, 2.5, 1, 1, 1]);

    const vector = wasmutils.packStructure(library, Uint8Array.of(7, 8), [2]);
    expect(headOf(vector, 4)).toEqual([wasmutils.get_vector_magic_code(library), 2, 0, 2]);
  });

  it("carry every kind of numbers, also from the middle of a file's bytes", () => {
    // All views share these bytes and start at 352, so packing must respect their byte offset. 352
    // is a multiple of 8, as Float64Array requires.
    const file = new ArrayBuffer(352 + 8 * 6);
    const kinds: VoxelArray[] = [
      new Uint8Array(file, 352, 6),
      new Int8Array(file, 352, 6),
      new Uint16Array(file, 352, 6),
      new Int16Array(file, 352, 6),
      new Uint32Array(file, 352, 6),
      new Int32Array(file, 352, 6),
      new Float32Array(file, 352, 6),
      new Float64Array(file, 352, 6),
    ];
    for (const data of kinds) {
      data.set([1, 2, 3, 120, 5, 6]);
      const address = wasmutils.packStructure(library, data, [2, 3]);
      const block = wasmutils.unpackStructureAndDelete(library, address);
      expect(block.data_array).toEqual(data.slice());
      expect(block.dimensions).toEqual([2, 3]);
    }
    const unknown = new BigInt64Array(6) as unknown as VoxelArray;
    expect(() => wasmutils.packStructure(library, unknown)).toThrow("this kind of numbers");
    // The element type is looked up only after the block is allocated, so this count also proves
    // that `allocateFilled` releases it on an error.
    expect(library.call("countBlocks")).toBe(0);
  });

  it("are refused when they are not what was asked for", () => {
    const matrix = wasmutils.packStructure(library, new Float64Array(4), [2, 2]);
    const kindAt = wasmutils.get_array_view(library, Int32Array, matrix, 2);
    const vectorCode = wasmutils.get_vector_magic_code(library);
    expect(wasmutils.unpackStructure(library, matrix, true).magic_type).toBe(0);
    expect(wasmutils.unpackStructure(library, matrix, false, 16).magic_type).toBe(0);
    expect(wasmutils.unpackStructure(library, matrix, false, 64).magic_type).toBe(vectorCode + 1);
    // Kinds from the vector code up to 100 above it are accepted, both ends included. `kindAt`
    // writes directly into the block's head.
    const accepted = [-1, 0, 100, 101].map((above) => {
      kindAt[0] = vectorCode + above;
      return wasmutils.unpackStructure(library, matrix).magic_type !== 0;
    });
    expect(accepted).toEqual([false, true, true, false]);
    // The loop left a refused kind behind. An accepted one is needed, or the block would be
    // returned as refused before its element type is looked up.
    kindAt[0] = vectorCode;
    kindAt[1] = 1024;
    expect(() => wasmutils.unpackStructure(library, matrix)).toThrow("unknown type 1024");
  });

  it("turn into rows and are freed, also when they are no matrix", () => {
    const rows = [[1, 2, 3], [4, 5, 6]]; // prettier-ignore
    const matrix = wasmutils.serializeMatrix(library, rows);
    expect(wasmutils.unpackMatrixAndDelete(library, matrix)).toEqual(rows);
    const vector = wasmutils.packStructure(library, new Float32Array(3));
    expect(wasmutils.unpackMatrixAndDelete(library, vector)).toBe(0);
    expect(library.call("countBlocks")).toBe(0);
    expect(() => wasmutils.serializeMatrix(library, [[1, 2], [3]])).toThrow("Bad Input");
  });

  it("may lie and reach beyond 2 GiB, but not beyond what the library can address", () => {
    const size = 2.5 * 2 ** 30;
    const header = new Uint8Array(40);
    const kind = wasmutils.get_image_magic_code(library);
    // Type 2 has one byte per element, so the element count equals `size`. Image mode reads it
    // without copying the 2.5 GiB.
    const large = wasmutils.createPointer(library, header, size, 2, kind);
    expect(wasmutils.unpackStructure(library, large, true).numvox).toBe(size);
    const data = Float32Array.of(1, 2, 3);
    const behind = wasmutils.packStructure(library, data);
    expect(behind).toBeGreaterThan(size);
    expect(wasmutils.unpackStructureAndDelete(library, behind).data_array).toEqual(data);
    // A second 2.5 GiB can't fit beside the first within 4 GiB. 2 ** 32 + 8 is refused before the
    // library is called; cut to 32 bits, it would look like 8 bytes.
    for (const refused of [size, 2 ** 32 + 8]) {
      expect(() => wasmutils.allocate_memory(library, refused)).toThrow("no room");
    }
  });
});
