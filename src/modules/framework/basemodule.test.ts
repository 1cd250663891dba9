import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { QivWebMatrix } from "../../dataobjects/qivweb_matrix.js";
import { BaseModule, type ParameterValues } from "./basemodule.js";
import * as baseutils from "./baseutils.js";
import type { ParameterItem } from "./description.js";

const slider: ParameterItem = {
  name: "Offset",
  description: "",
  varname: "offSet",
  priority: 1,
  advanced: false,
  gui: "slider",
  type: "float",
  default: 1,
};

/** Adds a number to every voxel. */
class OffsetModule extends BaseModule {
  override name = "offsetImage";
  seen: ParameterValues = {};

  override createDescription() {
    const [input] = baseutils.getImageToImageInputs();
    return {
      name: "Offset",
      description: "",
      author: "",
      version: "1.0",
      shortname: "OFF",
      inputs: [input, { ...input, varname: "weights", name: "Weights", type: "matrix" as const }],
      outputs: baseutils.getImageToImageOutputs("", "viewer1", "image", true),
      params: [{ ...slider }, baseutils.getDebugParam()],
    };
  }

  override async directInvokeAlgorithm(vals: ParameterValues) {
    this.seen = vals;
    if (vals.offSet === 13) throw new Error("No such offset.");
    const output = new QivWebImage();
    output.cloneImage(this.getInput(QivWebImage));
    output.addoffset(this.getInput(QivWebImage), this.parseNumber(vals.offSet));
    this.outputs.output = output;
  }
}

function inputs(input = "/a.b/ref.nii.gz", weights = "/b/w.matr") {
  const image = new QivWebImage();
  image.createImage({ dimensions: [3, 2, 1] });
  image.setFilename(input);
  const matrix = new QivWebMatrix("matrix", [[1]]);
  matrix.setFilename(weights);
  return { input: image, weights: matrix };
}

beforeEach(() => {
  vi.spyOn(console, "log").mockImplementation(() => {});
});

describe("running a module", () => {
  it("completes the parameters, and notes in the result which of them the caller gave", async () => {
    const module = new OffsetModule();
    const given = JSON.parse('{"OFFSET":"2.5","debug":null,"unknown":3,"__proto__":{"offset":7}}');
    const { input: INPUT, weights } = inputs();
    await module.execute({ INPUT, weights, mask: null }, given);
    expect({ ...module.seen }).toEqual({ offSet: "2.5", debug: false });
    const output = module.getOutputObject() as QivWebImage;
    expect(output.voxels[0]).toBe(2);
    expect(output.getFilename()).toBe("/a.b/ref__w__off.nii.gz");
    const [comment] = output.getCommentList() as [Record<string, Record<string, unknown>>];
    expect(comment).toEqual({
      ModuleOutput: {
        "command ": ["node", module.name],
        output: "output",
        parameters: { OFFSET: "2.5", debug: null },
        systeminfo: expect.objectContaining({ qivwebversion: "03/20/2019" }),
      },
    });
    const hint =
      "---- offsetImage has no parameter unknown, so its value is left out: it takes offSet, debug.";
    expect(console.log).toHaveBeenCalledWith(hint);
    expect(comment.ModuleOutput.systeminfo).toHaveProperty("date", expect.stringMatching(/Z$/));

    module.cleanupMemory(false);
    expect(module.getOutputObject()).toBeNull();
    expect(module.inputs.input).not.toBeNull();
    module.makeInternal();
    await module.execute(inputs());
    expect(module.getOutputObject()?.getCommentList()).toEqual([]);
    expect(module.getOutputObject()?.getFilename()).toBe("/a.b/ref__w__off.nii.gz");
  });

  it("refuses to start without its inputs, and passes failures on", async () => {
    const module = new OffsetModule();
    await expect(module.execute()).rejects.toThrow(
      /^No\/empty Input Image specified\.\nNo\/empty Weights specified\.$/,
    );
    const unnamed = module.execute(inputs().input as never);
    await expect(unnamed).rejects.toThrow("takes its inputs by their names: { input, weights }.");
    const unloaded = module.execute({ ...inputs(), input: "brain.nii.gz" as never });
    await expect(unloaded).rejects.toThrow(
      "can't take a file name as input: load it by loadObject",
    );
    expect(module.seen).toEqual({});
    const failure = module.execute(inputs(), { offset: 13 });
    await expect(failure).rejects.toThrow(/^No such offset\.$/);
    expect(module.getOutputFilename("output")).toBe("none.json");
    for (const offset of ["x", "2,5", "", NaN]) {
      const reason = `Offset (offSet) must be a number, not "${offset}".`;
      await expect(module.execute(inputs(), { offset })).rejects.toThrow(reason);
    }
    const swapped = { input: inputs().weights, weights: inputs().input };
    await expect(module.execute(swapped)).rejects.toThrow("input of offsetImage is of the wrong kind"); // prettier-ignore
  });
});

