/*
 * Ranks the nodes by degree and turns the strongest into table rows in a sidebar panel. The
 * matrices supply the order and the degrees, the parcellation supplies place and lobe, and the
 * node's index joins the two. Each row carries a callback that passes this index to the caller.
 */
import { html } from "lit-html";
import { QivWebPanel, type PanelLayout } from "../../coreweb/qivweb_panel.js";
import type { ConnMatrix } from "../../algorithms/connectivity/qiv_connmatrix.js";
import type { QivParcellation } from "../../algorithms/connectivity/qiv_parcellation.js";
import { createPlaceTable } from "../page/placetable.js";
import { writeDegree } from "./legends.js";
import { gui_Lobes } from "./vocabulary.js";

const columns = [
  { title: "#", width: 5 },
  { title: "Node", width: 15 },
  { title: "Details", width: 80 },
];

/**
 * Makes a panel that lists the tenth of all nodes with the strongest connections. `choose` is
 * called with the index of the node that the user chooses.
 */
export function createKeyNodePanel(
  layout: PanelLayout,
  nodes: QivParcellation,
  matrices: ConnMatrix,
  choose: (node: number) => void,
): QivWebPanel {
  // With 268 nodes this is 267 / 10 = 26.7, so 27.
  const count = Math.round((nodes.rois.length - 1) / 10);
  const panel = new QivWebPanel(layout, {
    name: html`Top ${count} Nodes<br />(sorted by degree)`,
    width: 350,
    mode: "sidebar",
  });
  // The order is reversed before the cut, so that the cut keeps the end of the sorted list. Nodes
  // without connections are dropped after it, so there can be fewer rows than the title says.
  const rows = matrices
    .getSortedNodesByDegree(2)
    .reverse()
    .slice(0, count)
    .filter(({ degree }) => degree > 0)
    .map(({ node, degree }, i) => {
      const { x, y, z, attr } = nodes.getNode(node);
      const lobe = gui_Lobes[attr[0]] ?? "unknown";
      const details = `Degree=${writeDegree(degree)}\t(MNI=${[x, y, z].join()}, Lobe=${lobe})`;
      // The table shows the node counted from 1, but the callback gets the index from 0.
      return { cells: [`${i + 1}.`, node + 1, details], show: () => choose(node) };
    });
  createPlaceTable(panel.getWidget(), columns, 2, rows);
  return panel;
}
