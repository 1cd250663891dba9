/*
 * Lets the user load, save, rename, delete and invert transformations or matrices in a docked
 * panel. Connecting the element to the page builds the content once; the panel around it follows
 * at the first `show`. Adding, renaming and deleting change the collection and then call
 * `updateGUI`, which rebuilds the selection and describes the current item through
 * `setCurrentItem`. The index of the current item is the state that all of them share. An item's
 * name in the list carries a number and is separate from the file name of its object.
 */
import { reasonText } from "../../core/reasontext.js";
import * as genericio from "../../core/qiv_genericio.js";
import type { FileHandle } from "../../core/qiv_genericio.js";
import * as util from "../../core/qiv_util.js";
import * as webfileutil from "../../coreweb/qiv_webfileutil.js";
import { QivWebPanel } from "../../coreweb/qivweb_panel.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { holdWork, markAsSaved, saveWork } from "../../coreweb/unsavedwork.js";
import type { QivWebDataObject } from "../../dataobjects/qivweb_dataobject.js";
import {
  QivWebDataObjectCollection,
  type CollectionItem,
} from "../../dataobjects/qivweb_dataobjectcollection.js";
import { QivWebBaseTransformation } from "../../dataobjects/qivweb_basetransformation.js";
import { invertLinear } from "../../dataobjects/qiv_transformationutil.js";
import { QivWebLinearTransformation } from "../../dataobjects/qivweb_lineartransformation.js";
import { requirePartner } from "../page/partners.js";
import "./collection.css";
import type { ViewerLayoutElement } from "../page/qivweb_viewerlayoutelement.js";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-collectionelement": CollectionElement;
  }
}

/**
 * The keys are also passed to `loadObject` as the kind to load. `type` appears in titles and
 * messages, and `extensions` has no dots because the file filters take them that way.
 */
const kinds = {
  transform: { type: "Transformation", extensions: ["qivxform", "matr", "grd"] },
  matrix: { type: "Matrix", extensions: ["qivmatr", "matr"] },
};

type ElementType = keyof typeof kinds;

/** Characters to which the description shortens a long name. */
const longestName = 20;

/**
 * The collection doesn't know the type of its metadata, hence the cast. An item without a name
 * gives "", for which the callers put in a text of their own.
 */
const nameOf = (item: CollectionItem) => (item.metadata as { name?: string } | null)?.name ?? "";

/**
 * Keeps a list of transformations, or of matrices. Modules use the one that is chosen as the
 * current one.
 */
export class CollectionElement extends HTMLElement {
  private elementType: ElementType = "matrix";
  private readonly collection = new QivWebDataObjectCollection();
  /** The number that the next item gets before its name. */
  private counter = 0;
  /**
   * It is -1 as long as the list is empty.
   */
  private currentIndex = -1;

  private panel: QivWebPanel | null = null;
  /**
   * Exists apart from the panel, so items can be added and described before anyone opens it. Its
   * child nodes also tell `connectedCallback` that the setup has been done.
   */
  private readonly content = webutil.creatediv();
  private readonly selection = webutil.creatediv({ classname: "qivcurrentitem" });
  private readonly information = webutil.creatediv({ classname: "qivitemdescription" });
  private connection = new AbortController();

  connectedCallback(): void {
    // An aborted controller can't be used again, so each connection to the page needs a new one.
    this.connection = new AbortController();
    // A function instead of a list, so that objects added later are found too.
    const getWork = () => this.collection.getItems().map(({ data }) => data);
    holdWork(getWork, this.connection.signal);
    // An element that is moved within the page connects again. Without this check it would get a
    // second set of buttons and another identity.
    if (this.content.hasChildNodes()) return;
    const isTransform = this.getAttribute("qiv-elementtype") === "transform";
    this.createGUI(isTransform ? "transform" : "matrix");
    if (!isTransform) return;
    const identity = new QivWebLinearTransformation();
    // The identity can be made again at any time, so it must not count as unsaved work.
    markAsSaved(identity);
    this.addItem(identity, "identity");
  }

  disconnectedCallback(): void {
    this.connection.abort();
  }

  private get typename(): string {
    return kinds[this.elementType].type;
  }

  // The list

  getCurrentItem(): CollectionItem | null {
    return this.collection.getItem(this.currentIndex);
  }

  getCurrentObject(): QivWebDataObject | null {
    return this.getCurrentItem()?.data ?? null;
  }

  getInitialFilename(): string {
    return this.getCurrentObject()?.getFilename() ?? "";
  }

  /**
   * The index of the item with this name, or -1 if there is none.
   * @public
   */
  getItemIndexByName(name: string): number {
    // Names are compared with their numbers: the first transformation is found as "0.identity",
    // not as "identity".
    return this.collection.getItems().findIndex((item) => nameOf(item) === name);
  }

