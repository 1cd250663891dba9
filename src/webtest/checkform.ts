/** What the forms of all check pages have. */
import { islocal } from "./qiv_gettestdata.js";

/** A part of the page that is there for certain, by default a field. */
export const find = <Kind extends HTMLElement = HTMLInputElement>(selector: string) =>
  document.querySelector<Kind>(selector)!;

/** The box is of use only where there are two kinds of data to choose from. */
export function showDataChoice(): void {
  find<HTMLLabelElement>("#publicdatalabel").hidden = !islocal();
}

/** The numbers of the first and last case, as near to what was asked for as there are cases. */
export function clampRange(first: number, last: number, count: number): [number, number] {
  const end = count - 1;
  return [Math.min(Math.max(first || 0, 0), end), last >= 0 && last <= end ? last : end];
}

/**
 * Shows the numbers, and keeps what is typed between those of the first and the last case. A field
 * may be emptied.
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

/** Keeps the page's buttons from starting a second run while there is one. */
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
