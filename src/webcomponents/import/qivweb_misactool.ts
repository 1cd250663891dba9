/*
 * Runs a sidebar of named slots that hold an image or a transformation, and moves objects between
 * these slots, files, two viewers and the transformation manager. The map of slots is the shared
 * state: it is filled once, after the page has loaded, and the methods find a slot in it by name.
 * Content changes through `fill`, which also records what is on disk. Objects from other tools and
 * whole set-ups pass through `replaceWork` first, which can refuse. A set-up file stores file
 * names and not the objects, so objects have to be saved before a set-up can describe them.
 */
import { platform } from "#platform";
import * as genericio from "../../core/qiv_genericio.js";
import type { FileHandle } from "../../core/qiv_genericio.js";
import { reasonText } from "../../core/reasontext.js";
import * as webfileutil from "../../coreweb/qiv_webfileutil.js";
import { QivWebPanel } from "../../coreweb/qivweb_panel.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import {
  holdWork,
  markAsSaved,
  replaceWork,
  revisionOf,
  saveWork,
  startWork,
  type Revision,
} from "../../coreweb/unsavedwork.js";
import type { QivWebDataObject } from "../../dataobjects/qivweb_dataobject.js";
import { QivWebDataObjectCollection } from "../../dataobjects/qivweb_dataobjectcollection.js";
import { asImageFile } from "../../dataobjects/imagefilename.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { QivWebLinearTransformation } from "../../dataobjects/qivweb_lineartransformation.js";
import { combineLinear } from "../../dataobjects/transformationchain.js";
import { runTask } from "../../modules/framework/tasks.js";
import { ResliceImageModule } from "../../modules/geometry/resliceimage.js";
import { requirePartner } from "../page/partners.js";
import { Declined, showChoice, showImage, showOverlay } from "../viewer/choices.js";
import type { AlgorithmTool, SideTool } from "../viewer/pagetools.js";
import "./import.css";
import {
  compositions,
  formatSetup,
  imageSlots,
  readSetup,
  setupFormat,
  transformSlots,
  type Composition,
} from "./misacsetup.js";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-misactool": MisacTool;
  }
}

type SlotKind = "image" | "transform";
type ViewerSlot = "viewer1" | "viewer2";

/**
 * A slot agrees with its file when `obj` is the `stored` object and its revision has not moved.
 * `stored`, `filename` and `revision` are replaced together or not at all, so they describe the
 * same moment.
 */
interface Slot {
  kind: SlotKind;
  obj: QivWebDataObject | null;
  /**
   * The object that was last loaded into the slot or saved from it, with its file name and its
   * revision at that time.
   */
  stored: QivWebDataObject | null;
  /**
   * Empty until the slot has had a file. The name stays when an unsaved object takes the place of
   * the stored one, so a set-up written at that time still names the old file.
   */
  filename: string;
  revision: Revision;
  information: HTMLElement;
}

/** Whether the content of the slot is the same as in its file. */
const isStored = ({ obj, stored, revision }: Slot) =>
  obj === stored && (!obj || revisionOf(obj) === revision);

/** The options for choosing files of each kind. */
const files: Record<SlotKind, webfileutil.FileOptions> = {
  image: { filters: "NII" },
  transform: {
    filters: [
      { name: "Transformation Files", extensions: ["qivxform", "matr", "grd"] },
      { name: "All Files", extensions: ["*"] },
    ],
    suffix: "qivxform,matr,grd",
  },
};

const setupFiles = { filters: [{ name: "Setup Files", extensions: ["misac"] }], suffix: "misac" };

/**
 * Collects images of one animal or person from several machines, with the transformations between
 * them.
 */
export class MisacTool extends HTMLElement implements SideTool {
  /**
   * Set just before the panel is built, so the button handlers can use it without a check. Code
   * that can run earlier must not rely on it.
   */
  private algorithms!: AlgorithmTool;
  /**
   * Null until the page has loaded. It also tells `connectedCallback` that the slots and buttons
   * exist already.
   */
  private panel: QivWebPanel | null = null;
  /**
   * The map keeps the order of insertion, images before transformations, and the texts made from
   * it follow that order.
   */
  private readonly slots = new Map<string, Slot>();
  /** The list of files in the slots, which a set-up file stores. */
  private readonly setup = startWork("The set-up", () => this.describeSetup());
  /**
   * Its signal limits how long the element's work is held. An aborted controller can't be used
   * again, so a new one is made at each connection.
   */
  private connection = new AbortController();

