/** A thread that runs modules for a script in Node. */
import { parentPort } from "node:worker_threads";
import {
  inWorkerExecuteModule,
  type ModuleJob,
} from "../modules/background/webworkermoduleutil.js";

parentPort!.on("message", (job: ModuleJob) => {
  void inWorkerExecuteModule(job, (message, { transfer = [] } = {}) =>
    parentPort!.postMessage(message, transfer as ArrayBuffer[]),
  );
});
