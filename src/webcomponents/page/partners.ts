/** The element that a selector of the page names, unless its class is not part of this version. */
export function findPartner<Kind extends HTMLElement>(selector: string | null): Kind | null {
  const element = selector ? document.querySelector<Kind>(selector) : null;
  return element && customElements.get(element.localName) ? element : null;
}

/** An element that another one can't do without, named by one of its attributes. */
export function requirePartner<Kind extends HTMLElement>(
  element: HTMLElement,
  attribute: string,
): Kind {
  const selector = element.getAttribute(attribute);
  const partner = findPartner<Kind>(selector);
  if (partner) return partner;
  throw new Error(`${element.localName} finds nothing for ${attribute}="${selector ?? ""}".`);
}