  /**
   * Runs again when the element is moved in the page. The work is then registered anew, while the
   * panel and the contents of the slots are kept.
   */
  connectedCallback(): void {
    this.connection = new AbortController();
    // A function is passed instead of a list, because the slots don't exist yet and their objects
    // change later.
    holdWork(() => this.getWork(), this.connection.signal);
    webutil.runAfterAllLoaded(() => {
      // The element may have left the page while this callback was waiting, or an earlier
      // connection may have built the panel. A second pass would replace the slots with empty
      // ones.
      if (this.panel || !this.isConnected) return;
      this.algorithms = requirePartner(this, "qiv-algorithmcontrollerid");
      const layout = this.algorithms.getViewers().viewer1!.getLayoutController()!;
      this.panel = new QivWebPanel(layout, {
        name: "MISAC TOOL",
        width: 440,
        mode: "sidebar",
        hasfooter: true,
      });
      const parent = this.panel.getWidget();
      for (const slot of imageSlots) this.createObjectGUI(parent, slot, "image");
      for (const slot of Object.keys(transformSlots)) {
        this.createObjectGUI(parent, slot, "transform");
      }
      this.createFooter(this.panel.getFooter());
      webutil.tooltip(parent);
    });
  }

  disconnectedCallback(): void {
    this.connection.abort();
  }

  show(): void {
    // Does nothing if it is called before the panel has been built.
    this.panel?.show();
  }

  isOpen(): boolean {
    return this.panel?.isOpen() ?? false;
  }

  addtomenu(menu: HTMLElement): void {
    webutil.createMenuItem(menu, "MISAC Tool", () => this.show());
  }

  /** @public */
  addtomenubar(menubar: HTMLElement): void {
    this.addtomenu(webutil.createTopMenuBarMenu("MISAC", menubar));
  }

  /**
   * Empty slots contribute null to this list. The set-up comes last as a piece of work of its own,
   * because saving the objects does not save the list of their files.
   */
  private getWork() {
    return [...[...this.slots.values()].map(({ obj }) => obj), this.setup];
  }

  private describeSetup(): string {
    const slots = [...this.slots].filter(([, { obj, stored }]) => obj ?? stored);
    // Gives one line for each slot in use. An image grabbed into an unused slot `A` gives
    // `A,false,`; after it is saved as `a.nii.gz` the line is `A,true,a.nii.gz`. The text
    // therefore changes with the file name and also when the content departs from the file.
    return slots.map(([name, slot]) => [name, isStored(slot), slot.filename].join()).join("\n");
  }

  // The panel

