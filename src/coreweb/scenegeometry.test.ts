/*
 * Checks the geometry builders of the 3D scene against numbers worked out by hand. Each test
 * builds a small shape and compares its raw attribute and index arrays, or its bounding box, with
 * the expected values, so no renderer is needed.
 */
import type { BufferGeometry } from "three";
import { BoxGeometry, Vector3 } from "three";
import { expect, test } from "vitest";
import {
  createcopies,
  createcore,
  createcrosshair,
  createpregeometry,
} from "./qiv_3dcrosshairgeometry.js";
import { qiv3dimageslicegeometry } from "./qiv_3dimageslicegeometry.js";
import { ImageVolumeGeometry } from "./qiv_3dimagevolumegeometry.js";

/**
 * Spreads the typed array into a plain one, which toEqual can compare with array literals.
 */
const attribute = (geometry: BufferGeometry, name: string) => [
  ...geometry.getAttribute(name).array,
];

function boundsOf(geometry: BufferGeometry): number[][] {
  geometry.computeBoundingBox();
  return [geometry.boundingBox!.min.toArray(), geometry.boundingBox!.max.toArray()];
}

test("a slice's quad shows its picture from both sides", () => {
  const points = [
    [0, 0, 0],
    [0, 10, 0],
    [20, 10, 0],
  ] as const;
  const [p0, p1, p2] = points.map((point) => [...point] as [number, number, number]);
  const quad = new qiv3dimageslicegeometry(p0, p1, p2);
  // The fourth corner completes the parallelogram: p0 + p2 - p1 = (20, 0, 0). The four corners
  // come twice, so that each side has vertices with normals of its own.
  const corners = [...p0, ...p1, ...p2, 20, 0, 0];
  expect(attribute(quad, "position")).toEqual([...corners, ...corners]);
  expect(attribute(quad, "uv").slice(0, 8)).toEqual([0, 0, 0, 1, 1, 1, 1, 0]);

  const normals = attribute(quad, "normal");
  const vertex = (i: number) => new Vector3(...attribute(quad, "position").slice(3 * i, 3 * i + 3));
  const triangles = [...quad.index!.array];
  for (let i = 0; i < triangles.length; i += 3) {
    const [a, b, c] = triangles.slice(i, i + 3).map(vertex);
    const facing = b.sub(a).cross(c.sub(a)).normalize();
    // The order of a triangle's corners decides which way it faces, and that must agree with the
    // stored normal. The "|| 0" turns -0 into 0, since toEqual tells them apart.
    expect(facing.toArray().map((value) => value || 0)).toEqual(
      normals.slice(3 * triangles[i], 3 * triangles[i] + 3).map((value) => value || 0),
    );
  }

  // Each outline triangle repeats a corner, so as a wire frame it draws one edge: 0-1, 0-3, 3-2
  // and 2-1, without a diagonal.
  const outline = new qiv3dimageslicegeometry(p0, p1, p2, true);
  expect(attribute(outline, "position")).toEqual(corners);
  expect([...outline.index!.array]).toEqual([0, 1, 0, 0, 3, 0, 3, 2, 3, 2, 1, 2]);
});

test("a volume's box covers all voxels whole", () => {
  // Voxel centres start at 0, so the box reaches half a voxel further: along z from -0.5 * 2 = -1
  // to 29.5 * 2 = 59.
  expect(boundsOf(new ImageVolumeGeometry([10, 20, 30], [1, 1, 2]))).toEqual([
    [-0.5, -0.5, -1],
    [9.5, 19.5, 59],
  ]);
});

test("a glyph becomes one shape, copied to each place", () => {
  const glyph = createcore(8, 1, true);
  expect(boundsOf(createcrosshair(8, 1, true, 0))).toEqual([
    [-4, -4, -4],
    [4, 4, 4],
  ]);
  const copies = createcopies(
    glyph,
    [
      [0, 0, 0],
      [10, 0, -20],
    ],
    [1, 2],
  );
  // The second copy is doubled to ±8 before it moves to (10, 0, -20), so it spans 2 to 18 in x and
  // -28 to -12 in z.
  expect(boundsOf(copies)).toEqual([
    [-4, -8, -28],
    [18, 8, 4],
  ]);
  const half = glyph.indices.length;
  const { array } = copies.index!;
  expect(array[half] - array[0]).toBe(glyph.vertices.length / 3);
  expect(createcopies(glyph, []).getAttribute("position").count).toBe(0);

  // A box has 24 vertices with an index, but 36 without one. The second part therefore needs
  // indices made for it, from 24 to 59.
  const [first, second] = [new BoxGeometry(), new BoxGeometry().toNonIndexed()];
  const joined = createpregeometry([first, second]);
  expect([...joined.indices.slice(36)]).toEqual(Array.from({ length: 36 }, (_, i) => 24 + i));
});

test("more glyphs than 16 bits can number keep their triangles", () => {
  const glyph = createcore(8, 1, true);
  const vertexCount = glyph.vertices.length / 3;
  // The fewest copies that have at least 65536 vertices together.
  const count = Math.ceil(65536 / vertexCount);
  const places = Array.from({ length: count }, (_, i) => [i, 0, 0]);
  const { array } = createcopies(glyph, places).index!;
  const highest = [...array].reduce((a, b) => Math.max(a, b));
  expect(highest).toBe(count * vertexCount - 1);
});
