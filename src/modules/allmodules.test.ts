/*
 * Runs the modules of `moduleindex` on small synthetic images and checks rules that they share. On
 * a volume, a slice and a series, a module must either refuse with a known message or leave its
 * input unchanged and give finite voxels, both when called as from a script and with a panel's
 * defaults. Further tests cover wrong names and values, lookup by name, and whether parameters
 * have an effect. The images are made once and shared, so a module that wrote into one would spoil
 * later runs.
 */
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { startLibrary } from "../../dovozavadi/test/library.js";
import { createLinearTransformation } from "../dataobjects/qiv_transformationutil.js";
import type { QivWebDataObject } from "../dataobjects/qivweb_dataobject.js";
import { QivWebDataObjectCollection } from "../dataobjects/qivweb_dataobjectcollection.js";
import { QivWebImage } from "../dataobjects/qivweb_image.js";
import { QivWebMatrix } from "../dataobjects/qivweb_matrix.js";
import type { ParameterItem, ParameterValues } from "./framework/basemodule.js";
import * as moduleindex from "./moduleindex.js";

/**
 * Makes a blob centred at i = 8, j = 9 in a 20 x 18 plane. Values also rise by 1 along i and by 10
 * from frame to frame, so mirrored images and different frames can be told apart.
 */
function blob(dimensions: number[], numframes = 1): QivWebImage {
  const image = new QivWebImage();
  image.createImage({ type: "short", dimensions, numframes, spacing: [2, 2.5, 3] });
  const [x, y, z] = dimensions;
  for (let n = 0, t = 0; t < numframes; t++)
    for (let k = 0; k < z; k++)
      for (let j = 0; j < y; j++)
        for (let i = 0; i < x; i++) {
          // With a single slice the third term must be 0: k / z - 0.6 would be -0.6 there, and the
          // peak would sink from 1000 to about 39.
          const distance = Math.hypot(i / x - 0.4, j / y - 0.5, z > 1 ? k / z - 0.6 : 0);
          // The index is taken before `n` goes up and the last term after it, so voxel 0 gets 7919
          // % 61 = 50. Unlike random noise, this pattern is the same in each test run.
          image.voxels[n++] =
            1000 * Math.exp(-9 * distance * distance) + 10 * t + i + ((7919 * n) % 61);
        }
  return image;
}

const images = {
  volume: blob([20, 18, 16]),
  slice: blob([20, 18, 1]),
  series: blob([20, 18, 16], 4),
};

function sample(type: string, image: QivWebImage): QivWebDataObject {
  if (type === "image") return image;
  if (type.startsWith("transform")) return createLinearTransformation();
  if (type === "collection") {
    const motion = new QivWebDataObjectCollection();
    for (let frame = 0; frame < image.getDimensions()[3]; frame++)
      motion.addItem(createLinearTransformation(), { frame });
    return motion;
  }
  // Gives the rows [0, 3], [1, 2], [4, 1] and [9, 0]. Four rows fit the four frames of the series,
  // which is why `computeglm` must refuse the volume and the slice.
  const rows = Array.from({ length: 4 }, (_, i) => [i * i, 3 - i]);
  return type === "vector"
    ? new QivWebMatrix("vector", [1, 1, 1, 1])
    : new QivWebMatrix("matrix", rows);
}

const log = vi.spyOn(console, "log").mockImplementation(() => {});
beforeAll(async () => void (await startLibrary()));
afterAll(() => log.mockRestore());

const cases = moduleindex
  .getModuleNames()
  .flatMap((name) => Object.entries(images).map(([kind, image]) => ({ name, kind, image })));

/** Runs that must fail, by module and image, with a part of the message that says why. */
const refusals: Record<string, string> = {
  "backprojectimage volume": "must be a single slice",
  "backprojectimage series": "must be a single slice",
  "computeglm volume": "one row of regressors for each of the 1 frames",
  "computeglm slice": "one row of regressors for each of the 1 frames",
  "defaceimage slice": "Deface the whole head",
  approximatefield: "A displacement field has three frames",
  nnrecon: "Failed to load model",
  dicomconversion: "No input or output directory specified.",
  bidsconversion: "No data to convert in",
};