  private createObjectGUI(parent: HTMLElement, name: string, kind: SlotKind): void {
    const section = webutil.creatediv({ parent, classname: "qivslot" });
    const heading = document.createElement("h5");
    heading.append(name);
    const information = webutil.creatediv({ classname: "qivslotinformation" });
    information.append("Empty");
    section.append(document.createElement("hr"), heading, information);
    // The slot starts with `obj` and `stored` both null, which counts as stored. An untouched slot
    // is thus not reported as unsaved.
    this.slots.set(name, {
      kind,
      obj: null,
      stored: null,
      filename: "",
      revision: "",
      information,
    });

    const bar = webutil.createbuttonbar({ parent: section });
    webutil.createbutton({
      name: "Load",
      type: "success",
      parent: bar,
      callback: () =>
        webfileutil.askForFile({ ...files[kind], title: "Select file to load item from" }, (file) =>
          this.loadItem(file, name).catch(showFailure),
        ),
    });
    webutil.createbutton({
      name: "Save",
      type: "primary",
      parent: bar,
      callback: () => this.askForItemFile(name, "Select file to save item to "),
    });
    const button = (text: string, tooltip: string, callback: () => unknown) =>
      webutil.createbutton({ name: text, type: "default", parent: bar, tooltip, callback });
    if (kind === "image") {
      // Builds the click handler for one viewer, and sends a rejected promise to `showFailure`
      // because nobody awaits a click.
      const show = (viewername: ViewerSlot, isoverlay?: boolean) => () =>
        this.showImage(name, viewername, isoverlay).catch(showFailure);
      button("Disp1", "Show in viewer 1", show("viewer1"));
      button("Disp1Ov", "Show over the image of viewer 1", show("viewer1", true));
      button("Disp2", "Show in viewer 2", show("viewer2"));
      button("Grab1", "Take the image of viewer 1", () => this.grabImage(name, "viewer1"));
      button("Grab2", "Take the image of viewer 2", () => this.grabImage(name, "viewer2"));
      // The buttons below look the name up in `transformSlots`, so image slots have to stop here.
      return;
    }
    const { reference, target } = transformSlots[name];
    button("Send to Manager", "Add to the transformation manager", () => {
      const { obj } = this.slots.get(name)!;
      // The manager gets the object of the slot itself; no copy is made here.
      if (obj) this.algorithms.getTransformController()?.addItem(obj);
    });
    // Without a manager or a current transformation this passes undefined or null, and `setItem`
    // then leaves the slot alone.
    button("Grab From Manager", "Take the manager's current transformation", () =>
      this.setItem(this.algorithms.getTransformController()?.getCurrentObject(), name),
    );
    button("Check", `Show ${target} on the grid of ${reference}`, () =>
      webutil
        .withProgress(`Bringing ${target} to ${reference}`, () => this.testTransform(name))
        .catch(showFailure),
    );
  }

  private createFooter(footer: HTMLElement): void {
    const parent = webutil.createbuttonbar({ parent: footer });
    for (const composition of compositions) {
      const { button, needs, slot } = composition;
      webutil.createbutton({
        name: button,
        type: "default",
        parent,
        tooltip: `Make ${slot} from ${needs.join(", ")}`,
        callback: () => this.compose(composition),
      });
    }
    const setups = webutil.createbuttonbar({ parent: footer });
    webutil.createbutton({
      name: "Load Setup",
      type: "success",
      parent: setups,
      // `loadSetup` has shown its own message before it rejects, so the rejection is dropped here
      // to avoid a second one.
      callback: () =>
        webfileutil.askForFile({ ...setupFiles, title: "Select the file to load from" }, (file) =>
          this.loadSetup(file).catch(() => {}),
        ),
    });
    webutil.createbutton({
      name: "Save Setup",
      type: "primary",
      parent: setups,
      callback: () =>
        webfileutil.askWhereToSave(
          {
            ...setupFiles,
            title: "Select the file to save to",
            initialCallback: () => "setup.misac",
          },
          (file) => this.saveSetup(file),
        ),
    });
    webutil.tooltip(footer);
  }

  /** Puts an object into a slot. A `filename` means that the object is stored in that file. */
  private fill(
    slot: Slot,
    obj: QivWebDataObject | null,
    filename?: string,
    revision: Revision = obj ? revisionOf(obj) : "",
  ): void {
    slot.obj = obj;
    // Without a file name the record of the last file stays, and the slot counts as changed. An
    // empty string does count as a name: `loadSetup` passes it with a null object to clear the
    // record as well. The default revision is the one at the time of the call, so a caller that
    // has waited for a write must pass the earlier one.
    if (filename !== undefined) Object.assign(slot, { stored: obj, filename, revision });
    slot.information.textContent = obj?.getDescription(true) ?? "Empty";
  }

  // Slots

  async loadItem(file: FileHandle, name: string): Promise<void> {
    const slot = this.slots.get(name)!;
    // Taken before the file is read, so that `showChoice` gets the time of the request and not the
    // time at which loading ended.
    const asked = performance.now();
    // Loading comes before any change to the slot. If it fails, the old content stays and the
    // caller receives the error.
    const object = await loadSaved(file, slot.kind);
    await showChoice(
      asked,
      [slot],
      () => [slot.obj],
      () => this.fill(slot, object, object.getFilename()),
    );
  }

  private askForItemFile(name: string, title: string): void {
    const slot = this.slots.get(name)!;
    webfileutil.askWhereToSave(
      { ...files[slot.kind], title, initialCallback: () => slot.obj?.getFilename() },
      (file) => this.saveItem(file, name),
    );
  }

