/**
 * Runs modules at the same time, for work that falls into parts: motion correction, for example,
 * registers every frame on its own.
 */
import type { QivWebDataObject } from "../../dataobjects/qivweb_dataobject.js";
import type { BaseModule } from "./basemodule.js";
import type { NamedObjects, ParameterValues } from "./records.js";

/**
 * One run of a module. Other threads create the module anew from its name, so properties set on it
 * here have no effect there.
 */
export interface Task {
  module: BaseModule;
  inputs: Record<string, QivWebDataObject | null | undefined>;
  parameters?: ParameterValues;
}

/** Runs tasks until it is closed, as many at once as it has `places`. */
export interface TaskRunner {
  places: number;
  run(task: Task): Promise<NamedObjects>;
  close(): void;
}

const thisThread: TaskRunner = {
  places: 1,
  async run({ module, inputs, parameters }) {
    await module.execute(inputs, parameters);
    return module.getOutputObjects();
  },
  close() {},
};

let startRunner = () => thisThread;

/** Sets where tasks run. By default they run one after the other on this thread. */
export function setTaskRunner(start: () => TaskRunner): void {
  startRunner = start;
}

/**
 * Runs `count` tasks on as many cores as there are, and hands over the outputs of each as soon as
 * they come, in any order. A task is made when its turn comes, so that the inputs of all are never
 * in memory together. The first failure ends them all.
 */
export async function runTasks(
  count: number,
  makeTask: (index: number) => Task,
  takeOutputs: (outputs: NamedObjects, index: number) => void,
): Promise<void> {
  const runner = startRunner();
  let next = 0;
  const work = async () => {
    while (next < count) {
      const index = next++;
      takeOutputs(await runner.run(makeTask(index)), index);
    }
  };
  try {
    await Promise.all(Array.from({ length: Math.min(runner.places, count) }, work));
  } finally {
    next = count;
    runner.close();
  }
}

/** Runs one task by the runner of `runTasks`, and returns its outputs. */
export async function runTask(task: Task): Promise<NamedObjects> {
  let found: NamedObjects = {};
  await runTasks(
    1,
    () => task,
    (outputs) => (found = outputs),
  );
  return found;
}
