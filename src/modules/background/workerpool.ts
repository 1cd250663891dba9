import type { NamedObjects, ParameterValues } from "../framework/records.js";
import type { GivenObjects } from "./carriedobjects.js";
import { ModuleWorker, type WorkerSettings, type WorkerStarter } from "./moduleworker.js";
import type { ProgressListener } from "./webworkermoduleutil.js";

/** As many background workers as there are jobs at a time, up to one for each core. */
export class WorkerPool {
  /** The first is the one that waits for the next job. */
  private readonly workers: ModuleWorker[] = [];

  constructor(
    private readonly startWorker: WorkerStarter,
    private readonly getSettings: () => WorkerSettings,
    readonly places = navigator.hardwareConcurrency || 1,
  ) {}

  /** Null before the start, and after a failure until the next job. */
  getWorker(): Worker | null {
    return this.workers[0]?.worker ?? null;
  }

  /** Loads a worker ahead of its first job. */
  start(): void {
    if (this.workers.length === 0) this.addWorker();
  }

  /** Ends all workers, and fails their jobs. */
  close(): void {
    for (const worker of [...this.workers]) worker.end();
  }

  /**
   * Gives the outputs by their names. The inputs stay as they are and may change afterwards.
   * `onProgress` is told how far the work is, from 0 to 1, if the module tells.
   */
  async executeModule(
    modulename: string,
    inputs: GivenObjects,
    parameters: ParameterValues = {},
    onProgress: ProgressListener | null = null,
  ): Promise<NamedObjects> {
    const worker = this.findWorker();
    try {
      const settings = this.getSettings();
      return await worker.executeModule(modulename, inputs, parameters, settings, onProgress);
    } finally {
      // Each holds the memory of its largest job.
      const isIdle = ({ jobs }: ModuleWorker) => jobs === 0;
      if (isIdle(worker) && this.workers.filter(isIdle).length > 1) worker.end();
    }
  }

  private findWorker(): ModuleWorker {
    const [least] = this.workers.toSorted((a, b) => a.jobs - b.jobs);
    const isEnough = least?.jobs === 0 || this.workers.length >= this.places;
    return isEnough ? least : this.addWorker();
  }

  private addWorker(): ModuleWorker {
    const worker = new ModuleWorker(this.startWorker, (ended) => {
      const place = this.workers.indexOf(ended);
      if (place >= 0) this.workers.splice(place, 1);
    });
    this.workers.push(worker);
    return worker;
  }
}
