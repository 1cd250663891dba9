/**
 * The element that another one names by a selector in one of its attributes; null when it names
 * none. A selector that finds nothing is most likely misspelt.
 */
export function findPartner<Kind extends HTMLElement>(
  element: HTMLElement,
  attribute: string,
): Kind | null {
  const selector = element.getAttribute(attribute);
  if (!selector) return null;
  const partner = document.querySelector<Kind>(selector);
  if (!partner) console.warn(`${element.localName} finds nothing for ${attribute}="${selector}".`);
  return partner;
}

/** An element that another one can't do without. */
export function requirePartner<Kind extends HTMLElement>(
  element: HTMLElement,
  attribute: string,
): Kind {
  const partner = findPartner<Kind>(element, attribute);
  if (partner) return partner;
  throw new Error(`${element.localName} needs the element that ${attribute} names.`);
}