it.each([
  ["/data/brain__off.nii.gz", "/x/w.matr", "/data/brain__off__w__off"],
  ["/data/brain__off.nii.gz", "", "/data/brain__off"],
  ["C:\\a\\ref.nii", "C:\\b\\w.matr", "C:\\a\\ref__w__off"],
  ["/a/back\\slash.nii", "/b/back\\slash.matr", "/a/back\\slash__back\\slash__off"],
  ["x", "/b/w.v2.matr", "w.v2__off"],
  ["/data.v2/brain", "", "__off"],
  [
    `/a/${"sub-01_".repeat(20)}.nii`,
    `/b/${"run-1_".repeat(20)}.matr`,
    `/a/${"sub-01_".repeat(8)}sub-__ba25450b__off`,
  ],
])("names the result of %s and %s", (input, weights, expected) => {
  const module = new OffsetModule();
  module.inputs = inputs(input, weights);
  module.outputs.output = inputs().input;
  expect(module.getOutputFilename("output")).toBe(`${expected}.nii.gz`);
});

it("works on files, and keeps parameters in files of its own", async () => {
  const folder = mkdtempSync(join(tmpdir(), "module-"));
  const { input, weights } = inputs();
  await input.save(join(folder, "a.nii.gz"));
  await weights.save(join(folder, "w.qivmatr"));

  const module = new OffsetModule();
  await expect(module.loadInputs({ input: "a.nii.gz" }, `${folder}/`)).rejects.toThrow("weights");
  const missing = { input: "none.nii.gz", weights: "w.qivmatr" };
  await expect(module.loadInputs(missing, `${folder}/`)).rejects.toThrow("none.nii.gz");
  const secret = { input: "http://me:secret@localhost:1/a.nii.gz", weights: "w.qivmatr" };
  await expect(module.loadInputs(secret)).rejects.toThrow("http://localhost:1/a.nii.gz");
  expect(JSON.stringify(vi.mocked(console.log).mock.calls)).not.toContain("secret");
  await module.loadInputs({ Input: "a.nii.gz", weights: "w.qivmatr" }, `${folder}/`);
  await module.directInvokeAlgorithm(module.parseValuesAndAddDefaults({}, { offset: 4 }));
  await module.saveOutputs();
  const saved = new QivWebImage();
  await saved.load(join(folder, "a__w__off.nii.gz"));
  expect(saved.voxels[0]).toBe(4);

  // A module run on its own result gives the same name again, so the new files get numbers.
  await module.execute({ ...inputs("", "x"), input: saved });
  await module.saveOutputs();
  await module.saveOutputs();
  const firstVoxels = ["", "_2", "_3"].map(async (number) => {
    const file = new QivWebImage();
    await file.load(join(folder, `a__w__off${number}.nii.gz`));
    return file.voxels[0];
  });
  expect(await Promise.all(firstVoxels)).toEqual([4, 5, 5]);

  const { outputs } = module.getDescription();
  outputs.push({ ...outputs[0], varname: "mask" });
  for (const output of outputs) output.required = false;
  module.outputs.mask = saved;
  expect(await module.saveOutputs({ masks: "mask.nii.gz" })).toHaveLength(1);
  for (const text of ["takes file names for output", "has also made mask"])
    expect(console.log).toHaveBeenCalledWith(expect.stringContaining(text));

  const file = join(folder, "my.param");
  const values = { offSet: 3, debug: true };
  await module.saveParameters(file, values);
  expect(readFileSync(file, "utf8")).toBe(JSON.stringify({ module: "offsetImage", params: values }, null, 4)); // prettier-ignore
  expect(await module.loadParameters(file)).toEqual(values);
  writeFileSync(file, '{"module": "OffsetImage", "params": {}}');
  await expect(module.loadParameters(file)).rejects.toThrow(`Module name does not match in ${file}`); // prettier-ignore
  rmSync(folder, { recursive: true });
});

it("checks values by the types, choices and bounds of parameters", () => {
  const module = new OffsetModule();
  const choice: ParameterItem = { ...slider, gui: "dropdown", type: "string", default: "RAS", fields: ["RAS", "LPS"], restrictAnswer: ["RAS", "LPS"] }; // prettier-ignore
  const text = { ...choice, restrictAnswer: undefined, low: 0, high: 9 };
  const flag = baseutils.getDebugParam();
  const accepted: [ParameterItem, unknown][] = [[slider, "2.5"], [slider, 1e9], [flag, "on"], [flag, false], [choice, "LPS"], [text, "9"]]; // prettier-ignore
  const refused: [ParameterItem, unknown][] = [[slider, "x"], [flag, "yes"], [flag, 1], [choice, "XYZ"], [text, "-1"], [text, 10]]; // prettier-ignore
  const check = ([item, value]: [ParameterItem, unknown]) => module.typeCheckParam(item, value);
  expect(accepted.map(check)).toEqual(accepted.map(() => true));
  expect(refused.map(check)).toEqual(refused.map(() => false));

  const values = { offSet: "1", debug: "true" };
  expect(module.typeCheckParams(values)).toBe(true);
  expect(values.debug).toBe(true);
  expect(module.typeCheckParams({ offSet: "1" })).toBe(false);
});

it("brings a slider's value into the new range of its parameter", () => {
  const controller = { min: vi.fn(), max: vi.fn(), step: vi.fn(), onFinishChange: vi.fn(), updateDisplay: vi.fn() }; // prettier-ignore
  const item = { ...slider, low: 5, high: 5, default: 5 };
  const values = { offSet: 9 };
  new OffsetModule().updateSingleGUIElement(item, controller, values, "offSet");
  expect(item.high).toBe(5.001);
  expect(controller.max).toHaveBeenCalledWith(5.001);
  expect(values.offSet).toBe(5);
  values.offSet = 7;
  controller.onFinishChange.mock.calls[0][0]();
  expect(values.offSet).toBe(5.001);
});
