/*
 * Fills a page with the widgets of webutil, the panels, a dialog, a console and a menu bar, so
 * that they can be seen and used side by side. The statements run once, from top to bottom: the
 * panels are made against one shared layout object, the fill functions put content into them, and
 * the menus are then built from tables of labels and callbacks. Callbacks made by say report a
 * choice as an alert. At the end the main objects are put on globalThis under the name gallery.
 */
import GUI from "lil-gui";
import { html } from "lit-html";
import type { FileHandle } from "../../src/core/qiv_genericio.js";
import * as userpreferences from "../../src/core/qivweb_userpreferences.js";
import * as apputilities from "../../src/coreweb/qivweb_apputilities.js";
import * as colormode from "../../src/coreweb/qivweb_css.js";
import { QivWebPanel, type PanelLayout } from "../../src/coreweb/qivweb_panel.js";
import * as webfileutil from "../../src/coreweb/qiv_webfileutil.js";
import * as webutil from "../../src/coreweb/qiv_webutil.js";
import "../../src/webcomponents/page/qivweb_components.js";
import "../../src/webcomponents/page/qivweb_consoleelement.js";
import "../../src/webcomponents/page/qivweb_dialogelement.js";
import "../../src/webcomponents/page/qivweb_draganddropelement.js";

// The result is dropped, so the page is built without waiting for the preferences.
void userpreferences.initialize();
colormode.setAutoColorMode();
// Stands ahead of the code that calls methods on custom elements, such as getMenuBar, because an
// element has the methods of its class only once its tag is defined.
webutil.registerElements();

/**
 * The assertion silences the type check alone: an id that is not in the page still gives null, and
 * the error shows up where the result is used.
 */
const byId = (id: string) => document.getElementById(id)!;
const dockGroup = webutil.createpanelgroup(byId("dock"));
/**
 * Both groups share the dock element. The viewer form goes into dockGroup, the dock widgets of
 * panels into this one.
 */
const toolGroup = webutil.createpanelgroup(byId("dock"), 2);

/**
 * Tells QivWebPanel where things go on this page. Panels ask this object for a dock widget or the
 * sidebar elements, so they need no knowledge of the ids. openDock is empty, so a request to open
 * the dock changes nothing here.
 */
const layout: PanelLayout = {
  createDockWidget: (name, open) => webutil.createCollapseElement(toolGroup, name, open),
  openDock: () => {},
  // The width comes as a plain number, and CSS ignores a nonzero width without a unit.
  setsidebarwidth: (width) => (byId("sidebar").style.width = `${width}px`),
  getSidebarElements: () => ({ header: byId("sidebarheader"), widget: byId("sidebarbody") }),
};

/**
 * Returns a handler and shows nothing yet, so say("Copy") can stand in a menu table. Code that
 * needs the alert at once calls the result too, as in say(text)().
 */
const say = (what: string) => () => webutil.createAlert(`You chose ${what}.`);

/** A form as the viewers and modules have them. */
function fillForm(parent: HTMLElement): void {
  // lil-gui chooses each control from the type of the value here and the extra arguments: a number
  // with limits becomes a slider, a boolean a checkbox and a list of strings a dropdown. Edits are
  // written back into this object, which is separate for each call.
  const values = { Smoothness: 2.5, Interpolate: true, Mode: "Both", Name: "cortex", Rate: 25 };
  const form = new GUI({ container: parent, autoPlace: false, width: 270 });
  webutil.removedatclose(form);
  form.add(values, "Smoothness", 0, 10, 0.1);
  form.add(values, "Interpolate");
  form.add(values, "Mode", ["Both", "Positive", "Negative"]);
  const folder = form.addFolder("Movie");
  folder.add(values, "Name");
  folder.add(values, "Rate", 5, 50, 1);
}

/**
 * Runs for several panels, so it makes new elements on each call and keeps no references to them.
 */
function fillWidgets(parent: HTMLElement): void {
  const bar = webutil.createbuttonbar({ parent, css: { marginTop: "10px" } });
  webutil.createbutton({ name: "Run", type: "success", parent: bar, tooltip: "Execute it" });
  webutil.createbutton({ name: "Undo", type: "warning", parent: bar, tooltip: "Undo it" });
  webutil.createbutton({ name: "Redo", type: "info", parent: bar, tooltip: "Redo it" });
  const options = webutil.createDropdownMenu("More", bar);
  for (const name of ["Reset Parameters", "Load Parameters", "Save Parameters"]) {
    webutil.createDropdownItem(options, name, say(name));
  }
  const row = webutil.creatediv({ parent, css: { margin: "10px 0" } });
  // Without "as const" the names would widen to string and lose the literal types that the type
  // option is given.
  const types = ["default", "primary", "success", "info", "warning", "danger", "link"] as const;
  for (const type of types) {
    webutil.createbutton({ name: type, type, parent: row, css: { margin: "0 4px 4px 0" } });
  }
  for (const type of types) {
    webutil.createlabel({ name: type, type, parent: row, css: { margin: "0 4px 4px 0" } });
  }
  webutil.enablebutton(webutil.createbutton({ name: "disabled", parent: row }), false);
  webutil.createcheckbox({ name: "Labels", checked: true, parent });
  webutil.createcheckbox({ name: "Overwrite", parent });
  webutil.createradiobuttonset({ values: ["Image", "Overlay"], parent });
  webutil.createselect({
    values: ["All", "Left", "Right"],
    parent,
    index: 1,
    tooltip: "Which hemisphere",
  });
  // Comes after the widgets with tooltip texts have been put into parent; an earlier call would
  // meet a parent without them.
  webutil.tooltip(parent);
}

