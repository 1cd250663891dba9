/**
 * The element that another one names by a selector in one of its attributes; null when it names
 * none. Whatever else stands in the way is most likely a slip in the page, or in the partners that
 * `defineElement` is told of.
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

/** An element that another one can't do without. */
export function requirePartner<Kind extends HTMLElement>(
  element: HTMLElement,
  attribute: string,
): Kind {
  const partner = findPartner<Kind>(element, attribute);
  if (partner) return partner;
  throw new Error(`${element.localName} needs the element that ${attribute} names.`);
}
