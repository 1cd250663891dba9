import { html, type TemplateResult } from "lit-html";

type Wrap = (inside: TemplateResult[]) => TemplateResult;

/** The tags that may pass, none with an attribute. */
const harmless = new Map<string, Wrap>([
  ["b", (inside) => html`<b>${inside}</b>`],
  ["br", () => html`<br />`],
  ["code", (inside) => html`<code>${inside}</code>`],
  ["div", (inside) => html`<div>${inside}</div>`],
  ["em", (inside) => html`<em>${inside}</em>`],
  ["h1", (inside) => html`<h1>${inside}</h1>`],
  ["h2", (inside) => html`<h2>${inside}</h2>`],
  ["h3", (inside) => html`<h3>${inside}</h3>`],
  ["h4", (inside) => html`<h4>${inside}</h4>`],
  ["h5", (inside) => html`<h5>${inside}</h5>`],
  ["h6", (inside) => html`<h6>${inside}</h6>`],
  ["hr", () => html`<hr />`],
  ["i", (inside) => html`<i>${inside}</i>`],
  ["li", (inside) => html`<li>${inside}</li>`],
  [
    "ol",
    (inside) =>
      html`<ol>
        ${inside}
      </ol>`,
  ],
  ["p", (inside) => html`<p>${inside}</p>`],
  ["pre", (inside) => html`<pre>${inside}</pre>`],
  ["small", (inside) => html`<small>${inside}</small>`],
  ["strong", (inside) => html`<strong>${inside}</strong>`],
  ["sub", (inside) => html`<sub>${inside}</sub>`],
  ["sup", (inside) => html`<sup>${inside}</sup>`],
  [
    "table",
    (inside) =>
      html`<table>
        ${inside}
      </table>`,
  ],
  [
    "tbody",
    (inside) =>
      html`<tbody>
        ${inside}
      </tbody>`,
  ],
  ["td", (inside) => html`<td>${inside}</td>`],
  ["th", (inside) => html`<th>${inside}</th>`],
  [
    "thead",
    (inside) =>
      html`<thead>
        ${inside}
      </thead>`,
  ],
  [
    "tr",
    (inside) =>
      html`<tr>
        ${inside}
      </tr>`,
  ],
  ["u", (inside) => html`<u>${inside}</u>`],
  [
    "ul",
    (inside) =>
      html`<ul>
        ${inside}
      </ul>`,
  ],
]);

/** What these hold is no text for a reader. */
const silent = new Set([
  "script",
  "style",
  "template",
  "title",
  "noscript",
  "iframe",
  "svg",
  "math",
]);

function link(element: Element, inside: TemplateResult[]): TemplateResult {
  const address = element.getAttribute("href") ?? "";
  if (!address.startsWith("https://")) return html`${inside}`;
  return html`<a href=${address} target="_blank" rel="noopener">${inside}</a>`;
}

function convert(node: Node): TemplateResult {
  if (node instanceof Text) return html`${node.data}`;
  if (!(node instanceof Element) || silent.has(node.localName)) return html``;
  const inside = [...node.childNodes].map(convert);
  if (node.localName === "a") return link(node, inside);
  return harmless.get(node.localName)?.(inside) ?? html`${inside}`;
}

/**
 * Turns markup that our own code wrote as a text (the description of an image, the report of a
 * module) into a template. Of a tag that isn't on the list only the text remains.
 */
export function markup(text: string): TemplateResult {
  const parsed = new DOMParser().parseFromString(text, "text/html");
  return html`${[...parsed.body.childNodes].map(convert)}`;
}
