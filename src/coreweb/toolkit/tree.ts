import { html, nothing, render } from "lit-html";
import { icon } from "./content.js";
import { openContextMenu, type ContextMenuEntry } from "./contextmenu.js";

/** A node of a tree. It may have further properties, which the tree ignores. */
export interface TreeNode<Node> {
  text: string;
  children?: Node[];
}

export interface TreeMove<Node> {
  node: Node;
  /** The nodes above the moved one, from the top level down, before and after the move. */
  from: Node[];
  to: Node[];
  /** Moves the node back. */
  undo: () => void;
}

export interface TreeOptions<Node> {
  parent: HTMLElement;
  /** Describes the tree for screen readers. */
  label: string;
  /**
   * The nodes of the top level. When the user moves a node, this list and the lists of children
   * change.
   */
  nodes: Node[];
  /** The nodes that are open at first. */
  open?: Node[];
  /** Gives the icon of a node: the name of a glyph of the icon font. */
  iconOf?: (node: Node) => string;
  /** Gives the context menu of a node. A right click selects the node before opening it. */
  menuOf?: (node: Node) => ContextMenuEntry[];
  onSelect?: (node: Node) => unknown;
  /** Called after a double click or Enter. These also open and close nodes with children. */
  onActivate?: (node: Node) => unknown;
  /** Called after the user has moved a node. Without this, nodes can't be dragged. */
  onMove?: (move: TreeMove<Node>) => unknown;
}

interface Row<Node> {
  node: Node;
  ancestors: Node[];
  siblings: Node[];
  /** The node's index among its siblings. */
  position: number;
}

/**
 * Rows that are drawn at once. Studies may have many thousands of files, which nobody sees
 * together.
 */
const rowsAtOnce = 500;

type DropPlace = "before" | "into" | "after";

/** A tree in which one node can be selected. It has the usual keys of trees. */
export class TreeView<Node extends TreeNode<Node>> {
  private readonly element = document.createElement("ul");
  private readonly openNodes: Set<Node>;
  /** The nodes that aren't hidden in a closed one, from the top. */
  private rows: Row<Node>[] = [];
  private selectedNode: Node | null = null;
  private dragged: Row<Node> | null = null;
  /** The number of rows that are drawn. More are added when the user scrolls to their end. */
  private drawnRows = rowsAtOnce;
  private readonly end = document.createElement("div");
  private readonly endWatch = new IntersectionObserver(([{ isIntersecting }]) => {
    if (isIntersecting) this.drawMore();
  });

  constructor(private readonly options: TreeOptions<Node>) {
    this.openNodes = new Set(options.open);
    const { element } = this;
    element.className = "qivtree qivnodrag";
    element.role = "tree";
    element.ariaLabel = options.label;
    element.addEventListener("click", (event) => this.handleClick(event));
    element.addEventListener("dblclick", (event) => {
      const row = this.rowAt(event);
      if (row && !isButton(event)) this.activate(row.node);
    });
    element.addEventListener("contextmenu", (event) => {
      event.preventDefault();
      const row = this.rowAt(event);
      if (row) this.openMenu(row.node, { x: event.clientX, y: event.clientY });
    });
    element.addEventListener("keydown", (event) => this.handleKey(event));
    if (options.onMove) this.enableDrag();
    options.parent.append(element, this.end);
    this.draw();
    this.endWatch.observe(this.end);
  }

  getSelected(): Node | null {
    return this.selectedNode;
  }

  /** The nodes from the top level down to this one; empty when the tree doesn't have it. */
  getPath(node: Node): Node[] {
    const find = (nodes: Node[]): Node[] => {
      for (const candidate of nodes) {
        if (candidate === node) return [node];
        const below = find(candidate.children ?? []);
        if (below.length > 0) return [candidate, ...below];
      }
      return [];
    };
    return find(this.options.nodes);
  }

  select(node: Node): void {
    for (const above of this.getPath(node).slice(0, -1)) this.openNodes.add(above);
    this.selectedNode = node;
    this.draw();
    this.elementOf(node)?.focus();
    this.options.onSelect?.(node);
  }

