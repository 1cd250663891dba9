import * as genericio from "../../core/qiv_genericio.js";
import type { FileHandle } from "../../core/qiv_genericio.js";
import { reasonText } from "../../core/reasontext.js";
import type { Plane, Vec3 } from "../../core/types.js";
import {
  BRODLOCATIONS,
  BRODMANINDICES,
  BRODMANNLABELS,
  convertMNIToSlice,
  convertSliceToMNI,
  DIMENSIONS,
  MNIMAX,
  MNIMIN,
} from "../../coreweb/qivweb_mni2talbase.js";
import * as webfileutil from "../../coreweb/qiv_webfileutil.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { QivWebMatrix } from "../../dataobjects/qivweb_matrix.js";
import { convertPoint, makeHeader } from "./batchconversion.js";
import { BrainMosaic } from "./brainmosaic.js";
import { CoordinateLookups, outsideAreas, type BrodmannArea } from "./coordinatelookups.js";
import { SliceViewer } from "./sliceviewer.js";

const planes: Plane[] = [0, 1, 2];
const names = ["x", "y", "z"];
const origin: Vec3 = [0, 0, 0];

/**
 * In the list of areas, the value of an area on the right is its index in the table. On the left
 * this number is added. −1 stands for no area.
 */
const leftValue = 100;

/** The number of steps in which a long list is converted. The cursor moves after each. */
const progressSteps = 20;

async function loadMosaic(name: string): Promise<BrainMosaic> {
  const { data } = await genericio.read(`${webutil.getWebPageImagePath()}/${name}`, true);
  return new BrainMosaic(data);
}

/** The content of a field in whole millimetres; an empty field counts as 0. */
const numberIn = (field: HTMLInputElement) => Math.round(Number(field.value) || 0);

const valueOf = (area: BrodmannArea | null) =>
  area ? BRODMANINDICES.indexOf(area.number) + (area.isRight ? 0 : leftValue) : -1;

/**
 * The converter between MNI and Talairach coordinates: three views of the brain template with one
 * cursor, and the fields that show where it stands. The page's markup holds all of them.
 */
export class OrthoViewer {
  private Viewers: SliceViewer[] = [];
  private readonly Sliders: HTMLInputElement[];
  private readonly SliderLabels: HTMLInputElement[];
  private readonly TalSliderLabels: HTMLInputElement[];
  private readonly BrodmanElement: HTMLSelectElement;
  private readonly overlayBox: HTMLInputElement;
  private readonly batchButtons: HTMLButtonElement[];
  private Mosaic: BrainMosaic | null = null;
  private Overlay: BrainMosaic | null = null;
  /** Null until all pictures have loaded. Until then the fields of the page are disabled. */
  private lookups: CoordinateLookups | null = null;
  /** The slice indices of the cursor. */
  private CrossHairLocation: Vec3 = [0, 0, 0];

  constructor(private readonly container: HTMLFieldSetElement) {
    this.Sliders = names.map((name) => this.find(`${name}controls`));
    this.SliderLabels = names.map((name) => this.find(`mni${name}`));
    this.TalSliderLabels = names.map((name) => this.find(`tal${name}`));
    this.BrodmanElement = this.find("baselectbox");
    this.overlayBox = this.find("showoverlaybutton");
    this.batchButtons = [this.find("batch"), this.find("batch2")];
  }

  private find<Kind extends HTMLElement>(id: string): Kind {
    const element = this.container.querySelector<Kind>(`#${id}`);
    if (!element) throw new Error(`The page has no element "${id}".`);
    return element;
  }

  initialize(): void {
    this.createViewers();
    this.createGUI();
    this.loadImages().catch((error: unknown) => {
      console.log("Failed", error);
      webutil.createAlert(`The pictures of the brain can't be loaded (${reasonText(error)})`, true);
    });
  }

  private createViewers(): void {
    this.Viewers = planes.map((plane) => {
      const lines = this.find<HTMLCanvasElement>(`${names[plane]}lines`);
      const viewer = new SliceViewer(plane, this.find(`${names[plane]}viewer`), lines);
      let isPressed = false;
      const follow = (event: PointerEvent) => {
        if (this.lookups && isPressed) this.moveCursor(viewer.findVoxel(event));
      };
      lines.addEventListener("pointerdown", (event) => {
        isPressed = event.button === 0;
        follow(event);
      });
      lines.addEventListener("pointermove", follow);
      for (const end of ["pointerup", "pointerleave", "pointercancel"])
        lines.addEventListener(end, () => (isPressed = false));
      return viewer;
    });
  }

