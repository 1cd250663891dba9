/*
 * Keeps one cursor, `internal.slicecoord`, and brings the slices, 3D view, overlay, labels and
 * controls into line with it. `showImage` fills `scenes.imageObjects` and either reuses the views
 * or creates new ones, whose mouse callbacks lead to `updatescene`. Moves by mouse, by
 * `setcoordinates` and by a linked viewer meet in `moveCursor`, which applies the lock, limits the
 * frame and passes the voxel to `showCursor`. An overlay needs the image's objects first, because
 * they decide the kind of its 3D element and place its slices. The layout takes a separate path
 * through `setrendermodeinternal`, which does nothing until there are views.
 */
import { Mesh, MeshBasicMaterial } from "three";
import * as util from "../../core/qiv_util.js";
import type { Plane } from "../../core/types.js";
import { create3cardslice } from "../../coreweb/cardslice.js";
import type { OverlayMode } from "../../coreweb/colormappayload.js";
import { createDirectionLetters } from "../../coreweb/directionletters.js";
import { setSides } from "../../coreweb/patientview.js";
import { createcrosshair } from "../../coreweb/qiv_3dcrosshairgeometry.js";
import {
  create2dslice,
  createOverlaySlice,
  type Qiv2DImageSlice,
  type Qiv_SubViewer,
} from "../../coreweb/qiv_3dorthogonalslice.js";
import { Qiv3DVolume, qiv_3dvolume } from "../../coreweb/qiv_3dvolume.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { disposeMeshes } from "../../coreweb/sceneparts.js";
import type { Viewer3DElement } from "../../coreweb/viewer3delement.js";
import type { SurfaceSize } from "../../coreweb/viewgeometry.js";
import { carryVoxel, gridOf, isGuess, type VoxelGrid } from "../../dataobjects/voxelgrid.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { mapVoxelOnVoxel, mapVoxels, type VoxelMapping } from "../../dataobjects/voxelmapping.js";
import type { DragListeners, DragMode } from "../page/draggableline.js";
import { followCursor, followPlane } from "../viewer/linkedcursor.js";
import { BaseViewerElement, type ViewerMode } from "../viewer/qivweb_baseviewerelement.js";
import { hasRoomForRegions } from "../viewer/regionplaces.js";
import { foldedDimensions } from "../viewer/shownimages.js";
import type { CursorViewer } from "../viewer/viewer.js";
import type { CursorInMm, CursorPlane, CursorState } from "../viewer/viewerobservers.js";
import type { ViewerScenes } from "../viewer/viewerscenes.js";
import { nearestVoxel, type Cursor } from "./cursorreadout.js";
import {
  limitDisplayMode,
  makeSquare,
  modeNumber,
  startModes,
  viewportsOf,
  type PlacedViewport,
  type ViewportRow,
} from "./displaymodes.js";
import { buildCoreControls, mergeControls } from "./orthogonalcontrols.js";
import {
  OrthogonalFields,
  present,
  type OrthogonalControls,
  type ShownObjects,
} from "./orthogonalfields.js";
import { ViewHandles } from "./viewhandles.js";
import { ViewTexts } from "./viewtexts.js";

/**
 * Lets `document.createElement` and `querySelector` give this class for the tag name.
 */
declare global {
  interface HTMLElementTagNameMap {
    "qivweb-orthogonalviewer": OrthogonalViewerElement;
  }
}

/** How much of the scene the cameras see, in millimetres. */
interface ViewScale {
  /** Half the visible width. */
  width: number;
  /** Half the distance that the cameras can see. */
  depth: number;
}

/**
 * Slices are made in this order, so the number of a plane is also its index in `imageObjects`,
 * `overlayObjects` and `views`. The 3D view follows at index 3.
 */
const planes = [0, 1, 2] as const;

/** The most pixels along a side of an overlay's slices. More would slow the cursor down. */
const overlayDetail = 400;

/** Milliseconds until the core controls show a change. */
const controlsDelay = 100;

/**
 * Shows an image, and perhaps an overlay, in three slices through the cursor and in a 3D view. Places
 * are voxel indices, or millimetres from the centre of the first voxel along the voxel axes.
 * @attr qiv-volumerendering any value shows a volume in the 3D view, if the layout allows it
 */
