/*
 * Checks how a patient's data get into files and back: the file name, the table of clusters, and
 * the record of a state file. The tests share one valid cluster and change single fields of it
 * where they need another sign or a damaged entry.
 */
import { expect, it, vi } from "vitest";
import { createLinearTransformation } from "../../dataobjects/qiv_transformationutil.js";
import type { QivWebLinearTransformation } from "../../dataobjects/qivweb_lineartransformation.js";
import type { SpectCluster } from "../../algorithms/spect/spectstatistics.js";
import { diffSpectModule } from "../../modules/spect/diffspect.js";
import { patientFileName, readPatient, resultsTable, storePatient } from "./patientfile.js";

const cluster: SpectCluster = {
  index: 3,
  coords: [10, 20, 30],
  size: 150,
  clusterPvalue: 0.001234,
  correctPvalue: 0.05,
  maxt: 3.14159,
  string: "3\t10\t20\t30",
};

/**
 * Starts from the state of a new module, so facts that a test leaves out keep their defaults, such
 * as the name and number in "No_Name_0.csv".
 */
const createPatient = (facts = {}) => Object.assign(new diffSpectModule().app_state, facts);

// Trimming works on the joined name, so in " Case 7 _12.csv" only the first blank goes and the one
// before "_12" becomes a second underscore. Dots are replaced only at the very start, which is why
// the later ".." stays.
it.each([
  [{}, "No_Name_0.csv"],
  [{ patient_name: " Case 7 ", patient_number: "12" }, "Case_7__12.csv"],
  [{ patient_name: "../../etc/passwd", patient_number: "C:\\x\n" }, "__.._etc_passwd_C:_x_.csv"],
])("names the files of %j %s", (facts, name) => {
  expect(patientFileName(createPatient(facts), "csv")).toBe(name);
});

it("writes the clusters as a table that a spreadsheet takes for text", () => {
  const patient_name = '=HYPERLINK("x")\r\nHyper,1';
  const hypo = [{ ...cluster, maxt: -3 }];
  expect(resultsTable(createPatient({ patient_name, hyper: [cluster], hypo }))).toBe(
    [
      `Name, '=HYPERLINK("x") Hyper,1, Number, 0`,
      "Mode,Index,I,J,K,Size,clusterP,correctedP,maxT-score",
      "Hyper,3,10,20,30,150,0.00123400,0.05000000,3.142",
      "Hypo,3,10,20,30,150,0.00123400,0.05000000,-3.000\n",
    ].join("\n"),
  );
});

it("brings a patient back out of a file, and leaves empty what is damaged", () => {
  vi.spyOn(console, "log").mockImplementation(() => {});
  const xform = createLinearTransformation();
  xform.setParameterVector([1, 2, 3]);
  const facts = { patient_name: "A", patient_number: "7", hyper: [cluster], hypo: [] };
  const patient = createPatient({ ...facts, atlastointer_xform: xform });
  // Passing through JSON text gives plain data, as a file would, so the transformation has to be
  // rebuilt by `readPatient`.
  const stored = JSON.parse(JSON.stringify(storePatient(patient, true))) as Record<string, unknown>;
  const read = readPatient(stored);
  expect(read).toMatchObject({ ...facts, tmap: null, mri: null, intertoictal_xform: null });
  const matrix = (read.atlastointer_xform as QivWebLinearTransformation).getMatrix();
  expect(matrix).toEqual(xform.getMatrix());

  // One coordinate that is a string makes the whole `hyper` list null, though its first cluster is
  // valid.
  const damaged = {
    ...stored,
    // A transformation where a scan should be.
    ictal: stored.atlastointer_xform,
    hyper: [cluster, { ...cluster, coords: [1, "2", 3] }],
    hypo: "none",
  };
  expect(readPatient(damaged)).toMatchObject({ ictal: null, hyper: null, hypo: null });
  expect(Object.values(storePatient(patient, false)).join("")).toBe("");
});
