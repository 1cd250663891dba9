/*
 * Makes the files that the regression checks read and compare with. Loading the module does the
 * whole job: first the two images of the memory test, then the inputs, and last the results of the
 * test cases, which run on those inputs. The names of the inputs are collected on the way, so that
 * no result is written over one of them. Command-line arguments limit the cases, but not the
 * inputs or the memory test.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { deriveImage } from "../src/dataobjects/derivedimage.js";
import { QivWebGridTransformation } from "../src/dataobjects/qivweb_gridtransformation.js";
import { QivWebImage } from "../src/dataobjects/qivweb_image.js";
import { QivWebLinearTransformation } from "../src/dataobjects/qivweb_lineartransformation.js";
import { QivWebMatrix } from "../src/dataobjects/qivweb_matrix.js";
import type { QivWebDataObject } from "../src/dataobjects/qivweb_dataobject.js";
import { SmoothImageModule } from "../src/modules/intensity/smoothimage.js";
import { readCriterion, type ModuleCase } from "../src/webtest/casetext.js";
import { execute_test, getResult } from "../src/webtest/modulecases.js";
import { makeBoxes, makeInputs, packImage, saverIn, type Save } from "./checkdata/inputs.js";
import { makeExample, makeNetworks } from "./checkdata/networks.js";

const root = join(import.meta.dirname, "..");
const folder = join(root, "test/");

/**
 * Picks the stored form by the class of the result: bytes or text. The error for other classes is
 * caught in makeResults, which logs the case as failed and goes on.
 */
function pack(result: QivWebDataObject, name: string): string | Uint8Array {
  if (result instanceof QivWebImage) return packImage(result);
  if (result instanceof QivWebMatrix) return result.serializeToText(name);
  if (result instanceof QivWebLinearTransformation) return result.legacySerialize();
  if (result instanceof QivWebGridTransformation) return result.legacySerialize();
  throw new Error(`There is no way to store ${name}.`);
}

const images = join(root, "src/images");
const save = saverIn(folder);

/** Makes all inputs. Returns the names of their files. */
async function makeAllInputs(): Promise<Set<string>> {
  const names = new Set<string>();
  // Names are noted relative to the test folder, with "testdata/" in front, because makeResults
  // looks up the targets of the cases in this set.
  const storeInput: Save = (name, content) => {
    names.add(`testdata/${name}`);
    save(`testdata/${name}`, content);
  };
  await makeInputs(images, storeInput);
  makeNetworks(storeInput);
  // The example has a saver of its own, so its files are not among the returned names.
  await makeExample(images, saverIn(join(folder, "examplemodel")));
  return names;
}

/** Runs the cases with these numbers, or without numbers all cases, and stores their results. */
async function makeResults(inputs: Set<string>, numbers: number[]): Promise<void> {
  const { testlist } = JSON.parse(readFileSync(join(folder, "module_tests.json"), "utf8")) as {
    testlist: ModuleCase[];
  };
  const { log } = console;
  for (const [number, testcase] of testlist.entries()) {
    const criterion = readCriterion(testcase);
    // Some cases have to reproduce one of the inputs, which must not be overwritten.
    const isMade = testcase.result && !inputs.has(criterion.target);
    // Numbers are positions in the test list, counted from 0: the arguments 3 and 7 run only
    // testlist[3] and testlist[7]. An argument that is no number becomes NaN and matches no case.
    if (!isMade || (numbers.length > 0 && !numbers.includes(number))) continue;
    // Mutes what the modules print, so that only one line for each case remains. The kept log
    // function still prints, and the finally block restores console.log even after a failure.
    console.log = () => {};
    try {
      const module = await execute_test(testcase, { data: folder, models: folder });
      const result = getResult(module, criterion);
      save(criterion.target, pack(result, criterion.target));
      log(`${number} ${testcase.command}: ${result.getDescription()}`);
    } catch (error) {
      log(`${number} ${testcase.command}: FAILED, ${String(error)}`);
    } finally {
      console.log = log;
    }
  }
}

/** Makes the data of the memory test, which copies an image of a special size and smooths it. */
async function makeMemoryTest(): Promise<void> {
  const image = makeBoxes();
  save("testdata/thr.nii.gz", packImage(image));
  const module = new SmoothImageModule();
  await module.execute({ input: image }, { sigma: 5 * 0.4247, inmm: false, radiusfactor: 1.5 });
  const smooth = deriveImage(image);
  const { voxels } = module.getOutputObject("output") as QivWebImage;
  // The expected image is derived from the input and takes only the rounded voxels from the
  // module's output.
  smooth.voxels.set(voxels.map(Math.round));
  save("testdata/thr_sm.nii.gz", packImage(smooth));
}

await makeMemoryTest();
// The argument is awaited before makeResults starts, so the inputs are on disk when the first case
// runs.
await makeResults(await makeAllInputs(), process.argv.slice(2).map(Number));
