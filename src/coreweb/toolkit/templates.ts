import { html, render, type TemplateResult } from "lit-html";

/** Markup whose ids all end in the suffix, so that copies can stand in one page. */
export type Template = (suffix: string) => TemplateResult;

let idcounter = 0;

export function getuniqueid(prefix = ""): string {
  idcounter += 1;
  return `${prefix ? `${prefix}_` : ""}B_${idcounter}`;
}

const templates = {
  /** A section that opens and closes; see `createCollapseElement`. */
  qivpanel: (suffix: string) => html`
    <div class="accordion-item qivcollapse">
      <div class="accordion-header" id="heading${suffix}">
        <button
          class="accordion-button collapsed"
          type="button"
          aria-expanded="false"
          aria-controls="contents${suffix}"
        ></button>
      </div>
      <div
        class="accordion-collapse collapse"
        id="contents${suffix}"
        role="region"
        aria-labelledby="heading${suffix}"
      >
        <div class="accordion-body"></div>
      </div>
    </div>
  `,

  /**
   * A dialog that keeps the page waiting; see `createmodal`. Its fading is left to the style sheet,
   * since the kit would refuse to close a dialog that still fades in.
   */
  qivmodal: (suffix: string) => html`
    <div class="modal" tabindex="-1" aria-labelledby="title${suffix}">
      <div class="modal-dialog modal-dialog-centered modal-dialog-scrollable">
        <div class="modal-content">
          <div class="modal-header">
            <h4 class="modal-title" id="title${suffix}"></h4>
            <button
              class="btn-close"
              type="button"
              data-bs-dismiss="modal"
              aria-label="Close"
            ></button>
          </div>
          <div class="modal-body"></div>
          <div class="modal-footer">
            <button class="btn btn-secondary" type="button" data-bs-dismiss="modal">Close</button>
          </div>
        </div>
      </div>
    </div>
  `,

  /** The frame of a dialog that floats over the page. */
  qivdialog: (suffix: string) => html`
    <div class="modal-dialog qivdialog" role="dialog" aria-labelledby="title${suffix}">
      <div class="modal-content">
        <div class="modal-header">
          <h4 class="modal-title" id="title${suffix}"></h4>
          <button class="qivtoggle" type="button" aria-label="Close">
            <i class="bi bi-x-lg" aria-hidden="true"></i>
          </button>
        </div>
        <div class="modal-body"></div>
        <div class="modal-footer">
          <button class="btn btn-secondary btn-sm" type="button">Close</button>
        </div>
      </div>
    </div>
  `,

  /**
   * A table whose head stays while its body scrolls. Fill `.qivthead` and `.qivtbody` with rows
   * and give `.qivtscroll` its height.
   */
  qivscrolltable: () => html`
    <div class="table-responsive qivtscroll">
      <table class="table table-striped table-hover table-sm">
        <thead class="qivthead"></thead>
        <tbody class="qivtbody"></tbody>
      </table>
    </div>
  `,
} satisfies Record<string, Template>;

export function getTemplates(): typeof templates {
  return templates;
}

export function instantiate(template: Template, parent: HTMLElement, prefix = ""): HTMLElement {
  const wrapper = document.createElement("div");
  wrapper.id = getuniqueid(prefix === "none" ? "" : prefix);
  render(template(prefix === "none" ? "" : wrapper.id), wrapper);
  parent.append(wrapper);
  return wrapper;
}

/**
 * Copies a template into a new block below the parent and gives the block's id. The ids inside
 * are made unique, unless the prefix is "none".
 */
export function createWithTemplate(template: Template, parent: HTMLElement, prefix = ""): string {
  return instantiate(template, parent, prefix).id;
}
