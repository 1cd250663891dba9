import * as webutil from "../../coreweb/qiv_webutil.js";
import type { QivWebDataObject } from "../../dataobjects/qivweb_dataobject.js";
import { createPageWorkers } from "../../modules/background/pageworkers.js";
import type { ProgressListener } from "../../modules/background/webworkermoduleutil.js";
import type { NamedObjects, ParameterValues } from "../../modules/framework/basemodule.js";
import { setTaskRunner } from "../../modules/framework/tasks.js";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-webworkercontroller": WebWorkerController;
  }
}

/** Runs modules in background workers, so that the page stays usable. */
export class WebWorkerController extends HTMLElement {
  private readonly workers = createPageWorkers();

  connectedCallback(): void {
    // Modules that run in the page itself also leave their heavy steps to the workers.
    setTaskRunner(() => ({
      places: this.workers.places,
      run: ({ module, inputs, parameters }) => this.executeModule(module.name, inputs, parameters),
      close: () => {},
    }));
    try {
      this.workers.start();
    } catch (error) {
      console.log("---- The page has no background worker.", error);
    }
  }

  getWorker(): Worker | null {
    return this.workers.getWorker();
  }

  /** Runs a module, and gives its outputs by their names. Inputs that are null are left out. */
  executeModule(
    modulename: string,
    inputs: Record<string, QivWebDataObject | null | undefined>,
    params: ParameterValues = {},
    onProgress: ProgressListener | null = null,
  ): Promise<NamedObjects> {
    return this.workers.executeModule(modulename, inputs, params, onProgress);
  }

  /** Stops all jobs, which then fail. The next job starts a new worker. */
  stop(): void {
    this.workers.close();
  }
}

webutil.defineElement("qivweb-webworkercontroller", WebWorkerController);