it.each(cases)("$name works on a $kind with its defaults", async ({ name, kind, image }) => {
  const module = moduleindex.getModule(name)!;
  const { inputs: items, outputs } = module.getDescription();
  // An input counts as required unless it says otherwise. Optional ones are left out in this test.
  const required = items.filter((item) => item.required !== false);
  const inputs = Object.fromEntries(
    required.map(({ varname, type }) => [varname, sample(type, image)]),
  );
  // An entry for this very image goes before one for the whole module: `nnrecon slice` falls back
  // to `nnrecon`, while `computeglm series` finds neither and has to succeed.
  const refusal = refusals[`${name} ${kind}`] ?? refusals[name];
  if (refusal) return expect(module.execute(inputs)).rejects.toThrow(refusal);
  const before = image.computeHash();
  const runAsScript = () => module.execute(inputs);
  const runAsPanel = () => {
    // A panel takes its defaults after the module has seen the inputs, so they may differ from
    // those that a script gets.
    const { params } = module.updateOnChangedInput(inputs, {}, {});
    const values = params.map((item) => [item.varname, item.default]);
    return module.execute(inputs, Object.fromEntries(values));
  };
  const results: string[] = [];
  for (const run of [runAsScript, runAsPanel]) {
    module.cleanupMemory();
    await run();
    expect(image.computeHash()).toBe(before);
    for (const { varname, required } of outputs) {
      const output = module.getOutputObject(varname);
      // Here a missing `required` means optional, unlike for the inputs above.
      if (required) expect(output).not.toBeNull();
      if (output instanceof QivWebImage) expect(output.voxels.every(Number.isFinite)).toBe(true);
    }
    const objects = Object.values(module.getOutputObjects());
    // A null output adds an empty text, so both runs must also leave out the same outputs.
    results.push(objects.map((output) => output?.computeHash()).join());
  }
  // In a panel this module starts in the middle of the longest axis, in a script in the middle of
  // the plane.
  if (name !== "extractslice") expect(results[0]).toBe(results[1]);
});

it.each(moduleindex.getModuleNames())(
  "%s refuses a wrong word for each input and option",
  async (name) => {
    const module = moduleindex.getModule(name)!;
    const { inputs: items, params } = module.getDescription();
    const known = items.map(({ varname }) => varname).join(", ");
    const objects = items.map(({ varname, type }) => [varname, sample(type, images.series)]);
    for (const [varname, object] of objects) {
      // Passes nothing but the misnamed input, so the complaint about its name has to come before
      // one about missing inputs.
      const run = module.execute({ [`${varname}s`]: object as QivWebDataObject });
      await expect(run).rejects.toThrow(`has no input ${varname}s: it takes ${known}.`);
    }
    for (const { varname, type, restrictAnswer } of params) {
      // These two must name their choices in the message even if their type is not a string. For
      // other numeric parameters the message just asks for a number.
      const isCode = varname === "interpolation" || varname === "plane";
      const choices = type === "string" || isCode ? restrictAnswer : undefined;
      const isFreeText = type === "string" && !choices;
      // Change Image Spacing takes any other text as "keep the spacing".
      if (isFreeText || name === "changeimagespacing") continue;
      const isFlag = type === "bool" || type === "boolean";
      const wanted = choices
        ? `one of ${choices.join(", ")}`
        : isFlag
          ? "true or false"
          : "a number";
      // 77 reads as a number, so a code has to be refused for not being among the choices.
      const wrong = isCode ? "77" : "wrong";
      const run = module.execute(Object.fromEntries(objects), { [varname]: wrong });
      await expect(run).rejects.toThrow(`(${varname}) must be ${wanted}, not "${wrong}".`);
    }
  },
);

it("finds each module by its key and by the name that it gives itself", () => {
  for (const key of moduleindex.getModuleNames()) {
    const module = moduleindex.getModule(key.toUpperCase())!;
    expect(moduleindex.getModule(module.name)).toBeInstanceOf(module.constructor);
  }
  for (const name of ["", null, "nothing"]) expect(moduleindex.getModule(name)).toBeNull();
});

/** Some parameters only matter when others have these values. */
const companions: Record<string, ParameterValues> = {
  cropimage: { t1: 2 },
  gradientimage: { sigma: 4 },
  morphologyfilter: { mode: "connect", seedi: 10, seedj: 10, seedk: 10 },
  projectimage: { mode: "project", threshold: 300 },
  regularizeobjectmap: { smoothness: 1, convergence: 3, internaliterations: 1 },
  resampleimage: { xsp: 3, ysp: 3, zsp: 3 },
  resliceimage: { addgrid: true },
  segmentimage: { smoothness: 4, mrfconvergence: 1, internaliterations: 1, numclasses: 5 },
  smoothimage: { sigma: 4 },
  thresholdimage: { replacein: true },
};

