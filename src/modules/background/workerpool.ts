import type { NamedObjects, ParameterValues } from "../framework/records.js";
import type { GivenObjects } from "./carriedobjects.js";
import { ModuleWorker, type WorkerSettings, type WorkerStarter } from "./moduleworker.js";
import type { ProgressListener } from "./webworkermoduleutil.js";

/**
 * The background workers of a page: one for each job that runs at the same time, up to one per
 * core.
 */
export class WorkerPool {
  /** After the last job one worker stays, ready for the next. */
  private readonly workers: ModuleWorker[] = [];

  constructor(
    private readonly startWorker: WorkerStarter,
    private readonly getSettings: () => WorkerSettings,
    readonly places = navigator.hardwareConcurrency || 1,
  ) {}

  /** The first worker; null before the start, and after a failure until the next job. */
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
   * Runs a module and returns its outputs by their names. The inputs are copied first. `onProgress`
   * is told how far the work is, from 0 to 1, if the module reports it.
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
      // Spare workers end, since each keeps as much memory as its largest job took.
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
