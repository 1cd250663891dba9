import { Collapse } from "bootstrap";
import { contentNode, type Content } from "./content.js";
import { getTemplates, getuniqueid, instantiate } from "./templates.js";

/** Makes a group of sections, of which only one is open at a time. */
export function createpanelgroup(parent: HTMLElement, offset = 1): HTMLDivElement {
  const group = document.createElement("div");
  group.className = "accordion";
  group.id = getuniqueid(`core${offset}`);
  parent.append(group);
  return group;
}

const containerOf = (body: HTMLElement) => body.parentElement!;
const sectionOf = (body: HTMLElement) => containerOf(body).parentElement!;

/** The heading of a section, where further buttons may stand beside the title. */
export function getCollapseHeading(body: HTMLElement): HTMLElement {
  return sectionOf(body).querySelector<HTMLElement>(":scope > .accordion-header")!;
}

/** Removes a section with its heading. */
export function removeCollapseElement(body: HTMLElement): void {
  sectionOf(body).remove();
}

function setOpen(section: HTMLElement, open: boolean): void {
  const toggle = section.querySelector(":scope > .accordion-header > .accordion-button")!;
  toggle.classList.toggle("collapsed", !open);
  toggle.setAttribute("aria-expanded", String(open));
  section.querySelector(":scope > .accordion-collapse")!.classList.toggle("show", open);
}

/** Opens a section and closes its open sibling. In a parent without an id, siblings stay open. */
function open(section: HTMLElement): void {
  const group = section.parentElement;
  if (group?.id) {
    for (const other of group.querySelectorAll<HTMLElement>(":scope > .qivcollapse")) {
      if (other !== section) setOpen(other, false);
    }
  }
  setOpen(section, true);
  section.dispatchEvent(new Event("qivcollapseshown"));
}

/** Calls back whenever a section opens, whoever opens it. */
export function onCollapseShown(body: HTMLElement, callback: () => unknown): void {
  sectionOf(body).addEventListener("qivcollapseshown", () => callback());
}

/** Adds a section to the parent and gives the empty body below its title. */
export function createCollapseElement(
  parent: HTMLElement,
  title: Content,
  startOpen = false,
): HTMLElement {
  const wrapper = instantiate(getTemplates().qivpanel, parent);
  const section = wrapper.querySelector<HTMLElement>(".qivcollapse")!;
  const body = section.querySelector<HTMLElement>(".accordion-body")!;
  const toggle = section.querySelector(".accordion-button")!;
  toggle.append(contentNode(title));
  toggle.addEventListener("click", () => {
    if (isCollapseElementOpen(body)) setOpen(section, false);
    else open(section);
  });
  wrapper.replaceWith(section);
  if (startOpen) open(section);
  return body;
}

export function isCollapseElementOpen(body: HTMLElement | null | undefined): boolean {
  return body?.parentElement?.classList.contains("show") ?? false;
}

export function closeCollapseElement(body: HTMLElement): void {
  setOpen(sectionOf(body), false);
}

/** Unfolds a group when it has been filled. Later calls change nothing. */
export function unfoldGroup(group: HTMLElement): HTMLElement {
  Collapse.getOrCreateInstance(group);
  return group;
}

/** Opens a section when it is closed and brings it into view. */
export function activateCollapseElement(body: HTMLElement): void {
  const section = sectionOf(body);
  if (!isCollapseElementOpen(body)) open(section);
  // Sections are usually filled right after they are opened.
  setTimeout(() => section.scrollIntoView({ block: "nearest" }), 200);
}