  /** Adds an object, by default under its file name, and makes it the current one. */
  addItem(object: QivWebDataObject, name = object.getFilename()): void {
    this.collection.addItem(object, { name: this.numbered(name) });
    this.updateGUI(true);
  }

  private numbered(name: string): string {
    // The counter never goes down, and a rename takes a new number as well. With items 0, 1 and 2,
    // renaming the second to "brain" makes it "3.brain", so no two items get the same name.
    return `${this.counter++}.${name}`;
  }

  /** Renames an item and its object, whose file name becomes the new name. */
  private renameItem(item: CollectionItem, name: string): void {
    // The list shows the numbered name, while the object gets the plain one, which is later
    // proposed for its file.
    item.metadata = { name: this.numbered(name) };
    item.data!.setFilename(name);
    this.updateGUI();
  }

  /**
   * Chooses the current item and describes it. With `force`, describes it again even if it is the
   * current one already.
   */
  setCurrentItem(index: number, force = false): void {
    const position = util.range(index, 0, this.collection.getNumberOfItems() - 1);
    if (position === this.currentIndex && !force) return;
    this.currentIndex = position;
    const item = this.getCurrentItem();
    if (!item?.data) return;
    const name = nameOf(item);
    const heading = name.length > longestName ? `${name.slice(0, longestName - 1)}...` : name;
    const description = webutil.markup(item.data.getDetailedDescription(heading));
    // This also replaces the text that `createGUI` shows for an empty list.
    this.information.replaceChildren(webutil.contentNode(description));
  }

  // What the buttons do

  async addItemFromFile(file: FileHandle): Promise<void> {
    const name = genericio.getFixedLoadFileName(file);
    try {
      const object = await QivWebDataObjectCollection.loadObject(file, this.elementType);
      // The object equals its file, so nothing is lost if it goes away.
      markAsSaved(object);
      this.addItem(object);
    } catch (error) {
      const reason =
        util.fileExtension(name) === "matr"
          ? `Failed to load ${this.elementType} from ${name}. This is probably a general (non 4x4) matrix file.`
          : reasonText(error);
      webutil.createAlert(reason, true);
    }
  }

  /** Saves the current object, under its own name if none is given. */
  async saveCurrentItem(file?: FileHandle): Promise<void> {
    // Held from here on, because the user may choose another item while the file is being written.
    // A failure must give the old name back to this object.
    const object = this.getCurrentObject();
    if (!object) return;
    const before = object.getFilename();
    const target = genericio.getFixedSaveFileName(file, before);
    try {
      // The object takes the name of the target before it is written. The name in the list stays
      // as it is.
      object.setFilename(genericio.getFixedLoadFileName(target));
      await saveWork([object], () => object.save(target));
      this.tellWhatFileLacks(object);
    } catch (error) {
      object.setFilename(before);
      webutil.createAlert(`Failed to save ${before}. ${reasonText(error)}`, true);
    }
  }

  private tellWhatFileLacks(object: QivWebDataObject): void {
    // Objects that don't know which images they join lose nothing in any format, so there is
    // nothing to tell.
    if (!(object instanceof QivWebBaseTransformation) || !object.joinedGrids) return;
    const name = object.getFilename();
    if (!object.hasLegacyName(name)) return;
    webutil.createAlert(
      `${name} can't tell which images the transformation joins. Once one of them is turned or cropped, ` +
        "it leads to a wrong place, perhaps on the other side. Files that end in .qivxform can tell it.",
    );
  }

  async deleteCurrentItem(): Promise<void> {
    const kind = this.typename.toLowerCase();
    const item = this.getCurrentItem();
    // The list keeps at least one item, so modules still find a current one after a deletion.
    if (!item || this.collection.getNumberOfItems() < 2)
      return webutil.alertDialog(`The only ${kind} may not be deleted.`);
    const question = `Are you sure you want to delete the current ${kind} (${nameOf(item)})`;
    if (!(await webutil.confirmDialog(question))) return;
    // Looked up again by the item itself, since the list may have changed while the question was
    // open.
    this.collection.removeItem(this.collection.getItems().indexOf(item));
    this.updateGUI();
  }

  async renameCurrentItem(): Promise<void> {
    const item = this.getCurrentItem();
    // In a list of transformations, the first item is the identity from the setup.
    if (!item || this.currentIndex === 0)
      return webutil.alertDialog("The first item may not be changed.");
    const name = nameOf(item) || `Item${this.currentIndex + 1}`;
    const dot = name.indexOf(".");
    // Takes off the number, as `renameItem` puts a new one in front: "3.brain.matr" has its first
    // dot at 1 and gives "brain.matr".
    const proposal = dot > 0 ? name.slice(dot + 1) : name;
    const answer = await webutil.promptDialog("Enter new name for object", proposal);
    if (answer !== null) this.renameItem(item, answer);
  }

