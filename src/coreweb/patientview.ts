/**
 * Places images in 3D views so that left and right are correct. The viewers' cameras have their
 * frustum upside down, and so they show a mirror image. Slices make up for this by being seen from
 * the other side. A 3D view can be turned to any side; there the scene itself is mirrored, unless
 * the image's voxel axes are left-handed already.
 */
import { Vector3, type OrthographicCamera, type Scene } from "three";
import type { Plane, Vec3 } from "../core/types.js";
import type { QivWebImage } from "../dataobjects/qivweb_image.js";

function isRightHanded(image: QivWebImage): boolean {
  const { invaxis, invflip } = image.getOrientation();
  const isInTurn = (invaxis[1] - invaxis[0] + 3) % 3 === 1;
  const isMirrored = (invflip[0] + invflip[1] + invflip[2]) % 2 === 1;
  return isInTurn !== isMirrored;
}

/** The distance between the first and the last voxel along the first axis, in millimetres. */
function widthOf(image: QivWebImage): number {
  return (image.getDimensions()[0] - 1) * image.getSpacing()[0];
}

/**
 * Mirrors the scene of a 3D view if the image needs it. What is added to the scene still stands at
 * the image's own places.
 */
export function setSides(scene: Scene, image: QivWebImage): void {
  if (!isRightHanded(image)) return;
  scene.scale.x = -1;
  scene.position.x = widthOf(image);
}

/** The direction in the scene that leads along an axis of the patient, or against it. */
export function directionInScene(image: QivWebImage, worldAxis: number, isAlong: boolean): Vector3 {
  const { axis, flip } = image.getOrientation();
  const direction = new Vector3();
  direction.setComponent(axis[worldAxis], isAlong === (flip[worldAxis] === 0) ? 1 : -1);
  return direction;
}

/**
 * Aims the camera of a 3D view at one of an image's three slices, and gives the point that it looks at.
 * It sees planes 0, 1 and 2 of the patient from the left, from behind and from above, or with
 * `fromback` from the other side.
 */
export function aimAtPatient(
  camera: OrthographicCamera,
  image: QivWebImage,
  slices: readonly { getscenecenter(): Vec3 }[],
  plane: Plane,
  fromback: boolean,
): Vector3 {
  const across = image.getOrientation().axis[plane];
  const towardsCamera = directionInScene(image, plane, (plane === 2) !== fromback);
  const size = image.getImageSize();
  const outside = Math.max(...size);
  const target = new Vector3(...slices[across].getscenecenter());
  const isBeyondLast = towardsCamera.getComponent(across) > 0;
  const position = target
    .clone()
    .setComponent(across, isBeyondLast ? size[across] + outside : -outside);

  // `up` points down the screen: to the feet, or in views from above and below to the back.
  const down = directionInScene(image, plane === 2 ? 1 : 2, false);
  if (isRightHanded(image)) {
    const width = widthOf(image);
    for (const point of [position, target]) point.x = width - point.x;
    down.x = -down.x;
  }
  camera.position.copy(position);
  camera.up.copy(down);
  camera.lookAt(target);
  return target;
}
