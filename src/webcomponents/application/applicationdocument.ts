import type { ViewerElementState } from "../viewer/viewerstate.js";
import type { toolsBeside } from "./applications.js";

/** What an application page shows. Each part is checked by the element that takes it back. */
export interface ApplicationState {
  viewer1: ViewerElementState;
  viewer2?: ViewerElementState;
  /** The tools whose panels are open. */
  sidetools: Partial<Record<(typeof toolsBeside)[number]["stateName"], true>>;
  landmarkcontrol?: object;
  connectivity?: object;
  /** A patient with scans, registrations and results. */
  spect?: object;
  /** The visible tab, 1 or 2. */
  activeViewer?: number;
}

/** A state file, and what pages hand to each other. */
export interface ApplicationDocument {
  /** The application that wrote it. */
  app: string;
  params: Partial<ApplicationState>;
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null;
}

/** Checks a document that came from outside. */
export function readApplicationDocument(document: unknown): ApplicationDocument {
  const { app, params } = isRecord(document) ? document : {};
  const name = typeof app === "string" ? app.replace(/2$/, "") : "";
  const isState =
    isRecord(params) && [params.viewer1, params.viewer2].every((part) => !part || isRecord(part));
  // The name becomes part of an address.
  if (!/^[\w-]+$/.test(name) || !isState) throw new Error("This is no application state.");
  return { app: name, params };
}
