/** A network of one convolution, whose result can be told without any network. */
const text = (value: string) => ({ s: Buffer.from(value).toString("base64") });
const dimensions = (sizes: number[]) => ({ dim: sizes.map((size) => ({ size: String(size) })) });

interface TinyModel {
  /** Voxels along the edges of a patch. */
  size: number;
  slices: number;
  /** Weights of 3 × 3 voxels in each slice; the slices of a voxel lie side by side. */
  kernel: number[];
}

/** The files of the model's folder. */
export function tinyModel({ size, slices, kernel }: TinyModel): Record<string, string | Buffer> {
  const shape = [3, 3, slices, 1];
  const dtype = { type: "DT_FLOAT" };
  const input = dimensions([-1, size, size, slices]);
  const value = { tensor: { dtype: "DT_FLOAT", tensorShape: dimensions(shape) } };
  const node = [
    { name: "patch", op: "Placeholder", attr: { dtype, shape: { shape: input } } },
    { name: "kernel", op: "Const", attr: { dtype, value } },
    {
      name: "result",
      op: "Conv2D",
      input: ["patch", "kernel"],
      attr: {
        T: dtype,
        strides: { list: { i: ["1", "1", "1", "1"] } },
        dilations: { list: { i: ["1", "1", "1", "1"] } },
        padding: text("SAME"),
        data_format: text("NHWC"),
      },
    },
  ];
  const weights = [{ name: "kernel", shape, dtype: "float32" }];
  const model = {
    format: "graph-model",
    modelTopology: { node, versions: { producer: 1 } },
    weightsManifest: [{ paths: ["weights/kernel.bin"], weights }],
  };
  return {
    "model.json": JSON.stringify(model),
    "weights/kernel.bin": Buffer.from(Float32Array.from(kernel).buffer),
  };
}
