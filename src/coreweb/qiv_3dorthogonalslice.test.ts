/*
 * Checks where slices stand in a scene, what they show and how a camera is aimed at them, without
 * a graphics processor. Each test builds small images, takes the meshes from a scene of its own
 * and compares positions, visibility or pixels with numbers that follow from dimensions and
 * spacing. Pictures are coloured only on drawing, so a test that looks at pixels has to call
 * `prepare` first. Steps within a test build on the state that earlier steps left behind.
 */
import type { Mesh } from "three";
import { LinearFilter, NearestFilter, OrthographicCamera, Scene } from "three";
import { expect, test } from "vitest";
import * as util from "../core/qiv_util.js";
import { QivWebImage } from "../dataobjects/qivweb_image.js";
import { mapVoxels } from "../dataobjects/voxelmapping.js";
import { create3cardslice } from "./cardslice.js";
import { create2dslice, createOverlaySlice } from "./qiv_3dorthogonalslice.js";

function makeImage(dimensions: number[], spacing = [1, 1, 1]): QivWebImage {
  const image = new QivWebImage();
  // Two frames let a test show frame 1 as well as frame 0; `voxels` holds both.
  image.createImage({ type: "uchar", dimensions, spacing, numframes: 2 });
  return image;
}

/** The meshes that an object adds to a scene, in their order. */
function contentOf(shown: { addtoscene(scene: Scene): void }): Mesh[] {
  const scene = new Scene();
  shown.addtoscene(scene);
  return scene.children as Mesh[];
}

/**
 * Prepares a mesh for drawing, on a graphics processor with this limit for the size of pictures.
 */
function prepare(mesh: Mesh, maxTextureSize = 4096): void {
  // Three.js passes the renderer to this hook before it draws a mesh. A picture's hook reads only
  // `capabilities.maxTextureSize` from it, so a bare object will do.
  Reflect.apply(mesh.onBeforeRender, mesh, [{ capabilities: { maxTextureSize } }]);
}

const placesOf = (meshes: Mesh[]) => meshes.map((mesh) => mesh.position.toArray());

test("a slice starts in the middle and takes its outline and cross-hairs along", () => {
  const slice = create2dslice(makeImage([20, 40, 60], [1, 2, 3]), 1, 2);
  const meshes = contentOf(slice);
  expect([slice.getplane(), slice.getsliceno()]).toEqual([1, 20]);
  expect(slice.setsliceno(21, 1)).toBe(21);
  slice.drawcrosshairs([10, 20, 30]);
  // Picture and outline move to 21 · 2 = 42. The voxel lies at 10, 40, 90, and each cross-hair has
  // 0 along the axis it runs on.
  expect(placesOf(meshes)).toEqual([
    [0, 42, 0],
    [0, 42, 0],
    [0, 40, 90],
    [10, 40, 0],
  ]);

  slice.showdecorations(true);
  expect(meshes.map((mesh) => mesh.visible)).toEqual([true, true, true, true]);
  // The last slice is 39. Beyond it the picture mesh stays visible, but decorations stay hidden
  // even when asked for.
  slice.setsliceno(40, 1);
  slice.showdecorations(true);
  expect(meshes.map((mesh) => mesh.visible)).toEqual([true, false, false, false]);
});

test("a picture is coloured when it is drawn, once for each change", () => {
  const image = makeImage([2, 2, 2]);
  image.voxels.fill(3);
  const slice = create2dslice(image, 2);
  const [picture] = contentOf(slice);
  const texture = slice.gettexture();
  const draw = () => {
    // Setting `needsUpdate` raises the version, which tells a new painting from a mere redraw.
    const before = texture.version;
    prepare(picture);
    const pixels = (texture.image as { data: Uint8ClampedArray }).data;
    return { isNew: texture.version > before, color: [...pixels.subarray(0, 3)] };
  };
  const [red, green] = [1, 2].map((hue) => util.mapstepcolormapfactory(0, 3, 255, hue));
  slice.setsliceno(0, 1, green);
  slice.setsliceno(1, 1, red);
  expect(draw()).toEqual({ isNew: true, color: [255, 0, 0] });
  // Slice and frame are unchanged, so this call is ignored along with its new colours.
  // `setnexttimeforce` repaints nothing by itself; it makes the next `setsliceno` count.
  slice.setsliceno(1, 1, green);
  slice.setnexttimeforce();
  expect(draw()).toEqual({ isNew: false, color: [255, 0, 0] });
  slice.setsliceno(1, 1, green);
  expect(draw()).toEqual({ isNew: true, color: [0, 255, 0] });

  // Painting tools write into the first frame and then show the same slice again.
  slice.setsliceno(1, 0, red);
  // Uses up the pending repaint, so that the next one can only come from the second `setsliceno`.
  draw();
  image.voxels.fill(0);
  slice.setsliceno(1, 0, red);
  expect(draw()).toEqual({ isNew: true, color: [0, 0, 0] });
});

