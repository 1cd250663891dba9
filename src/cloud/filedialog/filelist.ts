import { html, render } from "lit-html";
import { creatediv, getuniqueid, icon } from "../../coreweb/qiv_webutil.js";
import type { DirectoryEntry } from "../qiv_baseserverclient.js";
import { isDirectory, isFile, sizeText } from "./filelisting.js";

/** The height of an entry in pixels, as in the style sheet. */
const entryHeight = 26;

/** How many entries are drawn above and below the visible ones, so that scrolling shows no gaps. */
const reserve = 20;

/** Keys that move the selection, and by how many entries. */
const moves = new Map([
  ["ArrowUp", -1],
  ["ArrowDown", 1],
  ["PageUp", -10],
  ["PageDown", 10],
  ["Home", -Infinity],
  ["End", Infinity],
]);

/**
 * Shows the entries of a folder as a list for mouse and keyboard. It stays fast with any number of
 * entries.
 */
export class FileList {
  readonly element = creatediv({
    classname: "qivweb-file-display qivweb-file-list qivweb-file-dialog",
  });
  /** Contains only the entries that are visible or nearly so. */
  private readonly drawn = creatediv({ parent: this.element });
  private readonly id = getuniqueid();
  private entries: DirectoryEntry[] = [];
  /** The index of the selected entry; -1 if there is none. */
  private position = -1;

  /**
   * `choose` is called when an entry is clicked, and `accept` when the user confirms the choice of
   * a file.
   */
  constructor(
    private readonly choose: (entry: DirectoryEntry) => void,
    private readonly accept: () => void,
  ) {
    Object.assign(this.element, { role: "listbox", tabIndex: 0, ariaLabel: "Files" });
    this.element.addEventListener("click", (event) => this.handleClick(event));
    this.element.addEventListener("keydown", (event) => this.handleKey(event));
    this.element.addEventListener("scroll", () => this.draw());
  }

  show(entries: DirectoryEntry[]): void {
    this.entries = entries;
    this.position = -1;
    this.element.scrollTop = 0;
    this.draw();
  }

  hasFocus(): boolean {
    return document.activeElement === this.element;
  }

  /** Takes the keyboard focus and selects the first entry. */
  focus(): void {
    this.element.focus();
    this.moveTo(0);
  }

  private draw(): void {
    const { scrollTop, clientHeight } = this.element;
    const start = Math.max(0, Math.floor(scrollTop / entryHeight) - reserve);
    const end = Math.ceil((scrollTop + clientHeight) / entryHeight) + reserve;
    const inSight = this.entries.slice(start, end);
    const below = this.entries.length - start - inSight.length;
    this.drawn.style.paddingTop = `${start * entryHeight}px`;
    this.drawn.style.paddingBottom = `${below * entryHeight}px`;

    const rows = inSight.map((entry, i) => {
      const label = isDirectory(entry)
        ? html`${icon("folder-fill")} <b>[${entry.text}]</b>`
        : html`${icon("file-earmark")} ${entry.text}`;
      return html`
        <div
          class="qivweb-file-entry"
          role="option"
          id="${this.id}-${start + i}"
          data-position=${start + i}
          title=${entry.text}
          aria-selected=${start + i === this.position}
          aria-setsize=${this.entries.length}
          aria-posinset=${start + i + 1}
        >
          <span>${label}</span><span>${isDirectory(entry) ? "" : sizeText(entry)}</span>
        </div>
      `;
    });
    const nothing = html`<p class="p-2">There is nothing to show here.</p>`;
    render(this.entries.length > 0 ? rows : nothing, this.drawn);
    this.element.setAttribute("aria-activedescendant", `${this.id}-${this.position}`);
  }

  private moveTo(position: number): void {
    this.position = Math.max(0, Math.min(position, this.entries.length - 1));
    const top = this.position * entryHeight;
    const { scrollTop, clientHeight } = this.element;
    const lowest = Math.max(0, top + entryHeight - clientHeight);
    this.element.scrollTop = Math.max(lowest, Math.min(scrollTop, top));
    this.draw();
  }

  private handleKey(event: KeyboardEvent): void {
    const move = moves.get(event.key);
    const entry: DirectoryEntry | undefined = this.entries[this.position];
    if (move !== undefined) {
      this.moveTo(this.position + move);
    } else if (entry && (event.key === "Enter" || event.key === " ")) {
      this.choose(entry);
      if (event.key === "Enter" && isFile(entry)) this.accept();
    } else {
      return;
    }
    event.preventDefault();
  }

  private handleClick(event: MouseEvent): void {
    const row = (event.target as Element).closest<HTMLElement>("[data-position]");
    if (!row) return;
    const position = Number(row.dataset.position);
    const entry = this.entries[position];
    if (event.detail < 2) {
      this.position = position;
      this.draw();
      this.choose(entry);
    } else if (position === this.position && isFile(entry)) {
      // Both clicks must hit the same entry. After a double click on a folder, the second click
      // hits whatever entry of the opened folder is there.
      this.accept();
    }
  }
}
