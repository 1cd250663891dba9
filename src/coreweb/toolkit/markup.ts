import { html, type TemplateResult } from "lit-html";
import { html as statichtml, unsafeStatic } from "lit-html/static.js";

/** Tags that are kept, but without their attributes. */
const harmless = new Set([
  ...["h1", "h2", "h3", "h4", "h5", "h6", "p", "div", "pre", "ol", "ul", "li"],
  ...["details", "summary"],
  ...["b", "code", "em", "i", "small", "strong", "sub", "sup", "u"],
  ...["table", "thead", "tbody", "tr", "th", "td"],
]);

/** Tags that are dropped with their content, which is no text for a reader. */
const silent = new Set([
  "iframe",
  "math",
  "noscript",
  "script",
  "style",
  "svg",
  "template",
  "title",
]);

function link(address: string, inside: TemplateResult[]): TemplateResult {
  if (!address.startsWith("https://")) return html`${inside}`;
  return html`<a href=${address} target="_blank" rel="noopener">${inside}</a>`;
}

function convert(node: Node): TemplateResult {
  if (node instanceof Text) return html`${node.data}`;
  if (!(node instanceof Element) || silent.has(node.localName)) return html``;
  const tag = node.localName;
  if (tag === "br") return html`<br />`;
  if (tag === "hr") return html`<hr />`;
  const inside = [...node.childNodes].map(convert);
  if (tag === "a") return link(node.getAttribute("href") ?? "", inside);
  if (!harmless.has(tag)) return html`${inside}`;
  const name = unsafeStatic(tag);
  return statichtml`<${name}>${inside}</${name}>`;
}

/**
 * Turns markup that our own code wrote as a text (the description of an image, the report of a
 * module) into a template. Of a tag that isn't on the list only the text remains.
 */
export function markup(text: string): TemplateResult {
  const parsed = new DOMParser().parseFromString(text, "text/html");
  return html`${[...parsed.body.childNodes].map(convert)}`;
}
