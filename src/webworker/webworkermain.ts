/** The background worker: starts the processing library when asked to, and runs modules. */
import { reasonText } from "../core/reasontext.js";
import "../../build/wasm/dovozavadi_wasm.js";
import {
  inWorkerExecuteModule,
  type ModuleJob,
} from "../modules/background/webworkermoduleutil.js";
import * as dovozavadi_wrapper from "../wasm/dovozavadi_wrapper.js";

const send = (text: string) => postMessage(text);

async function initialize(): Promise<void> {
  if (dovozavadi_wrapper.get_module())
    console.log("++++ The processing library runs already", dovozavadi_wrapper.test_wasm());
  else console.log("++++ Starting the processing library in the background worker");
  try {
    await dovozavadi_wrapper.initialize(globalThis.qivarawasmpack);
    send("initialized");
  } catch (error) {
    const reason = reasonText(error);
    send(JSON.stringify({ error: `The processing library does not start. ${reason}` }));
  }
}

function receive(text: string): void {
  if (text === "initialize") return void initialize();
  let message: ModuleJob | null;
  try {
    message = JSON.parse(text);
  } catch (error) {
    console.log("Unknown message received", error, text);
    return;
  }
  if (message?.modulename) void inWorkerExecuteModule(message, send);
  else console.log("WebWorker: Not a module command");
}

addEventListener("message", ({ data }: MessageEvent<string>) => receive(data));
console.log("++++ QIV Web Worker Created");
