import { QivWebPanel } from "../../coreweb/qivweb_panel.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { replaceWork } from "../../coreweb/unsavedwork.js";
import type { ModuleManager } from "../viewer/pagetools.js";
import type { BaseViewerElement } from "../viewer/qivweb_baseviewerelement.js";

/** The members of an application that the transfer tool needs. */
interface TransferringApplication {
  VIEWERS: BaseViewerElement[];
  num_independent_viewers: number;
  stateFiles: { retrieve(): Promise<void> };
  storeState(): void;
  setVisibleTab(tab: number): void;
}

type Row = [type: webutil.WidgetStyle, buttons: Record<string, () => unknown>];

/** The buttons that move images and overlays between two viewers, or within one. */
function transferRows(app: TransferringApplication, manager: ModuleManager): Row[] {
  const { VIEWERS } = app;
  // If there is nothing to move, no image is replaced.
  const toImage = (from: number, to: number) => () =>
    replaceWork(
      () => VIEWERS[to].getImagesReplacedBy(VIEWERS[from].getobjectmap()),
      () => manager.transferOverlayToImage(from, to),
    );
  const toOverlay = (from: number, to: number) => () =>
    replaceWork(
      () => [VIEWERS[from].getimage() && VIEWERS[to].getobjectmap()],
      () => manager.transferImageToOverlay(from, to),
    );
  const all = (from: number, to: number) => () =>
    replaceWork(
      () => [
        ...VIEWERS[to].getImagesReplacedBy(VIEWERS[from].getimage()),
        VIEWERS[from].getobjectmap() && VIEWERS[to].getobjectmap(),
      ],
      () => manager.transferImages(from, to),
    );
  if (app.num_independent_viewers < 2) {
    return [
      ["info", { "Copy Image → Overlay": toOverlay(0, 0) }],
      ["info", { "Copy Overlay → Image": toImage(0, 0) }],
    ];
  }
  return [
    [
      "success",
      {
        "V1 → V2": all(0, 1),
        "V2 → V1": all(1, 0),
        "V1 ↔ V2": () => manager.swapImages(),
      },
    ],
    [
      "info",
      {
        "V2 Im → V1 Ov": toOverlay(1, 0),
        "V1 Im → V2 Ov": toOverlay(0, 1),
      },
    ],
    [
      "info",
      {
        "V2 Ov → V1 Im": toImage(1, 0),
        "V1 Ov → V2 Im": toImage(0, 1),
      },
    ],
  ];
}

/**
 * Creates the transfer tool, a panel that stores and restores the application's state and moves images
 * between viewers. Adds an entry to the menu that opens it.
 */
export function createTransferTool(
  app: TransferringApplication,
  manager: ModuleManager | null,
  editmenu: HTMLElement,
): void {
  const isDual = app.num_independent_viewers > 1;
  const name = manager ? "Advanced Transfer Tool" : "App State Manager";
  const layout = app.VIEWERS[0].getLayoutController()!;
  const panel = new QivWebPanel(layout, { name, width: 300, dual: isDual });
  const undo = (isUndo: boolean) => () => manager?.getAlgorithmController()?.undoImage(isUndo);
  const rows: Row[] = [
    [
      "default",
      { "Store State": () => app.storeState(), "Retrieve State": () => app.stateFiles.retrieve() },
    ],
  ];
  if (manager) rows.push(...transferRows(app, manager));
  for (const [type, buttons] of rows) {
    const bar = addRow(panel);
    for (const [label, callback] of Object.entries(buttons)) {
      webutil.createbutton({ name: label, type, parent: bar, callback });
    }
  }
  if (manager) {
    const parent = addRow(panel);
    webutil.createbutton({ name: "Undo Image", type: "danger", parent, callback: undo(true) });
    webutil.createbutton({ name: "Redo Image", type: "warning", parent, callback: undo(false) });
  }
  webutil.createMenuItem(editmenu);
  webutil.createMenuItem(editmenu, name, () => {
    panel.show();
    // The panel is docked beside the first viewer, which may be in a hidden tab.
    app.setVisibleTab(1);
  });
}

function addRow(panel: QivWebPanel): HTMLElement {
  const row = webutil.creatediv({ parent: panel.getWidget(), css: { margin: "4px 0" } });
  return webutil.createbuttonbar({ parent: row });
}
