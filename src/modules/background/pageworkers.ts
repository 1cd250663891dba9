import { platform } from "#platform";
import * as genericio from "../../core/qiv_genericio.js";
import { WorkerPool } from "./workerpool.js";

/**
 * Address of the folder with the system's images. Workers need one even where the page reads them
 * from the disk.
 */
function imageAddress(): string {
  const folder = platform.environment === "desktop" ? "images" : genericio.getimagepath();
  return new URL(folder, location.href).href;
}

/** The background workers of a page. */
export function createPageWorkers(): WorkerPool {
  return new WorkerPool(
    // The worker's program is a bundle of its own, so the page only names its address.
    (name) =>
      new Worker(new URL("../../webworker/webworkermain.ts", import.meta.url), {
        type: "module",
        name,
      }),
    () => ({ pageAddress: location.href, imagepath: imageAddress() }),
  );
}