export class OrthogonalViewerElement extends BaseViewerElement implements CursorViewer {
  override readonly internal = new OrthogonalFields(this.shown);
  declare readonly scenes: ViewerScenes<Qiv2DImageSlice | Viewer3DElement>;
  private readonly texts = new ViewTexts(this);
  private readonly handles = new ViewHandles(this);
  /**
   * While a tool has set this, `setobjectmap` hands its arguments to it, and an overlay is mapped
   * voxel on voxel.
   */
  setObjectMapFunction: CursorViewer["setObjectMapFunction"] = null;
  /** Whether the 3D view shows a volume. Otherwise it shows the three slices. */
  volumeRendering = false;
  /**
   * Defined while a refresh of the core controls is pending.
   */
  private controlsTimer: ReturnType<typeof setTimeout> | undefined;

  connectedCallback(): void {
    this.connectedCallbackBase();
    this.volumeRendering = Boolean(this.getAttribute("qiv-volumerendering"));
    // The layout controller is asked after everything has loaded, and only if a volume was wanted.
    // The answer can turn the setting off but not on.
    webutil.runAfterAllLoaded(() => {
      this.volumeRendering &&= this.internal.layoutcontroller!.usesWEBGL2();
    });
  }

  override disconnectedCallback(): void {
    super.disconnectedCallback();
    this.handles.hide();
  }

  // Image and overlay

  /** A series never fits the present views, as it always starts at its first frame. */
  protected override fitsViews(image: QivWebImage): boolean {
    return foldedDimensions(image)[3] <= 1 && super.fitsViews(image);
  }

  /**
   * If a tool owns the overlay and the voxels of the new image lie elsewhere, the overlay doesn't stay:
   * the tool brings its regions to the new image itself.
   */
  protected override keepsOverlay(image: QivWebImage): boolean {
    // Without a tool, an image that fits the views is enough. With one, the mapping must also be
    // voxel on voxel.
    if (!this.fitsViews(image)) return false;
    return !this.setObjectMapFunction || mapVoxels(this.shown.image!, image).isVoxelOnVoxel();
  }

  override getImagesReplacedBy(image: QivWebImage | null): (QivWebImage | null)[] {
    const { image: before, overlay } = this.shown;
    // If the tool's regions can go along to the new image and have room there, only the old image
    // is listed as replaced. In all other cases the base class decides.
    const goesAlong = this.setObjectMapFunction && image && overlay && this.fitsViews(image);
    const isKept = goesAlong && hasRoomForRegions(overlay, mapVoxels(before!, image));
    return isKept ? [before] : super.getImagesReplacedBy(image);
  }

  protected override getOverlayOpacity(): number {
    return this.internal.simplemode ? 0.4 : 0.8;
  }

  /**
   * The place in this image that the other viewer's cursor shows. Null if there is no other viewer, or
   * if this image doesn't reach that place.
   */
  private findPartnersPlace(image: QivWebImage): Cursor | null {
    const { partner } = this.links;
    const [other, cursor] = [partner?.getimage(), partner?.getViewerCrossHairs()];
    // `voxelAt` gives null for a place outside this image, and that null is passed on.
    const voxel = other && cursor ? mapVoxels(other, image).voxelAt(cursor) : null;
    // The other viewer may have more frames: its frame 12 becomes 9 in a viewer with 10 frames.
    return voxel && [...voxel, Math.min(cursor![3], this.shown.frames - 1)];
  }

  /** Whether the other viewer's cursor is at a place outside this image. */
  isPartnerOutside(): boolean {
    const { image } = this.shown;
    // `findPartnersPlace` also gives null if there is no other image, so that case is ruled out
    // first.
    const isPointing = image && this.links.partner?.getimage();
    return Boolean(isPointing) && this.findPartnersPlace(image!) === null;
  }

  private findStart(image: QivWebImage): Cursor {
    // The middle voxel: 5 slices give index 2, and a single slice gives 0.
    const [i, j, k] = this.shown.dimensions.map((count) => Math.floor(count / 2));
    return this.findPartnersPlace(image) ?? [i, j, k, 0];
  }

