import { Tooltip } from "bootstrap";
import { GUI, type NumberController } from "lil-gui";
import { html } from "lit-html";
import { contentNode, elementOf, type Content, type Styles } from "./content.js";
import { getuniqueid } from "./templates.js";

export type WidgetStyle =
  "default" | "primary" | "success" | "info" | "warning" | "danger" | "link";
export type TooltipPosition = "top" | "bottom" | "left" | "right";

export interface TooltipOptions {
  tooltip?: string;
  position?: TooltipPosition;
}

export interface WidgetOptions {
  parent?: HTMLElement | null;
  css?: Styles;
}

export interface ButtonOptions extends WidgetOptions, TooltipOptions {
  name?: Content;
  /** Any other text becomes a class of the button. */
  type?: WidgetStyle | (string & {});
  /** Kept in the button's attribute `qiv`. */
  attr?: string | number;
  callback?: ((event: MouseEvent) => unknown) | null;
  large?: boolean;
}

export interface LabelOptions extends WidgetOptions, TooltipOptions {
  name?: Content;
  type?: string;
}

export interface CheckboxOptions extends WidgetOptions, TooltipOptions {
  name?: Content;
  type?: string;
  checked?: boolean;
  callback?: ((checked: boolean) => unknown) | null;
}

export interface RadioOptions {
  parent?: HTMLElement | null;
  values?: string[];
  value?: string;
  callback?: ((value: string) => unknown) | null;
  /** One choice a line. */
  multiline?: boolean;
}

export interface SelectOptions extends WidgetOptions, TooltipOptions {
  values?: string[];
  /** Nothing is chosen beforehand when negative. */
  index?: number;
  /** Rows on show. */
  size?: number;
  class?: string;
  /** The event's target holds the chosen position as its value. */
  callback?: ((event: Event) => unknown) | null;
}

/** Bootstrap calls its plain style "secondary"; what it doesn't know becomes plain as well. */
const kitNames = new Map<string, string>([
  ["default", "secondary"],
  ["primary", "primary"],
  ["success", "success"],
  ["info", "info"],
  ["warning", "warning"],
  ["danger", "danger"],
  ["link", "link"],
]);

const placements: string[] = ["top", "bottom", "left", "right"];

function checkCallback(callback: unknown, message: string): void {
  if (callback !== undefined && callback !== null && typeof callback !== "function") {
    throw new Error(`${String(callback)} is not a function in creating ${message}`);
  }
}

function place<Kind extends HTMLElement>(element: Kind, options: WidgetOptions): Kind {
  Object.assign(element.style, options.css);
  options.parent?.append(element);
  return element;
}

export function creatediv(options: WidgetOptions & { classname?: string } = {}): HTMLDivElement {
  const block = document.createElement("div");
  block.className = options.classname ?? "";
  return place(block, options);
}

export function createbutton(options: ButtonOptions): HTMLButtonElement;
export function createbutton(options?: ButtonOptions | null): HTMLButtonElement | null;
export function createbutton(options?: ButtonOptions | null): HTMLButtonElement | null {
  if (!options) return null;
  const { name = "name", type = "info", attr, callback } = options;
  checkCallback(callback, `button${typeof name === "string" ? name : ""}`);
  const button = document.createElement("button");
  button.type = "button";
  const style = kitNames.get(type);
  button.className = `btn ${style ? `btn-${style}` : type}`;
  if (!options.large) button.classList.add("btn-sm");
  if (attr !== undefined) button.setAttribute("qiv", String(attr));
  button.append(contentNode(name));
  if (callback) {
    button.addEventListener("click", (event) => {
      event.preventDefault();
      callback(event);
    });
  }
  disableDrag(button);
  addtooltip(button, options);
  return place(button, options);
}

export function createlabel(options: LabelOptions = {}): HTMLElement {
  const label = document.createElement("span");
  const style = kitNames.get(options.type ?? "info") ?? "secondary";
  label.className = `badge qivlabel-${style}`;
  label.append(contentNode(options.name ?? "name"));
  addtooltip(label, options);
  return place(label, options);
}

export function createbuttonbar(options: WidgetOptions = {}): HTMLDivElement {
  const bar = creatediv({ classname: "btn-group" });
  bar.setAttribute("role", "group");
  return place(bar, options);
}

/** With a parent the box itself comes back, to be read and ticked; without one, its container. */
export function createcheckbox(
  options: CheckboxOptions & { parent: HTMLElement },
): HTMLInputElement;
export function createcheckbox(options?: CheckboxOptions): HTMLElement;
export function createcheckbox(options: CheckboxOptions = {}): HTMLElement {
  const { callback, parent } = options;
  checkCallback(callback, "checkbox");
  const id = getuniqueid();
  const style = kitNames.get(options.type ?? "info") ?? "secondary";
  const container = elementOf(html`
    <div class="form-check form-check-inline qivcheck qivcheck-${style}">
      <input class="form-check-input" type="checkbox" id=${id} ?checked=${options.checked} />
      <label class="form-check-label" for=${id}>${options.name ?? "none"}</label>
    </div>
  `);
  const box = container.querySelector("input")!;
  Object.assign(container.querySelector("label")!.style, options.css);
  if (callback) box.addEventListener("change", () => callback(box.checked));
  addtooltip(container, options);
  if (!parent) return container;
  parent.append(container);
  return box;
}