/**
 * Parameters that rightly change nothing here: the first two lead to the same result another way,
 * and no new voxel lies outside the image, where the background value would show.
 */
const withoutEffect = ["debug", "usewasm", "resampleimage backgroundvalue"];

/**
 * Modules that search for the best result, which may be the same with other settings, or need files
 * that are not here.
 */
const leftOut =
  /registration|motioncorrection|deface|diffspect|conversion|nnrecon|approximatefield|inverttransformation/;

/**
 * Two masks, stored in another order than the images above: scattered voxels, and boxes that don't
 * touch.
 */
const masks = [
  (i: number) => Math.sin(i * i) > 0.3,
  (i: number) => [i % 20, Math.floor(i / 20) % 18, Math.floor(i / 360)].every((n) => n % 5 < 4),
].map((isInside) => {
  const mask = new QivWebImage();
  mask.createImage({ type: "uchar", dimensions: [20, 18, 16], orientation: "LPS" });
  // The boxes are up to 4 voxels wide with gaps of 1: voxel 365 lies at i = 5, j = 0, k = 1 and is
  // inside, while voxel 364 lies at i = 4 and is outside.
  mask.voxels.forEach((_, i, voxels) => (voxels[i] = Number(isInside(i))));
  return mask;
});

/** Other values to try for a parameter. At least one of them must change the result. */
function otherValues({ default: value, fields, low = 0, high = 1, step = 1 }: ParameterItem) {
  if (fields) return fields;
  if (typeof value === "boolean") return [!value];
  const number = Number(value);
  // A default of 4 with low 0, high 20 and step 1 gives 6, 5, 3, 0, 20 and 10. A default of 0
  // needs the steps, since 1.5 times 0 changes nothing.
  return [1.5 * number, number + step, number - step, low, high, (low + high) / 2];
}

it.each(moduleindex.getModuleNames().filter((name) => !leftOut.test(name)))(
  "each parameter of %s has an effect",
  async (name) => {
    const transformation = createLinearTransformation();
    transformation.setParameterVector([3, -2, 4, 5]);
    const { params } = moduleindex.getModule(name)!.getDescription();
    const run = async (image: QivWebImage, parameters: ParameterValues) => {
      const module = moduleindex.getModule(name)!;
      const { inputs, outputs } = module.getDescription();
      const objects = inputs.map(({ varname, type }) => {
        return [varname, type.startsWith("transform") ? transformation : sample(type, image)];
      });
      await module.execute(Object.fromEntries(objects), parameters);
      return outputs
        .map(({ varname }) => module.getOutputObject(varname))
        .map((output) => {
          // Spacing counts as part of the result, so a parameter that changes nothing else still
          // shows an effect.
          const size = output instanceof QivWebImage ? output.getSpacing() : [];
          return [output?.computeHash(), ...size].join();
        })
        .join();
    };
    // Holds the parameters that have not changed a result yet. It must be empty in the end.
    const idle = new Set(params.map(({ varname }) => varname));
    // For `resampleimage` the last entry becomes `backgroundvalue`. For other modules it keeps its
    // prefix and matches no parameter, while the first two are dropped everywhere.
    for (const known of withoutEffect) idle.delete(known.replace(`${name} `, ""));
    // Tries the defaults first, then the companions. For a module without companions `others` is
    // undefined in the second round, which then goes over no images.
    for (const others of [{}, companions[name]]) {
      for (const image of others ? [...Object.values(images), ...masks] : []) {
        if (idle.size === 0) return;
        // Some modules refuse some images and values.
        const before = await run(image, others!).catch(() => null);
        for (const item of before ? params.filter(({ varname }) => idle.has(varname)) : []) {
          for (const value of otherValues(item)) {
            const values = { ...others, [item.varname]: value };
            // A refused value counts as no change, so an error can't pass for an effect.
            const after = await run(image, values).catch(() => before);
            if (after === before) continue;
            idle.delete(item.varname);
            break;
          }
        }
      }
    }
    expect([...idle]).toEqual([]);
  },
);
