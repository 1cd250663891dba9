import { html } from "lit-html";
import { contentNode, elementOf, type Content } from "./content.js";
import { getuniqueid } from "./templates.js";
import { disableDrag } from "./widgets.js";

export type MenuCallback = (event: MouseEvent) => unknown;

/** Moves an open list to the left when it would leave the window. */
function keepInside(list: HTMLElement): void {
  list.style.marginLeft = "";
  const excess = list.getBoundingClientRect().right - document.documentElement.clientWidth;
  if (excess > 0) list.style.marginLeft = `${-Math.ceil(excess)}px`;
}

/**
 * Gives the focus back to a menu's button when the list closes. If the chosen entry then opens a
 * dialog, the focus returns to the button afterwards.
 */
function keepFocus(entry: HTMLElement): void {
  entry.addEventListener("hide.bs.dropdown", () => {
    const button = entry.querySelector<HTMLElement>("[data-bs-toggle=dropdown]")!;
    if (entry.querySelector(".dropdown-menu")!.contains(document.activeElement)) button.focus();
  });
}

/** Adds a menu to a menu bar's list and gives the list of its items. */
export function createTopMenuBarMenu(name: Content, parent: HTMLElement): HTMLElement {
  const entry = elementOf(html`
    <li class="nav-item dropdown">
      <a
        class="nav-link dropdown-toggle"
        href="#"
        role="button"
        data-bs-toggle="dropdown"
        aria-haspopup="menu"
        aria-expanded="false"
        >${name}</a
      >
      <ul class="dropdown-menu" role="menu"></ul>
    </li>
  `);
  const list = entry.querySelector("ul")!;
  disableDrag(list);
  entry.addEventListener("shown.bs.dropdown", () => keepInside(list));
  keepFocus(entry);
  parent.append(entry);
  return list;
}

/** Adds a small button that opens a list and gives the list of its items. */
export function createDropdownMenu(name: Content, parent: HTMLElement): HTMLElement {
  const id = getuniqueid();
  // The fixed strategy lets the list leave the scrolling panel that holds the button.
  const menu = elementOf(html`
    <div class="dropdown d-inline-block">
      <button
        class="btn btn-secondary btn-sm dropdown-toggle ms-1"
        type="button"
        id=${id}
        data-bs-toggle="dropdown"
        data-bs-popper-config='{"strategy":"fixed"}'
        aria-haspopup="menu"
        aria-expanded="false"
      >
        ${name}
      </button>
      <ul class="dropdown-menu" role="menu" aria-labelledby=${id}></ul>
    </div>
  `);
  keepFocus(menu);
  parent.append(menu);
  return menu.querySelector("ul")!;
}

/** Adds an item. What a click on it does is left to the caller. */
export function createLinkItem(
  parent: HTMLElement,
  name: Content,
  css = "",
  classname = "",
): HTMLElement {
  const item = document.createElement("li");
  item.role = "none";
  const link = document.createElement("a");
  link.role = "menuitem";
  link.href = "#";
  link.className = `dropdown-item ${classname}`;
  if (css.length > 1) link.style.cssText = css;
  link.append(contentNode(name));
  // The link has an address only so that the keyboard can reach it.
  link.addEventListener("click", (event) => event.preventDefault());
  item.append(link);
  disableDrag(item, true);
  parent.append(item);
  return item;
}

/** Adds an item, or a line between items when the name is empty. */
export function createMenuItem(
  parent: HTMLElement,
  name: Content = "",
  callback: MenuCallback | null = null,
  css = "",
  classname = "",
): HTMLElement {
  if (name === "") {
    const divider = elementOf(html`<li role="none"><hr class="dropdown-divider" /></li>`);
    parent.append(divider);
    return divider;
  }
  const item = createLinkItem(parent, name, css, classname);
  if (callback) item.addEventListener("click", callback);
  return item;
}

export function createDropdownItem(
  dropdown: HTMLElement,
  name: Content,
  callback: MenuCallback | null = null,
  classname = "",
): HTMLElement {
  return createMenuItem(dropdown, name, callback, "", classname || "qivwebdropdownitem");
}
