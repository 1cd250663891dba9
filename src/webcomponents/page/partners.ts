/** The element that a selector of the page names, unless its class is not part of this version. */
export function findPartner<Kind extends HTMLElement>(selector: string | null): Kind | null {
  const element = selector ? document.querySelector<Kind>(selector) : null;
  return element && customElements.get(element.localName) ? element : null;
}
