/**
 * Finds the element that `element` names in one of its attributes, by a selector. Null if it has no
 * such attribute. If the partner is missing or not registered yet, there is also a warning: probably
 * the page has a mistake, or `defineElement` isn't told of this partner.
 */
export function findPartner<Kind extends HTMLElement>(
  element: HTMLElement,
  attribute: string,
): Kind | null {
  const selector = element.getAttribute(attribute);
  if (!selector) return null;
  const partner = document.querySelector<Kind>(selector);
  if (partner && customElements.get(partner.localName)) return partner;
  const found = partner ? `<${partner.localName}>, which is not registered yet,` : "nothing";
  console.warn(`${element.localName} finds ${found} for ${attribute}="${selector}".`);
  return null;
}

/** Finds a partner like `findPartner`, but throws an error if there is none. */
export function requirePartner<Kind extends HTMLElement>(
  element: HTMLElement,
  attribute: string,
): Kind {
  const partner = findPartner<Kind>(element, attribute);
  if (partner) return partner;
  throw new Error(`${element.localName} needs the element that ${attribute} names.`);
}
