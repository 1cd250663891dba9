/*
 * Checks how module jobs and their data objects travel between a page and a background worker.
 * `DummyWorker` takes the worker's place, so whole jobs run without a second thread, and `run`
 * lets a test alter a job on its way. Other tests pack and unpack objects directly, to see how
 * voxels are split and when an input may change again.
 */
import { beforeEach, expect, it, vi } from "vitest";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { QivWebLinearTransformation } from "../../dataobjects/qivweb_lineartransformation.js";
import type { NamedObjects } from "../framework/records.js";
import { copyObjects, packObjects, unpackObjects, untilCopied } from "./carriedobjects.js";
import {
  DummyWorker,
  inMainThreadExecuteModule,
  inMainThreadModuleDone,
  workerparams,
  type ModuleJob,
} from "./webworkermoduleutil.js";

beforeEach(() => {
  vi.spyOn(console, "log").mockImplementation(() => {});
});

const image = new QivWebImage();
image.createImage({ type: "float", dimensions: [3, 2, 1], numframes: 2, orientation: "LPS" });
// Fills the first of two frames and leaves the second at 0, so the maximum over the frames is 1 to
// 6 again.
image.voxels.set([1, 2, 3, 4, 5, 6]);
image.setFilename("series.nii.gz");

/** Posts a job, which `change` may alter first, and returns its outputs and its error. */
function run(name: string, inputs: NamedObjects, change = (_job: ModuleJob) => {}) {
  // Resolves for failed jobs too, so that tests can look at the outputs and the error together.
  return new Promise<{ outputs: NamedObjects; error?: string }>((resolve) => {
    const worker: Pick<typeof DummyWorker, "postMessage"> = {
      postMessage(job, options) {
        change(job);
        DummyWorker.postMessage(job, options);
      },
    };
    inMainThreadExecuteModule(worker, name, inputs, { OPERATION: "max" }, (outputs, error) =>
      resolve({ outputs, error }),
    );
  });
}

it("carries images there and back, with notes of both sides", async () => {
  const { outputs, error } = await run("process4DImage", { input: image, mask: null });
  expect(error).toBeUndefined();
  const output = outputs.output as QivWebImage;
  expect([...output.voxels]).toEqual([1, 2, 3, 4, 5, 6]);
  expect(output.getOrientationName()).toBe("LPS");
  expect(output.getFilename()).toBe("series__comb4d.nii.gz");
  const parameters = { OPERATION: "max" };
  expect(output.getCommentList()).toEqual([
    { ModuleOutput: expect.objectContaining({ parameters }) },
    { ModuleOutput: { "command ": "WebWorker", output: "output", parameters, systeminfo: "WebWorker" } }, // prettier-ignore
  ]);
  expect(workerparams.pending.size).toBe(0);
  // The input keeps its voxels, since it is still on screen.
  expect(image.voxels).toHaveLength(12);
});

it.each(["copy", "move"] as const)("carries large voxel data in pieces: %s", (passing) => {
  // 20 bytes hold 5 floats, so 12 voxels make pieces of 5, 5 and 2. At 48 bytes the array is over
  // the limit, so "move" copies it as well and the shared image survives.
  const { carried, transfer } = packObjects({ image }, passing, 20);
  expect(transfer.map(({ byteLength }) => byteLength)).toEqual([20, 20, 8]);
  const { voxels } = unpackObjects(structuredClone(carried, { transfer })).image as QivWebImage;
  expect(voxels).toEqual(image.voxels);
});

it("copies inputs as they are at the start of a job, and tells painting tools when that is done", async () => {
  const input = new QivWebImage();
  input.createImage({ type: "uchar", dimensions: [1024, 1024, 20] });
  const xform = new QivWebLinearTransformation();
  // By this clock the page always waits too long, so copying pauses as often as it can.
  const clock = vi.spyOn(performance, "now");
  // Each of the first ten readings is 100 ms after the last; later ones come from the real clock.
  for (let time = 0; time < 10; time++) clock.mockReturnValueOnce(100 * time);
  // Not awaited, so that the next line can change `xform` during the copy. It is listed second but
  // packed first, before the 20 MiB of voxels, which take three pieces of at most 8 MiB.
  const copying = copyObjects({ input, xform });
  xform.setParameterVector([5, 0, 0, 0, 0, 0]);
  const isCopied = untilCopied(input);
  expect(isCopied).not.toBeNull();
  await isCopied;
  input.voxels.fill(1);
  const copies = unpackObjects((await copying).carried);
  expect((copies.input as QivWebImage).getIntensityRange()).toEqual([0, 0]);
  expect((copies.xform as QivWebLinearTransformation).getParameterVector()[0]).toBe(0);
  expect(untilCopied(input)).toBeNull();
  clock.mockRestore();
});

it.each<[string, (job: ModuleJob) => void, string]>([
  ["a damaged input", ({ inputs }) => (inputs[0][1] = { type: "image", document: "{" }), "The object input did not arrive whole."], // prettier-ignore
  ["a missing input", (job) => (job.inputs = []), "No/empty Input Image specified."],
])("says why a job with %s failed", async (_what, change, reason) => {
  const { outputs, error } = await run("process4DImage", { input: image }, change);
  // The first job fails while its inputs are unpacked, the second in the module itself. Neither
  // may return outputs.
  expect(Object.keys(outputs)).toEqual([]);
  expect(error).toBe(reason);
});

it("drops replies that no job waits for", () => {
  const callback = vi.fn();
  inMainThreadExecuteModule({ postMessage() {} }, "smoothImage", {}, {}, callback);
  const id = workerparams.lastjob;
  // A reply must match in both id and module name. This one has the wrong name and the next one
  // the wrong id, so the job keeps waiting until the third.
  inMainThreadModuleDone({ id, modulename: "gradientImage", outputs: [] });
  inMainThreadModuleDone({ id: id + 1, modulename: "smoothImage", outputs: [] });
  expect(callback).not.toHaveBeenCalled();
  inMainThreadModuleDone({ id, modulename: "smoothImage", outputs: [] });
  expect(callback).toHaveBeenCalledOnce();
});
