import type { ViewerElementState } from "../viewer/viewerstate.js";
import type { toolsBeside } from "./applications.js";

/** The state of an application page. Each part is checked by the element that restores it. */
export interface ApplicationState {
  viewer1: ViewerElementState;
  viewer2?: ViewerElementState;
  /** The tools whose panels are open. */
  sidetools: Partial<Record<(typeof toolsBeside)[number]["stateName"], true>>;
  landmarkcontrol?: object;
  connectivity?: object;
  /** The patient of the SPECT application, with scans, registrations and results. */
  spect?: object;
  /** The visible tab, 1 or 2. */
  activeViewer?: number;
}

/** The content of a state file. Pages also hand states to each other in this form. */
export interface ApplicationDocument {
  /** The name of the application that wrote the state. */
  app: string;
  params: Partial<ApplicationState>;
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null;
}

/** Checks a document from a file or from another page. */
export function readApplicationDocument(document: unknown): ApplicationDocument {
  const { app, params } = isRecord(document) ? document : {};
  const name = typeof app === "string" ? app.replace(/2$/, "") : "";
  const isState =
    isRecord(params) && [params.viewer1, params.viewer2].every((part) => !part || isRecord(part));
  // The name becomes part of an address, so only harmless characters are allowed.
  if (!/^[\w-]+$/.test(name) || !isState) throw new Error("This is no application state.");
  return { app: name, params };
}
