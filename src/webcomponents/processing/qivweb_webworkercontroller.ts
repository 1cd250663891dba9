import * as webutil from "../../coreweb/qiv_webutil.js";
import type { QivWebDataObject } from "../../dataobjects/qivweb_dataobject.js";
import type { NamedObjects, ParameterValues } from "../../modules/framework/basemodule.js";
import { ModuleWorker } from "../../modules/background/moduleworker.js";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-webworkercontroller": WebWorkerController;
  }
}

/** Runs modules in a background worker of its own, so that the page goes on meanwhile. */
export class WebWorkerController extends HTMLElement {
  private readonly moduleworker = new ModuleWorker();

  connectedCallback(): void {
    try {
      this.moduleworker.start();
    } catch (error) {
      console.log("---- The page has no background worker.", error);
    }
  }

  getWorker(): Worker | null {
    return this.moduleworker.getWorker();
  }

  /** Gives the outputs by their names. Inputs that are null stay out of the job. */
  executeModule(
    modulename: string,
    inputs: Record<string, QivWebDataObject | null | undefined>,
    params: ParameterValues = {},
  ): Promise<NamedObjects> {
    return this.moduleworker.executeModule(modulename, inputs, params);
  }
}

webutil.defineElement("qivweb-webworkercontroller", WebWorkerController);
