/*
 * Checks that new imports into one output folder leave the files already there as they are, for
 * ParaVision studies and DICOM images alike. Each session fills its data with its own number, so
 * the content of a file tells which import made it. One import fills the folder, its files are
 * altered, and two more then run at once. The job file of each of these must lead to data of a
 * single session.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { gunzipSync, gzipSync } from "node:zlib";
import { afterAll, beforeEach, afterEach, expect, it, vi } from "vitest";
import { list, writeStudy } from "../../../test/paravisionstudy.js";
import { BidsModule } from "./qiv_bidsmodule.js";
import { readMultiple } from "./qiv_asyncreadbruker.js";

const log = vi.spyOn(console, "log").mockImplementation(() => {});
const terminal = vi.spyOn(process.stdout, "write").mockImplementation(() => true);
afterAll(() => [log, terminal].forEach((spy) => spy.mockRestore()));

let folder = "";
let output = "";
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "imports-"));
  output = join(folder, "out");
  mkdirSync(output);
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * Imports a session. Only the scans differ between sessions: they show one animal, or two patients
 * without names and dates.
 */
type Import = (session: number) => Promise<unknown>;

const paravision: Import = (session) => {
  // The study folder has the same name in each session, so the sessions compete for the same
  // output names.
  const study = join(folder, String(session), "mouse");
  const voxels = new Int16Array(24).fill(session);
  const diffusion = { PVM_NRepetitions: "2", PVM_DwNDiffDir: "1", PVM_DwNDiffExpEach: "1", PVM_DwAoImages: "0", PVM_DwDir: list(1, 0, 0) }; // prettier-ignore
  writeStudy(study, [
    { scan: 5, voxels },
    { scan: 6, method: diffusion, voxels: new Int16Array(48).fill(session), hasReco: true },
  ]);
  return readMultiple(study, output, "None");
};

const bids: Import = (session) => {
  const input = join(folder, String(session), "DICOM");
  mkdirSync(input, { recursive: true });
  const voxels = new Uint8Array(1000).fill(session);
  for (const name of ["DICOM_T1_0_3", "DICOM_DTI_0_4"]) {
    writeFileSync(join(input, `${name}.nii.gz`), gzipSync(voxels));
    writeFileSync(join(input, `${name}.json`), String(session));
  }
  writeFileSync(join(input, "DICOM_DTI_0_4.bvec"), String(session));
  return new BidsModule().execute({}, { inputDirectory: input, outputDirectory: output });
};

function readAll(): Map<string, string> {
  const names = readdirSync(output, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && entry.name !== "log.txt")
    .map((entry) => join(entry.parentPath, entry.name));
  // Latin-1 turns each byte into one character and back, so compressed images survive being
  // altered and written as text.
  return new Map(names.map((name) => [name, readFileSync(name, "latin1")]));
}

interface Job {
  job: { filename: string; supportingfiles?: string[]; details: string }[];
}

it.each([
  ["ParaVision series", paravision],
  ["DICOM images", bids],
])("an import of %s writes over nothing, and its job names its own files", async (_kind, run) => {
  await run(1);
  // Somebody has corrected the images and put tags into the job.
  for (const [name, content] of readAll()) writeFileSync(name, `${content} `, "latin1");
  const before = readAll();
  // Neither import waits for the other, so both could settle on the same free names unless they
  // take turns.
  await Promise.all([run(2), run(3)]);
  const after = readAll();
  expect(after.size).toBe(3 * before.size);
  // Comparing outside of expect lets a failure show the name of the file instead of its whole
  // content.
  for (const [name, content] of before) expect(after.get(name) === content, name).toBe(true);

  // The job of the first import has no number at its end, so only those of sessions 2 and 3 match.
  const jobs = [...after.keys()].filter((name) => /(convert|_job)_\d\.json$/.test(name));
  const sessions = jobs.map((name) => {
    const { job } = JSON.parse(after.get(name)!) as Job;
    const place = (file: string) => join(dirname(name), file);
    const found = job.flatMap(({ filename, supportingfiles = [], details }) => {
      if (details) expect(after.has(details) || after.has(place(details))).toBe(true);
      const [image, ...others] = [filename, ...supportingfiles].map((file) =>
        after.get(place(file))!,
      );
      // ParaVision voxels have 16 bits with the low byte first: the last voxel of session 2 is
      // stored as 2, 0, so the second byte from the end tells the session. In the DICOM data each
      // byte does.
      return [gunzipSync(Buffer.from(image, "latin1")).at(-2), ...others.map(Number)];
    });
    expect(new Set(found).size, name).toBe(1);
    return found[0];
  });
  expect(sessions.sort()).toEqual([2, 3]);
});