  // Drawing

  /** Draws the tree again. Call this when texts, icons or menus have changed. */
  refresh(): void {
    this.draw();
  }

  private listRows(siblings: Node[], ancestors: Node[] = []): Row<Node>[] {
    return siblings.flatMap((node, position) => [
      { node, ancestors, siblings, position },
      ...(this.openNodes.has(node) ? this.listRows(node.children ?? [], [...ancestors, node]) : []),
    ]);
  }

  private draw(): void {
    this.rows = this.listRows(this.options.nodes);
    const selected = this.rows.findIndex(({ node }) => node === this.selectedNode);
    const withKeys = Math.max(selected, 0);
    this.drawnRows = Math.max(this.drawnRows, selected + 1);
    const drawn = this.rows.slice(0, this.drawnRows);
    render(
      drawn.map((row, i) => this.drawRow(row, i === withKeys)),
      this.element,
    );
  }

  private drawMore(): void {
    if (this.drawnRows >= this.rows.length) return;
    this.drawnRows += rowsAtOnce;
    this.draw();
    // The end may still be in sight. The observer only reports this if it starts anew.
    this.endWatch.unobserve(this.end);
    this.endWatch.observe(this.end);
  }

  private drawRow({ node, ancestors, siblings, position }: Row<Node>, isWithKeys: boolean) {
    const { iconOf, menuOf, onMove } = this.options;
    const isOpen = this.openNodes.has(node);
    const arrow = isOpen ? "chevron-down" : "chevron-right";
    return html`
      <li
        role="treeitem"
        tabindex=${isWithKeys ? 0 : -1}
        draggable=${onMove ? "true" : "false"}
        aria-level=${ancestors.length + 1}
        aria-posinset=${position + 1}
        aria-setsize=${siblings.length}
        aria-selected=${node === this.selectedNode}
        aria-expanded=${node.children?.length ? isOpen : nothing}
      >
        ${ancestors.map(() => html`<span class="qivtreeindent"></span>`)}
        <span class="qivtreearrow">${node.children?.length ? icon(arrow) : nothing}</span>
        ${iconOf ? icon(iconOf(node)) : nothing}
        <span class="qivtreetext">${node.text}</span>
        ${
          menuOf && menuOf(node).length > 0
            ? html`<button class="qivtoggle" type="button" tabindex="-1" title="Actions">
                ${icon("three-dots")}
              </button>`
            : nothing
        }
      </li>
    `;
  }

  private elementOf(node: Node): HTMLElement | undefined {
    const index = this.rows.findIndex((row) => row.node === node);
    return this.element.querySelectorAll<HTMLElement>("li")[index];
  }

  private rowAt({ target }: Event): Row<Node> | undefined {
    const item = (target as Element).closest("li");
    return item ? this.rows[[...this.element.querySelectorAll("li")].indexOf(item)] : undefined;
  }

  // Actions

  private toggle(node: Node): void {
    if (!node.children?.length) return;
    if (!this.openNodes.delete(node)) this.openNodes.add(node);
    this.draw();
  }

  private activate(node: Node): void {
    this.toggle(node);
    this.options.onActivate?.(node);
  }

  private openMenu(node: Node, place: { x: number; y: number }): void {
    this.select(node);
    openContextMenu(this.options.menuOf?.(node) ?? [], place, this.elementOf(node)!);
  }

  private handleClick(event: MouseEvent): void {
    const row = this.rowAt(event);
    if (!row) return;
    if (isButton(event)) {
      // Otherwise the click would also close the menu that it opens.
      event.stopPropagation();
      const { left, bottom } = (event.target as Element).closest("button")!.getBoundingClientRect();
      this.openMenu(row.node, { x: left, y: bottom });
      return;
    }
    if ((event.target as Element).closest(".qivtreearrow")) this.toggle(row.node);
    this.select(row.node);
  }

