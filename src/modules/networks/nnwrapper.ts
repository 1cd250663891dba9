import type * as converter from "@tensorflow/tfjs-converter";
import type * as core from "@tensorflow/tfjs-core";
import { publicModelName, readModel } from "./modelfolder.js";

/** Functions that a runtime for networks must have. The page or the desktop may bring their own. */
export type NetworkRuntime = Pick<
  typeof core,
  "fill" | "getBackend" | "memory" | "ready" | "tensor" | "tidy"
> &
  Pick<typeof converter, "loadGraphModel">;

/** A loaded model, as callers know it. */
export interface ModelRecord {
  /** Number of the model in its wrapper, from 1 on. */
  index: number;
  /** Number of patches at a time, then of the rows, columns and slices of a patch. */
  shape: number[];
  /** Number of tensors in the runtime when the model had been loaded. */
  numtensors: number;
}

/** The runtime of a page with the models that are loaded into it. */
export class NNWrapper {
  /** Origin of the runtime and the backend that it computes on. */
  readonly mode: string;
  readonly models = new Map<number, converter.GraphModel>();
  modelcount = 0;

  constructor(
    private readonly runtime: NetworkRuntime,
    name = "",
  ) {
    const backend = runtime.getBackend();
    this.mode = name.length > 1 ? `${name} ${backend}` : backend;
  }

  getMode(): string {
    return this.mode;
  }

  /** Frees a model, and returns the number of tensors that are left. */
  async disposeVariables(model: ModelRecord): Promise<number> {
    this.models.get(model.index)?.dispose();
    this.models.delete(model.index);
    return this.runtime.memory().numTensors;
  }

  disposeTensor(tensor: core.Tensor): void {
    tensor.dispose();
  }

  /** Runs a model on a batch of patches. The caller disposes of the result. */
  async predict(
    model: ModelRecord,
    patch: Float32Array,
    shape: ArrayLike<number | string>,
    debug = false,
  ): Promise<core.Tensor> {
    const size = Array.from(shape, (count) => Math.trunc(Number(count)));
    const input = this.runtime.tensor(patch, size);
    try {
      const output = this.run(model, input);
      if (debug) console.log(`\t\t prediction done: shapes=${size}--->${output.shape}`);
      return output;
    } finally {
      input.dispose();
    }
  }

  private run({ index }: ModelRecord, input: core.Tensor): core.Tensor {
    const model = this.models.get(index);
    if (!model) throw new Error("The model is not loaded any more.");
    const outputs = model.predict(input);
    if ("dataSync" in outputs) return outputs as core.Tensor;
    const [first, ...others] = Object.values(outputs) as core.Tensor[];
    for (const tensor of others) tensor.dispose();
    return first;
  }

  /** Loads a model by the addresses of its graph and of the list of its weights. */
  async loadFrozenModel(graph: string, weights: string): Promise<ModelRecord> {
    const artifacts = await readModel(graph, weights);
    const model = await this.runtime.loadGraphModel({ load: async () => artifacts });
    const shape = model.inputs[0]?.shape;
    if (!shape?.slice(1).every((size) => size > 0)) {
      model.dispose();
      throw new Error(
        `The model ${publicModelName(graph)} takes images of any size. Please convert it for patches of a fixed size.`,
      );
    }
    const index = ++this.modelcount;
    this.models.set(index, model);
    return { index, shape: [...shape], numtensors: this.runtime.memory().numTensors };
  }

  /** Runs a model on zeros, since its first run takes longer than all others. */
  warmUp(model: ModelRecord): void {
    model.shape[0] = 1;
    this.runtime.tidy(() => {
      console.log(`___\t Warm up model with zero input ${model.shape.join(",")}`);
      // Copy the shape: the runtime keeps the list, and ours changes with each batch.
      this.run(model, this.runtime.fill([...model.shape], 0, "float32"));
      console.log("___\t Warm up done");
    });
  }
}
