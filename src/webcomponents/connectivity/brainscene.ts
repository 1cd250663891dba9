import {
  BufferAttribute,
  BufferGeometry,
  Color,
  Group,
  Line,
  LineBasicMaterial,
  LineSegments,
  Mesh,
  ShaderMaterial,
  SphereGeometry,
  Vector3,
  type Material,
  type Object3D,
  type Scene,
} from "three";
import type { Vec3 } from "../../core/types.js";
import { createcopies, createpregeometry } from "../../coreweb/qiv_3dcrosshairgeometry.js";
// This import also turns off three's colour management, so that the colours below appear as
// written.
import { keepWide } from "../../coreweb/scenerenderer.js";
import type {
  ConnectionGeometry,
  LineGeometry,
} from "../../algorithms/connectivity/qiv_connmatrix.js";
import { qiv_mni2tal } from "../../algorithms/connectivity/qiv_mni2tal.js";

/** Millimetres by which each half of the brain is moved aside, to leave a gap between them. */
export const lobeoffset = 10;

/** The lines through the chosen point begin this far outside the brain, in millimetres. */
const axisoffset: Vec3 = [0, 5, 20];

/** The width of the template along x, in millimetres. */
const width = 180;

const converter = qiv_mni2tal();

export type BrainSide = "left" | "right";

const greys = { left: 0.8, right: 0.9 };

/**
 * Begins a vertex shader for surfaces that are lit from the front. It gives the normal, whose sign
 * doesn't matter: the mirrored scene turns triangles round.
 */
const litFromFront = `
  varying vec3 viewNormal;
  void main() {
    viewNormal = normalize(normalMatrix * normal);
    gl_Position = projectionMatrix * modelViewMatrix * vec4(position, 1.0);`;

function createSurfaceMaterial(grey: number): Material {
  return new ShaderMaterial({
    uniforms: { grey: { value: grey } },
    // The surface lies behind everything else, or it would hide the connections inside.
    vertexShader: `${litFromFront}
      gl_Position.z = 0.99 + 0.01 * gl_Position.z;
    }`,
    fragmentShader: `
      uniform float grey;
      varying vec3 viewNormal;
      void main() {
        gl_FragColor = vec4(vec3(grey * (0.3 + 0.7 * abs(normalize(viewNormal).z))), 1.0);
      }`,
  });
}

function createSphereMaterial(color: string, isRight: boolean): Material {
  // Spheres on the left are darker, to tell the halves of the brain apart.
  const brightness = isRight ? 1 : 255 / 500;
  return new ShaderMaterial({
    uniforms: { color: { value: new Color(color).multiplyScalar(brightness) } },
    transparent: true,
    vertexShader: `${litFromFront} }`,
    fragmentShader: `
      uniform vec3 color;
      varying vec3 viewNormal;
      void main() {
        gl_FragColor = vec4(color * abs(normalize(viewNormal).z), 0.5);
      }`,
  });
}

function createLines({ vertices, indices }: LineGeometry, color: string): LineSegments {
  const geometry = new BufferGeometry();
  geometry.setAttribute("position", new BufferAttribute(vertices, 3));
  geometry.setIndex(new BufferAttribute(indices, 1));
  return keepWide(new LineSegments(geometry, new LineBasicMaterial({ color, linecap: "square" })));
}

function dispose(object: Object3D): void {
  const { geometry, material } = object as Mesh<BufferGeometry, Material>;
  geometry.dispose();
  material.dispose();
}

export interface BrainSurface {
  /** x, y and z of each corner, in template millimetres. */
  points: number[];
  /** The indices of three corners for each triangle. */
  triangles: number[];
}

function isNumbers(value: unknown): value is number[] {
  return Array.isArray(value) && value.length % 3 === 0 && value.every(Number.isFinite);
}

export function readBrainSurface(text: string): BrainSurface {
  const { points, triangles } = (JSON.parse(text) ?? {}) as Record<string, unknown>;
  const isValid =
    isNumbers(points) &&
    isNumbers(triangles) &&
    triangles.every((corner) => corner >= 0 && corner < points.length / 3);
  if (!isValid) throw new Error("This is no surface.");
  return { points, triangles };
}

