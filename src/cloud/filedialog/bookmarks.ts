/*
 * Keeps a short list of folder bookmarks, shows them as buttons and saves them in the user's
 * preferences. The constructor starts loading the stored list, and the bar is first drawn when it
 * arrives. Adding and removing go through `store`, which saves and redraws, while a click only
 * marks the bookmark, redraws and calls `goTo`. The mark itself is not saved with the list.
 */
import { html, render } from "lit-html";
import type { JsonValue } from "../../core/types.js";
import * as userpreferences from "../../core/qivweb_userpreferences.js";

type Bookmark = { name: string; path: string };

const mostBookmarks = 9;
const longestName = 23;

/**
 * Stored data may have another shape. The `{}` keeps null from failing in the destructuring, and
 * `load` drops entries that lack either string.
 */
function isBookmark(value: JsonValue): value is Bookmark {
  const { name, path } = (value ?? {}) as Partial<Bookmark>;
  return typeof name === "string" && typeof path === "string";
}

/** The user's favourite folders. All pages and all sources of files share them. */
export class Bookmarks {
  private favorites: Bookmark[] = [];
  /** The path of the bookmark that was added or used last. */
  private lastFavorite: string | null = null;

  constructor(
    private readonly bar: HTMLElement,
    private readonly goTo: (path: string) => unknown,
  ) {
    void this.load();
  }

  private async load(): Promise<void> {
    const stored = await userpreferences.safeGetItem("favoriteFolders");
    if (Array.isArray(stored)) this.favorites = stored.filter(isBookmark);
    this.draw();
  }

  add(path: string): void {
    if (this.favorites.length >= mostBookmarks) return;
    if (this.favorites.some((favorite) => favorite.path === path)) return;
    // A path of 30 characters is shown as `___` and its last 23; navigation and the duplicate test
    // use the full `path`.
    const name = path.length > longestName ? `___${path.slice(-longestName)}` : path;
    this.favorites.push({ name, path });
    this.lastFavorite = path;
    this.store();
  }

  /** Removes the bookmark that was added or used last. */
  removeLast(): void {
    const rest = this.favorites.filter(({ path }) => path !== this.lastFavorite);
    // Equal lengths mean that no bookmark was marked or matched, so there is nothing to save.
    if (rest.length === this.favorites.length) return;
    this.favorites = rest;
    this.lastFavorite = null;
    this.store();
  }

  private store(): void {
    userpreferences.setItem("favoriteFolders", this.favorites, true);
    this.draw();
  }

  private use(path: string): void {
    this.lastFavorite = path;
    this.draw();
    this.goTo(path);
  }

  private draw(): void {
    const pills = this.favorites.map(({ name, path }) => {
      const isLast = path === this.lastFavorite;
      return html`
        <button
          class="nav-link ${isLast ? "active" : ""}"
          type="button"
          title=${path}
          aria-current=${isLast}
          @click=${() => this.use(path)}
        >
          ${name || "[Root]"}
        </button>
      `;
    });
    const hint = html`<p class="p-2 m-0">Folders that you bookmark appear here.</p>`;
    render(
      html`<nav class="nav nav-pills flex-column" aria-label="Bookmarks">
        ${pills.length > 0 ? pills : hint}
      </nav>`,
      this.bar,
    );
  }
}
