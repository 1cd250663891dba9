/** Opens files that are dropped on the page, or named in its address or on the command line. */
import { platform } from "#platform";
import * as genericio from "../../core/qiv_genericio.js";
import type { FileHandle } from "../../core/qiv_genericio.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import type { PaintTool } from "../viewer/pagetools.js";
import type { BaseViewerElement } from "../viewer/qivweb_baseviewerelement.js";
import { attempt } from "./attempt.js";

/** The members of an application that open files. `viewerno` is the index of a viewer. */
export interface FileOpener {
  VIEWERS: BaseViewerElement[];
  num_independent_viewers: number;
  stateFiles: { restoreHandedOver(called: string): Promise<void> };
  getApplicationStateFilenameExtension(storeImages: boolean): string;
  loadApplicationState(file: FileHandle): Promise<unknown>;
  loadImage(file: FileHandle, viewerno: number): Promise<void>;
  loadOverlay(file: FileHandle, viewerno: number): Promise<void>;
}

/** Milliseconds that a new page must wait until the desktop's shell answers it. */
const settlingTime = 120;

/** Whether a file contains an application state, with or without images. Its name tells. */
function isApplicationState(app: FileOpener, file: FileHandle): boolean {
  const extension = genericio.getFixedLoadFileName(file).split(".").at(-1);
  return [true, false].some(
    (storeImages) => extension === app.getApplicationStateFilenameExtension(storeImages),
  );
}

/** Opens an image in a viewer, or a state in the whole application. */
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

/** Opens the files that the user named on the command line of the desktop program. */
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
 * The file that a parameter of the page's address names, or an empty text. Relative names are relative
 * to the page, even if the user's files come from a file server.
 */
function calledFile(parameter: string): string {
  const name = webutil.getQueryParameter(parameter) ?? "";
  const isRelative = name !== "" && !/^(\/|[a-z]+:)/i.test(name);
  return isRelative && genericio.getFileServerObject() ? new URL(name, location.href).href : name;
}

/** Opens the files that are named in the page's address. */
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

/** Opens a dropped state, or an image with its overlay in the viewer where they were dropped. */
export function openDropped(
  app: FileOpener,
  [image, overlay]: FileList,
  { clientX }: DragEvent,
): void {
  const [first] = app.VIEWERS;
  const canvas = first.getLayoutController()!.getcanvas();
  // A file dropped beside the viewers must not open in one that is hidden.
  const [, share] = first.cleararea;
  const isBelow = first.getInsideViewer(clientX - canvas.getBoundingClientRect().left);
  const viewerno = share === 1 || isBelow ? 0 : 1;
  const open = async () => {
    const kind = await openFile(app, image, viewerno);
    if (kind === "image" && overlay) await app.loadOverlay(overlay, viewerno);
  };
  attempt(open());
}
