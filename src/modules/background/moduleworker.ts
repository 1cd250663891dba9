import type { JsonRecord } from "../../core/types.js";
import type { QivWebDataObject } from "../../dataobjects/qivweb_dataobject.js";
import { packImages, unpackObjects } from "./jobimages.js";
import type { NamedObjects, ParameterValues } from "../framework/records.js";
import * as webworkermoduleutil from "./webworkermoduleutil.js";
import type { ModuleJobReply } from "./webworkermoduleutil.js";

interface RunningWorker {
  worker: Worker;
  /** Settles when the processing library has started there, or could not. */
  started: Promise<void>;
  /** The library was told to start. */
  isasked: boolean;
}

async function finishJob(reply: Partial<ModuleJobReply>): Promise<void> {
  try {
    const outputs = await unpackObjects((reply.outputs ?? {}) as JsonRecord);
    webworkermoduleutil.inMainThreadModuleDone(reply, outputs);
  } catch (error) {
    const failure = { ...reply, outputs: [] as [], error: (error as Error).message };
    webworkermoduleutil.inMainThreadModuleDone(failure);
  }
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
    this.wakeWorker();
    const packed = await packImages(inputs);
    // The first one may have died meanwhile.
    const { worker, started } = this.wakeWorker();
    await started;
    return new Promise((resolve, reject) => {
      webworkermoduleutil.inMainThreadExecuteModule(
        worker,
        modulename,
        packed,
        parameters,
        (outputs, error) => (error === undefined ? resolve(outputs) : reject(new Error(error))),
      );
    });
  }

  private wakeWorker(): RunningWorker {
    const running = (this.running ??= this.createWorker());
    if (!running.isasked) running.worker.postMessage("initialize");
    running.isasked = true;
    return running;
  }

  private createWorker(): RunningWorker {
    // A program of its own, which the page knows by its address only.
    const worker = new Worker(new URL("../../webworker/webworkermain.ts", import.meta.url), {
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
        let message: Partial<ModuleJobReply>;
        try {
          message = JSON.parse(text);
        } catch (error) {
          console.log("Unknown message received", error, text);
          return;
        }
        if (message.modulename) {
          console.log("WebWorker: Received module done command", message.modulename);
          void finishJob(message);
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
