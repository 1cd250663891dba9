/** Runs modules on several threads of a Node script, as background workers do for a page. */
import { availableParallelism } from "node:os";
import { join } from "node:path";
import { Worker } from "node:worker_threads";
import type { NamedObjects } from "../framework/records.js";
import type { Task, TaskRunner } from "../framework/tasks.js";
import {
  inMainThreadExecuteModule,
  inMainThreadReceive,
  inMainThreadWorkerFailed,
  type ModuleJob,
} from "./webworkermoduleutil.js";

class ScriptWorker {
  private readonly thread = new Worker(join(import.meta.dirname, "scriptworker.mjs"));

  constructor() {
    this.thread.on("message", inMainThreadReceive);
    this.thread.on("error", ({ message }) => inMainThreadWorkerFailed(this, message));
    this.thread.on("exit", () =>
      inMainThreadWorkerFailed(this, "A thread of the script has ended."),
    );
  }

  postMessage(job: ModuleJob, { transfer = [] }: StructuredSerializeOptions = {}): void {
    this.thread.postMessage(job, transfer as ArrayBuffer[]);
  }

  run({ module, inputs, parameters = {} }: Task): Promise<NamedObjects> {
    return new Promise((resolve, reject) => {
      inMainThreadExecuteModule(this, module.name, inputs, parameters, (outputs, error) =>
        error === undefined ? resolve(outputs) : reject(new Error(error)),
      );
    });
  }

  end(): void {
    void this.thread.terminate();
  }
}

/** Runs tasks on up to one thread per core. A thread starts when there is work for it. */
export function startScriptWorkers(): TaskRunner {
  const workers: ScriptWorker[] = [];
  const idle: ScriptWorker[] = [];
  const addWorker = () => {
    const worker = new ScriptWorker();
    workers.push(worker);
    return worker;
  };
  return {
    places: availableParallelism(),
    async run(task) {
      const worker = idle.pop() ?? addWorker();
      const outputs = await worker.run(task);
      // A worker whose task failed is not used again, since its thread may have ended.
      idle.push(worker);
      return outputs;
    },
    close() {
      for (const worker of workers) worker.end();
    },
  };
}
