/** Starts the runtime for neural networks, and loads models from folders. */
import { platform } from "#platform";
import * as genericio from "../../core/qiv_genericio.js";
import * as util from "../../core/qiv_util.js";
import { fileIn, publicModelName } from "./modelfolder.js";
import { NNWrapper, type ModelRecord, type NetworkRuntime } from "./nnwrapper.js";

export { QivWebNetworkRecon } from "./networkrecon.js";
export { NNWrapper, type ModelRecord } from "./nnwrapper.js";

declare global {
  /** A runtime that the page has loaded by a script of its own. */
  var tf: NetworkRuntime | undefined;
}

let wrapper: NNWrapper | null = null;

async function findRuntime(forcebrowser: boolean): Promise<[NetworkRuntime, name: string]> {
  if (platform.loadnn && !forcebrowser) {
    const { nn, name } = platform.loadnn(2);
    if (nn) return [nn as NetworkRuntime, name || "desktop"];
  }
  if (globalThis.tf) return [globalThis.tf, "loaded from script"];
  return [await import("./runtime.js"), ""];
}

/**
 * Starts the runtime, which all networks share. With `forcebrowser` the desktop uses the runtime of
 * web pages.
 */
export async function initializeNNModule(forcebrowser = false): Promise<string> {
  if (wrapper) return `Using preloaded module: ${wrapper.getMode()}`;
  try {
    const [runtime, name] = await findRuntime(forcebrowser);
    await runtime.ready();
    // Another caller may have been faster.
    wrapper ??= new NNWrapper(runtime, name);
  } catch (cause) {
    const reason = cause instanceof Error ? cause.message : String(cause);
    throw new Error(`The runtime for networks does not start. ${reason}`, { cause });
  }
  return `Module loaded: ${wrapper.getMode()}`;
}

/** The runtime with its models; null before the first `initializeNNModule`. */
export function getNNModule(): NNWrapper | null {
  return wrapper;
}

/** Whole address of a model's folder. Relative names start from the same place as file names. */
export function fixModelName(name: string): string {
  const isFileAddress = /^file:\/\//i.test(name);
  if (/^https?:\/\//i.test(name)) return name;
  const { local } = platform;
  if (!local) return new URL(".", genericio.getPageAddress()).href + name;
  if (platform.environment === "node" && isFileAddress) return name;
  const { path } = local;
  const onWindows = path.sep === "\\";
  const place = isFileAddress ? name.slice(onWindows ? 8 : 7) : name;
  const whole = path.resolve(local.locate(place));
  return `file://${onWindows ? util.filenameUnixToWindows(whole) : whole}`;
}

/** Limits the number of patches at a time. Web pages have less memory for them. */
export function fixBatchSize(size: number | string): number {
  const most = platform.environment === "browser" ? 2 : 64;
  return util.range(Math.trunc(Number.parseFloat(String(size))) || 1, 1, most);
}

/** Loads a model from a folder with the graph in "model.json". */
export async function loadAndWarmUpModel(
  wrapper: NNWrapper,
  folder: string,
  warm = true,
): Promise<ModelRecord> {
  const shown = publicModelName(folder);
  console.log(`___ In Load Model ${shown}`);
  let model: ModelRecord;
  try {
    model = await wrapper.loadFrozenModel(
      fileIn(folder, "model.json"),
      fileIn(folder, "weights_manifest.json"),
    );
  } catch (error) {
    console.log(`___\t Model load from ${shown} failed`);
    throw error;
  }
  console.log(
    `___\t Loaded model with shape ${model.shape.join(",")} num tensors=${model.numtensors}`,
  );
  try {
    if (warm) wrapper.warmUp(model);
  } catch (error) {
    await wrapper.disposeVariables(model);
    throw error;
  }
  return model;
}
