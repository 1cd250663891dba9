import { BufferGeometry, Float32BufferAttribute, Vector3 } from "three";
import type { Vec3 } from "../core/types.js";

/** The picture's coordinates u and v at the corners p0 to p3. */
const unflipped = [0, 0, 0, 1, 1, 1, 1, 0];
const columnsFlipped = [1, 0, 1, 1, 0, 1, 0, 0];
const rowsFlipped = [0, 1, 0, 0, 1, 0, 1, 1];

/** Two triangles that face the normal, and two for the other side. */
const quadIndices = [0, 1, 2, 2, 3, 0, 4, 6, 5, 6, 4, 7];
/** Triangles without area. Drawn as a wireframe, they are the four edges. */
const edgeIndices = [0, 1, 0, 0, 3, 0, 3, 2, 3, 2, 1, 2];

type Flip = readonly [alongColumns: boolean, alongRows: boolean] | false;

function pictureCorners(flip: Flip): number[] {
  if (!flip) return unflipped;
  if (flip[1]) return rowsFlipped;
  return flip[0] ? columnsFlipped : unflipped;
}

/**
 * A parallelogram, given by three of its corners in order around it. It is a quad for a picture
 * that is seen from both sides, or its outline for a wireframe material. The picture's columns run
 * from p0 to the fourth corner and its rows from p0 to p1; `flip` mirrors one or the other.
 */
export class qiv3dimageslicegeometry extends BufferGeometry {
  readonly parameters: { p0: Vec3; p1: Vec3; p2: Vec3 };

  constructor(p0: Vec3, p1: Vec3, p2: Vec3, wireframe = false, flip: Flip = false) {
    super();
    this.parameters = { p0, p1, p2 };
    const p3 = p0.map((value, axis) => value + p2[axis] - p1[axis]);
    const [a, b, c] = [p0, p1, p2].map((point) => new Vector3(...point));
    const normal = b.sub(a).cross(c.sub(a)).normalize();

    const corners = [p0, p1, p2, p3];
    const sides = wireframe ? [normal] : [normal, normal.clone().negate()];
    const positions = sides.flatMap(() => corners.flat());
    const normals = sides.flatMap((side) => corners.flatMap(() => side.toArray()));
    const uv = sides.flatMap(() => pictureCorners(flip));
    this.setAttribute("position", new Float32BufferAttribute(positions, 3));
    this.setAttribute("normal", new Float32BufferAttribute(normals, 3));
    this.setAttribute("uv", new Float32BufferAttribute(uv, 2));
    this.setIndex(wireframe ? edgeIndices : quadIndices);
  }
}