  /** Inverts the current transformation itself, also for modules that already hold it. */
  async invertCurrentItem(): Promise<void> {
    const item = this.getCurrentItem();
    if (!item) return;
    const { data } = item;
    if (!(data instanceof QivWebLinearTransformation))
      return webutil.alertDialog("Invert only works on linear transformations for now");
    try {
      // Both results are there before the object changes, so a matrix that can't be inverted
      // leaves it untouched. Matrix and grids must change together, because they describe the same
      // mapping.
      const { matrix, joinedGrids } = invertLinear(data);
      data.setMatrix(matrix);
      data.joinedGrids = joinedGrids;
    } catch (error) {
      return webutil.alertDialog(reasonText(error));
    }
    const filename = data.getFilename();
    // "brain.matr" becomes "brain_inverse.matr". A name without a dot, or with one just at its
    // start, has no stem here and becomes "matrix_inverse.matr".
    const stem = filename.slice(0, Math.max(filename.lastIndexOf("."), 0)) || "matrix";
    this.renameItem(item, `${stem}_inverse.matr`);
  }

  // The panel

  show(): void {
    if (!this.panel) {
      // The layout is looked up at the first call, so it needn't be on the page when this element
      // connects.
      const layout = requirePartner<ViewerLayoutElement>(this, "qiv-layoutwidgetid");
      this.panel = new QivWebPanel(layout, {
        name: `${this.typename} Manager`,
        width: 320,
        mode: "docked",
        dual: true,
      });
      this.panel.getWidget().append(this.content);
    }
    this.panel.show();
  }

  /** Builds the content of the panel, for one kind of objects. */
  createGUI(elementType: ElementType): void {
    // Comes first because `typename` depends on it. The method appends to the content without
    // emptying it, so it must run once per element.
    this.elementType = elementType;
    const { type, extensions } = kinds[elementType];
    this.information.textContent = `No ${type} in memory.`;
    this.content.append(this.selection, this.information);
    // Shared by the dialogs for loading and saving. For matrices the suffix is ".qivmatr,.matr".
    const files = {
      filters: [{ name: `${type} Files`, extensions }],
      suffix: extensions.map((extension) => `.${extension}`).join(","),
    };
    const parent = webutil.createbuttonbar({ parent: this.content });
    const button = (name: string, tooltip: string, callback: () => unknown) =>
      webutil.createbutton({ name, type: "default", parent, tooltip, callback });

    webutil.createbutton({
      name: "Add",
      type: "success",
      parent,
      tooltip: `Click this to add a new ${type}`,
      callback: () =>
        webfileutil.askForFile(
          { ...files, title: `Select file to add a new ${type} from` },
          (file) => this.addItemFromFile(file),
        ),
    });
    webutil.createbutton({
      name: "Save",
      type: "default",
      parent,
      callback: () =>
        webfileutil.askWhereToSave(
          {
            ...files,
            title: `Save the current ${type}`,
            // Asks for the name when it is needed, as the current item changes after the buttons
            // are made.
            initialCallback: () => this.getInitialFilename(),
          },
          (file) => this.saveCurrentItem(file),
        ),
    });
    button("Delete", "Click this to delete the current object", () => this.deleteCurrentItem());
    button("Rename", "Click this to rename the current object", () => this.renameCurrentItem());
    if (elementType === "transform")
      button("Invert", "Invert the current transform", () => this.invertCurrentItem());
    // Must follow the last button, so that the tooltips of all of them are in place.
    webutil.tooltip(this.content);
  }

  /**
   * Builds the list again. The current item stays the same, unless `selectLast` chooses the last
   * one.
   */
  updateGUI(selectLast = false): void {
    webutil.removeallchildren(this.selection);
    const items = this.collection.getItems();
    if (items.length === 0) {
      this.currentIndex = -1;
      return;
    }
    const last = items.length - 1;
    // After a deletion the next item moves up to the same index. If the last of three was deleted,
    // the index 2 becomes 1.
    const index = selectLast ? last : Math.min(this.currentIndex, last);
    const label = document.createElement("label");
    label.append("Current: ");
    webutil.createselect({
      parent: label,
      values: items.map((item, i) => nameOf(item) || `${i + 1}.${this.typename}`),
      index,
      tooltip: `Select the current ${this.typename}`,
      // The value of the select is the index of the item, as a string.
      callback: ({ target }) => this.setCurrentItem(Number((target as HTMLSelectElement).value)),
    });
    this.selection.append(label);
    webutil.tooltip(this.selection);
    // Forced, because after a deletion or a rename the same index can stand for another item or
    // name, and the description would stay old.
    this.setCurrentItem(index, true);
  }
}

webutil.defineElement("qivweb-collectionelement", CollectionElement);
