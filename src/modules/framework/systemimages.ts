/*
 * Loads images from the system's own folder, all at the same time, and returns them in the order
 * of their names. If one can't be read, the whole call fails with an error that names it.
 */
import { reasonText } from "../../core/reasontext.js";
import * as genericio from "../../core/qiv_genericio.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";

/** Loads templates and masks that come with the system. */
export function loadSystemImages(...names: string[]): Promise<QivWebImage[]> {
  const folder = genericio.getimagepath();
  // Thrown directly and not through the promise, since the function isn't async.
  if (!folder) throw new Error("The system's own images can't be found from here.");
  console.log("imagepath:", folder);
  return Promise.all(
    names.map(async (name) => {
      const image = new QivWebImage();
      try {
        await image.load(`${folder}/${name}`);
      } catch (cause) {
        const reason = reasonText(cause);
        throw new Error(`The system's own image ${name} can't be read: ${reason}`, { cause });
      }
      return image;
    }),
  );
}