test("of a picture too large for the graphics processor some columns and rows are seen", () => {
  const image = makeImage([9, 2, 1]);
  image.voxels.forEach((_, i, voxels) => (voxels[i] = i));
  const slice = create2dslice(image, 2);
  slice.setsliceno(0, 0, util.mapstepcolormapfactory(0, 255));
  prepare(contentOf(slice)[0], 3);
  const { data, width, height } = slice.gettexture().image as ImageData;
  // Nine columns shrink to three, taken from the middle of each third: 1, 4 and 7. Both rows fit,
  // and the second starts at voxel 9, which gives 10, 13 and 16.
  expect({ width, height, red: [...data].filter((_, i) => i % 4 === 0) }).toEqual({
    width: 3,
    height: 2,
    red: [1, 4, 7, 10, 13, 16],
  });
});

test("an overlay lies just in front of its image's slice, however thick that is", () => {
  // 1.2 mm are kept in steps of a thousandth, and 62 · 1.2 / 1.2 comes out below 62.
  const images = [1.2, 30].map((thickness) => makeImage([10, 10, 80], [1, 1, thickness]));
  for (const image of images) {
    const [master, over] = [
      create2dslice(image, 2),
      createOverlaySlice(mapVoxels(image, makeImage([5, 5, 25])), 2),
    ];
    const [picture] = contentOf(over);
    const [, , thickness] = image.getSpacing();
    for (let slice = 0; slice < 80; slice++) {
      master.setsliceno(slice);
      // The master has to move first, since the overlay takes its place from it and adds the lift.
      over.setsliceinmm(master, slice * thickness);
      expect(over.getsliceno()).toBe(slice);
      const lift = picture.position.z - slice * thickness;
      expect(lift).toBeCloseTo(0.05 * thickness);
    }
  }
});

test("a camera is aimed at a slice from either side, and clipped around it", () => {
  const slice = create2dslice(makeImage([100, 120, 80], [1, 1, 1.5]), 2);
  const camera = new OrthographicCamera();
  slice.setsliceno(10);
  expect(slice.positioncamera(camera).toArray()).toEqual([49.5, 59.5, 15]);
  expect(camera.position.toArray()).toEqual([49.5, 59.5, 240]);
  // The camera is 240 - 15 = 225 from the slice. Without a thickness, a tenth of the spacing,
  // 0.15, is left on either side.
  slice.updatecameraclip(camera);
  expect([camera.near, camera.far].map((value) => value.toFixed(3))).toEqual([
    "224.850",
    "225.150",
  ]);
  // From the back the camera is mirrored through the centre: 2 · 15 - 240 = -210. The distance
  // remains 225, so a thickness of 2 gives 223 and 227.
  slice.positioncamera(camera, true);
  expect(camera.position.z).toBe(-210);
  slice.updatecameraclip(camera, 2);
  expect([camera.near, camera.far]).toEqual([223, 227]);
});

test("label maps start with sharp voxels and images with smooth ones", () => {
  const image = makeImage([4, 4, 4]);
  const [smooth, sharp] = [create2dslice(image), create2dslice(image, 0, 0, true)];
  expect([smooth, sharp].map((slice) => slice.gettexture().magFilter)).toEqual([
    LinearFilter,
    NearestFilter,
  ]);
  sharp.interpolate(true);
  expect(sharp.gettexture().magFilter).toBe(LinearFilter);
});

test("three cards stand where the slices are, in a frame around the image", () => {
  const image = makeImage([100, 120, 80], [2, 2, 2]);
  const slices = [0, 1, 2].map((plane) => create2dslice(image, plane));
  slices[2].setsliceno(40);
  const cards = create3cardslice(image, slices, true);
  const meshes = contentOf(cards);
  const planes = [
    [100, 0, 0],
    [0, 120, 0],
    [0, 0, 80],
  ];
  const frame = [
    [0, 0, 0],
    [200, 0, 0],
    [0, 0, 0],
    [0, 240, 0],
    [0, 0, 0],
    [0, 0, 160],
  ];
  // The meshes come as three pictures, their three decorations and six frame parts. The visibility
  // strings below rely on this order.
  expect(placesOf(meshes)).toEqual([...planes, ...planes, ...frame]);
  slices[0].setsliceno(7);
  cards.updatecoordinates(0);
  expect(meshes[0].position.x).toBe(14);

  cards.showimage(false);
  expect(meshes.map((mesh) => Number(mesh.visible)).join("")).toBe("000000111111");
  // Unlike those of a single slice, these decorations can be shown while the pictures are hidden.
  cards.showdecorations(true);
  expect(meshes.map((mesh) => Number(mesh.visible)).join("")).toBe("000111111111");

  const none = create3cardslice(image, slices, true, false, false);
  expect(contentOf(none)).toEqual([]);
  const camera = new OrthographicCamera();
  // Even with no meshes the cards can aim a camera. It looks at the centre of slice 60 in plane 1,
  // at 60 · 2 = 120, from beyond the image's far side at 240.
  expect(none.positioncamera(camera).toArray()).toEqual([99, 120, 79]);
  expect(camera.position.y).toBeGreaterThan(240);
});