export interface ConnectionStyle {
  poscolor: string;
  negcolor: string;
  /** The radius of the smallest spheres, in millimetres. */
  radius: number;
}

/**
 * Shows the brain and its connections in the 3D view of a viewer. Here x starts at the patient's
 * right, as it does for the connections, while in the viewer's scene it starts at the left.
 */
export class BrainScene {
  private readonly content = new Group();
  private readonly surfaces: Partial<Record<BrainSide, Mesh>> = {};
  private connections: Object3D[] = [];
  private axes: Line[] = [];

  constructor(readonly scene: Scene) {
    this.content.scale.x = -1;
    this.content.position.x = width;
    scene.add(this.content);
  }

  setSurface(brainSide: BrainSide, { points, triangles }: BrainSurface): void {
    const aside = brainSide === "right" ? -lobeoffset : lobeoffset;
    const vertices = Float32Array.from(points, (value, i) =>
      i % 3 === 0 ? width - value + aside : value,
    );
    const geometry = new BufferGeometry();
    geometry.setAttribute("position", new BufferAttribute(vertices, 3));
    geometry.setIndex(triangles);
    geometry.computeVertexNormals();
    this.remove(this.surfaces[brainSide]);
    const mesh = new Mesh(geometry, createSurfaceMaterial(greys[brainSide]));
    this.surfaces[brainSide] = mesh;
    this.content.add(mesh);
    if (this.axes.length === 0) this.createAxes();
  }

  private createAxes(): void {
    const start = new Vector3(width + lobeoffset, -axisoffset[1], -axisoffset[2]);
    this.axes = [-lobeoffset, 221, 170].map((end, axis) => {
      const points = [start, start.clone().setComponent(axis, end)];
      const geometry = new BufferGeometry().setFromPoints(points);
      const line = keepWide(new Line(geometry, new LineBasicMaterial({ color: 0xff8800 })));
      line.visible = false;
      return line;
    });
    this.content.add(...this.axes);
  }

  /** Shows three lines that cross at a point of MNI space. */
  showPoint(mni: readonly number[]): void {
    const [x, y, z] = converter.getMMCoordinates(mni);
    const shifts: Vec3 = [
      mni[0] < 0 ? -x : -x - 2 * lobeoffset,
      y + axisoffset[1],
      z + axisoffset[2],
    ];
    this.axes.forEach((line, axis) => {
      line.position.set(...shifts).setComponent(axis, 0);
      line.visible = true;
    });
  }

  hidePoint(): void {
    for (const line of this.axes) line.visible = false;
  }

  addConnections(geometry: ConnectionGeometry, style: ConnectionStyle): void {
    const { positive, negative, spheres } = geometry;
    const objects: Object3D[] = [];
    if (positive) objects.push(createLines(positive, style.poscolor));
    if (negative) objects.push(createLines(negative, style.negcolor));
    const sphere = createpregeometry([new SphereGeometry(style.radius, 16, 16)]);
    for (const { ispositive, isRight, positions, scales } of spheres) {
      if (positions.length === 0) continue;
      const copies = createcopies(sphere, positions, scales);
      copies.computeVertexNormals();
      const color = ispositive ? style.poscolor : style.negcolor;
      objects.push(new Mesh(copies, createSphereMaterial(color, isRight)));
    }
    this.connections.push(...objects);
    this.content.add(...objects);
  }

  clearConnections(): void {
    this.connections.forEach((object) => this.remove(object));
    this.connections = [];
  }

  private remove(object: Object3D | undefined): void {
    if (!object) return;
    this.content.remove(object);
    dispose(object);
  }

  /** Removes and frees everything. */
  cleanup(): void {
    this.clearConnections();
    for (const object of [...Object.values(this.surfaces), ...this.axes]) this.remove(object);
    this.scene.remove(this.content);
  }
}