  private startOver(image: QivWebImage): void {
    const { internal, shown } = this;
    const { dimensions } = shown;
    internal.slicecoord = this.findStart(image);
    // Set directly and before the views are created, because `createsliceview` and `create3dview`
    // read the mode for their viewports.
    internal.rendermode = internal.simplemode ? startModes.simple : startModes.usual;
    // The search runs backwards from index 2, so a frame count of 1 at index 3 isn't taken for a
    // flat axis. Dimensions of [256, 256, 1, 1] give 2, and an image without a flat axis gives -1.
    const flatAxis = dimensions.lastIndexOf(1, 2);
    if (flatAxis >= 0) {
      internal.rendermode = startModes.singleSlice[image.getOrientation().invaxis[flatAxis]];
    }
  }

  /** Keeps the cursor at its place in the head, if the new image shows that place. */
  private followHead(before: QivWebImage, image: QivWebImage): void {
    const { internal } = this;
    // The cursor is still a voxel of the old image here. The frame is kept as it is, since
    // `getImageFrame` limits it wherever the image is drawn.
    const voxel = mapVoxels(before, image).voxelAt(internal.slicecoord);
    internal.slicecoord = voxel ? [...voxel, internal.slicecoord[3]] : this.findStart(image);
  }

  protected override showImage(image: QivWebImage, before: QivWebImage | null): void {
    // The cursor must be settled first, as the slices below are created at its place.
    if (before) this.followHead(before, image);
    else this.startOver(image);
    const { internal, scenes, shown } = this;
    const frame = this.getImageFrame();
    const slices = planes.map((plane) => {
      const slice = create2dslice(image, plane, 2);
      slice.setsliceno(internal.slicecoord[plane], frame, shown.imageColors, true);
      return slice;
    });
    const element = this.create3DElement(image, slices, true, false, !internal.simplemode);
    const objects = [...slices, element] as ShownObjects;
    scenes.imageObjects = objects;

    // The present views keep their cameras and callbacks, so only the new objects have to be put
    // into their scenes.
    if (before) {
      this.addToViews(objects);
      return;
    }
    // A greatest size of 240 gives a half width of about 160 and a depth of 480, which the views
    // double to a far limit of 960.
    const size = Math.max(...image.getImageSize());
    const scale: ViewScale = { width: 0.667 * size, depth: 2 * size };
    scenes.views = [
      ...slices.map((slice) => this.createsliceview(slice, scale)),
      this.create3dview(image, element, scale),
    ];
    for (const view of scenes.views) {
      // Passes on no frame, so that `moveCursor` keeps the present one, and doesn't force the
      // move, so that a locked cursor ignores the mouse.
      view!.controls.coordinateChangeCallback = ([x, y, z], plane, state) =>
        this.updatescene([x, y, z], plane, state);
    }
  }

  private addToViews(objects: ShownObjects): void {
    const { renderer } = this.internal.layoutcontroller!;
    // Relies on the objects and the views having the same order.
    objects.forEach((object, i) => {
      const { scene, camera } = this.scenes.views[i]!;
      object.addtoscene(scene, renderer, camera);
    });
  }

  override setobjectmap(
    image: QivWebImage,
    plainmode: boolean | null = false,
    colormapmode: OverlayMode | "Auto" = "Auto",
  ): void {
    // `bind` is needed because the function is called on its own below, without the viewer in
    // front of it.
    const show = this.setObjectMapFunction ?? this.setobjectmap_internal.bind(this);
    show(image, plainmode, colormapmode);
  }

  /** The overlay of a tool that owns it has the same voxels as the image, whatever headers say. */
  protected override mapOverlay(image: QivWebImage, overlay: QivWebImage): VoxelMapping {
    return this.setObjectMapFunction ? mapVoxelOnVoxel(image, overlay) : mapVoxels(image, overlay);
  }

  protected override showOverlay(mapping: VoxelMapping): void {
    const slices = planes.map((plane) => createOverlaySlice(mapping, plane, overlayDetail));
    const drawimages = !this.internal.simplemode;
    // The mapping makes `create3DElement` follow the kind of the image's own 3D element.
    // `mapping.to` is the overlay.
    const element = this.create3DElement(mapping.to, slices, false, true, drawimages, mapping);
    const objects = [...slices, element] as ShownObjects;
    // Stored before the last call, which reads the objects from here.
    this.scenes.overlayObjects = objects;
    this.addToViews(objects);
    this.updateobjectmapdisplay();
  }

