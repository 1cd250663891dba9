/** Makes networks so small that tests can work out their results themselves. */
const text = (value: string) => ({ s: Buffer.from(value).toString("base64") });
const dimensions = (sizes: number[]) => ({ dim: sizes.map((size) => ({ size: String(size) })) });
const dtype = { type: "DT_FLOAT" };

interface TinyModel {
  /** Voxels along the edges of a patch. */
  size: number;
  slices: number;
  /** Weights of 3 × 3 voxels in each slice; the slices of a voxel lie side by side. */
  kernel: number[];
  /**
   * Turns the weighted sums into labels: the label is the number of thresholds that a sum exceeds.
   */
  thresholds?: number[];
}

interface Weights {
  name: string;
  shape: number[];
  values: number[];
}

function convolve(name: string, input: string, kernel: string) {
  const attr = {
    T: dtype,
    strides: { list: { i: ["1", "1", "1", "1"] } },
    dilations: { list: { i: ["1", "1", "1", "1"] } },
    padding: text("SAME"),
    data_format: text("NHWC"),
  };
  return { name, op: "Conv2D", input: [input, kernel], attr };
}

/** Height of a step, which is so steep that no whole number lies on its slope. */
const step = 6;
const steepness = 100;

/** The files of the model's folder. */
export function tinyModel(model: TinyModel): Record<string, string | Buffer> {
  const { size, slices, kernel, thresholds = [] } = model;
  const levels = thresholds.length;
  const weights: Weights[] = [{ name: "kernel", shape: [3, 3, slices, 1], values: kernel }];
  const patch = { dtype, shape: { shape: dimensions([-1, size, size, slices]) } };
  const nodes: object[] = [{ name: "patch", op: "Placeholder", attr: patch }];
  if (levels === 0) {
    nodes.push(convolve("result", "patch", "kernel"));
  } else {
    weights.push(
      { name: "slope", shape: [1, 1, 1, levels], values: thresholds.map(() => steepness) },
      { name: "offset", shape: [levels], values: thresholds.map((t) => -steepness * t) },
      { name: "share", shape: [1, 1, levels, 1], values: thresholds.map(() => 1 / step) },
    );
    nodes.push(
      convolve("sum", "patch", "kernel"),
      convolve("slopes", "sum", "slope"),
      { name: "above", op: "BiasAdd", input: ["slopes", "offset"], attr: { T: dtype } },
      { name: "steps", op: "Relu6", input: ["above"], attr: { T: dtype } },
      convolve("result", "steps", "share"),
    );
  }
  for (const { name, shape } of weights) {
    const value = { tensor: { dtype: "DT_FLOAT", tensorShape: dimensions(shape) } };
    nodes.push({ name, op: "Const", attr: { dtype, value } });
  }
  const manifest = weights.map(({ name, shape }) => ({ name, shape, dtype: "float32" }));
  return {
    "model.json": JSON.stringify({
      format: "graph-model",
      modelTopology: { node: nodes, versions: { producer: 1 } },
      weightsManifest: [{ paths: ["weights/kernel.bin"], weights: manifest }],
    }),
    "weights/kernel.bin": Buffer.from(
      Float32Array.from(weights.flatMap(({ values }) => values)).buffer,
    ),
  };
}
