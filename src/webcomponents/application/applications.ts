import type { SideTool } from "../viewer/pagetools.js";

/**
 * The features that only some applications have. This doesn't include their viewers and tools, which
 * each page names in the attributes of its application element.
 */
export interface Application {
  /** The application's own page in the manual. */
  manual?: string;
  /** The application has its own menus for loading files, so the common ones are left out. */
  hasFewMenus?: true;
  /** The application ignores images that are named on the command line of the desktop program. */
  ignoresCommandLine?: true;
  /** A menu entry reslices the overlay to the grid of the image. */
  reslicesOverlay?: true;
  /** A state file in the system's image folder that shows what the application can do. */
  sampleState?: string;
  /** The second viewer only follows the first one, so other applications ignore its state. */
  hasFollower?: true;
  /** The extension of the application's state files, if they contain images. */
  stateExtension?: string;
}

/** The applications by the names of their pages. */
const applications: Record<string, Application> = {
  viewer: {},
  dualviewer: {},
  overlayviewer: {
    manual: "overlayviewer.html",
    reslicesOverlay: true,
    sampleState: "viewer.qivwebstate",
    hasFollower: true,
  },
  editor: { manual: "imageeditor.html" },
  connviewer: { manual: "tools/conncontrol.html", ignoresCommandLine: true },
  spectviewer: { hasFewMenus: true, stateExtension: "diffspect" },
  paravision: { ignoresCommandLine: true },
};

/** The features of an application. Pages that aren't in the list have only the common ones. */
export function findApplication(name: string): Application {
  return Object.hasOwn(applications, name) ? applications[name] : {};
}

type Elements = HTMLElementTagNameMap;

interface ToolBeside {
  /** The tag of the tool, which must be a `SideTool`. */
  element: {
    [Tag in keyof Elements]: Elements[Tag] extends SideTool ? Tag : never;
  }[keyof Elements];
  /** The attribute by which the application element names the tool. */
  attribute: `qiv-${string}`;
  /** The tool's name in the states of applications. */
  stateName: string;
  /** The text of the tool's entry in the Edit menu. */
  text: string;
  /** Milliseconds between restoring a state and opening the tool. */
  restoreDelay: number;
}

/** The tools beside the viewers. The Edit menu has an entry for each one that the page has. */
export const toolsBeside = [
  {
    element: "qivweb-atlastoolelement",
    attribute: "qiv-atlastoolid",
    stateName: "atlascontrol",
    text: "Atlas Tool",
    restoreDelay: 100,
  },
  {
    element: "qivweb-blobanalyzerelement",
    attribute: "qiv-blobanalyzerid",
    stateName: "clustertool",
    text: "Cluster Info Tool",
    restoreDelay: 500,
  },
] as const satisfies ToolBeside[];