  async saveItem(file: FileHandle | undefined, name: string): Promise<void> {
    const slot = this.slots.get(name)!;
    const { kind, obj } = slot;
    // An empty slot has nothing to write, so the chosen file is ignored.
    if (!obj) return;
    // Kept so that a failed save can give the object its old name back.
    const before = obj.getFilename();
    const chosen = genericio.getFixedSaveFileName(file, before);
    // The set-up needs the file's name as it will be written.
    const target = kind === "image" ? asImageFile(chosen) : chosen;
    const filename = genericio.getFixedLoadFileName(target);
    try {
      obj.setFilename(filename);
      // Read after the renaming but before the write. If the object changes while the file is
      // being written, its revision no longer matches this one and the slot still counts as
      // unsaved.
      const revision = revisionOf(obj);
      await saveWork([obj], () => obj.save(target));
      // The slot may have received another object during the write. That object is not in this
      // file, so the slot's record must not be touched.
      if (slot.obj === obj) this.fill(slot, obj, filename, revision);
    } catch (error) {
      obj.setFilename(before);
      showFailure(error);
    }
  }

  /**
   * Puts an object of another tool into a slot. On the desktop, asks at once for a file to save it
   * to.
   */
  private async setItem(obj: QivWebDataObject | null | undefined, name: string): Promise<void> {
    const slot = this.slots.get(name)!;
    if (!obj) return;
    // The slot is read inside the function, so the check concerns what it holds when `replaceWork`
    // asks. No file name is given to `fill`, which leaves the new object unsaved.
    const isTaken = await replaceWork(
      () => [slot.obj],
      () => this.fill(slot, obj),
    );
    // If the replacement was refused, the slot still holds its old object, and asking for a file
    // would save the wrong thing.
    if (isTaken && platform.environment === "desktop")
      this.askForItemFile(name, "Select filename to save this to");
  }

  private getImage(name: string): QivWebImage | null {
    // The cast is not checked at run time, so callers have to pass the name of an image slot.
    return (this.slots.get(name)!.obj as QivWebImage | null) ?? null;
  }

  private async showImage(name: string, viewername: ViewerSlot, isoverlay = false): Promise<void> {
    const image = this.getImage(name);
    const viewer = this.algorithms.getViewers()[viewername]!;
    // An empty slot leaves the viewer as it is, without a message.
    if (image) await (isoverlay ? showOverlay(viewer, image) : showImage(viewer, image));
  }

  private grabImage(name: string, viewername: ViewerSlot): Promise<void> {
    return this.setItem(this.algorithms.getViewers()[viewername]!.getimage(), name);
  }

  /** Shows the reference in viewer 1, and in viewer 2 the target after the transformation. */
  async testTransform(name: string): Promise<void> {
    const xform = this.slots.get(name)!.obj;
    // Errors from here on are thrown and not shown, because the button's handler reports them
    // after the progress display.
    if (!xform) throw new Error("No transformation to test");
    const { reference, target } = transformSlots[name];
    const [fixed, moving] = [reference, target].map((slot) => this.getImage(slot));
    if (!fixed || !moving) {
      throw new Error(`The check needs the images ${reference} and ${target}`);
    }
    // The target is resampled on the grid of the reference, so both viewers show images of the
    // same geometry and positions can be compared.
    const { output } = await runTask({
      module: new ResliceImageModule(),
      inputs: { input: moving, reference: fixed, xform },
      parameters: { interpolation: 1 },
    });
    const { viewer1, viewer2 } = this.algorithms.getViewers();
    // The viewers are filled one after the other. If the first display is rejected, the second
    // viewer keeps its image.
    await showImage(viewer1!, fixed);
    await showImage(viewer2!, output as QivWebImage);
  }

