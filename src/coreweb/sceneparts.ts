import { Mesh, MeshBasicMaterial, ShaderMaterial, Color, type Material } from "three";
import type { Vec3 } from "../core/types.js";
import type { QuadPoints } from "../legacy/qiv_imageslicer.js";
import { qiv3dimageslicegeometry } from "./qiv_3dimageslicegeometry.js";
import "./scenerenderer.js";

/** Lines in front of all pictures of their view, however closely the camera is clipped. */
export function createDecoration(points: QuadPoints, color: number): Mesh {
  const material = new ShaderMaterial({
    uniforms: { diffuse: { value: new Color(color) }, opacity: { value: 1 } },
    vertexShader: `
      void main() {
        gl_Position = projectionMatrix * modelViewMatrix * vec4(position, 1.0);
        gl_Position.z = -0.85 + 0.001 * gl_Position.z;
      }`,
    fragmentShader: `
      uniform vec3 diffuse;
      uniform float opacity;
      void main() {
        gl_FragColor = vec4(diffuse, opacity);
      }`,
    wireframe: true,
  });
  const lines = new Mesh(new qiv3dimageslicegeometry(...points, true), material);
  lines.frustumCulled = false;
  return lines;
}

export function createOutline(points: QuadPoints, color: number): Mesh {
  const material = new MeshBasicMaterial({ color, wireframe: true });
  return new Mesh(new qiv3dimageslicegeometry(...points, true), material);
}

interface FramedSlice {
  getplanepoints(): QuadPoints;
  getimagesize(): Vec3;
}

/**
 * The wire frame around an image, from its slices in planes 0, 1 and 2: a dark face through the
 * first voxels and an orange one behind the last, for each axis in turn.
 */
export function createImageFrame(slices: readonly FramedSlice[]): Mesh[] {
  const size = slices[0].getimagesize();
  return slices.flatMap((slice, axis) => {
    const [near, far] = [0x444444, 0xff8800].map((color) =>
      createOutline(slice.getplanepoints(), color),
    );
    far.position.setComponent(axis, size[axis]);
    return [near, far];
  });
}

/** Frees what meshes hold of the graphics processor. */
export function disposeMeshes(meshes: readonly Mesh[]): void {
  for (const { geometry, material } of meshes) {
    geometry.dispose();
    (material as Material).dispose();
  }
}