  updateobjectmapdisplay(): void {
    const { internal, scenes, shown } = this;
    const overlay = present(scenes.overlayObjects);
    const image = present(scenes.imageObjects);
    // `showCursor` calls this for each new cursor, with or without an overlay.
    if (!overlay || !image) return;
    const position = this.getmmcoordinates();
    // An overlay with fewer frames than the cursor can reach stays at its last one, so a
    // single-frame overlay shows frame 0 throughout.
    const frame = Math.min(internal.slicecoord[3], shown.overlayFrames - 1);
    const mapper = shown.overlayColors;
    for (const plane of planes) {
      // Overlay slices can have a grid of their own, so they are placed in millimetres and by the
      // image's slice, not by a slice number.
      overlay[plane].setsliceinmm(image[plane], position[plane], frame, mapper);
      overlay[3].updatecoordinatesinmm(image[plane], plane);
    }
    if (shown.payload) overlay[3].updateColormap(shown.payload, mapper);
    overlay[3].showimage(internal.show3dslices);
    this.drawtext();
    this.requestDraw();
  }

  // Cursor and frame

  override getViewerCrossHairs(): Cursor {
    // This is the array itself and not a copy. `showCursor` replaces it, while `setframe` changes
    // its frame in place.
    return this.internal.slicecoord;
  }

  getmmcoordinates(): CursorInMm {
    const { slicecoord } = this.internal;
    // Index 10 at a spacing of 1.5 gives 15, and index 0 gives 0. The fourth number that is
    // returned remains a frame.
    const [x, y, z] = this.shown.spacing.map((spacing, axis) => slicecoord[axis] * spacing);
    return [x, y, z, slicecoord[3]];
  }

  private getImageFrame(): number {
    // The cursor's frame can go beyond the image's own frames, because its limit is
    // `shown.frames`.
    return Math.min(this.internal.slicecoord[3], this.shown.dimensions[3] - 1);
  }

  /**
   * Moves the cursor to a place in millimetres, unless the mouse was only released. If the place was
   * picked in the slice of a `plane`, that slice stays.
   */
  updatescene(
    coords: readonly number[],
    plane: CursorPlane = -1,
    mousestate: CursorState = -1,
    force = false,
  ): void {
    // Works on a copy, so the caller's array stays as it was. If [30, 40, 51.3] was picked in
    // plane 2 while the cursor is at 50 there, the place becomes [30, 40, 50].
    const place = [...coords];
    if (plane !== -1 && plane !== 3) place[plane] = this.getmmcoordinates()[plane];
    this.moveCursor(place, plane, mousestate, force);
  }

  private moveCursor(
    place: readonly number[],
    plane: CursorPlane,
    mousestate: CursorState,
    force = false,
  ): void {
    const { internal, shown } = this;
    // The lock also holds against linked viewers. `setcoordinates` forces its moves, so the
    // sliders and restored states still work.
    if ((internal.lockcursor && !force) || !present(this.scenes.imageObjects)) return;
    // State 2 leaves the cursor where it is, but the observers below are still told.
    if (mousestate !== 2) {
      const frame = Math.floor(place[3] ?? internal.slicecoord[3]);
      const voxel = nearestVoxel(place, shown.spacing, shown.dimensions);
      this.showCursor([...voxel, util.range(frame, 0, shown.frames - 1)]);
    }
    if (this.links.mouse.isEmpty) return;
    // Comes after `showCursor`, so the first argument is the place of the voxel now shown, while
    // `place` is the one asked for, before rounding.
    this.updateMouseObservers(this.getmmcoordinates(), plane, mousestate, place);
    this.updateFrameChangedObservers();
  }

  private showCursor(cursor: Cursor): void {
    const { internal, shown } = this;
    const { showdecorations } = internal;
    const objects = present(this.scenes.imageObjects)!;
    const element = objects[3];
    // Has to come first: `getImageFrame`, `updateobjectmapdisplay` and `drawcrosshairs` all read
    // the cursor from here.
    internal.slicecoord = cursor;
    const frame = this.getImageFrame();
    // Half the largest spacing: [1, 1, 3] gives 1.5.
    const thickness = 0.5 * Math.max(...shown.spacing);
    for (const plane of planes) {
      const slice = objects[plane];
      slice.setsliceno(cursor[plane], frame, shown.imageColors);
      slice.showdecorations(showdecorations);
      slice.updatecameraclip(this.scenes.views[plane]!.camera, thickness);
      element.updatecoordinates(plane);
    }
    if (shown.payload) element.updateColormap(shown.payload, shown.imageColors);
    element.showdecorations(showdecorations);
    element.showimage(internal.show3dslices);
    // In simple mode there is no such cross.
    if (internal.origin) internal.origin.visible = showdecorations;
    for (const letter of internal.letters) letter.visible = showdecorations;
    // The overlay is placed by the image's slices, so these must have moved already.
    this.updateobjectmapdisplay();
    this.drawcrosshairs();
    this.requestDraw();
  }

