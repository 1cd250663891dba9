/**
 * Modules in a background worker. Page and worker exchange texts: "initialize" and "initialized",
 * then jobs and their replies, in which data objects travel as collections.
 */
import { reasonText } from "../../core/reasontext.js";
import type { JsonRecord } from "../../core/types.js";
import type { QivWebDataObject } from "../../dataobjects/qivweb_dataobject.js";
import { QivWebDataObjectCollection } from "../../dataobjects/qivweb_dataobjectcollection.js";
import * as moduleindex from "../moduleindex.js";
import { emptyRecord, type NamedObjects, type ParameterValues } from "../framework/records.js";

export interface ModuleJob {
  modulename: string;
  parameters: ParameterValues;
  inputs: JsonRecord;
  id: number;
}

export interface ModuleJobReply {
  modulename: string;
  id: number;
  parameters: ParameterValues;
  /** An empty list when the module failed. */
  outputs: JsonRecord | [];
  /** Why the module failed. */
  error?: string;
  details?: string;
}

/** The background worker, or what takes its place. */
interface JobReceiver {
  postMessage(text: string): void;
}

/** Without an `error` the job is done. */
type JobCallback = (outputs: NamedObjects, error?: string) => void;

interface PendingJob {
  worker: JobReceiver;
  modulename: string;
  parameters: ParameterValues;
  callback: JobCallback | null;
}

/** The jobs of this page, by their numbers, which count up from 1. */
export const workerparams = { lastjob: 0, pending: new Map<number, PendingJob>() };

type GivenObjects = Record<string, QivWebDataObject | null | undefined>;

function pack(objects: GivenObjects): JsonRecord {
  const collection = new QivWebDataObjectCollection();
  for (const [name, object] of Object.entries(objects))
    if (object) collection.addItem(object, name);
  return collection.serializeToDictionary();
}

export function unpack(record: JsonRecord): NamedObjects {
  const collection = new QivWebDataObjectCollection();
  collection.parseFromDictionary(record);
  const objects = emptyRecord<QivWebDataObject | null>();
  for (const { data, metadata } of collection.getItems()) {
    if (!data) throw new Error(`The object ${metadata} did not arrive whole.`);
    objects[String(metadata)] = data;
  }
  return objects;
}

/** One text holds half a billion characters at most, and large images may need more. */
function write(makeMessage: () => ModuleJob | ModuleJobReply): string {
  try {
    return JSON.stringify(makeMessage());
  } catch (cause) {
    if (!(cause instanceof RangeError)) throw cause;
    const reason = "The images are too large to pass between the page and its background worker.";
    throw new Error(reason, { cause });
  }
}

/** Hands a job over to a worker that has answered "initialized". */
export function inMainThreadExecuteModule(
  worker: JobReceiver,
  modulename: string,
  inputs: GivenObjects,
  parameters: ParameterValues,
  callback: JobCallback | null = null,
): void {
  const id = ++workerparams.lastjob;
  const text = write(() => ({ modulename, parameters, inputs: pack(inputs), id }));
  workerparams.pending.set(id, { worker, modulename, parameters, callback });
  try {
    worker.postMessage(text);
  } catch (error) {
    workerparams.pending.delete(id);
    throw error;
  }
}

/** Gives the outputs in a reply, unless they are unpacked already, to whoever waits for them. */
export function inMainThreadModuleDone(
  reply: Partial<ModuleJobReply>,
  unpacked: NamedObjects | null = null,
): void {
  const { id = 0, modulename, outputs, error } = reply;
  const job = workerparams.pending.get(id);
  if (!job || job.modulename !== modulename) {
    console.log(`id ${id} does not exist in pending job collection`);
    return;
  }
  workerparams.pending.delete(id);
  let objects = emptyRecord<QivWebDataObject | null>();
  let failure = error;
  try {
    objects = unpacked ?? unpack((outputs ?? {}) as JsonRecord);
  } catch (damage) {
    failure = (damage as Error).message;
  }
  job.callback?.(objects, failure);
}

/** Tells all who wait for a worker that it can't answer any more. */
export function inMainThreadWorkerFailed(worker: JobReceiver, error: string): void {
  for (const [id, job] of workerparams.pending) {
    if (job.worker !== worker) continue;
    workerparams.pending.delete(id);
    job.callback?.(emptyRecord(), error);
  }
}

/** Runs a job and sends its reply. */
export async function inWorkerExecuteModule(
  job: ModuleJob,
  send: (text: string) => void,
): Promise<void> {
  const { modulename, id, parameters } = job;
  let reply: string;
  try {
    const inputs = unpack(job.inputs);
    const module = moduleindex.getModule(modulename);
    if (!module) throw new Error(`There is no module ${modulename}.`);
    await module.execute(inputs, parameters);
    module.storeCommentsInOutputs("WebWorker", parameters, "WebWorker");
    const outputs = emptyRecord<QivWebDataObject | null>();
    for (const { varname } of module.getDescription().outputs)
      outputs[varname] = module.getOutputObject(varname);
    reply = write(() => ({ modulename, id, parameters, outputs: pack(outputs) }));
    module.cleanupMemory();
  } catch (error) {
    console.log(error);
    reply = write(() => ({
      modulename,
      id,
      error: reasonText(error),
      parameters,
      outputs: [],
      details: `Failed to execute module${modulename}`,
    }));
  }
  send(reply);
}

/** Takes the worker's place on the same thread, by way of the same texts. */
export const DummyWorker = {
  postMessage(text: string): void {
    console.log(`\n${"-".repeat(40)}\nwwww In dummy post message ${text.length}`);
    const job = JSON.parse(text) as ModuleJob;
    console.log("wwww Calling inWorkerExecuteModule", Object.keys(job));
    void inWorkerExecuteModule(job, DummyWorker.messageCommand);
  },

  messageCommand(text: string): void {
    console.log(`\n${"-".repeat(40)}\nwwww In dummy message command ${text.length}`);
    const reply = JSON.parse(text) as ModuleJobReply;
    console.log("wwww Calling inMainThreadModuleDone", Object.keys(reply));
    inMainThreadModuleDone(reply);
  },
};
