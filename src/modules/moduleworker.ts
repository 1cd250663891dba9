import type { QivWebDataObject } from "../dataobjects/qivweb_dataobject.js";
import type { NamedObjects, ParameterValues } from "./records.js";
import * as webworkermoduleutil from "./webworkermoduleutil.js";

interface RunningWorker {
  worker: Worker;
  /** Settles when the processing library has started there, or could not. */
  started: Promise<void>;
}

/** Runs the modules of a page in its background worker, which starts with the first of them. */
export class ModuleWorker {
  private running: RunningWorker | null = null;

  /** Gives the outputs by their names. */
  async executeModule(
    modulename: string,
    inputs: Record<string, QivWebDataObject | null | undefined>,
    parameters: ParameterValues = {},
  ): Promise<NamedObjects> {
    this.running ??= this.start();
    const { worker, started } = this.running;
    await started;
    return new Promise((resolve, reject) => {
      webworkermoduleutil.inMainThreadExecuteModule(
        worker,
        modulename,
        inputs,
        parameters,
        (outputs, error) => (error === undefined ? resolve(outputs) : reject(new Error(error))),
      );
    });
  }

  private start(): RunningWorker {
    // A program of its own, which the page knows by its address only.
    const worker = new Worker(new URL("../webworker/webworkermain.ts", import.meta.url), {
      type: "module",
    });
    const started = new Promise<void>((resolve, reject) => {
      /** The next job gets a new worker. */
      const giveUp = (reason: string) => {
        worker.terminate();
        if (this.running?.worker === worker) this.running = null;
        reject(new Error(reason));
        webworkermoduleutil.inMainThreadWorkerFailed(worker, reason);
      };
      worker.onerror = ({ message = "" }) =>
        giveUp(`The background worker has stopped. ${message}`.trim());
      worker.onmessage = ({ data: text }: MessageEvent<string>) => {
        if (text === "initialized") return resolve();
        let message: Partial<webworkermoduleutil.ModuleJobReply>;
        try {
          message = JSON.parse(text);
        } catch (error) {
          console.log("Unknown message received", error, text);
          return;
        }
        if (message.modulename) {
          console.log("WebWorker: Received module done command", message.modulename);
          webworkermoduleutil.inMainThreadModuleDone(message);
        } else {
          console.log("WebWorker: error", text);
          giveUp(message.error ?? "The background worker has failed.");
        }
      };
    });
    worker.postMessage("initialize");
    return { worker, started };
  }
}
