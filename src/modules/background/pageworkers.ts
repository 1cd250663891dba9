import { platform } from "#platform";
import * as genericio from "../../core/qiv_genericio.js";
import { WorkerPool } from "./workerpool.js";

/** Workers reach the images by an address, also where the page reads them from the disk. */
function imageAddress(): string {
  const folder = platform.environment === "desktop" ? "images" : genericio.getimagepath();
  return new URL(folder, location.href).href;
}

/** The background workers of a page. */
export function createPageWorkers(): WorkerPool {
  return new WorkerPool(
    // A program of its own, which the page knows by its address only.
    (name) =>
      new Worker(new URL("../../webworker/webworkermain.ts", import.meta.url), {
        type: "module",
        name,
      }),
    () => ({ pageAddress: location.href, imagepath: imageAddress() }),
  );
}
