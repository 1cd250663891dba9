import { html } from "lit-html";
import { announceWork } from "../coreweb/qiv_webutil.js";
import type { TransferDisplay } from "./qiv_baseserverclient.js";

/** Smaller files come and go before anybody could read about them. */
const leastBytes = 2 ** 22;

/** Says on the page how far a transfer of a large file is. */
export function showTransfer(text: string): TransferDisplay {
  const progress = document.createElement("span");
  let end = () => {};
  let isShown = false;
  return {
    update(done, total) {
      if (Math.max(done, total) < leastBytes) return;
      const part = `${Math.min(100, Math.floor((100 * done) / total))} %`;
      progress.textContent = total > 0 ? part : `${Math.round(done / 2 ** 20)} MB`;
      if (isShown) return;
      isShown = true;
      end = announceWork(html`${text}: ${progress}`);
    },
    end: () => end(),
  };
}
