import { UnfinishedRun, type NamedObjects, type ParameterValues } from "../framework/records.js";
import { copyObjects, type GivenObjects } from "./carriedobjects.js";
import {
  inMainThreadReceive,
  inMainThreadWorkerFailed,
  sendJob,
  type ModuleJobProgress,
  type ModuleJobReply,
  type ProgressListener,
} from "./webworkermoduleutil.js";

/** Settings of the page that its workers can't find out themselves. */
export interface WorkerSettings {
  pageAddress: string;
  /** The address of the folder with the system's images. */
  imagepath: string;
}

export type WorkerMessage =
  "initialized" | { failure: string } | ModuleJobProgress | ModuleJobReply;

/** Starts a worker that runs `webworkermain` under the given name. */
export type WorkerStarter = (name: string) => Worker;

const stopped = "The background worker has stopped.";

/** A background worker with a processing library of its own, which starts with the first job. */
export class ModuleWorker {
  readonly worker: Worker;
  /** Number of jobs that the worker has not answered yet. */
  jobs = 0;
  private isAsked = false;
  /** Settles when the worker's processing library has started, or failed to start. */
  private readonly started: Promise<void>;
  private failStart!: (reason: Error) => void;

  constructor(
    startWorker: WorkerStarter,
    private readonly onEnd: (worker: ModuleWorker) => void,
  ) {
    const name = `modules-${crypto.getRandomValues(new Uint32Array(4)).join("-")}`;
    this.worker = startWorker(name);
    this.started = new Promise((resolve, reject) => {
      this.failStart = reject;
      this.worker.onmessage = ({ data: message }: MessageEvent<WorkerMessage>) => {
        if (message === "initialized") {
          this.watch(name);
          resolve();
        } else if ("failure" in message) {
          this.end(message.failure);
        } else {
          inMainThreadReceive(message);
        }
      };
    });
    // Before the first job nobody waits for the start, so its failure must not count as unhandled.
    this.started.catch(() => {});
    this.worker.onerror = ({ message = "" }) => this.end(`${stopped} ${message}`.trim());
  }

  /**
   * Asks for the lock that the worker holds while it lives: getting it means that the worker is
   * gone.
   */
  private watch(name: string): void {
    navigator.locks?.request(name, () => this.end(stopped)).catch(() => {});
  }

  /** Gives up the worker, and fails the jobs that it still has. */
  end(reason = stopped): void {
    this.worker.terminate();
    this.onEnd(this);
    this.failStart(new Error(reason));
    inMainThreadWorkerFailed(this.worker, reason);
  }

  /** Runs a module in the worker and returns its outputs by their names. */
  async executeModule(
    modulename: string,
    inputs: GivenObjects,
    parameters: ParameterValues,
    settings: WorkerSettings,
    onProgress: ProgressListener | null,
  ): Promise<NamedObjects> {
    if (!this.isAsked) this.worker.postMessage("initialize");
    this.isAsked = true;
    this.jobs += 1;
    try {
      const packed = await copyObjects(inputs);
      await this.started;
      this.worker.postMessage(settings);
      return await new Promise((resolve, reject) => {
        sendJob(
          this.worker,
          modulename,
          packed,
          parameters,
          (outputs, error) =>
            error === undefined ? resolve(outputs) : reject(new UnfinishedRun(error, outputs)),
          onProgress,
        );
      });
    } finally {
      this.jobs -= 1;
    }
  }
}
