import { Tab } from "bootstrap";

/** Shows the pane that a tab's link leads to. */
export function showTab(link: HTMLElement): void {
  Tab.getOrCreateInstance(link).show();
}

/** Calls back whenever the tab's pane has come into view. */
export function onTabShown(link: HTMLElement, callback: () => void): void {
  link.addEventListener("shown.bs.tab", callback);
}
