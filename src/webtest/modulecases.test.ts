/*
 * Runs the stored module cases against the real library, and checks that these cases can fail at
 * all. Each case goes through `execute_test` and then `execute_compare`, whose verdict must equal
 * the case's own `result`, so a case with `result` false passes when the comparison fails. The
 * remaining tests cover how commands and criteria are read, and the errors of bad cases. The
 * library must have started before a module runs.
 */
import { join } from "node:path";
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { startLibrary } from "../../dovozavadi/test/library.js";
import { testlist } from "../../test/module_tests.json";
import * as moduleindex from "../modules/moduleindex.js";
import { readCommand, readCriterion, type ModuleCase } from "./casetext.js";
import { execute_compare, execute_test } from "./modulecases.js";

const data = join(import.meta.dirname, "../../test/");
/**
 * `join` keeps the "/" at the end, which is needed because file names are appended directly.
 */
const folders = { data, models: data };
const cases: ModuleCase[] = testlist;

beforeAll(async () => void (await startLibrary()));
beforeEach(() => {
  vi.spyOn(console, "log").mockImplementation(() => {});
});

test.each(cases)("$command $test: $result", async (testcase) => {
  const module = await execute_test(testcase, folders);
  const { testresult } = await execute_compare(module, testcase, folders);
  expect(testresult).toBe(testcase.result);
});

const moduleNames = [...new Set(cases.map((testcase) => readCommand(testcase).modulename))];

test.each(moduleNames)("the checks notice when %s does nothing", async (modulename) => {
  const { prototype } = moduleindex.getModule(modulename)!.constructor;
  vi.spyOn(prototype, "directInvokeAlgorithm").mockImplementation(async function (
    this: ReturnType<typeof moduleindex.getModule>,
  ) {
    const { input, target, reference } = this!.inputs;
    // Hands the input back unchanged, or the reference for modules without an input, so the
    // comparison still gets an object.
    this!.outputs = { output: input ?? reference, resliced: target };
  });
  const ends = await Promise.all(
    cases
      .filter((testcase) => readCommand(testcase).modulename === modulename)
      .map(async (testcase) => {
        const module = await execute_test(testcase, folders);
        const comparison = execute_compare(module, testcase, folders);
        // A comparison that throws also counts as noticing, but an error in `execute_test` fails
        // this test.
        return comparison.then(
          ({ testresult }) => testresult === testcase.result,
          () => false,
        );
      }),
  );
  vi.mocked(prototype.directInvokeAlgorithm).mockRestore();
  // One case that notices is enough for a module.
  expect(ends).toContain(false);
});

const base = { result: true, dopython: true };

test("cases are read however they are written", () => {
  const command = "SmoothImage  -i\ta.nii.gz --shift -5  --paramfile p.param ";
  expect(readCommand({ ...base, command, test: "" })).toEqual({
    modulename: "SmoothImage",
    flags: [
      ["-i", "a.nii.gz"],
      ["--shift", "-5"],
      ["--paramfile", "p.param"],
    ],
  });
  const criterion = (text: string) => readCriterion({ ...base, command: "", test: text });
  // The dash inside the file name is dropped too, and the missing type, metric and threshold get
  // defaults.
  expect(criterion("--test_target  a-b.nii.gz --debug true ")).toEqual({
    type: "image",
    metric: "maxabs",
    threshold: 0.01,
    target: "ab.nii.gz",
  });
  const metrics = ["image", "matrix", "registration"].map(
    (type) => criterion(`--test_type ${type} --test_comparison other`).metric,
  );
  expect(metrics).toEqual(["cc", "ssd", "other"]);
});

// Flags are checked before files are read, and the parameter file is read before the inputs.
test.each([
  ["-i part.nii.gz --sigm 3", "parameter --sigm not found"],
  ["--sigma 3", "----- Bad input filenames in test Error no filename"],
  ["-i nothing.nii.gz", "----- Bad input filenames in test"],
  ["-i part.nii.gz --paramfile turn.matr", "----- Bad param file Network response was not ok."],
])("smoothImage %s fails and says why", async (words, reason) => {
  const testcase = { ...base, command: `smoothImage ${words}`, test: "" };
  const place = { data: `${data}testdata/`, models: data };
  await expect(execute_test(testcase, place)).rejects.toThrow(reason);
});
