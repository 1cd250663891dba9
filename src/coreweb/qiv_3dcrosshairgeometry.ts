import { BoxGeometry, BufferAttribute, BufferGeometry, SphereGeometry } from "three";

type Indices = Uint16Array<ArrayBuffer> | Uint32Array<ArrayBuffer>;

/** A glyph to copy: x, y and z of each vertex, and three vertex numbers for each triangle. */
export interface PreGeometry {
  vertices: Float32Array<ArrayBuffer>;
  indices: Indices;
}

/**
 * Makes a list of vertex numbers, with 16 bits each if that is enough. 65535 can't number a vertex:
 * it ends a strip of triangles.
 */
function makeIndices(count: number, vertexCount: number): Indices {
  return vertexCount > 65535 ? new Uint32Array(count) : new Uint16Array(count);
}

/**
 * Makes a cross of three bars along x, y and z, with a ball if `showsphere` is true. A radius of 0
 * means half the length.
 */
export function createcore(
  length: number,
  thickness: number,
  showsphere = false,
  radius = 0,
): PreGeometry {
  const shapes: BufferGeometry[] = [
    new BoxGeometry(length, thickness, thickness),
    new BoxGeometry(thickness, length, thickness),
    new BoxGeometry(thickness, thickness, length),
  ];
  if (showsphere) shapes.push(new SphereGeometry(radius || 0.5 * length, 16, 16));
  return createpregeometry(shapes);
}

/** Makes the cross of `createcore` as a geometry for a mesh. */
export function createcrosshair(
  length: number,
  thickness: number,
  showsphere = false,
  radius = 0,
): BufferGeometry {
  const geometry = createcopies(createcore(length, thickness, showsphere, radius), [[0, 0, 0]]);
  geometry.computeVertexNormals();
  return geometry;
}

export function createpregeometry(shapes: readonly BufferGeometry[]): PreGeometry {
  const parts = shapes.map((shape) => {
    const { array, count } = shape.getAttribute("position");
    const corners = shape.index?.array ?? Uint32Array.from({ length: count }, (_, i) => i);
    return { array, count, corners };
  });
  const total = (counts: number[]) => counts.reduce((sum, count) => sum + count, 0);
  const vertexCount = total(parts.map((part) => part.count));
  const vertices = new Float32Array(3 * vertexCount);
  const indices = makeIndices(total(parts.map((part) => part.corners.length)), vertexCount);
  let [vertex, corner] = [0, 0];
  for (const { array, count, corners } of parts) {
    vertices.set(array, 3 * vertex);
    for (const number of corners) indices[corner++] = vertex + number;
    vertex += count;
  }
  return { vertices, indices };
}

/** Makes a copy of the glyph at each position, scaled about its centre. */
export function createcopies(
  core: PreGeometry,
  positions: readonly ArrayLike<number>[],
  scales?: ArrayLike<number> | null,
): BufferGeometry {
  const { vertices, indices } = core;
  const vertexCount = vertices.length / 3;
  const allVertices = new Float32Array(positions.length * vertices.length);
  const allIndices = makeIndices(positions.length * indices.length, positions.length * vertexCount);
  positions.forEach((position, copy) => {
    const scale = scales ? scales[copy] : 1;
    const [firstValue, firstIndex] = [copy * vertices.length, copy * indices.length];
    for (let i = 0; i < vertices.length; i++) {
      allVertices[firstValue + i] = scale * vertices[i] + position[i % 3];
    }
    for (let i = 0; i < indices.length; i++) {
      allIndices[firstIndex + i] = indices[i] + copy * vertexCount;
    }
  });
  const geometry = new BufferGeometry();
  geometry.setAttribute("position", new BufferAttribute(allVertices, 3));
  geometry.setIndex(new BufferAttribute(allIndices, 1));
  return geometry;
}
