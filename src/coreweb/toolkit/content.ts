import { html, render, type TemplateResult } from "lit-html";

/** What the toolkit shows: a string appears as it is written, only a template is markup. */
export type Content = string | TemplateResult;

/** Styles under the names of the page's own style object, such as `marginLeft`. */
export type Styles = Partial<CSSStyleDeclaration>;

export function contentNode(content: Content): Node {
  if (typeof content === "string") return document.createTextNode(content);
  const fragment = document.createDocumentFragment();
  render(content, fragment);
  return fragment;
}

/** The first element of a template, ready to be put somewhere. */
export function elementOf<Kind extends HTMLElement = HTMLElement>(template: TemplateResult): Kind {
  return (contentNode(template) as DocumentFragment).firstElementChild as Kind;
}

/** A glyph of the icon font. Screen readers skip it, so give its button a tooltip. */
export function icon(name: string): TemplateResult {
  return html`<i class="bi bi-${name}" aria-hidden="true"></i>`;
}
