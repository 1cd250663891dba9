import { html, nothing } from "lit-html";
import { elementOf, type Content } from "./content.js";

/** `true` reports a failure and stays; "progress" stays until the next alert. */
export type AlertKind = boolean | "progress" | null;

/** The longest time that a page's timer can wait. */
const longestLife = 2 ** 31 - 1;

let alertcount = 0;
let alerttop = 70;
const alerttimeout = 8000;

/** Pixels from the top of the page at which later alerts stand. */
export function setAlertTop(offset: number): void {
  alerttop = offset;
}

/** Shows the progress of work that is under way; the latest is last. */
const workUnderWay = new Set<() => void>();

function getPassingAlerts(): NodeListOf<HTMLElement> {
  return document.querySelectorAll(".alert-info, .alert-success");
}

function showWorkUnderWay(): void {
  if (getPassingAlerts().length === 0) [...workUnderWay].at(-1)?.();
}

/** Removes what informs and what shows progress; failures stay for their reader. */
export function dismissAlerts(): void {
  for (const alert of getPassingAlerts()) alert.remove();
  showWorkUnderWay();
}

/**
 * Shows the progress of work beside which the page can be used. Other alerts take its place for
 * their time only. Gives what to call at the end of the work.
 */
export function announceWork(text: Content, top = 0): () => void {
  let alert: HTMLElement;
  const show = () => {
    alert = showAlert(text, "progress", top, { makeLoadSpinner: true });
  };
  workUnderWay.add(show);
  show();
  return () => {
    workUnderWay.delete(show);
    alert.remove();
    showWorkUnderWay();
  };
}

/** Time in which a page draws what has changed, in milliseconds. */
const drawingTime = 20;

/** Shows the progress of work until its end, from before it may leave the page no time to draw. */
export async function withProgress<Result>(
  text: Content,
  work: () => Result | Promise<Result>,
): Promise<Result> {
  const endWork = announceWork(text, 30);
  try {
    await new Promise((resolve) => setTimeout(resolve, drawingTime));
    return await work();
  } finally {
    endWork();
  }
}

function alertStyle(kind: AlertKind): string {
  if (kind === true) return "danger";
  return kind === "progress" ? "success" : "info";
}

function showAlert(
  text: Content,
  error: AlertKind,
  top: number | null,
  { makeLoadSpinner = false },
): HTMLElement {
  for (const alert of getPassingAlerts()) alert.remove();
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
  document.body.append(alert);
  return alert;
}

/** Reports to the user; `top` in pixels and `timeout` in milliseconds add to the usual values. */
export function createAlert(
  text: Content,
  error: AlertKind = false,
  top: number | null = 0,
  timeout: number | null = 0,
  options: { makeLoadSpinner?: boolean } = {},
): void {
  const alert = showAlert(text, error, top, options);
  if (error) return;
  const end = () => {
    alert.remove();
    showWorkUnderWay();
  };
  setTimeout(end, Math.min((timeout ?? 0) + alerttimeout, longestLife));
}
