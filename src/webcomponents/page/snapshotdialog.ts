import { html } from "lit-html";
import { hidesCanvases } from "../../core/canvasnoise.js";
import * as genericio from "../../core/qiv_genericio.js";
import { reasonText } from "../../core/reasontext.js";
import * as webutil from "../../coreweb/qiv_webutil.js";

/** The proposed file name, and the texts of the desktop's save dialog. */
const snapshotFile = {
  filename: "snapshot.png",
  title: "Select file to save snapshot in",
  filters: [{ name: "PNG Files", extensions: ["png"] }],
};

/**
 * Whether the browser lets the page read its own pictures. If not, tells the user why there is no
 * snapshot. Call it while handling a click, so that the browser can ask for permission.
 */
export function canTakePictures(): boolean {
  if (!hidesCanvases()) return true;
  const text =
    "This browser gives pages random colors in place of their pictures, as a protection against " +
    "fingerprinting. Allow this site to use its canvas, then take the snapshot again.";
  webutil.createAlert(text, true);
  return false;
}

function encode(canvas: HTMLCanvasElement): Promise<Blob> {
  return new Promise((resolve, reject) => {
    canvas.toBlob((png) => {
      if (png) resolve(png);
      else reject(new Error("The snapshot is too large; choose a smaller scale."));
    });
  });
}

async function save(png: Blob): Promise<void> {
  try {
    await genericio.write(snapshotFile, new Uint8Array(await png.arrayBuffer()), true);
  } catch (error) {
    webutil.createAlert(`Failed to save the snapshot (${reasonText(error)})`, true);
  }
}

/** Shows a picture in a dialog, from which it can be saved. */
export async function offerSnapshot(canvas: HTMLCanvasElement): Promise<void> {
  const png = await encode(canvas);
  const address = URL.createObjectURL(png);
  const dialog = webutil.showDialog({
    title: html`This is the snapshot (size=${canvas.width}x${canvas.height}).<br />
      Click SAVE to output as png.`,
    message: html`<img src=${address} width="300" alt="The snapshot" />`,
    buttons: [
      { name: "Save To File", type: "success", callback: () => void save(png) },
      { name: "Cancel", type: "danger" },
    ],
  });
  dialog.on("hidden", () => URL.revokeObjectURL(address));
}
