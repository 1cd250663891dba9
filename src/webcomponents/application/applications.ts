/**
 * What sets the applications of the system apart, by the names of their pages. Which viewers and
 * tools a page has, the attributes of its application element say; all else that only some of them
 * offer stands here.
 */
export interface Application {
  /** Its own page of the manual. */
  manual?: string;
  /** Brings files in through menus of its own; the others are left out. */
  hasFewMenus?: true;
  /** Has no use for the images that the desktop program was called with. */
  ignoresCommandLine?: true;
  /** Can put the overlay on the grid of the image. */
  reslicesOverlay?: true;
  /** One of the system's images: a state that shows what the application can do. */
  sampleState?: string;
  /** The second viewer shows the image of the first one, so that others can do without it. */
  hasFollower?: true;
  /** What the names of its state files with images end in. */
  stateExtension?: string;
}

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

/** Any other page with an application element offers what all have. */
export function findApplication(name: string): Application {
  return Object.hasOwn(applications, name) ? applications[name] : {};
}

interface ToolBeside {
  element: keyof HTMLElementTagNameMap;
  /** With this the application's element names the tool of its page. */
  attribute: `qiv-${string}`;
  /** What it is called in the states of applications. */
  stateName: string;
  /** Of its entry in the Edit menu. */
  text: string;
  /** Time between the first look at a restored application and this tool, in milliseconds. */
  restoreDelay: number;
}

/** Tools beside the viewers, which the Edit menu opens where the page has them. */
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
