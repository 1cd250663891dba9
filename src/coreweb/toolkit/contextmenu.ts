import { Dropdown } from "bootstrap";
import { html } from "lit-html";
import { elementOf } from "./content.js";
import { createMenuItem } from "./menus.js";

export interface ContextMenuEntry {
  name: string;
  callback: () => unknown;
  disabled?: boolean;
}

/**
 * Opens a menu at a place in the window, in pixels. When it closes, `origin` gets the focus back.
 * Without entries nothing opens.
 */
export function openContextMenu(
  entries: readonly ContextMenuEntry[],
  place: { x: number; y: number },
  origin: HTMLElement,
): void {
  // A menu that is still open would only close by a click, not by a right click.
  document.querySelector<HTMLElement>(".qivcontextmenu > button")?.click();
  if (entries.length === 0) return;
  const holder = elementOf(html`
    <div class="qivcontextmenu">
      <button type="button" data-bs-toggle="dropdown" tabindex="-1" aria-hidden="true"></button>
      <ul class="dropdown-menu" role="menu"></ul>
    </div>
  `);
  holder.style.left = `${place.x}px`;
  holder.style.top = `${place.y}px`;
  const list = holder.querySelector("ul")!;
  for (const { name, callback, disabled } of entries) {
    const item = createMenuItem(list, name, disabled ? null : callback);
    if (disabled) {
      const link = item.querySelector("a")!;
      link.classList.add("disabled");
      link.ariaDisabled = "true";
    }
  }
  document.body.append(holder);
  const menu = new Dropdown(holder.querySelector("button")!);
  holder.addEventListener("hidden.bs.dropdown", () => {
    const hadFocus = holder.contains(document.activeElement);
    // Bootstrap still uses the menu after this event.
    setTimeout(() => {
      menu.dispose();
      holder.remove();
      if (hadFocus && document.activeElement === document.body) origin.focus();
    });
  });
  menu.show();
  list.querySelector<HTMLElement>("a:not(.disabled)")?.focus();
}
