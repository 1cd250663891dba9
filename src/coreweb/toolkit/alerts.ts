import { html, nothing } from "lit-html";
import { elementOf, type Content } from "./content.js";

/** `true` reports a failure and stays; "progress" stays until the next alert. */
export type AlertKind = boolean | "progress" | null;

/** The longest time that a page's timer can wait. */
const longestLife = 2 ** 31 - 1;

let alertcount = 0;
let alerttop = 70;
const alertTimeout = 8000;

/** Pixels from the top of the page at which later alerts stand. */
export function setAlertTop(offset: number): void {
  alerttop = offset;
}

/** Has a line for each work that is under way; null when there is none. */
let workList: HTMLElement | null = null;

/** Pixels between alerts that stand below each other. */
const alertGap = 10;

function showWork(line: HTMLElement): void {
  if (!workList) {
    workList = elementOf(html`<div class="alert alert-success qivalert" role="status"></div>`);
    workList.style.top = `${alerttop}px`;
    document.body.append(workList);
  }
  workList.append(line);
  makeRoomForWork();
}

function removeWork(line: HTMLElement): void {
  line.remove();
  if (!workList?.hasChildNodes()) {
    workList?.remove();
    workList = null;
  }
  makeRoomForWork();
}

function makeRoomForWork(): void {
  const room = workList ? workList.offsetHeight + alertGap : 0;
  document.body.style.setProperty("--qiv-worklist", `${room}px`);
}

/** Removes what informs; failures stay for their reader, and work that is under way stays on show. */
export function dismissAlerts(): void {
  for (const alert of document.querySelectorAll(".alert-info, .alert-success")) {
    if (alert !== workList) alert.remove();
  }
}

/**
 * Shows that work is under way, beside which the page can be used, whatever else is reported
 * meanwhile. Gives what to call at the end of the work.
 */
export function announceWork(text: Content): () => void {
  const line = elementOf(html`
    <div><span class="spinner-border spinner-border-sm" aria-hidden="true"></span> ${text}</div>
  `);
  showWork(line);
  return () => removeWork(line);
}

/** Time in which a page draws what has changed, in milliseconds. */
const drawingTime = 20;

/** Shows the progress of work until its end, from before it may leave the page no time to draw. */
export async function withProgress<Result>(
  text: Content,
  work: () => Result | Promise<Result>,
): Promise<Result> {
  const endWork = announceWork(text);
  try {
    await new Promise((resolve) => setTimeout(resolve, drawingTime));
    return await work();
  } finally {
    endWork();
  }
}

const endOf = (element: Element) => element.getBoundingClientRect().bottom;

/** Failures stay readable: what is reported later stands below them, while the page has room. */
function placeBelowFailures(alert: HTMLElement): void {
  const failures = [...document.querySelectorAll(".qivalert.alert-danger")];
  const ends = failures.filter((other) => other !== alert).map(endOf);
  const { top } = alert.getBoundingClientRect();
  const shift = Math.max(...ends) + alertGap - top;
  if (!(shift > 0) || endOf(alert) + shift > window.innerHeight) return;
  alert.style.top = `${parseFloat(alert.style.top) + shift}px`;
}

function alertStyle(kind: AlertKind): string {
  if (kind === true) return "danger";
  return kind === "progress" ? "success" : "info";
}

/** Reports to the user; `top` in pixels and `timeout` in milliseconds add to the usual values. */
export function createAlert(
  text: Content,
  error: AlertKind = false,
  top: number | null = 0,
  timeout: number | null = 0,
  { makeLoadSpinner = false }: { makeLoadSpinner?: boolean } = {},
): void {
  dismissAlerts();
  const alert = elementOf(html`
    <div class="alert alert-${alertStyle(error)} alert-dismissible qivalert" role="alert">
      ${
        makeLoadSpinner
          ? html`<span class="spinner-border spinner-border-sm" aria-hidden="true"></span>`
          : nothing
      }
      ${text}
      <button class="btn-close" type="button" data-bs-dismiss="alert" aria-label="Close"></button>
    </div>
  `);
  alert.style.top = `${(top ?? 0) + alerttop}px`;
  alert.style.zIndex = String(1000 + alertcount);
  alertcount += 1;
  for (const other of document.querySelectorAll(".qivalert.alert-danger")) {
    if (other.textContent === alert.textContent) other.remove();
  }
  document.body.append(alert);
  placeBelowFailures(alert);
  if (error) return;
  setTimeout(() => alert.remove(), Math.min((timeout ?? 0) + alertTimeout, longestLife));
}