  private createGUI(): void {
    const onChange = (elements: HTMLElement[], callback: () => void) => {
      for (const element of elements) element.addEventListener("change", callback);
    };
    const onClick = (id: string, callback: () => void) =>
      this.find(id).addEventListener("click", callback);

    onChange(this.Sliders, () => this.setSliderCrossHairs());
    onChange(this.SliderLabels, () => this.setAllMNICoordinates());
    onClick("mnigo", () => this.setAllMNICoordinates());
    onChange(this.TalSliderLabels, () => this.setTalairach());
    onClick("talgo", () => this.setTalairach());
    onChange([this.overlayBox], () => this.setOverlayOpacity(this.overlayBox.checked));
    onClick("resetbutton", () => {
      this.setOverlayOpacity(false);
      this.setMNICoordinates(origin);
    });

    this.BrodmanElement.add(new Option(outsideAreas, "-1"));
    BRODMANINDICES.forEach((area, i) => {
      this.BrodmanElement.add(new Option(`Right-${BRODMANNLABELS[area]}`, String(i)));
      this.BrodmanElement.add(new Option(`Left-${BRODMANNLABELS[area]}`, String(i + leftValue)));
    });
    onChange([this.BrodmanElement], () => this.gotoBrodmannCentroid());
    this.createBatchCallback();
  }

  private async loadImages(): Promise<void> {
    const [talairach, areas, mni, anatomy, overlay] = await Promise.all(
      [
        "colin_talairach_lookup_xy.png",
        "velmor_brod_xy.png",
        "tal2mni_lookup_xy.png",
        "MNI_T1_1mm_stripped_xy.png",
        "blend_xy.png",
      ].map(loadMosaic),
    );
    this.Mosaic = anatomy;
    this.Overlay = overlay;
    this.lookups = new CoordinateLookups(talairach, mni, areas);
    this.find("tempviewer").textContent = "";
    this.container.disabled = false;
    this.setMNICoordinates(origin);
    this.setOverlayOpacity(this.overlayBox.checked);
  }

  /**
   * Moves the cursor to a place in millimetres. A place outside the template is moved to its
   * border.
   */
  setMNICoordinates(mni: Vec3, talairach?: Vec3): void {
    const inside = mni.map((value, axis) => Math.min(Math.max(value, MNIMIN[axis]), MNIMAX[axis]));
    this.moveCursor(planes.map((axis) => convertMNIToSlice(axis, inside[axis])) as Vec3, talairach);
  }

  private moveCursor(voxel: Vec3, talairach?: Vec3): void {
    this.CrossHairLocation = voxel;
    this.setSliceLocations(talairach);
  }

  /**
   * Shows the cursor's place in all views and fields. `talairach` is given if the user typed it,
   * and is then shown as it is.
   */
  private setSliceLocations(talairach?: Vec3): void {
    const cursor = this.CrossHairLocation;
    const mni = planes.map((axis) => convertSliceToMNI(axis, cursor[axis])) as Vec3;
    const shown = talairach ?? this.lookups?.toTalairach(mni) ?? origin;
    for (const axis of planes) {
      this.Viewers[axis].SetCrossHairs(cursor);
      this.Viewers[axis].SetSlice(cursor[axis]);
      this.SliderLabels[axis].value = String(mni[axis]);
      this.Sliders[axis].value = String(mni[axis] - MNIMIN[axis]);
      this.TalSliderLabels[axis].value = String(shown[axis]);
    }
    this.BrodmanElement.value = String(valueOf(this.lookups?.areaAt(mni) ?? null));
  }

  private setAllMNICoordinates(): void {
    this.setMNICoordinates(this.SliderLabels.map(numberIn) as Vec3);
  }

  private setSliderCrossHairs(): void {
    this.setMNICoordinates(
      this.Sliders.map((slider, axis) => numberIn(slider) + MNIMIN[axis]) as Vec3,
    );
  }

