import { html, render } from "lit-html";
import * as webutil from "../../coreweb/qiv_webutil.js";

export interface PlaceColumn {
  title: string;
  /** Width in per cent of the table. */
  width: number;
}

export interface PlaceRow {
  cells: readonly (string | number)[];
  /** Shows the place in the viewers. */
  show: () => unknown;
}

/** Adds a table of places in an image. The cells of `linkColumn` are links that show the place. */
export function createPlaceTable(
  parent: HTMLElement,
  columns: readonly PlaceColumn[],
  linkColumn: number,
  rows: readonly PlaceRow[],
): void {
  const id = webutil.createWithTemplate(webutil.getTemplates().qivscrolltable, parent);
  const table = parent.querySelector<HTMLElement>(`#${id}`)!;
  table.classList.add("qivplacetable");
  const head = columns.map(
    ({ title, width }) => html`<th .style=${`width: ${width}%`}>${title}</th>`,
  );
  render(
    html`<tr>
      ${head}
    </tr>`,
    table.querySelector<HTMLElement>(".qivthead")!,
  );
  const body = rows.map(({ cells, show }) => {
    const link = (cell: string | number) =>
      html`<button type="button" class="btn btn-link" @click=${() => show()}>${cell}</button>`;
    const contents = cells.map((cell, i) => (i === linkColumn ? link(cell) : cell));
    return html`<tr>
      ${contents.map((content) => html`<td>${content}</td>`)}
    </tr>`;
  });
  render(body, table.querySelector<HTMLElement>(".qivtbody")!);
}
