import {
  Color,
  CustomBlending,
  Mesh,
  MeshBasicMaterial,
  NoBlending,
  OneFactor,
  OneMinusSrcAlphaFactor,
  ShaderMaterial,
  Vector4,
  type Material,
  type Texture,
} from "three";
import type { Vec3 } from "../core/types.js";
import type { QuadPoints } from "../algorithms/slices/qiv_imageslicer.js";
import { qiv3dimageslicegeometry } from "./qiv_3dimageslicegeometry.js";
// This import also turns off three's colour management, so that the colours below appear as
// written.
import { keepWide } from "./scenerenderer.js";

/**
 * Makes a material that shows a picture without light. If it is blended, things behind the picture's
 * transparent pixels can be seen; set `color` to the opacity of the other pixels. Their edges then
 * fade out without a dark rim, which the black of the transparent pixels would add. Otherwise the
 * picture hides what stands behind it, and its transparent pixels show the page; divide `opacity` by
 * that of the other pixels.
 */
export function createPictureMaterial(map: Texture, isBlended: boolean): MeshBasicMaterial {
  const material = new MeshBasicMaterial({ map, blending: NoBlending });
  material.onBeforeCompile = (shader) => {
    shader.fragmentShader = shader.fragmentShader.replace(
      "#include <map_fragment>",
      // Down to half its size the picture itself is drawn, with all voxels; below that, a smaller
      // copy.
      "diffuseColor *= texture2D(map, vMapUv, -0.5);",
    );
  };
  if (!isBlended) return material;
  return Object.assign(material, {
    transparent: true,
    blending: CustomBlending,
    blendSrc: OneFactor,
    blendDst: OneMinusSrcAlphaFactor,
    // An overlay's card lies in the same plane as the image's, and crosses other cards.
    depthWrite: false,
    polygonOffset: true,
    polygonOffsetFactor: -1,
    polygonOffsetUnits: -4,
  });
}

/**
 * Draws horizontal and vertical lines in front of all pictures, however closely the camera is
 * clipped.
 */
export function createDecoration(points: QuadPoints, color: number): Mesh {
  const viewport = new Vector4();
  const material = new ShaderMaterial({
    uniforms: {
      diffuse: { value: new Color(color) },
      opacity: { value: 1 },
      viewport: { value: viewport },
    },
    vertexShader: `
      uniform vec4 viewport;
      void main() {
        gl_Position = projectionMatrix * modelViewMatrix * vec4(position, 1.0);
        // Lines lie in the middle of pixels: between two rows they would be faint.
        vec2 pixels = 0.5 * viewport.zw;
        gl_Position.xy = (floor((gl_Position.xy + 1.0) * pixels) + 0.5) / pixels - 1.0;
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
  lines.onBeforeRender = (renderer) => renderer.getCurrentViewport(viewport);
  lines.frustumCulled = false;
  return keepWide(lines);
}

export function createOutline(points: QuadPoints, color: number): Mesh {
  const material = new MeshBasicMaterial({ color, wireframe: true });
  return keepWide(new Mesh(new qiv3dimageslicegeometry(...points, true), material));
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

/** Frees the memory of the graphics processor that these meshes use. */
export function disposeMeshes(meshes: readonly Mesh[]): void {
  for (const { geometry, material } of meshes) {
    geometry.dispose();
    (material as Material).dispose();
  }
}