/**
 * Works on an element that is not shown yet, because the parts are looked up below parent and not
 * in the document. The "Large" entry relies on this when it fills the modal before showing it.
 */
function fillTable(parent: HTMLElement): void {
  const id = webutil.createWithTemplate(webutil.getTemplates().qivscrolltable, parent);
  // The id keeps the lookup within the table just made, even if parent holds others. It must be
  // usable in a selector as it stands, so it can't begin with a digit.
  const part = (name: string) => parent.querySelector<HTMLElement>(`#${id} .${name}`)!;
  const row = (cells: string[], tag: "th" | "td") => {
    // Cell texts are set through textContent, so characters such as "<" appear as they are and are
    // not read as markup.
    const line = document.createElement("tr");
    for (const text of cells)
      line.append(Object.assign(document.createElement(tag), { textContent: text }));
    return line;
  };
  part("qivthead").append(row(["#", "Peak", "Size"], "th"));
  // Gives 25 rows with falling sizes: row 1 has the peak "1, 45, 30" and size 1930, row 25 has
  // size 250.
  for (let index = 1; index <= 25; index += 1) {
    const cells = [String(index), `${index}, 45, 30`, String(2000 - 70 * index)];
    part("qivtbody").append(row(cells, "td"));
  }
  part("qivtscroll").style.height = "160px";
}

/**
 * The presence of children makes a folder. An empty list counts as one too, since the tests below
 * ask whether children is truthy.
 */
interface Scan {
  text: string;
  children?: Scan[];
}

/** A study whose files can be moved, as a tree. */
function fillTree(parent: HTMLElement): void {
  const nodes: Scan[] = [
    { text: "anat", children: [{ text: "t1.nii.gz" }, { text: "t2.nii.gz" }] },
    { text: "func", children: [{ text: "rest.nii.gz" }] },
    { text: "notes.txt" },
  ];
  // Joins the texts of a list of nodes, so [func] gives "func" and an empty list gives an empty
  // text.
  const names = (scans: Scan[]) => scans.map(({ text }) => text).join("/");
  new webutil.TreeView({
    parent,
    label: "Study",
    nodes,
    open: [nodes[0]],
    iconOf: ({ children }) => (children ? "folder" : "file-earmark"),
    // Shows three cases: "notes.txt" has no entries, "func" has both with "Load Image" disabled,
    // and "t1.nii.gz" has both enabled.
    menuOf: ({ text, children }) =>
      text === "notes.txt"
        ? []
        : [
            { name: "File Info", callback: say(text) },
            { name: "Load Image", callback: say(`to load ${text}`), disabled: Boolean(children) },
          ],
    onActivate: ({ text }) => say(`to open ${text}`)(),
    onMove: ({ node, from, to }) => say(`${node.text} from ${names(from)} to ${names(to)}`)(),
  });
}

const toolNames = ["Smooth Image", "Threshold", "Atlas Tool", "Landmark Editor", "Reslice"];
/**
 * The keys become the labels of the Tools menu, in the order in which they are added.
 */
const panels = Object.fromEntries(
  toolNames.map((name) => [name, new QivWebPanel(layout, { name, dual: name === "Atlas Tool" })]),
);
// The menu shows the key, so this panel is listed as "Clusters" although its own name is "Cluster
// Analyzer".
panels.Clusters = new QivWebPanel(layout, { name: "Cluster Analyzer", mode: "sidebar" });
panels.Snapshot = new QivWebPanel(layout, {
  name: "Viewer Snapshot",
  permanent: true,
  hasfooter: true,
});
panels.Snapshot.getFooter().append("The footer of the panel");
fillForm(webutil.createCollapseElement(dockGroup, "Viewer Controls"));
// Reaches the panels that exist at this point. Study is added afterwards and therefore holds just
// the tree, while Clusters gets its table below these widgets.
for (const panel of Object.values(panels)) fillWidgets(panel.getWidget());
fillTable(panels.Clusters.getWidget());
panels.Study = new QivWebPanel(layout, { name: "Study", dual: true });
fillTree(panels.Study.getWidget());

