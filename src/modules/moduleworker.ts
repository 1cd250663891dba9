import type { QivWebDataObject } from "../dataobjects/qivweb_dataobject.js";
import type { NamedObjects, ParameterValues } from "./records.js";
import * as webworkermoduleutil from "./webworkermoduleutil.js";

interface RunningWorker {
  worker: Worker;
  /** Settles when the processing library has started there, or could not. */
  started: Promise<void>;
  /** The library was told to start. */
  isasked: boolean;
}

/** Runs the modules of a page in its background worker. The library starts there with the first. */
export class ModuleWorker {
  private running: RunningWorker | null = null;

  /** Null before the start, and after a failure until the next job. */
  getWorker(): Worker | null {
    return this.running?.worker ?? null;
  }

  /** Loads the worker ahead of its first job. */
  start(): void {
    this.running ??= this.createWorker();
  }

  /** Gives the outputs by their names. */
  async executeModule(
    modulename: string,
    inputs: Record<string, QivWebDataObject | null | undefined>,
    parameters: ParameterValues = {},
  ): Promise<NamedObjects> {
    const running = (this.running ??= this.createWorker());
    const { worker, started } = running;
    if (!running.isasked) worker.postMessage("initialize");
    running.isasked = true;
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

  private createWorker(): RunningWorker {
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
    // Without a job nobody waits for it yet.
    started.catch(() => {});
    return { worker, started, isasked: false };
  }
}
