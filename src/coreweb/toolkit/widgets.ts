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
  /** The button's style. A text that names no style becomes a class of the button. */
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
  /** Whether each choice has a line of its own. */
  multiline?: boolean;
}

export interface SelectOptions extends WidgetOptions, TooltipOptions {
  values?: string[];
  /** The index of the value that is chosen at first. With a negative one, none is. */
  index?: number;
  /** The number of rows that are visible at once. */
  size?: number;
  class?: string;
  /** Called when the user chooses. The value of the event's target is the chosen index. */
  callback?: ((event: Event) => unknown) | null;
}

/**
 * Bootstrap's names for the styles. Labels and checkboxes with an unknown style get the plain one.
 */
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

/**
 * Makes a checkbox. With a parent, this gives the box itself, to be read and ticked; without one,
 * its container, which the caller adds to the page.
 */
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

/** Gives an element a tooltip. It works once `tooltip` has been called for the finished panel. */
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

/** Activates the tooltips of the parent and of everything in it. */
export function tooltip(parent: HTMLElement): void {
  const below = parent.querySelectorAll<HTMLElement>(declaredTooltips);
  for (const element of parent.matches(declaredTooltips) ? [parent, ...below] : below) {
    if (Tooltip.getInstance(element)) continue;
    followPointerAndKeys(element);
  }
}

/**
 * Shows a tooltip while the pointer is on its element, or the keyboard has reached it. By itself,
 * Bootstrap would also keep the tooltip of a pressed button open, and open one after every tap on a
 * touch screen.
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

/**
 * Keeps a touch or a fast mouse from dragging or selecting an element that is meant to be pressed.
 */
export function disableDrag(element: HTMLElement, dochildren = false): void {
  element.classList.add("qivnodrag");
  if (dochildren) for (const child of element.children) child.classList.add("qivnodrag");
}

export function removeallchildren(element: HTMLElement): void {
  // Bootstrap would keep these tooltips, and one that is open would stay on the page.
  for (const child of element.querySelectorAll(declaredTooltips)) {
    Tooltip.getInstance(child)?.dispose();
  }
  element.replaceChildren();
}

/**
 * Turns a decimal comma into a point. Many people write a comma, and lil-gui would stop reading
 * there.
 */
function readComma({ target }: Event): void {
  const field = target as HTMLInputElement;
  if (!field.matches(".lil-number input") || !field.value.includes(",")) return;
  const { selectionStart } = field;
  field.value = field.value.replace(",", ".");
  field.setSelectionRange(selectionStart, selectionStart);
}

/**
 * Makes a panel of form controls. Its styles are in qivweb.css, since pages may not add any later.
 */
export function createForm(container?: HTMLElement): GUI {
  const form = new GUI({ autoPlace: false, injectStyles: false, container });
  form.domElement.addEventListener("input", readComma, { capture: true });
  // The wheel only scrolls the page. By lil-gui, one notch would move a slider to its end.
  const keep = (event: WheelEvent) => event.stopPropagation();
  form.domElement.addEventListener("wheel", keep, { capture: true, passive: true });
  return form;
}

/**
 * Sets the ends of a slider, whatever the size of its values. It gets a thousand steps and the
 * decimals that these need.
 */
export function setLimits(control: NumberController, [low, high]: [number, number]): void {
  const span = high - low || 1;
  // lil-gui computes steps and digits for the first limits only.
  control
    .min(low)
    .max(high)
    .step(span / 1000, false);
  control.decimals(Math.max(0, 3 - Math.floor(Math.log10(span))));
}

/** Hides the title bar of a parameter panel, which would fold it. */
export function removedatclose(form: GUI): void {
  form.$title.style.display = "none";
}