  private handleKey(event: KeyboardEvent): void {
    const index = this.rows.indexOf(this.rowAt(event)!);
    const row = this.rows[index];
    if (!row || event.ctrlKey || event.altKey || event.metaKey) return;
    const { node, ancestors } = row;
    const isOpen = this.openNodes.has(node) && Boolean(node.children?.length);
    const go = (target: Node | undefined) => target && this.select(target);
    switch (event.key) {
      case "ArrowDown":
        go(this.rows[index + 1]?.node);
        break;
      case "ArrowUp":
        go(this.rows[index - 1]?.node);
        break;
      case "ArrowRight":
        if (isOpen) go(node.children![0]);
        else this.toggle(node);
        break;
      case "ArrowLeft":
        if (isOpen) this.toggle(node);
        else go(ancestors.at(-1));
        break;
      case "Home":
        go(this.rows[0].node);
        break;
      case "End":
        go(this.rows.at(-1)!.node);
        break;
      case "Enter":
        this.activate(node);
        break;
      case " ":
        this.select(node);
        break;
      case "ContextMenu":
      case "F10": {
        if (event.key === "F10" && !event.shiftKey) return;
        const { left, bottom } = this.elementOf(node)!.getBoundingClientRect();
        this.openMenu(node, { x: left + 20, y: bottom });
        break;
      }
      default:
        return;
    }
    event.preventDefault();
  }

  // Moving nodes

  private enableDrag(): void {
    const { element } = this;
    let marked: HTMLElement | undefined;
    const mark = (item?: HTMLElement, place?: DropPlace) => {
      if (marked) delete marked.dataset.drop;
      if (item && place) item.dataset.drop = place;
      marked = item;
    };
    element.addEventListener("dragstart", (event) => {
      this.dragged = this.rowAt(event) ?? null;
      if (this.dragged) event.dataTransfer!.setData("text/plain", this.dragged.node.text);
    });
    element.addEventListener("dragover", (event) => {
      const row = this.rowAt(event);
      mark();
      if (!row || !this.dragged || !this.canMoveTo(row)) return;
      mark(this.elementOf(row.node), dropPlace(event));
      event.preventDefault();
    });
    element.addEventListener("drop", (event) => {
      const row = this.rowAt(event);
      if (!row || !this.dragged || !this.canMoveTo(row)) return;
      event.preventDefault();
      this.move(this.dragged, row, dropPlace(event));
    });
    element.addEventListener("dragend", () => {
      mark();
      this.dragged = null;
    });
  }

  /** Whether the dragged node can move to this row. It can't be moved below itself. */
  private canMoveTo({ node, ancestors }: Row<Node>): boolean {
    return ![node, ...ancestors].includes(this.dragged!.node);
  }

  private move(row: Row<Node>, target: Row<Node>, place: DropPlace) {
    const { node, ancestors, siblings, position } = row;
    siblings.splice(position, 1);
    if (place === "into") {
      (target.node.children ??= []).push(node);
    } else {
      const index = target.siblings.indexOf(target.node);
      target.siblings.splice(place === "after" ? index + 1 : index, 0, node);
    }
    this.select(node);
    const to = place === "into" ? [...target.ancestors, target.node] : target.ancestors;
    const undo = () => {
      const present = to.at(-1)?.children ?? this.options.nodes;
      if (!present.includes(node)) return;
      present.splice(present.indexOf(node), 1);
      siblings.splice(position, 0, node);
      if (this.selectedNode === node) this.select(node);
      else this.draw();
    };
    this.options.onMove!({ node, from: ancestors, to, undo });
  }
}

function isButton({ target }: Event): boolean {
  return Boolean((target as Element).closest("button"));
}

/** Where a node is dropped: at the edges of a row before or after it, in the middle into it. */
function dropPlace(event: DragEvent): DropPlace {
  const item = (event.target as Element).closest("li")!;
  const { top, height } = item.getBoundingClientRect();
  const depth = (event.clientY - top) / height;
  if (depth < 0.25) return "before";
  return depth > 0.75 ? "after" : "into";
}
