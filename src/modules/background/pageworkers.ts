import * as genericio from "../../core/qiv_genericio.js";
import { WorkerPool } from "./workerpool.js";

/** The background workers of a page. */
export function createPageWorkers(): WorkerPool {
  return new WorkerPool(
    // A program of its own, which the page knows by its address only.
    (name) =>
      new Worker(new URL("../../webworker/webworkermain.ts", import.meta.url), {
        type: "module",
        name,
      }),
    () => ({
      pageAddress: location.href,
      imagepath: new URL(genericio.getimagepath(), location.href).href,
    }),
  );
}