  drawcrosshairs(): void {
    const objects = present(this.scenes.imageObjects);
    if (!objects) return;
    for (const plane of planes) objects[plane].drawcrosshairs(this.internal.slicecoord);
    this.updateDatGUIControllers();
    this.drawtext();
  }

  override setcoordinates(coords?: readonly number[] | null, plane?: number): void {
    // Without coordinates the present cursor is shown again, which is how changed settings reach
    // the views.
    const [i, j, k, frame] = coords ?? this.internal.slicecoord;
    const place = [i, j, k].map((index, axis) => index * this.shown.spacing[axis]);
    // Left out if unknown, so that `moveCursor` keeps the present frame.
    if (frame !== undefined) place.push(frame);
    const isPlane = plane === 0 || plane === 1 || plane === 2;
    this.updatescene(place, isPlane ? (plane as Plane) : -1, -1, true);
    // `moveCursor` returns before it tells these observers if the mouse links are empty, so they
    // are told here too.
    this.updateFrameChangedObservers();
  }

  /** Moves the cursor by slices along an image axis, or by frames along axis 3. */
  stepCursor(axis: number, by: number): void {
    const next = this.internal.slicecoord.map((index, i) => (i === axis ? index + by : index));
    // Done here because `moveCursor` would only limit the frame, and stepping on from the last one
    // would then get stuck.
    next[3] = util.cyclicrange(next[3], this.shown.frames);
    this.setcoordinates(next);
  }

  /** Follows another viewer's cursor. */
  override updatemousecoordinates(
    mm: CursorInMm,
    plane: CursorPlane,
    mousestate: CursorState,
  ): void {
    const { image } = this.shown;
    const { mouse, partner } = this.links;
    if (mouse.isClosed || !image) return;
    const other = partner?.getimage();
    // With no other image there is nothing to map from, so the millimetres are taken as this
    // image's own.
    if (!partner || !other) {
      this.updatescene(mm, plane, mousestate);
      return;
    }
    const here = this.getmmcoordinates();
    const mapping = mapVoxels(other, image);
    // With this viewer at frame 7 and another of 5 frames at its last one, 4, the comparison below
    // is 4 === min(7, 4), so frame 7 stays. If the other moves to frame 2, this viewer goes there
    // too.
    const there = followCursor(mm, here, mapping);
    // If the other viewer has fewer frames, it stays at its last one while this viewer goes on.
    const isAtLastFrame = mm[3] === Math.min(here[3], partner.shown.frames - 1);
    const place = [...there, isAtLastFrame ? here[3] : mm[3]];
    // Goes past `updatescene`, which would put back one coordinate along a plane of this image.
    // `followCursor` has already worked out the place from both cursors.
    this.moveCursor(place, followPlane(plane, mapping), mousestate);
  }

  /** Shows a frame. The first one follows the last one. Does nothing without a slider for frames. */
  override setframe(frame: number): void {
    const { internal } = this;
    if (!internal.framecontroller) return;
    const last = this.shown.frames - 1;
    // With 10 frames, -1 gives 9, 10 gives 0 and 3.7 gives 3.
    const next = frame < 0 ? last : Math.floor(frame);
    internal.slicecoord[3] = next > last ? 0 : next;
    this.setcoordinates();
    this.updateFrameChangedObservers();
  }

  override getframe(): number {
    return this.internal.slicecoord[3];
  }

  // Views

  createsliceview(slice: Qiv2DImageSlice, { width, depth }: ViewScale): Qiv_SubViewer {
    // The starting viewport is chosen by the plane's number. `setrendermodeinternal` later
    // replaces it by a square one that suits the image's orientation.
    const plane = slice.getplane();
    return this.scenes.createView(slice, {
      plane,
      width,
      far: 2 * depth,
      viewport: viewportsOf(this.internal.rendermode, this.cleararea)[plane],
      rotateSpeed: 10,
      zoomSpeed: this.internal.simplemode ? 0.5 : 1,
    });
  }

