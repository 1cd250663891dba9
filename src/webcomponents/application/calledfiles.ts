/** Files that nobody chose from a menu: those dropped, and those that the page was called with. */
import { platform } from "#platform";
import * as genericio from "../../core/qiv_genericio.js";
import type { FileHandle } from "../../core/qiv_genericio.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import type { PaintTool } from "../viewer/pagetools.js";
import type { BaseViewerElement } from "../viewer/qivweb_baseviewerelement.js";
import { attempt } from "./attempt.js";

/** An application that opens files; viewers are meant by their index. */
export interface FileOpener {
  VIEWERS: BaseViewerElement[];
  num_independent_viewers: number;
  stateFiles: { restoreHandedOver(called: string): Promise<void> };
  getApplicationStateFilenameExtension(storeImages: boolean): string;
  loadApplicationState(file: FileHandle): Promise<unknown>;
  loadImage(file: FileHandle, viewerno: number): Promise<void>;
  loadOverlay(file: FileHandle, viewerno: number): Promise<void>;
}

/** The desktop's shell answers a page that has stood for so long, in milliseconds. */
const settlingTime = 120;

/** Whether a file holds the state of an application, with images or without, going by its name. */
function isApplicationState(app: FileOpener, file: FileHandle): boolean {
  const extension = genericio.getFixedLoadFileName(file).split(".").at(-1);
  return [true, false].some(
    (storeImages) => extension === app.getApplicationStateFilenameExtension(storeImages),
  );
}

/** Opens a file in a viewer, or in the whole application when it holds a state. */
async function openFile(
  app: FileOpener,
  file: FileHandle,
  viewerno: number,
): Promise<"image" | "state"> {
  if (isApplicationState(app, file)) {
    await app.loadApplicationState(file);
    return "state";
  }
  await app.loadImage(file, viewerno);
  return "image";
}

/** Asks the desktop for the files that its user named on the command line. */
export function openDesktopArguments(app: FileOpener): void {
  const { shell } = platform;
  const open = async ([first, second]: string[]) => {
    if (!first) return;
    const hasRoom = app.num_independent_viewers > 1 && !isApplicationState(app, first);
    await Promise.all([
      openFile(app, first, 0),
      second && hasRoom ? openFile(app, second, 1) : null,
    ]);
  };
  shell?.listen("arguments-reply", (payload) => {
    const names = payload as string[];
    shell.send("ping", `Arguments received: ${names.join(",")}`);
    attempt(open(names));
  });
  setTimeout(() => shell?.send("arguments", document.title), settlingTime);
}

/**
 * A file that the address of the page names, or an empty text. A relative address is meant from the
 * page on, also for a user whose files come from a server.
 */
function calledFile(parameter: string): string {
  const name = webutil.getQueryParameter(parameter) ?? "";
  const isRelative = name !== "" && !/^(\/|[a-z]+:)/i.test(name);
  return isRelative && genericio.getFileServerObject() ? new URL(name, location.href).href : name;
}

/** Opens what the address of the page names. */
export function openQueryParameters(app: FileOpener, paintTool: PaintTool | null): void {
  const given = (name: string) => webutil.getQueryParameter(name) ?? "";
  const showOverlay = (file: string, viewerno: number) =>
    paintTool && viewerno === 0 ? paintTool.loadobjectmap(file) : app.loadOverlay(file, viewerno);
  const open = async (image: string, overlay: string, viewerno: number) => {
    await app.loadImage(image, viewerno);
    if (overlay) await showOverlay(overlay, viewerno);
  };

  const [load, image, image2] = ["load", "image", "image2"].map(calledFile);
  if (load) {
    attempt(app.loadApplicationState(load));
  } else if (image) {
    attempt(open(image, calledFile("overlay"), 0));
    if (image2 && app.num_independent_viewers > 1) {
      attempt(open(image2, calledFile("overlay2"), 1));
    }
  }
  if (given("restorestate")) void app.stateFiles.restoreHandedOver(given("restorestate"));
}

/** Opens a state, or an image and its overlay in the viewer that they were dropped on. */
export function openDropped(
  app: FileOpener,
  [image, overlay]: FileList,
  { clientX }: DragEvent,
): void {
  const [first] = app.VIEWERS;
  const canvas = first.getLayoutController()!.getcanvas();
  // Beside the viewers, too, a file must not fall into one that is hidden.
  const [, share] = first.cleararea;
  const isBelow = first.getInsideViewer(clientX - canvas.getBoundingClientRect().left);
  const viewerno = share === 1 || isBelow ? 0 : 1;
  const open = async () => {
    const kind = await openFile(app, image, viewerno);
    if (kind === "image" && overlay) await app.loadOverlay(overlay, viewerno);
  };
  attempt(open());
}