/** @public */
export function createradiobuttonset(options: RadioOptions = {}): HTMLDivElement {
  const { values = ["Yes", "No"], callback, multiline = false } = options;
  const { value: chosen = values[0] } = options;
  checkCallback(callback, "radio buttons");
  const group = getuniqueid();
  const set = creatediv({ parent: options.parent });
  set.setAttribute("role", "radiogroup");
  for (const value of values) {
    const id = getuniqueid();
    const choice = elementOf(html`
      <div class="form-check qivcheck ${multiline ? "" : "form-check-inline"}">
        <input
          class="form-check-input"
          type="radio"
          id=${id}
          name=${group}
          value=${value}
          ?checked=${value === chosen}
        />
        <label class="form-check-label" for=${id}>${value}</label>
      </div>
    `);
    if (callback) choice.querySelector("input")!.addEventListener("change", () => callback(value));
    set.append(choice);
  }
  return set;
}

export function createselect(options: SelectOptions = {}): HTMLSelectElement {
  const { values = ["none"], index = -1, size = 1, callback } = options;
  checkCallback(callback, `select ${values.join(",")}`);
  const select = document.createElement("select");
  select.className = `${options.class ?? "form-select form-select-sm"} qivwebselect`;
  select.size = size;
  values.forEach((text, position) => {
    select.add(new Option(text, String(position), false, position === index));
  });
  if (callback) select.addEventListener("change", (event) => callback(event));
  addtooltip(select, options);
  return place(select, options);
}

/** Declares a tooltip; `tooltip` brings those of a finished panel to life. */
export function addtooltip<Kind extends HTMLElement>(
  element: Kind,
  options?: TooltipOptions,
): Kind {
  if (options?.tooltip) {
    const { position = "top" } = options;
    element.dataset.bsToggle = "tooltip";
    element.dataset.bsPlacement = placements.includes(position) ? position : placements[0];
    element.title = options.tooltip;
  }
  return element;
}

const declaredTooltips = '[data-bs-toggle="tooltip"]';

/** Brings the declared tooltips of the parent and of everything below it to life. */
export function tooltip(parent: HTMLElement): void {
  const below = parent.querySelectorAll<HTMLElement>(declaredTooltips);
  for (const element of parent.matches(declaredTooltips) ? [parent, ...below] : below) {
    if (Tooltip.getInstance(element)) continue;
    followPointerAndKeys(element);
  }
}

/**
 * Bootstrap by itself would show the tooltip of a pressed button for as long as the button has the
 * focus, and on a touch screen after every tap.
 */
function followPointerAndKeys(element: HTMLElement): void {
  const shown = new Tooltip(element, { container: "body", delay: 300, trigger: "hover" });
  let isPressed = false;
  element.addEventListener("click", () => {
    isPressed = true;
    shown.hide();
  });
  element.addEventListener("mouseenter", () => (isPressed = false));
  element.addEventListener("show.bs.tooltip", (event) => {
    if (isPressed) event.preventDefault();
  });
  element.addEventListener("focusin", ({ target }) => {
    if (element.matches(":hover") || !(target as Element).matches(":focus-visible")) return;
    isPressed = false;
    shown.show();
  });
  element.addEventListener("focusout", () => shown.hide());
}

export function enablebutton(element: HTMLElement, doenable = false): void {
  element.toggleAttribute("disabled", !doenable);
}

/** Keeps a touch or a fast mouse from dragging or marking what is meant to be pressed. */
export function disableDrag(element: HTMLElement, dochildren = false): void {
  element.classList.add("qivnodrag");
  if (dochildren) for (const child of element.children) child.classList.add("qivnodrag");
}

export function removeallchildren(element: HTMLElement): void {
  // Bootstrap would keep them, and one on show would stay on the page.
  for (const child of element.querySelectorAll(declaredTooltips)) {
    Tooltip.getInstance(child)?.dispose();
  }
  element.replaceChildren();
}

/** Many people write a comma for the decimal point, at which lil-gui would stop reading. */
function readComma({ target }: Event): void {
  const field = target as HTMLInputElement;
  if (!field.matches(".lil-number input") || !field.value.includes(",")) return;
  const { selectionStart } = field;
  field.value = field.value.replace(",", ".");
  field.setSelectionRange(selectionStart, selectionStart);
}

/** A panel of form controls. Its look comes with qivweb.css: pages may not add styles later. */
export function createForm(container?: HTMLElement): GUI {
  const form = new GUI({ autoPlace: false, injectStyles: false, container });
  form.domElement.addEventListener("input", readComma, { capture: true });
  // The wheel scrolls the page. One notch of it would throw a slider to its end.
  const keep = (event: WheelEvent) => event.stopPropagation();
  form.domElement.addEventListener("wheel", keep, { capture: true, passive: true });
  return form;
}

/** Lets a slider span values of any size: in a thousand steps, and with the digits that tell them. */
export function setLimits(control: NumberController, [low, high]: [number, number]): void {
  const span = high - low || 1;
  // lil-gui computes steps and digits for the first limits only.
  control
    .min(low)
    .max(high)
    .step(span / 1000, false);
  control.decimals(Math.max(0, 3 - Math.floor(Math.log10(span))));
}

/** Leaves a parameter panel without the title bar that folds it. */
export function removedatclose(form: GUI): void {
  form.$title.style.display = "none";
}