const dialog = webutil.createdialog("Region of Interest", 420, -300, 340, 140);
dialog.getWidget()!.append("A dialog that leaves the page usable. ".repeat(30));
webutil.createbutton({ name: "Export", type: "primary", parent: dialog.getFooter()! });
/**
 * Not appended to the document here; the "Show Console" entry calls its show method.
 */
const consoleElement = document.createElement("qivweb-console");

const menubar = document.querySelector("qivweb-topmenubar")!.getMenuBar()!;
/**
 * Maps a menu title to its entries, and each label to its callback. Overlay is empty because the
 * loop below fills it through a helper. Tools is computed from panels right here, so a panel added
 * later would have no entry.
 */
const menus: Record<string, Record<string, (() => unknown) | null>> = {
  File: { "Save Image": say("Save Image"), "": null, "Restart Application": say("Restart") },
  Overlay: {},
  Edit: { "Copy Viewer State": say("Copy"), "Paste Viewer State": say("Paste") },
  Display: { "Show Dialog": () => dialog.show(), "Show Console": () => consoleElement.show() },
  Alerts: {
    Information: () =>
      webutil.createAlert(html`Image saved in <a href="#">brain.nii.gz</a>.<br />Second line.`),
    Progress: () =>
      webutil.createAlert("Registering…", "progress", 0, 0, { makeLoadSpinner: true }),
    Error: () => webutil.createAlert("Failed to read <b>brain</b>.nii.gz", true),
  },
  "Image Processing": Object.fromEntries(
    Array.from({ length: 34 }, (_, index) => [`Module ${index + 1}`, say(`module ${index + 1}`)]),
  ),
  Tools: Object.fromEntries(
    Object.entries(panels).map(([name, panel]) => [name, () => panel.show()]),
  ),
  Dialogs: {
    Alert: () => webutil.alertDialog("can not load objectmap if no image is in memory"),
    // The arrow function puts off reading questions, a const that is declared further down. Naming
    // questions.confirm directly would throw while this table is built.
    Confirm: () => questions.confirm(),
    Prompt: () => questions.prompt(),
    "Enter Name": () => webutil.createRenameInputModal(console.log),
    Failure: () => webutil.showErrorModal(),
    Choice: () => questions.choice(),
    Large: () => {
      const modal = webutil.createmodal("Viewer Information", "modal-lg");
      fillTable(modal.body);
      modal.show();
    },
  },
  Help: {
    About: () => webutil.aboutDialog("Please cite us."),
    "Toggle Dark/Bright Mode": () => colormode.toggleColorMode(),
    "A long entry that would leave the window": say("it"),
  },
};
// Menus appear in the order of the table. For File and Overlay the helpers run first, so their
// entries are added before those from the table.
for (const [name, items] of Object.entries(menus)) {
  const menu = webutil.createTopMenuBarMenu(name, menubar);
  if (name === "File") {
    // The callback may get a handle, a string or nothing. The typeof test must come first, because
    // "in" throws on a string; a string is shown as it is.
    const loaded = (file?: FileHandle) =>
      webutil.createAlert(
        `Loaded ${typeof file === "object" && "name" in file ? file.name : file}`,
      );
    webfileutil.createFileMenuItem(menu, "Load Image", loaded, { suffix: "NII" });
  }
  if (name === "Overlay") {
    apputilities.createBroadmannAtlasLoadMenuEntries(menu, (file) => say(file)());
  }
  for (const [item, action] of Object.entries(items)) webutil.createMenuItem(menu, item, action);
}

// The spread turns the files into an array, which has the map method that a FileList lacks.
webutil.createDragAndCropController((files) =>
  webutil.createAlert(`Dropped ${[...files].map((file) => file.name).join(", ")}`),
);

const questions = {
  confirm: () => webutil.confirmDialog("Are you sure? You will lose all unsaved data."),
  prompt: () => webutil.promptDialog("Please enter a description", "Unknown"),
  // Turns the callback into a promise, which stays pending for as long as the callback isn't
  // called.
  name: () => new Promise((resolve) => webutil.createRenameInputModal(resolve)),
  choice: () =>
    webutil.createRadioSelectModalPromise(
      html`<h4>Select File Source</h4>`,
      "Close",
      "local",
      webfileutil.getModeList(),
    ),
  emptyChoice: () =>
    webutil.createRadioSelectModalPromise("Select", "Close", "gone", webfileutil.getModeList()),
};

// Tests use these objects to do and see the same as a user of the page.
const gallery = {
  panels,
  dialog,
  consoleElement,
  webutil,
  webfileutil,
  apputilities,
  colormode,
  questions,
};
/**
 * Derived from the object, so a new member reaches the typed tests without a second declaration.
 */
export type Gallery = typeof gallery;
// Runs last, so the name appears once all the set-up above has gone through.
Object.assign(globalThis, { gallery });
