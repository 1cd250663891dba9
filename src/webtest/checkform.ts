/** Functions for the forms of all check pages. */
import { islocal } from "./qiv_gettestdata.js";

/** Finds a part of the page that certainly exists, by default a field. */
export const find = <Kind extends HTMLElement = HTMLInputElement>(selector: string) =>
  document.querySelector<Kind>(selector)!;

/** Offers the public data only where there are other data too. */
export function showDataChoice(): void {
  find<HTMLLabelElement>("#publicdatalabel").hidden = !islocal();
}

/** The numbers of the first and the last case, limited to the cases that exist. */
export function clampRange(first: number, last: number, count: number): [number, number] {
  const end = count - 1;
  return [Math.min(Math.max(first || 0, 0), end), last >= 0 && last <= end ? last : end];
}

/**
 * Shows the numbers in the form, and limits what users type to the cases that exist. A field may be
 * empty.
 */
export function fillRange(range: readonly number[], count: number): void {
  [find("#first"), find("#last")].forEach((field, i) => {
    field.value = String(range[i]);
    field.addEventListener("change", () => {
      const number = parseInt(field.value, 10);
      if (!Number.isNaN(number)) field.value = String(clampRange(number, -1, count)[0]);
    });
  });
}

/** Disables the page's buttons during a run, so that nobody starts a second one. */
export async function runAlone(run: () => Promise<void>): Promise<void> {
  const buttons = [...document.querySelectorAll<HTMLButtonElement>("button.qivrun")];
  if (buttons.some((button) => button.disabled)) return;
  const enable = (enabled: boolean) => buttons.forEach((button) => (button.disabled = !enabled));
  enable(false);
  try {
    await run();
  } finally {
    enable(true);
  }
}