  private async compose(composition: Composition): Promise<void> {
    const { needs, slot, filename, missing } = composition;
    // `parts[i]` belongs to `needs[i]`. The search for the names of unsuitable slots below depends
    // on this match.
    const parts = needs.map((name) => this.slots.get(name)!.obj);
    if (parts.includes(null)) return webutil.createAlert(missing, true);
    const linear = parts.filter((part) => part instanceof QivWebLinearTransformation);
    // If the second of three parts is not linear, `linear` has two entries and `bent` holds the
    // second name. When `bent` is empty, `linear` has all parts in the order of `needs`, as
    // `steps` receives them.
    const bent = needs.filter((_, i) => !(parts[i] instanceof QivWebLinearTransformation));
    if (bent.length > 0) {
      return webutil.createAlert(
        `Only linear transformations can be combined, not ${bent.join()}`,
        true,
      );
    }
    try {
      const result = combineLinear(composition.steps(...linear));
      // The name has to be set before `setItem`, which on the desktop offers it in the dialog for
      // saving.
      result.setFilename(filename);
      await this.setItem(result, slot);
    } catch (error) {
      showFailure(error);
    }
  }

  // Set-ups

  async saveSetup(file?: FileHandle): Promise<void> {
    // Includes empty slots, with an empty name, so that loading the set-up empties them again.
    const names = [...this.slots].map(([name, { filename }]) => [name, filename]);
    const unsaved = [...this.slots].filter(([, slot]) => !isStored(slot));
    try {
      const target = genericio.getFixedSaveFileName(file, "setup.misac");
      const write = () => genericio.write(target, formatSetup(Object.fromEntries(names)));
      // The file is written even if some slots have unsaved content, and then names their last
      // files. In that case the set-up is not passed to `saveWork`, because the file does not
      // describe what the slots hold now.
      console.log(await saveWork(unsaved.length > 0 ? [] : [this.setup], write));
      if (unsaved.length === 0) return;
      const list = unsaved.map(([name]) => name).join(", ");
      const advice = "Save these first, and then the set-up again.";
      webutil.createAlert(`The set-up does not include unsaved changes in ${list}. ${advice}`);
    } catch (error) {
      webutil.createAlert(`Failed to save the set-up. ${reasonText(error)}`, true);
    }
  }

  async loadSetup(file: FileHandle): Promise<void> {
    const setup = genericio.getFixedLoadFileName(file);
    try {
      const { data } = await genericio.readJSON(file, setupFormat);
      const names = readSetup(data);
      // A name of one or two letters can't be a file, so that slot stays as it is.
      const slots = [...this.slots]
        .map(([name, slot]) => ({ slot, filename: names[name] }))
        .filter(({ filename }) => filename === "" || filename.length > 2);
      // Load all files before changing any slot, so that images of two animals are never mixed.
      const objects = await Promise.all(
        slots.map(({ slot, filename }) => (filename ? loadSaved(filename, slot.kind) : null)),
      );
      // The files have been read by now, so one that fails to load has already ended the method
      // with every slot unchanged. A refusal here has the same effect.
      const isTaken = await replaceWork(
        () => [...slots.map(({ slot }) => slot.obj), this.setup],
        () => {
          // `Promise.all` keeps the order, so `objects[i]` was loaded for `slots[i]`. A null
          // object stands for an empty name and empties the slot.
          slots.forEach(({ slot }, i) => {
            this.fill(slot, objects[i], objects[i]?.getFilename() ?? "");
          });
          // A slot that was skipped keeps content that the file does not describe. The set-up then
          // equals the file only if no slot was skipped.
          if (slots.length === this.slots.size) markAsSaved(this.setup);
        },
      );
      if (!isTaken) return;
      webutil.createAlert(`Read setup from ${setup} (including images) `);
    } catch (error) {
      webutil.createAlert(`Failed to load setup from ${setup} ${reasonText(error)}`, true);
      // Passed on so that a caller in code learns of the failure too, and not just the user.
      throw error;
    }
  }
}

async function loadSaved(file: FileHandle, kind: SlotKind): Promise<QivWebDataObject> {
  const object = await QivWebDataObjectCollection.loadObject(file, kind);
  // A fresh object equals its file. Marking it here keeps it from being taken for unsaved work,
  // whichever method asked for it.
  markAsSaved(object);
  return object;
}

function showFailure(error: unknown): void {
  // `Declined` is passed over in silence, since a refusal is not a failure to report.
  if (!(error instanceof Declined)) webutil.createAlert(reasonText(error), true);
}

webutil.defineElement("qivweb-misactool", MisacTool, ["qivweb-simplealgorithmcontrollerelement"]);
