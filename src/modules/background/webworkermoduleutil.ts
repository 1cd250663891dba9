/**
 * Runs modules in a background worker. The page sends "initialize", and the worker answers
 * "initialized". From then on the page sends jobs, and the worker sends their progress and a reply.
 * All of these are plain records, whose voxels are handed over without being packed.
 */
import { reasonText } from "../../core/reasontext.js";
import { emptyRecord, type NamedObjects, type ParameterValues } from "../framework/records.js";
import * as moduleindex from "../moduleindex.js";
import {
  packObjects,
  unpackObjects,
  type CarriedObjects,
  type GivenObjects,
  type PackedObjects,
} from "./carriedobjects.js";

export interface ModuleJob {
  modulename: string;
  parameters: ParameterValues;
  inputs: CarriedObjects;
  id: number;
}

export interface ModuleJobReply {
  modulename: string;
  id: number;
  parameters: ParameterValues;
  /** The results. After a failure these are the ones that the module had finished. */
  outputs: CarriedObjects;
  /** Why the module failed. */
  error?: string;
  details?: string;
}

/** How far a job is. A worker may send several of these before its reply. */
export interface ModuleJobProgress {
  modulename: string;
  id: number;
  /** Fraction of the work that is done, from 0 to 1. */
  progress: number;
}

type Send<Message> = (message: Message, options?: StructuredSerializeOptions) => void;

/** A background worker, or a stand-in for one. */
interface JobReceiver {
  postMessage: Send<ModuleJob>;
}

/** Called when a job has ended. `error` tells why it failed. */
type JobCallback = (outputs: NamedObjects, error?: string) => void;

export type ProgressListener = (fraction: number) => void;

interface PendingJob {
  worker: JobReceiver;
  modulename: string;
  parameters: ParameterValues;
  callback: JobCallback | null;
  onProgress: ProgressListener | null;
}

/** Jobs of this thread that wait for a reply, by their numbers, which count up from 1. */
export const workerparams = { lastjob: 0, pending: new Map<number, PendingJob>() };

/** Sends a job to a worker that has answered "initialized". The inputs are copied. */
export function inMainThreadExecuteModule(
  worker: JobReceiver,
  modulename: string,
  inputs: GivenObjects,
  parameters: ParameterValues,
  callback: JobCallback | null = null,
  onProgress: ProgressListener | null = null,
): void {
  sendJob(worker, modulename, packObjects(inputs, "copy"), parameters, callback, onProgress);
}

/** Sends a job whose inputs are packed already. */
export function sendJob(
  worker: JobReceiver,
  modulename: string,
  { carried, transfer }: PackedObjects,
  parameters: ParameterValues,
  callback: JobCallback | null,
  onProgress: ProgressListener | null,
): void {
  const id = ++workerparams.lastjob;
  workerparams.pending.set(id, { worker, modulename, parameters, callback, onProgress });
  try {
    worker.postMessage({ modulename, parameters, inputs: carried, id }, { transfer });
  } catch (error) {
    workerparams.pending.delete(id);
    throw error;
  }
}

function findJob({ id = 0, modulename }: Partial<ModuleJobReply>): PendingJob | null {
  const job = workerparams.pending.get(id);
  if (job && job.modulename === modulename) return job;
  console.log(`id ${id} does not exist in pending job collection`);
  return null;
}

/** Passes the outputs in a reply to the callback of its job. */
export function inMainThreadModuleDone(reply: Partial<ModuleJobReply>): void {
  const job = findJob(reply);
  if (!job) return;
  workerparams.pending.delete(reply.id!);
  let objects = emptyRecord() as NamedObjects;
  let failure = reply.error;
  try {
    objects = unpackObjects(reply.outputs ?? []);
  } catch (damage) {
    failure = reasonText(damage);
  }
  job.callback?.(objects, failure);
}

/** Handles a message of a worker: the progress of a job, or its reply. */
export function inMainThreadReceive(message: ModuleJobProgress | ModuleJobReply): void {
  if ("progress" in message) findJob(message)?.onProgress?.(message.progress);
  else inMainThreadModuleDone(message);
}

/** Fails all jobs of a worker that has ended. */
export function inMainThreadWorkerFailed(worker: JobReceiver, error: string): void {
  for (const [id, job] of workerparams.pending) {
    if (job.worker !== worker) continue;
    workerparams.pending.delete(id);
    job.callback?.(emptyRecord(), error);
  }
}

function describeFailure(error: unknown, modulename: string) {
  console.log(error);
  return { error: reasonText(error), details: `Failed to execute module${modulename}` };
}

/** Runs a job and sends its reply. */
export async function inWorkerExecuteModule(
  job: ModuleJob,
  send: Send<ModuleJobProgress | ModuleJobReply>,
): Promise<void> {
  const { modulename, id, parameters } = job;
  const base = { modulename, id, parameters };
  try {
    const inputs = unpackObjects(job.inputs);
    const module = moduleindex.getModule(modulename);
    if (!module) throw new Error(`There is no module ${modulename}.`);
    module.onProgress = (progress) => send({ modulename, id, progress });
    const failure = await module.execute(inputs, parameters).then(
      () => null,
      (error: unknown) => describeFailure(error, modulename),
    );
    module.storeCommentsInOutputs("WebWorker", parameters, "WebWorker");
    const { carried, transfer } = packObjects(module.getOutputObjects(), "move");
    module.cleanupMemory();
    send({ ...base, outputs: carried, ...failure }, { transfer });
  } catch (error) {
    send({ ...base, outputs: [], ...describeFailure(error, modulename) });
  }
}

/** Stands in for a worker on the same thread, with the same messages. */
export const DummyWorker = {
  postMessage(message: ModuleJob, options?: StructuredSerializeOptions): void {
    const job = structuredClone(message, options);
    console.log("wwww Calling inWorkerExecuteModule", Object.keys(job));
    void inWorkerExecuteModule(job, DummyWorker.messageCommand);
  },

  messageCommand(
    message: ModuleJobProgress | ModuleJobReply,
    options?: StructuredSerializeOptions,
  ): void {
    inMainThreadReceive(structuredClone(message, options));
  },
};
