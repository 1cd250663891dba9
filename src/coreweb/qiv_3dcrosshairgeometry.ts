import type { BufferGeometry } from "three";

/** A glyph to copy: x, y and z of each vertex, and three vertex numbers for each triangle. */
export interface PreGeometry {
  vertices: Float32Array;
  indices: Uint16Array | Uint32Array;
}

/** Three bars along x, y and z, and a ball when asked; a radius of 0 means half the length. */
export function createcrosshair(
  _length: number,
  _thickness: number,
  _showsphere = false,
  _radius = 0,
): BufferGeometry {
  throw new Error("not built yet");
}

/** The same shapes, for copying. */
export function createcore(
  _length: number,
  _thickness: number,
  _showsphere = false,
  _radius = 0,
): PreGeometry {
  throw new Error("not built yet");
}

export function createpregeometry(_shapes: readonly BufferGeometry[]): PreGeometry {
  throw new Error("not built yet");
}

/** One copy of the glyph at each position, scaled about its centre. */
export function createcopies(
  _core: PreGeometry,
  _positions: readonly ArrayLike<number>[],
  _scales?: ArrayLike<number>,
): BufferGeometry {
  throw new Error("not built yet");
}
