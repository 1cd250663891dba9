import { html, nothing } from "lit-html";
import { elementOf, type Content } from "./content.js";

/**
 * `true` is a failure, which stays until the user closes it; "progress" stays until the next alert.
 */
export type AlertKind = boolean | "progress" | null;

/** The longest time for which a page's timer can wait, in milliseconds. */
const longestLife = 2 ** 31 - 1;

let alertcount = 0;
let alerttop = 70;
const alertTimeout = 8000;

/** Pixels from the top of the page at which later alerts stand. */
export function setAlertTop(offset: number): void {
  alerttop = offset;
}

/** The alert with a line for each task that is running; null if there is none. */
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

/** Removes alerts that only inform. Failures and running tasks stay. */
export function dismissAlerts(): void {
  for (const alert of document.querySelectorAll(".alert-info, .alert-success")) {
    if (alert !== workList) alert.remove();
  }
}

/**
 * Shows that a task is running while the page can be used. The line stays whatever else is
 * reported. Gives a function that removes it: call that when the task has ended.
 */
export function announceWork(text: Content): () => void {
  const line = elementOf(html`
    <div><span class="spinner-border spinner-border-sm" aria-hidden="true"></span> ${text}</div>
  `);
  showWork(line);
  return () => removeWork(line);
}

/** Milliseconds in which a page draws what has changed. */
const drawingTime = 20;

/**
 * Shows a line of text while `work` runs. The page draws it before the work begins, which may leave
 * no time for drawing.
 */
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

/**
 * Moves an alert below the failures on the page, so that these stay readable. Without room for it
 * there, it stays where it is.
 */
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

/**
 * Shows an alert. `top` (in pixels) and `timeout` (in milliseconds) are added to the usual values.
 */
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
