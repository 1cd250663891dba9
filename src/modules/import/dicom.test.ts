/*
 * Tests how outside programs are run, how converted images are sorted into a study folder, and how
 * DICOM folders are converted from start to end. Everything happens on the real disk in one
 * folder, which is made before each test and removed after it. Small Node scripts stand in for the
 * programs, so the conversion tests run without the real converter. The sorting tests call
 * `BidsModule` directly on made-up files, while the conversion tests reach it through
 * `DicomModule`.
 */
import { createHash } from "node:crypto";
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { gzipSync } from "node:zlib";
import { afterAll, afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { platform } from "#platform";
import { executeCommand, executeCommandAndLog } from "../../core/qiv_commandlineutils.js";
import { DicomModule } from "./dicommodule.js";
import { BidsModule } from "./qiv_bidsmodule.js";

/**
 * Both ways of writing to the terminal are silenced for the whole run and restored at the end.
 */
const log = vi.spyOn(console, "log").mockImplementation(() => {});
const terminal = vi.spyOn(process.stdout, "write").mockImplementation(() => true);
afterAll(() => [log, terminal].forEach((spy) => spy.mockRestore()));

// A shell would take this name apart. It holds no random letters, since images in a folder with "3d"
// in its name get another tag.
const folder = join(tmpdir(), `my 'study'; ${process.pid}`);
// Without `recursive` this throws if the folder is still there, so no test can start with the
// files of another.
beforeEach(() => void mkdirSync(folder));
afterEach(() => rmSync(folder, { recursive: true }));

describe("running other programs", () => {
  const node = process.execPath;
  // With `-e`, the first extra argument is `process.argv[1]`. Setting `exitCode` rather than
  // calling `exit` lets both streams be written out before the process ends.
  const script = "console.log(process.argv[1]); console.error('oh'); process.exitCode = 3";

  it("hands over arguments as they stand, and reports output and code", async () => {
    const text = await executeCommandAndLog([node, "-e", script, `a "b" $HOME; c && d`]);
    expect(text).toContain(`a "b" $HOME; c && d`);
    expect(text).toContain("oh");
    // A code other than 0 doesn't reject: it ends the text, where `DicomModule` splits it off. A
    // program that can't be started does reject, as the next check shows.
    expect(text).toMatch(/\n exit code =3$/);
    await expect(executeCommandAndLog([join(folder, "missing")])).rejects.toThrow("ENOENT");

    const chunks: unknown[] = [];
    const ended = await new Promise((resolve) =>
      executeCommand(
        [node, "-e", script, "x"],
        folder,
        (...end) => resolve(end),
        (...chunk) => chunks.push(chunk),
      ),
    );
    // The first value is true even though the code is 3, so it must not be read as success of the
    // program.
    expect(ended).toEqual([true, 3]);
    // The second value of a chunk tells the streams apart: 0 for standard output, 1 for standard
    // error.
    expect(chunks).toContainEqual(["x", 0]);
    expect(chunks).toContainEqual(["oh\n", 1]);
    // Without callbacks the call waits and returns the output itself. A failed start then comes
    // back as text instead of being thrown.
    expect(executeCommand([node, "-p", "6 * 7"])).toBe("42\n");
    expect(executeCommand([join(folder, "missing")])).toMatch(/^error .*ENOENT/);
  });
});

describe("sorting converted images", () => {
  function fill(names: string[]): { inputDirectory: string; outputDirectory: string } {
    const [input, output] = ["in", "My Study"].map((name) => join(folder, name));
    for (const place of [input, output]) mkdirSync(place);
    for (const name of names) {
      // Each packed image holds its own file name, so no two have the same content and the
      // expected checksum can be worked out from the name.
      writeFileSync(join(input, name), name.endsWith(".gz") ? gzipSync(name) : name);
    }
    return { inputDirectory: input, outputDirectory: output };
  }

  it("gives each image its folder, its side files, its tag and its own checksum", async () => {
    // The names are chosen to collide: "t1_2" is the beginning of "t1_20", and "9.8_a" and "9.8_b"
    // contain a dot that doesn't start an ending.
    const names = [
      "t1_2",
      "t1_20",
      "rest_BOLD_20190305140709",
      "localizer",
      "dwi",
      "t2_3D",
      "9.8_a",
      "9.8_b",
    ];
    // "9.json" belongs to both images that begin with "9.", "DWI.json" matches in spite of its
    // case, and "readme" belongs to none, so it is missing from the job below.
    const sides = [
      "9.8_b.json",
      "9.json",
      "t1_2.json",
      "dwi.bval",
      "dwi.bvec",
      "DWI.json",
      "readme",
    ];
    const params = fill([...names.map((name) => `${name}.nii.gz`), ...sides]);
    const source = await new BidsModule().execute({}, params);
    expect(source).toBe(join(params.outputDirectory, "source"));

    // Taking `job` out leaves the remaining fields in `rest`, where `toEqual` also notices a field
    // that was added.
    const { job, ...rest } = JSON.parse(
      readFileSync(join(String(source), "dicom_job.json"), "utf8"),
    );
    // The description names no date, since the first image by name has none.
    expect(rest).toEqual({
      qivformat: "DICOMImport",
      bidsversion: "1.1.0",
      description: "DICOM Dataset",
    });
    const rows = job.map((entry: Record<string, unknown>) => [
      entry.filename,
      entry.tag,
      entry.supportingfiles,
      entry.details,
    ]);
    // The rows follow the names of the images, neither the order in which they were written nor
    // their new folders. Only the diffusion scan has details, the path of its ".bvec" file.
    expect(rows).toEqual([
      ["anat/9.8_a.nii.gz", "Anatomical", ["anat/9.json"], ""],
      ["anat/9.8_b.nii.gz", "Anatomical", ["anat/9.8_b.json", "anat/9.json"], ""],
      ["diff/dwi.nii.gz", "DTI", ["diff/DWI.json", "diff/dwi.bval", "diff/dwi.bvec"], join(String(source), "diff/dwi.bvec")], // prettier-ignore
      ["localizer/localizer.nii.gz", "None", [], ""],
      ["func/rest_BOLD_20190305140709.nii.gz", "Functional", [], ""],
      ["anat/t1_2.nii.gz", "Anatomical", ["anat/t1_2.json"], ""],
      ["anat/t1_20.nii.gz", "Anatomical", [], ""],
      ["anat/t2_3D.nii.gz", "3DAnatomical", [], ""],
    ]);
    for (const { filename, supportingfiles, hash, name } of job) {
      for (const file of [filename, ...supportingfiles]) {
        expect(existsSync(join(String(source), file)), file).toBe(true);
      }
      // The text that is hashed is what the image holds once unpacked, so the checksum covers the
      // unpacked bytes and not the gzip file.
      expect(hash).toBe(createHash("sha256").update(`${name}.nii.gz`).digest("hex"));
    }
  });

  // Patients' names, and how the converter writes them in file names.
  it.each([
    ["Bold", "Bold"],
    ["Jörg Bold", "JA_rg_Bold"],
    ["Ása  asl & Söhne", "A_sa_asl_&_SA_hne"],
    ["史密斯bold", "a_a_a_bold"],
    ["12345678414578", "12345678414578"],
  ])("sorts the scans of %s by the words after the name", async (scansName, written) => {
    // Words in the patient's name must not count: with the name "Bold", the "t1" scan still has to
    // land in "anat". A name of 14 digits must not be taken for the time either, so the
    // description has to show the 2019 date.
    const time = "20190305140709_1.nii.gz";
    const params = fill([`${written}_t1_${time}`, `${written}_rest_bold_${time}`]);
    const source = await new BidsModule().directInvokeAlgorithm({ ...params, scansName });
    expect(readdirSync(join(source, "anat"))).toEqual([`${written}_t1_${time}`]);
    expect(readdirSync(join(source, "func"))).toEqual([`${written}_rest_bold_${time}`]);
    const { description } = JSON.parse(readFileSync(join(source, "dicom_job.json"), "utf8"));
    expect(description).toContain("03/05, 2019 at 14:07");
  });

  it("dates the study by its first image, and fails without images", async () => {
    const params = fill(["a_20190305140709.nii.gz"]);
    const source = String(await new BidsModule().execute({}, params));
    const { description } = JSON.parse(readFileSync(join(source, "dicom_job.json"), "utf8"));
    expect(description).toBe("DICOM Dataset generated on 03/05, 2019 at 14:07");
    // This folder holds other folders but no image directly, which is enough to fail.
    const empty = { ...params, inputDirectory: folder };
    await expect(new BidsModule().execute({}, empty)).rejects.toThrow("No data to convert in");
  });
});

describe("converting DICOM files", () => {
  let progress = 0;
  let module: DicomModule;
  // `os.tmpdir()` reads this variable on each call on Unix systems, so the module's temporary
  // folders land inside the test folder, where the check below finds them.
  beforeEach(() => vi.stubEnv("TMPDIR", folder));
  afterEach(() => {
    vi.unstubAllEnvs();
    // Runs before the outer hook deletes the folder, and proves after each test, failed
    // conversions included, that no temporary folder stayed behind.
    const left = readdirSync(folder).filter((name) => name.startsWith("dicom_"));
    expect(left).toEqual([]);
  });

  /** Runs `script` in the place of the converter. It writes into the folder that it is given. */
  function convertWith(script: string, convertbids: boolean) {
    const program = join(folder, "converter");
    // The first line makes the system run the file with the present Node, which needs the
    // executable mode. The two skipped values are Node and the script, so `args` holds what the
    // module passed.
    writeFileSync(program, `#!${process.execPath}\nconst [,, ...args] = process.argv;\n${script}`, {
      mode: 0o755,
    });
    module = new DicomModule();
    module.getdcm2niibinary = async () => program;
    module.onProgress = (fraction) => (progress = fraction);
    const [input, output] = ["Aslan Kim", "out"].map((name) => join(folder, name));
    // A test may convert several times, so the folder may already exist.
    mkdirSync(input, { recursive: true });
    return module.execute({}, { inputDirectory: input, outputDirectory: output, convertbids });
  }
  // The arguments begin with "-z", "y", "-o" and the target, which makes `args[3]` the folder to
  // write into.
  const write = `require("fs").writeFileSync(args[3] + "/Aslan_Kim_t1_20190305140709.nii.gz", require("zlib").gzipSync(args.join("|")));`;

  it("tells success from failure by the images and the code", async () => {
    const output = join(folder, "out");
    await expect(convertWith(write, false)).resolves.toBe(output);
    // Code 0 counts as success even without an image.
    await expect(convertWith("process.exit(0)", false)).resolves.toBe(output);
    // The link points nowhere. Listing the output must not follow it, or each later run into this
    // folder would fail.
    symlinkSync(join(folder, "nowhere"), join(output, "old link"));
    const failure = `console.error("Error: No DICOM here"); console.log("v1.0"); process.exit(2)`;
    // The image of the first run still lies in the output, but only files that are new or have
    // another time count, so this run has none. The reason comes from the "Error:" line and not
    // from the last line, "v1.0".
    await expect(convertWith(failure, false)).rejects.toThrow("No DICOM here");
    await expect(convertWith(`${write} process.exit(8)`, false)).resolves.toBe(output);
    const report = `console.log("Found 4 DICOM file(s)\\nConvert 1 DICOM as a\\nConvert 2 DICOM as b");`;
    await convertWith(report, false);
    // The counts add up to 1 + 2 = 3 of the 4 files found, and 3 / 4 is 0.75.
    expect(progress).toBe(0.75);
    expect(module.rest).toMatch(/^Only 3 of 4 /);
    await expect(convertWith(write, true)).resolves.toBe(join(output, "source"));
    expect(readdirSync(join(output, "source/anat"))).toHaveLength(1);
    await expect(convertWith(failure, true)).rejects.toThrow("No DICOM here");
  });

  it("removes scans that were left when a program ended in the middle", async () => {
    // The limit is 24 hours, so 25 lies beyond it and 1 within. The start time is read from the
    // folder's name, not from the disk.
    const [abandoned, recent] = [25, 1].map((hours) => Date.now() - hours * 3_600_000);
    const folders = [abandoned, recent].map((time) => join(folder, `dicom_${time}`));
    for (const place of folders) mkdirSync(join(place, "anat"), { recursive: true });
    // Old folders are cleared just on the way to BIDS, hence `true`.
    await convertWith(write, true);
    expect(folders.map((place) => existsSync(place))).toEqual([false, true]);
    // The recent folder rightly survives, so it has to go by hand before the hook looks for
    // leftovers.
    rmSync(folders[1], { recursive: true });
  });

  it("takes series whose names contain two ampersands", async () => {
    const script = write.replace("_t1_", "_T1&&T2_");
    const source = String(await convertWith(script, true));
    // The ampersands have become one underscore. Left in, they would be read as the separator
    // between the two names of a copy.
    expect(readdirSync(join(source, "anat"))).toEqual(["Aslan_Kim_T1_T2_20190305140709.nii.gz"]);
  });

  it("leaves no images behind when its page closes meanwhile", async () => {
    const findImages = () => readdirSync(folder).find((name) => name.startsWith("dicom_"));
    // The delay keeps the converter busy long enough for the folder to be seen while it is still
    // empty.
    const run = convertWith(`setTimeout(() => { ${write} }, 500)`, true);
    // The expectation is attached before the waiting starts, so the rejection never goes
    // unhandled.
    const end = expect(run).rejects.toThrow();
    await expect.poll(findImages).toBeTruthy();
    // The images carry patients' names, so other users of the machine must not see them.
    expect(statSync(join(folder, findImages()!)).mode & 0o777).toBe(0o700);
    module.removeTemporaryFolder();
    // Checked without waiting, because the removal has to be finished when the call returns.
    expect(findImages()).toBeUndefined();
    // The converter now writes into a folder that is gone and fails. Waiting for that keeps the
    // process from outliving the test.
    await end;
  });

  it("starts no converter but its own and an installed one", async () => {
    const [program, above] = ["build/node", "web"].map((name) => join(folder, name));
    const spies = [
      vi.spyOn(platform, "programFolder", "get").mockReturnValue(program),
      vi.spyOn(platform.local!.os, "platform").mockReturnValue("linux"),
    ];
    onTestFinished(() => spies.forEach((spy) => spy.mockRestore()));
    const put = (place: string) => {
      const converter = join(place, "dcm2nii_binaries/linux/dcm2niix");
      mkdirSync(dirname(converter), { recursive: true });
      writeFileSync(converter, "");
      return converter;
    };
    // This converter lies outside the program folder, so it must not be found.
    put(above);
    // The outcome depends on whether the machine has the converter installed. `catch(String)`
    // turns the error into text, so one pattern covers both cases, and neither is the path of the
    // planted file.
    const found = await new DicomModule().getdcm2niibinary().catch(String);
    expect(found).toMatch(/^dcm2niix$|is missing/);
    // An empty file will do, since it is looked up but not started. It also goes before an
    // installed converter.
    const own = put(program);
    await expect(new DicomModule().getdcm2niibinary()).resolves.toBe(own);
  });

  it("refuses folders that aren't there or aren't named", async () => {
    const module = new DicomModule();
    await expect(module.execute()).rejects.toThrow("No input or output directory specified.");
    // The parent "a" doesn't exist, so the output is refused before anything is created.
    const nowhere = { inputDirectory: folder, outputDirectory: join(folder, "a/b") };
    await expect(module.execute({}, nowhere)).rejects.toThrow("Bad output directory");
    const missing = { inputDirectory: join(folder, "a"), outputDirectory: folder };
    await expect(module.execute({}, missing)).rejects.toThrow("There is no directory");
  });
});
