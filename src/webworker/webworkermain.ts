/** The background worker: starts the processing library when asked to, and runs modules. */
import * as genericio from "../core/qiv_genericio.js";
import { reasonText } from "../core/reasontext.js";
import "../../build/wasm/dovozavadi_wasm.js";
import type { WorkerMessage, WorkerSettings } from "../modules/background/moduleworker.js";
import {
  inWorkerExecuteModule,
  type ModuleJob,
} from "../modules/background/webworkermoduleutil.js";
import { WorkerPool } from "../modules/background/workerpool.js";
import { setTaskRunner } from "../modules/framework/tasks.js";
import { dovozavadi_wrapper } from "../wasm/dovozavadi_wrapper.js";

const send = (message: WorkerMessage, options?: StructuredSerializeOptions) =>
  postMessage(message, options);

/**
 * The worker holds a lock while it lives. The page waits for the same lock, and gets it when the
 * worker has ended for any reason.
 */
const lock = new Promise<void>((resolve) => {
  const holdForever = () => {
    resolve();
    return new Promise<never>(() => {});
  };
  // Browsers offer locks only for secure addresses.
  if (navigator.locks) navigator.locks.request(self.name, holdForever).catch(resolve);
  else resolve();
});

async function initialize(): Promise<void> {
  if (dovozavadi_wrapper.get_module())
    console.log("++++ The processing library runs already", dovozavadi_wrapper.test_wasm());
  else console.log("++++ Starting the processing library in the background worker");
  try {
    await dovozavadi_wrapper.initialize(globalThis.qivarawasmpack);
    await lock;
    send("initialized");
  } catch (error) {
    send({ failure: `The processing library does not start. ${reasonText(error)}` });
  }
}

function takeSettings({ pageAddress, imagepath }: WorkerSettings): void {
  genericio.setPageAddress(pageAddress);
  genericio.setImagePath(imagepath);
}

function receive(message: "initialize" | WorkerSettings | ModuleJob): void {
  if (message === "initialize") void initialize();
  else if ("pageAddress" in message) takeSettings(message);
  else if (message.modulename) void inWorkerExecuteModule(message, send);
  else console.log("WebWorker: Not a module command");
}

/** Starts a helper, which runs the same program as this worker. */
const startHelper = (name: string) => new Worker(location.href, { type: "module", name });

setTaskRunner(() => {
  const pool = new WorkerPool(startHelper, () => ({
    pageAddress: genericio.getPageAddress(),
    imagepath: genericio.getimagepath(),
  }));
  return {
    places: pool.places,
    run: ({ module, inputs, parameters }) => pool.executeModule(module.name, inputs, parameters),
    close: () => pool.close(),
  };
});

addEventListener("message", ({ data }: MessageEvent<Parameters<typeof receive>[0]>) =>
  receive(data),
);
console.log("++++ QIV Web Worker Created");
