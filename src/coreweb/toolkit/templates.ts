import { html, render, type TemplateResult } from "lit-html";

let idcounter = 0;

export function getuniqueid(prefix = ""): string {
  idcounter += 1;
  return `${prefix ? `${prefix}_` : ""}B_${idcounter}`;
}

/** Attributes that hold an id or refer to one. */
const references = ["for", "id", "name", "aria-controls", "href", "aria-labelledby"];

/**
 * Makes the ids below `root` unique, and changes the attributes that refer to them. This way a page
 * can hold several copies of a template. Gives the suffix that was added to all ids.
 */
export function fixDomTree(root: HTMLElement, prefix = ""): string {
  const suffix = getuniqueid(prefix);
  for (const element of root.querySelectorAll("*")) {
    for (const name of references) {
      const value = element.getAttribute(name);
      if (value) element.setAttribute(name, value + suffix);
    }
  }
  return suffix;
}

const templates = {
  /** A section that opens and closes; see `createCollapseElement`. */
  qivpanel: html`
    <div class="accordion-item qivcollapse">
      <div class="accordion-header" id="heading">
        <button
          class="accordion-button collapsed"
          type="button"
          aria-expanded="false"
          aria-controls="contents"
        ></button>
      </div>
      <div
        class="accordion-collapse collapse"
        id="contents"
        role="region"
        aria-labelledby="heading"
      >
        <div class="accordion-body"></div>
      </div>
    </div>
  `,

  /**
   * A dialog that blocks the page; see `createmodal`. The style sheet makes it fade in, since
   * Bootstrap would refuse to close a dialog while it fades.
   */
  qivmodal: html`
    <div class="modal" tabindex="-1" aria-labelledby="title">
      <div class="modal-dialog modal-dialog-centered modal-dialog-scrollable">
        <div class="modal-content">
          <div class="modal-header">
            <h4 class="modal-title" id="title"></h4>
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
  qivdialog: html`
    <div class="modal-dialog qivdialog" role="dialog" aria-labelledby="title">
      <div class="modal-content">
        <div class="modal-header">
          <h4 class="modal-title" id="title"></h4>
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
  qivscrolltable: html`
    <div class="table-responsive qivtscroll">
      <table class="table table-striped table-hover table-sm">
        <thead class="qivthead"></thead>
        <tbody class="qivtbody"></tbody>
      </table>
    </div>
  `,
} satisfies Record<string, TemplateResult>;

export function getTemplates(): typeof templates {
  return templates;
}

export function instantiate(
  template: TemplateResult,
  parent: HTMLElement,
  prefix = "",
): HTMLElement {
  const wrapper = document.createElement("div");
  render(template, wrapper);
  wrapper.id = prefix === "none" ? getuniqueid() : fixDomTree(wrapper, prefix);
  parent.append(wrapper);
  return wrapper;
}

/**
 * Copies a template into a new block below the parent and gives the block's id. The ids inside
 * are made unique, unless the prefix is "none".
 */
export function createWithTemplate(
  template: TemplateResult,
  parent: HTMLElement,
  prefix = "",
): string {
  return instantiate(template, parent, prefix).id;
}