  /**
   * Moves the cursor to the Talairach coordinates in the fields. If they lie outside the template,
   * the fields return to the cursor's place.
   */
  private setTalairach(): void {
    const talairach = this.TalSliderLabels.map(numberIn) as Vec3;
    const mni = this.lookups?.toMNI(talairach);
    if (mni) this.setMNICoordinates(mni, talairach);
    else this.setSliceLocations();
  }

  private gotoBrodmannCentroid(): void {
    const value = Number(this.BrodmanElement.value);
    if (value < 0) return this.setMNICoordinates(origin);
    const isLeft = value >= leftValue;
    const start = 7 * (isLeft ? value - leftValue : value) + (isLeft ? 4 : 1);
    const [x, y, z] = BRODLOCATIONS.slice(start, start + 3);
    this.moveCursor([DIMENSIONS[0] - 1 - x, y, z]);
  }

  /** Shows the Brodmann areas in colours, or the plain anatomy. */
  setOverlayOpacity(on: boolean): void {
    this.overlayBox.checked = on;
    const mosaic = on ? this.Overlay : this.Mosaic;
    if (mosaic) for (const viewer of this.Viewers) viewer.SetImage(mosaic);
  }

  private createBatchCallback(): void {
    [true, false].forEach((mni2tal, i) => {
      const space = mni2tal ? "MNI" : "Talairach";
      const files: webfileutil.FileOptions = {
        title: `Select file to load ${space} coordinates from`,
        filters: [{ name: "CSV/Text File", extensions: ["csv", "txt"] }],
        suffix: "csv,txt",
        force: "local",
      };
      this.batchButtons[i].addEventListener("click", () =>
        webfileutil.askForFile(files, (file) => this.computeBatchConversion(file, mni2tal)),
      );
    });
  }

  /**
   * Converts the points in a file, from MNI coordinates or to them, and lets the user save the
   * result.
   */
  async computeBatchConversion(file: FileHandle, mni2tal: boolean): Promise<void> {
    for (const button of this.batchButtons) button.disabled = true;
    try {
      const points = new QivWebMatrix();
      await points.load(file);
      const [rows, columns] = points.getDimensions();
      if (columns !== 3 || rows === 0) {
        const name = genericio.getFixedLoadFileName(file);
        const sizes = `number of columns is not 3 or no rows. Actual dims=(${rows},${columns})`;
        return webutil.createAlert(`Bad Matrix Coordinates file${name} ${sizes}`, true);
      }
      const direction = mni2tal ? "MNI → TAL ..." : "TAL → MNI...";
      webutil.createAlert(`Loaded ${rows} points. Converting ${direction}`);
      this.setOverlayOpacity(true);
      saveList(await this.convertList(points.getNumericMatrix(), mni2tal));
    } catch (error) {
      webutil.createAlert(`The list can't be converted (${reasonText(error)})`, true);
    } finally {
      for (const button of this.batchButtons) button.disabled = false;
    }
  }

  /** Converts a list of points. The cursor moves along, to show the progress. */
  private async convertList(points: number[][], mni2tal: boolean): Promise<string> {
    const lines = [makeHeader(mni2tal)];
    const step = Math.ceil(points.length / progressSteps);
    let missing = 0;
    for (let start = 0; start < points.length; start += step) {
      const converted = points
        .slice(start, start + step)
        .map((point) => convertPoint(this.lookups!, point, mni2tal));
      lines.push(...converted.map(({ line }) => line));
      missing += converted.filter(({ mni }) => !mni).length;
      const last = converted.findLast(({ mni }) => mni);
      if (last?.mni) this.setMNICoordinates(last.mni);
      await new Promise((resolve) => setTimeout(resolve));
    }
    if (missing > 0) {
      const text = `${missing} of ${points.length} points lie outside the brain template`;
      webutil.createAlert(`${text}: the list has no coordinates for them.`, true);
    }
    return `${lines.join("\n")}\n`;
  }
}

function saveList(text: string): void {
  const save = (file: FileHandle) =>
    genericio.write(file, text).catch((error: unknown) => {
      webutil.createAlert(`Failed to save the list (${reasonText(error)})`, true);
    });
  webfileutil.askWhereToSave(
    {
      title: "Select file to save output to",
      filters: [{ name: "CSV Files", extensions: ["csv"] }],
      force: "local",
    },
    (file = "converted.csv") => save(file),
  );
}
