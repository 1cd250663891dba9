import { Mesh, MeshBasicMaterial, type BufferGeometry } from "three";
import type { Vec3 } from "../../core/types.js";
import { createcopies, createcore } from "../../coreweb/qiv_3dcrosshairgeometry.js";
import type { Qiv_SubViewer } from "../../coreweb/qiv_3dorthogonalslice.js";
import { keepWide } from "../../coreweb/scenerenderer.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";

/** The shape of a mark: a cross of three bars with a ball in its middle. Sizes are in millimetres. */
interface Glyph {
  length: number;
  thickness: number;
  radius: number;
}

/** Builds the shapes of marks at several places. */
function createGlyphs(
  { length, thickness, radius }: Glyph,
  places: readonly Vec3[],
): BufferGeometry {
  return createcopies(createcore(length, thickness, true, radius), places);
}

/**
 * Marks places in all views of a viewer, however these are turned and zoomed. Places are in millimetres
 * from the first voxel, as a `MouseObserver` gets them. Slices show the marks that lie in them, as
 * wire frames. Call the viewer's `requestDraw` after each change.
 */
export class ViewMarkers {
  private meshes: Mesh<BufferGeometry, MeshBasicMaterial>[] = [];
  /** Transparent, because slices are. Opaque marks would be drawn before the slices, and be covered. */
  private readonly sliceMaterial = new MeshBasicMaterial({
    wireframe: true,
    depthTest: false,
    transparent: true,
  });
  private readonly solidMaterial = new MeshBasicMaterial();

  /** Replaces all marks by new ones at these points. Size 1 means 2 % of the image's width. */
  showPoints(
    views: readonly (Qiv_SubViewer | null)[],
    image: QivWebImage,
    points: readonly Vec3[],
    size: number,
  ): void {
    const [width] = image.getImageSize();
    const [spacing] = image.getSpacing();
    const bars = { length: 0.02 * size * width, thickness: 0.5 * spacing };
    const [small, large] = [0.5 * spacing, 0.5 * bars.length].map((radius) =>
      createGlyphs({ ...bars, radius }, points),
    );
    this.addMeshes(views, points.length > 0 ? [small, large] : null);
  }

  /** Replaces all marks by a single large one, which `moveTo` moves. */
  showCursor(views: readonly (Qiv_SubViewer | null)[], image: QivWebImage): void {
    const length = 0.1 * image.getImageSize()[0];
    const thickness = 0.8 * image.getSpacing()[0];
    const glyph = createGlyphs({ length, thickness, radius: 0.2 * length }, [[0, 0, 0]]);
    this.addMeshes(views, [glyph, glyph]);
  }

  private addMeshes(
    views: readonly (Qiv_SubViewer | null)[],
    geometries: [slices: BufferGeometry, volume: BufferGeometry] | null,
  ): void {
    for (const mesh of this.meshes) {
      mesh.removeFromParent();
      mesh.geometry.dispose();
    }
    this.meshes = [];
    if (!geometries) return;
    views.forEach((view, i) => {
      if (!view) return;
      const isVolume = i === views.length - 1;
      const mesh = new Mesh(
        geometries[isVolume ? 1 : 0],
        isVolume ? this.solidMaterial : this.sliceMaterial,
      );
      mesh.renderOrder = isVolume ? 0 : 1;
      view.scene.add(isVolume ? mesh : keepWide(mesh));
      this.meshes.push(mesh);
    });
  }

  moveTo(place: Vec3): void {
    for (const mesh of this.meshes) mesh.position.set(...place);
  }

  show(isVisible: boolean): void {
    for (const mesh of this.meshes) mesh.visible = isVisible;
  }

  /** Sets the colour of all marks, given as "#" and six hexadecimal digits. */
  setColor(color: string): void {
    for (const material of [this.sliceMaterial, this.solidMaterial]) material.color.set(color);
  }
}