  create3dview(
    image: QivWebImage,
    element: Viewer3DElement,
    { width, depth }: ViewScale,
  ): Qiv_SubViewer {
    const { simplemode } = this.internal;
    const view = this.scenes.createView(element, {
      plane: 3,
      width,
      far: 2 * depth,
      viewport: viewportsOf(this.internal.rendermode, this.cleararea)[3],
      rotateSpeed: 4,
      zoomSpeed: simplemode ? 3 : 1,
    });
    setSides(view.scene, image);
    view.scene.add(...this.createLetters(image));
    if (!simplemode) view.scene.add(this.createOrigin(image));
    return view;
  }

  private createLetters(image: QivWebImage): Mesh[] {
    const { internal } = this;
    // The former letters are released before the reference to them is lost.
    disposeMeshes(internal.letters);
    internal.letters = createDirectionLetters(image);
    return internal.letters;
  }

  private createOrigin(image: QivWebImage): Mesh {
    const { internal } = this;
    if (internal.origin) disposeMeshes([internal.origin]);
    const [size] = image.getSpacing();
    const material = new MeshBasicMaterial({ color: 0xffffff });
    // Keeps the default position, the zero point, from which places in millimetres are measured.
    internal.origin = new Mesh(createcrosshair(4 * size, size), material);
    return internal.origin;
  }

  /**
   * For an overlay, `scenes.imageObjects` must already hold the image's objects, as the kind of
   * element there decides. For an image, `volumeRendering` decides.
   */
  create3DElement(
    image: QivWebImage,
    slices: readonly Qiv2DImageSlice[],
    decorations: boolean,
    transparent: boolean,
    drawimages: boolean,
    overlay: VoxelMapping | null = null,
  ): Viewer3DElement {
    // An image that is too large for a volume is shown as slices, and so is its overlay.
    const asVolume = overlay
      ? this.scenes.imageObjects[3] instanceof Qiv3DVolume
      : this.volumeRendering;
    const create = asVolume ? qiv_3dvolume : create3cardslice;
    return create(image, slices, decorations, transparent, drawimages, overlay);
  }

  set3dview(plane: number, back = false): void {
    const view = this.scenes.views[3];
    const element = present(this.scenes.imageObjects)?.[3];
    if (!view || !element) return;
    // Any number other than 0 and 2 stands for plane 1.
    const faced = plane === 0 || plane === 2 ? plane : 1;
    // `positioncamera` gives the point to look at, which the controls must take over as the centre
    // they turn around.
    view.controls.target.copy(element.positioncamera(view.camera, faced, back));
    this.requestDraw();
  }

  /** Sets whether the 3D view shows the image itself. */
  setShow3DImage(mode = true): void {
    this.internal.show3dslices = mode;
    // Shows the same cursor again, which passes the setting to the 3D elements of the image and
    // the overlay.
    this.setcoordinates();
    this.updateDatGUIControllers();
  }

  // Display modes

  setrendermodeinternal(mode = 0, force = false): void {
    const { internal, scenes } = this;
    // `force` is for changes of size, when the mode stays the same but its viewports don't.
    // Without views the mode asked for is dropped.
    if ((mode === internal.rendermode && !force) || !scenes.views[0]) return;
    // Must precede `getPlacedViewports`, which reads the mode.
    internal.rendermode = limitDisplayMode(mode);
    this.getPlacedViewports().forEach((place, i) => {
      const view = scenes.views[i];
      if (view) view.controls.normViewport = place;
    });
    this.drawlabels();
    this.requestDraw();
  }

  setRenderMode(mode = 3): ViewportRow {
    this.setrendermodeinternal(mode, true);
    this.updateDatGUIControllers();
    return viewportsOf(this.internal.rendermode, this.cleararea);
  }

  override setViewerMode(mode: ViewerMode = "full", size = 0.5): ViewerMode {
    const used = super.setViewerMode(mode, size);
    // The mode is unchanged, but its viewports depend on the part of the canvas that the viewer
    // now has.
    this.setRenderMode(this.internal.rendermode);
    return used;
  }

