import {
  CanvasTexture,
  Color,
  DoubleSide,
  Mesh,
  PlaneGeometry,
  ShaderMaterial,
  Vector4,
} from "three";
import type { Vec3 } from "../core/types.js";
import { placeInScanner } from "../dataobjects/imageorientation.js";
import type { QivWebImage } from "../dataobjects/qivweb_image.js";
import { directionInScene } from "./patientview.js";

/**
 * The letters of the patient's directions: for each axis the one along it, then the one against it.
 */
const letters = [
  ["R", "L"],
  ["A", "P"],
  ["S", "I"],
];

/** The letters around slices have the same colour. */
const letterColor = 0xcc6600;

/** Pixels along each side of a letter's picture, enough for the largest snapshots. */
const letterSize = 256;

function drawLetter(letter: string): CanvasTexture {
  const canvas = Object.assign(document.createElement("canvas"), {
    width: letterSize,
    height: letterSize,
  });
  const context = canvas.getContext("2d")!;
  context.scale(letterSize / 64, letterSize / 64);
  context.font = "bold 52px Arial";
  context.textAlign = "center";
  context.textBaseline = "middle";
  context.lineWidth = 8;
  context.lineJoin = "round";
  context.strokeText(letter, 32, 35, 64);
  context.fillStyle = "#ffffff";
  context.fillText(letter, 32, 35, 64);
  return new CanvasTexture(canvas);
}

/**
 * Makes a letter that stands upright and keeps its size on the page, however much the image is
 * magnified. In a snapshot, which is drawn more finely, it grows with the picture. A letter fades
 * when it would stand in front of the image or behind it. One that would lie beyond the view stands
 * at the edge of the view instead, with a dark rim.
 */
function createLetter(letter: string, direction: Vec3): Mesh {
  const viewport = new Vector4();
  /** Drawn pixels for each pixel of the page. */
  const fineness = { value: 1 };
  const material = new ShaderMaterial({
    uniforms: {
      letter: { value: drawLetter(letter) },
      diffuse: { value: new Color(letterColor) },
      direction: { value: direction },
      viewport: { value: viewport },
      fineness,
    },
    transparent: true,
    depthWrite: false,
    // For mirrored scenes the renderer draws the back of triangles, but letters are never mirrored.
    side: DoubleSide,
    vertexShader: `
      uniform vec3 direction;
      uniform vec4 viewport;
      uniform float fineness;
      varying vec2 place;
      varying float opacity;
      varying float rim;
      void main() {
        place = uv;
        vec3 seen = normalize((modelViewMatrix * vec4(direction, 0.0)).xyz);
        opacity = 1.0 - smoothstep(0.8, 0.95, abs(seen.z));
        float room = 0.06 * min(viewport.z, viewport.w);
        float pixels = clamp(room, 14.0 * fineness, 28.0 * fineness);
        gl_Position = projectionMatrix * modelViewMatrix * vec4(0.0, 0.0, 0.0, 1.0);
        vec2 edge = 1.0 - 1.2 * pixels / viewport.zw;
        rim = any(greaterThan(abs(gl_Position.xy), edge)) ? 1.0 : 0.0;
        if (rim > 0.0) {
          vec2 way = (projectionMatrix * vec4(seen, 0.0)).xy;
          vec2 share = abs(way) / edge;
          gl_Position.xyz = vec3(way / max(max(share.x, share.y), 1e-6), -1.0);
        }
        gl_Position.xy += 2.0 * pixels * position.xy / viewport.zw;
      }`,
    fragmentShader: `
      uniform sampler2D letter;
      uniform vec3 diffuse;
      varying vec2 place;
      varying float opacity;
      varying float rim;
      void main() {
        vec4 ink = texture2D(letter, place);
        float alpha = opacity * ink.a * max(ink.r, rim);
        if (alpha < 0.01) discard;
        gl_FragColor = vec4(diffuse * ink.r, alpha);
      }`,
  });
  const mesh = new Mesh(new PlaneGeometry(1, 1), material);
  mesh.onBeforeRender = (renderer) => {
    renderer.getCurrentViewport(viewport);
    fineness.value = renderer.getPixelRatio();
  };
  mesh.frustumCulled = false;
  return mesh;
}

/**
 * Makes letters for the six sides of an image, to be added to the scene of its 3D view. Where the
 * header doesn't tell left from right, a question mark follows L and R.
 */
export function createDirectionLetters(image: QivWebImage): Mesh[] {
  const size = image.getImageSize();
  const spacing = image.getSpacing();
  const margin = 0.05 * Math.max(...size);
  const mark = placeInScanner(image.internal) ? "" : "?";
  return letters.flatMap((pair, worldAxis) =>
    pair.map((letter, end) => {
      const direction = directionInScene(image, worldAxis, end === 0).toArray();
      const mesh = createLetter(worldAxis === 0 ? letter + mark : letter, direction);
      const place = direction.map(
        (step, axis) => 0.5 * (size[axis] - spacing[axis]) + step * (0.5 * size[axis] + margin),
      );
      mesh.position.fromArray(place);
      return mesh;
    }),
  );
}
