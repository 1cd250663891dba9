/*
 * Builds a fixed tree of a patient's scans, registrations and Tmap, and picks an icon for a node.
 * Each leaf carries menu entries that pass its own study or operation to the given actions.
 * Nothing about the data is stored in the nodes: `isFilled` asks the module again at each call, so
 * the same tree stays usable after a step has changed the state.
 */
import type { ContextMenuEntry, TreeNode } from "../../coreweb/qiv_webutil.js";
import type { diffSpectModule } from "../../modules/spect/diffspect.js";
import type { ResliceOperation } from "../../modules/spect/spectsteps.js";

export type Study = "ictal" | "interictal" | "mri";

export interface DataNode extends TreeNode<DataNode> {
  /** Whether there is something to show. */
  isFilled?: () => boolean;
  entries?: ContextMenuEntry[];
}

interface DataActions {
  loadStudy(study: Study): unknown;
  showStudy(study: Study): unknown;
  showRegistration(operation: ResliceOperation): unknown;
  showTmap(): unknown;
}

const studyNames: Record<Study, string> = { interictal: "Interictal", ictal: "Ictal", mri: "MRI" };

/** The tree of a patient's data, in the order in which the data are made. */
export function createDataNodes(module: diffSpectModule, actions: DataActions): DataNode[] {
  const study = (slot: Study): DataNode => ({
    text: studyNames[slot],
    // Only null counts as empty here, so a slot must be reset to null, not to undefined, to look
    // unfilled again.
    isFilled: () => module.app_state[slot] !== null,
    entries: [
      { name: `Load ${studyNames[slot]}`, callback: () => actions.loadStudy(slot) },
      { name: "Show Image", callback: () => actions.showStudy(slot) },
    ],
  });
  const registration = (text: string, operation: ResliceOperation): DataNode => ({
    text,
    isFilled: () => module.canReslice(operation),
    entries: [{ name: "Show Registration", callback: () => actions.showRegistration(operation) }],
  });
  const tmap: DataNode = {
    text: "Tmap Image",
    isFilled: () => module.app_state.tmap !== null,
    entries: [{ name: "Show Image", callback: () => actions.showTmap() }],
  };
  return [
    { text: "Images", children: [study("interictal"), study("ictal"), study("mri")] },
    {
      text: "Registrations",
      children: [
        registration("ATLAS to Interictal", "inter2Atlas"),
        registration("ATLAS to Ictal", "ictal2Atlas"),
        registration("Interictal to Ictal", "inter2ictal"),
      ],
    },
    { text: "Diff SPECT", children: [tmap] },
  ];
}

/**
 * A node without `isFilled` is a group: "Images" gives "folder", while "MRI" gives "circle" until
 * its slot is filled.
 */
export function iconOf({ isFilled }: DataNode): string {
  if (!isFilled) return "folder";
  return isFilled() ? "check-circle-fill" : "circle";
}