  override handleresize(): void {
    // The base class goes first, so that the viewports are worked out from the new size. Observers
    // are told last, when the views are in place.
    super.handleresize();
    this.setrendermodeinternal(this.internal.rendermode, true);
    this.drawcrosshairs();
    this.updateResizeObservers();
  }

  /** The present places of the views for planes 0, 1 and 2, and of the 3D view. */
  getPlacedViewports(): PlacedViewport[] {
    const { rendermode, layoutcontroller } = this.internal;
    const row = viewportsOf(rendermode, this.cleararea);
    // With `invaxis` [1, 2, 0], plane 0 stands in column 1, plane 1 in column 2 and plane 2 in
    // column 0. The 3D view stays in column 3.
    const columns = [...(this.shown.image?.getOrientation().invaxis ?? [0, 1, 2]), 3];
    return columns.map((column) => makeSquare(row[column], layoutcontroller!.canvas));
  }

  // Labels, buttons and the line between two viewers

  protected override paintLabels(context: CanvasRenderingContext2D, size: SurfaceSize): void {
    this.texts.paint(context, size);
  }

  drawtext(): void {
    this.repaintLabels();
  }

  override drawlabels(): void {
    super.drawlabels();
    // Buttons and divider depend on the layout, so they are placed here and not in `drawtext`,
    // which runs at each move of the cursor.
    this.handles.placeButtons();
    this.createmidline();
  }

  /** @public */
  createarrowbuttons(base: HTMLElement, fontsize: number): number {
    return this.handles.createButtons(base, fontsize);
  }

  /** @public */
  hidearrowbuttons(from = 0): void {
    this.handles.hideButtons(from);
  }

  createmidline(): void {
    this.handles.placeDivider();
  }

  /** @public */
  handleSeparator(event: MouseEvent, mode: DragMode, listeners: DragListeners): boolean {
    return this.handles.dragDivider(event, mode, listeners);
  }

  // Controls and state

  protected override restoreControls(
    stored: Record<string, unknown>,
    grid: VoxelGrid | null,
  ): void {
    const { internal } = this;
    const { image } = this.shown;
    if (!image) return;
    const { data } = internal.datgui;
    // A copy, so nothing has changed in the viewer yet. Settings that are missing or of the wrong
    // type keep their present values.
    const controls = mergeControls(data as OrthogonalControls, stored);
    data.rate = controls.rate;
    // These fields are set directly, since the setters would redraw for each one. `setcoordinates`
    // below shows them together.
    internal.showdecorations = controls.decorations;
    internal.lockcursor = controls.lockcursor;
    internal.show3dslices = controls.show3dslices;
    this.setrendermodeinternal(modeNumber(controls.displaymode), true);
    // Stored indices may have fractions: 12.7 becomes 12.
    const voxel = [controls.xcoord, controls.ycoord, controls.zcoord].map(Math.trunc);
    // Without a stored grid the indices are used as they are.
    const here = grid ? this.placeStored(voxel, grid, gridOf(image)) : voxel;
    // Forced, so the cursor moves even if the state has just locked it.
    this.setcoordinates([...here, Math.trunc(controls.tcoord)]);
    this.updateDatGUIControllers();
  }

  private placeStored(voxel: readonly number[], grid: VoxelGrid, present: VoxelGrid): number[] {
    // `present` is the grid of the image shown here, not the imported function. The alert doesn't
    // stop the voxel from being carried over.
    if (isGuess(voxel, grid, present)) {
      webutil.createAlert(
        "The headers don't tell where the stored cross-hairs belong in this image. They are shown as " +
          "far from its middle as before.",
      );
    }
    return carryVoxel(voxel, grid, present);
  }

  override createdatgui(sameSize = false): void {
    buildCoreControls(this, sameSize);
  }

  updateDatGUIControllers(): void {
    // The first change starts the timer and further ones within the delay add nothing, so 30 moves
    // in 100 ms lead to one refresh. That refresh reads the newest values through the getters.
    this.controlsTimer ??= setTimeout(() => {
      // Cleared first, so that a change during the refresh can start a new timer.
      this.controlsTimer = undefined;
      const { coords } = this.internal.datgui;
      for (const controller of coords?.controllers ?? []) controller.updateDisplay();
    }, controlsDelay);
  }
}

webutil.defineElement("qivweb-orthogonalviewer", OrthogonalViewerElement, [
  "qivweb-viewerlayoutelement",
]);
