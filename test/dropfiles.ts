/*
 * Rebuilds the files inside the page and fires a drop event with them on its body.
 */
import type { Page } from "playwright-core";

/** Drops files on the window, so many pixels from its left. */
export async function dropFiles(
  page: Page,
  files: { name: string; buffer: Buffer }[],
  clientX = 200,
): Promise<void> {
  // Base64 text can be passed to the page as an argument, where atob turns it back into bytes.
  const contents = files.map(({ name, buffer }) => [name, buffer.toString("base64")]);
  const dataTransfer = await page.evaluateHandle((contents) => {
    const transfer = new DataTransfer();
    for (const [name, text] of contents) {
      transfer.items.add(new File([Uint8Array.from(atob(text), (c) => c.charCodeAt(0))], name));
    }
    return transfer;
  }, contents);
  await page.dispatchEvent("body", "drop", { dataTransfer, clientX, clientY: 300 });
}
