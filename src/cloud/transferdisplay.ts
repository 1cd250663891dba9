import { html } from "lit-html";
import { announceWork } from "../coreweb/qiv_webutil.js";
import type { TransferDisplay } from "./qiv_baseserverclient.js";

/** Smaller files are transferred too fast to read about them. */
const leastBytes = 2 ** 22;

/**
 * Milliseconds between two updates. Each update makes the page draw, which slows down the transfer.
 */
const timeBetweenChanges = 500;

/** Shows the progress of a large file's transfer on the page. */
export function showTransfer(text: string): TransferDisplay {
  const progress = document.createElement("span");
  let end = () => {};
  let lastChange = -Infinity;
  return {
    update(done, total) {
      const now = performance.now();
      if (Math.max(done, total) < leastBytes || now - lastChange < timeBetweenChanges) return;
      const part = `${Math.min(100, Math.floor((100 * done) / total))} %`;
      progress.textContent = total > 0 ? part : `${Math.round(done / 2 ** 20)} MB`;
      if (lastChange === -Infinity) end = announceWork(html`${text}: ${progress}`);
      lastChange = now;
    },
    end: () => end(),
  };
}
