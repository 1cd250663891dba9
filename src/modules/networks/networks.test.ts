import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, beforeEach, expect, it, vi } from "vitest";
import { sampleImage } from "../../../test/sampleimage.js";
import { tinyModel } from "../../../test/tinymodel.js";
import type { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { ParameterValues } from "../framework/basemodule.js";
import * as moduleindex from "../moduleindex.js";
import { fileIn } from "./modelfolder.js";
import * as nnutil from "./qiv_nnutil.js";

const folder = mkdtempSync(join(tmpdir(), "models-"));
afterAll(() => rmSync(folder, { recursive: true }));
const log = vi.spyOn(console, "log");
beforeEach(() => void log.mockReset().mockImplementation(() => {}));

function write(name: string, files: Record<string, string | Buffer>): string {
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name, path)), { recursive: true });
    writeFileSync(join(folder, name, path), content);
  }
  return join(folder, name);
}

/** A kernel that gives each direction and slice a different weight. */
const kernel = Array.from({ length: 27 }, (_, n) => [0.5, 0, 0.25, 1, 0.125][n % 5]);
const model = tinyModel({ size: 8, slices: 3, kernel });

const onProgress = vi.fn();

async function run(input: QivWebImage, parameters: ParameterValues): Promise<QivWebImage> {
  const module = moduleindex.getModule("nnrecon")!;
  module.onProgress = onProgress;
  await module.execute({ input }, parameters);
  return module.getOutputObject() as QivWebImage;
}

const tensorCount = () => nnutil.getNNModule()!.disposeVariables({ index: 0, shape: [], numtensors: 0 }); // prettier-ignore

it.each([
  { padding: 2, batchsize: 1, dimensions: [21, 6, 2, 2] },
  { padding: "4", batchsize: "7", dimensions: [16, 19, 1, 1] },
])(
  "joins patches as if the network had seen the whole image: padding $padding, batches of $batchsize",
  async ({ dimensions, ...parameters }) => {
    const value = (i: number, j: number, k: number, t: number) => ((i * 7 + j * 13 + k * 5 + t * 3) % 17) - 2; // prettier-ignore
    const input = sampleImage(value, { dimensions, type: "float" });
    const modelname = write("plain", model);
    const output = await run(input, { ...parameters, modelname });
    const [x, y, z, frames] = dimensions;
    const inside = (i: number, j: number) => i >= 0 && j >= 0 && i < x && j < y;
    const expected = sampleImage(
      (i, j, k, t) => {
        let sum = 0;
        for (let dj = -1; dj <= 1; dj++)
          for (let di = -1; di <= 1; di++)
            for (let slice = 0; slice < 3; slice++) {
              if (!inside(i + di, j + dj)) continue;
              const from = Math.min(Math.max(k + slice - 1, 0), z - 1);
              sum += kernel[((dj + 1) * 3 + di + 1) * 3 + slice] * value(i + di, j + dj, from, t);
            }
        return sum;
      },
      { dimensions: [x, y, z, frames], type: "float" },
    );
    output.voxels.forEach((found, n) => expect(found).toBeCloseTo(expected.voxels[n], 3));
    expect(onProgress.mock.lastCall![0]).toBeGreaterThan(0.5);
    expect(await tensorCount()).toBe(0);
  },
);

it("clamps predictions to the image's type, and frees the model after a failure too", async () => {
  const modelname = write("bright", tinyModel({ size: 8, slices: 1, kernel: [0, 0, 0, 0, 3.1, 0, 0, 0, 0] })); // prettier-ignore
  const input = sampleImage((i) => 30 * i, { dimensions: [6, 2, 1], type: "uchar" });
  const output = await run(input, { modelname });
  expect([...output.voxels.subarray(0, 6)]).toEqual([0, 93, 186, 255, 255, 255]);
  await expect(run(input, { modelname, padding: 8 })).rejects.toThrow("A padding of 8 is too large for the model's patches"); // prettier-ignore
  expect(await tensorCount()).toBe(0);
});

it.each([
  ["outside", "outside its folder: ../secret", { paths: ["../secret"] }],
  ["elsewhere", "outside its folder: https://a.org/w", { paths: ["https://a.org/w"] }],
  ["short", "need 400 bytes, but their files hold 108", { weights: [{ name: "kernel", shape: [100], dtype: "float32" }] }], // prettier-ignore
])("refuses a model whose weights are %s", async (name, reason, change) => {
  const document = JSON.parse(String(model["model.json"])) as { weightsManifest: object[] };
  const manifest = JSON.stringify([{ ...document.weightsManifest[0], ...change }]);
  const modelname = write(name, { ...model, "weights_manifest.json": manifest });
  await expect(run(sampleImage(() => 1), { modelname })).rejects.toThrow(`Failed to load model. The model`); // prettier-ignore
  await expect(
    run(
      sampleImage(() => 1),
      { modelname },
    ),
  ).rejects.toThrow(reason);
});

const graph = String(model["model.json"]);
const layers = { format: "layers-model", modelTopology: { class_name: "Sequential", config: {} } };

it.each([
  ["layers", "The model holds no graph.", JSON.stringify(layers)],
  ["anysize", "takes images of any size.", graph.replaceAll('"size":"8"', '"size":"-1"')],
])("says plainly why it can't run a model of %s", async (name, reason, document) => {
  const modelname = write(name, { ...model, "model.json": document });
  const failure = run(
    sampleImage(() => 1),
    { modelname },
  );
  await expect(failure).rejects.toThrow(reason);
  expect(await tensorCount()).toBe(0);
});

it("keeps the passwords of a model's server out of logs, messages and comments", async () => {
  const modelname = "http://me:word@127.0.0.1:1/unet?sig=secret#a";
  await expect(run(sampleImage(() => 1), { modelname })).rejects.toThrow(/^Failed to load model\. (?!.*(word|secret))/); // prettier-ignore
  const told = JSON.stringify(log.mock.calls);
  expect(told).toContain("http://127.0.0.1:1/unet");
  expect(told).not.toMatch(/word|secret/);

  const module = moduleindex.getModule("nnrecon")!;
  module.outputs.output = sampleImage(() => 1);
  module.storeCommentsInOutputs([], { MODELNAME: modelname });
  const [comment] = module.getOutputObject()!.getCommentList();
  expect(JSON.stringify(comment)).toContain('"http://127.0.0.1:1/unet"');
  expect(fileIn("https://a.org/m%20n/?sig=1", "w/a b.bin")).toBe("https://a.org/m%20n/w/a%20b.bin?sig=1"); // prettier-ignore
});

it("finds models relative to the working folder, and takes whole addresses as they are", () => {
  const here = `file://${process.cwd()}`;
  expect(nnutil.fixModelName("models/../unet")).toBe(`${here}/unet`);
  expect(nnutil.fixModelName("httpmodels")).toBe(`${here}/httpmodels`);
  for (const address of ["https://a.org/m?b#c", "file:///a/b"])
    expect(nnutil.fixModelName(address)).toBe(address);
  expect(["0", -3, "7.9", 100, "many"].map(nnutil.fixBatchSize)).toEqual([1, 1, 7, 64, 1]);
});
