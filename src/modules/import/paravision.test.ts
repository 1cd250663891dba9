/*
 * Runs the ParaVision import on small made-up studies and reads back what it wrote: images,
 * details, job file and the list of failures. Most tests go through convert, which writes a study
 * and imports it, and load, which opens a result from the output folder. Voxel values encode their
 * place in the raw data, so a wrong order of slices, frames or bytes shows up as a wrong number.
 * The parser, the naming and the search are also tested alone, and the last test averages and
 * registers images. The tests share a library started once and a temporary folder made anew for
 * each.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { startLibrary } from "../../../dovozavadi/test/library.js";
import { counting, list, writeStudy, type StudySeries } from "../../../test/paravisionstudy.js";
import { placeInScanner } from "../../dataobjects/imageorientation.js";
import type { QivWebBaseTransformation } from "../../dataobjects/qivweb_basetransformation.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { misacUtil } from "./misacutil.js";
import { parseParameters } from "./parameterfile.js";
import { getMatchingFilenames, nameOutput, readMultiple } from "./qiv_asyncreadbruker.js";

const log = vi.spyOn(console, "log").mockImplementation(() => {});
// Vitest takes a function returned from beforeAll for a teardown and calls it later, so void drops
// whatever startLibrary gives.
beforeAll(async () => void (await startLibrary()));
afterAll(() => log.mockRestore());

let folder = "";
let output = "";
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "paravision-"));
  output = join(folder, "out");
  mkdirSync(output);
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * The study folder is always study1, which begins the output names unless a series brings a
 * subject. Calling this twice in a test writes into the same folders again.
 */
async function convert(series: StudySeries[], orientation = "None") {
  const study = join(folder, "study1");
  writeStudy(study, series);
  const [done, message, failures] = await readMultiple(study, output, orientation);
  return { done, message, failures };
}

async function load(name: string): Promise<QivWebImage> {
  const image = new QivWebImage();
  await image.load(join(output, name), "None");
  return image;
}

it("reads parameters with their arrays", () => {
  // C has no lines of values, so the content of its brackets counts. The two spaces in D leave an
  // empty piece between them. Only "##$" and "$$" end an array, so F takes in "##END=". G is lost
  // because no line break follows it.
  const text = [
    "##TITLE=x", "$$ comment", "##$A=<mm>", "##$B=( 2, 65 )", "<mm> <mm>", "##$C=( 1 )", "##$D=( 3 )",
    "1  2", "##$E= word ", "##$F=( 2 )", "3 4", "##END=", "##$G=lost",
  ].join("\n"); // prettier-ignore
  expect(Object.fromEntries(parseParameters(text))).toEqual({
    A: "<mm>",
    B: ["<mm>", "<mm>"],
    C: ["1"],
    D: ["1", "", "2"],
    E: "word",
    F: ["3", "4", "##END="],
  });
});

// The subject replaces the folders before the scan, and the number of the reconstruction appears
// only when it isn't 1. Paths may begin with the scan itself, as they do when the search started
// in its folder.
it.each([
  ["study1/5/pdata/1", "", "study1_s5", 5],
  ["study1/5/pdata/1", "M123", "M123_s5", 5],
  ["study1/5/pdata/2", "M123", "M123_s5_2", 5],
  ["study1/sub/12/pdata/1", "", "study1_sub_s12", 12],
  ["5/pdata/1", "", "s5", 5],
  ["5/pdata/1", "M123", "M123_s5", 5],
  ["6/pdata/2", "M123", "M123_s6_2", 6],
])("names the images in %s of %s", (path, subject, name, scan) => {
  expect(nameOutput(path.split("/"), subject)).toEqual({ name, scan });
});

it("finds the images of a study, a scan or less", async () => {
  writeStudy(join(folder, "study"), [{ scan: 5, voxels: counting(24) }]);
  const found = join(folder, "study/5/pdata/1/2dseq");
  for (const place of ["study", "study/5", "study/5/pdata", "study/5/pdata/1"]) {
    const searched = join(folder, place);
    const { names, len } = await getMatchingFilenames(searched);
    expect(names).toEqual([found]);
    // Cutting off the first len characters leaves a path that begins with the searched folder
    // itself: "study/5/pdata/1/2dseq" for the study, but "5/pdata/1/2dseq" for the scan.
    expect(found.slice(len)).toBe(found.slice(join(searched, "..").length + 1));
  }
  expect((await getMatchingFilenames(output)).names).toEqual([]);
});

describe("images of each kind", () => {
  // The second grid is the first one in centimetres: 0.3 cm are the 3 mm that the others have by
  // default, so the expected places in mm are the same.
  const grids = [
    { orient: "axial", direction: "LAS" },
    { orient: "axial", direction: "LAS", unit: "<cm>", extents: [0.3, 0.2, 0.1] },
    { orient: "coronal", direction: "LIP" },
    { orient: "sagittal", direction: "AIR" },
  ];
  it.each(grids)(
    "puts each voxel of $orient slices in its place, in a study measured in $unit",
    async ({ orient, direction, unit = "<mm>", extents = [3, 2, 1] }) => {
      const size = [6, 4, 2];
      const visu = { VisuCoreUnits: list(unit, unit, unit), VisuCoreExtent: list(...extents) };
      const method = { PVM_SPackArrSliceOrient: list(orient) };
      const places: (number[] | undefined)[] = [];
      for (const orientation of ["None", "RAS", "LPS"]) {
        await convert([{ scan: 3, size, method, visu, voxels: counting(48) }], orientation);
        const suffix = { None: "", RAS: "_ras", LPS: "_lps" }[orientation];
        const image = await load(`study1_s3_FLASH${suffix}.nii.gz`);
        // Without a chosen orientation the image keeps the direction in which the slices were
        // scanned.
        expect(image.getOrientationName()).toBe(orientation === "None" ? direction : orientation);
        // The place of the value 12: column 5, line 1, slice 0.
        const [x, y] = image.getDimensions();
        // The values count up from 1 without repeats, so 12 is found once, wherever reorienting
        // has moved it. In the raw data it has index 11, which is 5 + 6 * 1.
        const at = image.voxels.indexOf(12);
        const voxel = [at % x, Math.floor(at / x) % y, Math.floor(at / (x * y)), 1];
        const rows = placeInScanner(image.internal)!;
        // The 1 at the end of the voxel's coordinates adds the offset in the last column of each
        // row.
        places.push(rows.map((row) => row.reduce((sum, value, i) => sum + value * voxel[i], 0)));
      }
      // Along its columns, lines and slices the voxel lies 1.25, -0.25 and -0.25 mm from the
      // middle.
      const expected = {
        axial: [-1.25, -0.25, -0.25],
        coronal: [-1.25, 0.25, 0.25],
        sagittal: [-0.25, 1.25, 0.25],
      }[orient]!;
      // The voxels are 0.5 mm wide, so the centre of column 5 lies at 5.5 * 0.5 = 2.75 mm, 1.25 mm
      // beyond the middle of the 3 mm. Reorienting changes the order of the voxels but not their
      // place, so all three images must agree.
      for (const place of places) expect(place!.map((p) => p.toFixed(3))).toEqual(expected.map((p) => p.toFixed(3))); // prettier-ignore
    },
  );

  it("keeps echoes, repetitions and byte orders apart", async () => {
    const method = { PVM_NEchoImages: "2", PVM_SPackArrSliceOrient: list("coronal") };
    const order = frames("FG_ECHO", "FG_SLICE");
    // Fills each slice with a single value. Its last digit is the slice; its first digit is the
    // echo, which goes on to 3 and 4 in the second repetition.
    const slices = (order: number[], area = 12) =>
      new Int16Array(order.flatMap((value) => Array<number>(area).fill(value)));
    // Slice 1 of echo 1, slice 1 of echo 2, slice 2 of echo 1 …
    const voxels = slices([11, 21, 12, 22, 13, 23]);
    const size = [4, 3, 3];
    await convert(
      [
        { scan: 1, size, method, visu: order, voxels },
        { scan: 2, size, method: { ...method, PVM_NRepetitions: "2" }, voxels: slices([11, 21, 12, 22, 13, 23, 31, 41, 32, 42, 33, 43]) }, // prettier-ignore
        { scan: 3, voxels: counting(24, Int32Array), isBigEndian: true },
      ],
      "RAS",
    );
    // Slices of a coronal series lie one behind the other, counted from the front.
    const lines = (image: QivWebImage) => {
      // Takes the first voxel of each line in the first slice of each frame. In RAS the lines run
      // from back to front, so slice 3 comes first and an echo reads 13, 12, 11.
      const [x, y, z, frames] = image.getDimensions();
      return Array.from({ length: frames }, (_, t) =>
        Array.from({ length: y }, (_, j) => image.voxels[x * (j + y * z * t)]),
      );
    };
    expect(lines(await load("study1_s1_FLASH_ras.nii.gz"))).toEqual([[13, 12, 11], [23, 22, 21]]); // prettier-ignore
    expect(lines(await load("study1_s2_FLASH_ras.nii.gz"))).toEqual([[13, 12, 11], [33, 32, 31]]); // prettier-ignore
    const swapped = await load("study1_s3_FLASH_ras.nii.gz");
    expect(swapped.getDataType()).toBe("sint");
    // With its bytes in the wrong order, a 4 would be read as 67108864. The first line is reversed
    // because the raw columns run to the left and those of RAS to the right.
    expect([...swapped.voxels.slice(0, 4)]).toEqual([4, 3, 2, 1]);
  });

  it("writes an image for each map of reconstructed diffusion data", async () => {
    const names = ["<DTI_FA>", "<DTI_TRACE>", "<DTI_A0>", "<DTI_L1>", "<DTI_L2>", "<DTI_L3>"];
    const [slices, repetitions, area] = [2, 2, 12];
    const frames = names.length * slices * repetitions;
    // Each voxel holds the number of its frame, from 0 to 23. The maps change fastest, then the
    // slices, then the repetitions.
    const voxels = new Int16Array(frames * area).map((_, i) => Math.floor(i / area));
    const visu = {
      VisuFGElemId: list(...names),
      VisuFGOrderDesc: list("(6, <FG_DTI>, <>, 0, 1)", "(2, <FG_SLICE>, <>, 0, 0)"),
      VisuCoreDataSlope: list(...Array.from({ length: frames }, (_, i) => i + 1)),
      VisuCoreDataOffs: list(...Array<number>(frames).fill(0.5)),
    };
    const method = {
      PVM_NRepetitions: "2",
      PVM_DwNDiffDir: "6",
      PVM_DwNDiffExpEach: "1",
      PVM_DwAoImages: "1",
    };
    const { failures } = await convert([{ scan: 7, method, visu, voxels, hasReco: true }]);
    expect(failures).toEqual([]);
    const image = await load("study1_s7_FLASH_eigenvalues_2.nii.gz");
    expect([image.getDimensions(), image.getDataType()]).toEqual([[4, 3, 2, 3, 1], "float"]);
    // The eigenvalues are maps 3 to 5 of six, and the second repetition begins after two slices of
    // six maps. Its first frame here is 3 + 6 * 2 = 15.
    const stored = [0, 1, 2].flatMap((map) => [0, 1].map((slice) => 3 + map + 6 * (slice + 2)));
    const found = stored.map((_, i) => image.voxels[i * area]);
    // Frame n has the slope n + 1 and the offset 0.5, so 15 becomes 15 * 16 + 0.5 = 240.5. A slope
    // taken from another frame would give a different number.
    expect(found).toEqual(stored.map((value) => value * (value + 1) + 0.5));
    expect(existsSync(join(output, "study1_s7_FLASH_fa_1.nii.gz"))).toBe(true);
    // The study has no tensor.
    expect(existsSync(join(output, "study1_s7_FLASH_tensor_1.nii.gz"))).toBe(false);
  });

  it("writes raw diffusion data with their directions", async () => {
    const method = {
      PVM_NRepetitions: "2",
      PVM_DwNDiffDir: "2",
      PVM_DwNDiffExpEach: "1",
      PVM_DwAoImages: "1",
      PVM_DwDir: list(1, 0, 0, 0, 1, 0),
    };
    await convert([{ scan: 8, method, voxels: counting(24 * 3 * 2), hasReco: true }]);
    const image = await load("study1_s8_FLASH_dti_2.nii.gz");
    expect(image.getDimensions()).toEqual([4, 3, 2, 3, 1]);
    // A repetition has one image from PVM_DwAoImages and two directions, so three frames of 24
    // voxels. The second repetition therefore starts after 72 values, with 73.
    expect(image.voxels[0]).toBe(73);
    // The text starts with the number of directions. The additional image from PVM_DwAoImages has
    // no line in it.
    expect(readFileSync(join(output, "study1_s8_FLASH.dat"), "utf8")).toBe("2\n1 0 0\n0 1 0\n");
  });
});

/** Frame groups of two frames each. The first group changes fastest. */
function frames(...kinds: string[]): Record<string, string> {
  const groups = kinds.map((kind, i) => `(2, <${kind}>, <>, ${i}, 1)`);
  return { VisuFGOrderDesc: list(...groups) };
}

it("converts what it can, in the order of the scans, and names the rest", async () => {
  const voxels = counting(24);
  // A count this large must end as a failure of its scan, without stopping the rest of the batch.
  const impossible = "2000000000";
  const diffusion = { PVM_DwNDiffDir: "1", PVM_DwNDiffExpEach: "1", PVM_DwAoImages: "1" };
  const maps = {
    VisuFGElemId: list("<DTI_FA>", "<DTI_TRACE>"),
    VisuCoreDataSlope: list(1, 1, 1, 1),
    VisuCoreDataOffs: list(0, 0, 0, 0),
  };
  // The scans are given out of order, and 10 and 11 would come before 2 if they were sorted as
  // texts. The subject stands at scan 10 alone but names the files of the other scans too.
  const { done, failures } = await convert(
    [
      { scan: 10, voxels, subject: "../M&&1" },
      { scan: 2, voxels, size: [4, 3], method: { PVM_SpatDimEnum: "<2D>", PVM_SPackArrNSlices: list(2), PVM_SPackArrSliceGapMode: list("non_contiguous"), PVM_SPackArrSliceGap: list(0.1) } }, // prettier-ignore
      { scan: 3, voxels, method: { PVM_SPackArrSliceOrient: list("axial", "coronal") } },
      { scan: 4, voxels, visu: { VisuCoreWordType: "_8BIT_UNSGN_INT" } },
      { scan: 5, voxels: counting(20) },
      { scan: 6, voxels, visu: { VisuCoreExtent: null } },
      { scan: 7, voxels: counting(48), visu: frames("FG_MOVIE", "FG_SLICE") },
      { scan: 8, voxels: counting(48), hasReco: true, method: { ...diffusion, PVM_DwNDiffDir: impossible }, visu: maps }, // prettier-ignore
      { scan: 9, voxels: counting(48), hasReco: true, method: { ...diffusion, PVM_NRepetitions: impossible } }, // prettier-ignore
      { scan: 11, voxels: counting(48), visu: frames("FG_SLICE", "FG_MOVIE") },
    ],
    "LPS",
  );
  // Failures of single scans don't make the batch fail as a whole.
  expect(done).toBe(true);
  // Scan 5 has 20 of its 24 voxels. Scan 7 fails because its movie frames change faster than its
  // slices; scan 11 has the same groups the other way round and is converted.
  expect(failures).toEqual([
    "study1/3/pdata/1/2dseq: multi orientation localizer axial,coronal",
    "study1/4/pdata/1/2dseq: unknown wordtype: _8BIT_UNSGN_INT",
    "study1/5/pdata/1/2dseq: The file 2dseq is incomplete: voxels are missing",
    "study1/6/pdata/1/2dseq: visu_pars does not tell VisuCoreExtent",
    "study1/7/pdata/1/2dseq: unknown frames between the slices: FG_MOVIE",
    "study1/8/pdata/1/2dseq: The method file gives an impossible PVM_DwNDiffDir: 2000000000",
    "study1/9/pdata/1/2dseq: The method file gives an impossible PVM_NRepetitions: 2000000000",
  ]);
  const job = JSON.parse(readFileSync(join(output, "paravisionconvert_LPS.json"), "utf8"));
  // The second brackets in a name hold the extent of the whole image, not of a voxel. The subject
  // "../M&&1" becomes "__M_1", so that its dots and slash can't lead a file out of the output
  // folder.
  expect(job).toEqual({
    qivformat: "ParavisionJob",
    job: [
      {
        name: "2_FLASH_1 (4,3,2,1,1) (2,1.5,1.2)",
        filename: "__M_1_s2_FLASH_lps.nii.gz",
        details: "__M_1_s2_FLASH_lps.txt",
      },
      {
        name: "10_FLASH_1 (4,3,2,1,1) (2,1.5,1)",
        filename: "__M_1_s10_FLASH_lps.nii.gz",
        details: "__M_1_s10_FLASH_lps.txt",
      },
      {
        name: "11_FLASH_1 (4,3,2,1,1) (2,1.5,1)",
        filename: "__M_1_s11_FLASH_lps.nii.gz",
        details: "__M_1_s11_FLASH_lps.txt",
      },
    ],
  });
  const details = readFileSync(join(output, "__M_1_s2_FLASH_lps.txt"), "utf8").split("\n");
  // The gap counts towards the distance of the slices: 0.5 + 0.1 = 0.6 mm, which makes the 1.2 mm
  // of two slices in the job.
  expect(details).toContain("spa: 0.5, 0.5, 0.6");
  expect(details.at(-3)).toBe("imageDimensions: 4, 3, 2, 1, 1");
});

it("gives every scan a name of its own, however it was searched for", async () => {
  for (const subject of ["Mouse 12", "Mouse 13"]) {
    const study = join(folder, subject);
    const voxels = counting(24);
    writeStudy(study, [
      { scan: 7, voxels, subject },
      { scan: 8, voxels, subject, reconstruction: 2 },
    ]);
    // Both searches start below the study folder, so the paths found lack its name. Without the
    // subject, scan 7 of both mice would get the same file name.
    for (const place of ["7", "8/pdata/2"]) await readMultiple(join(study, place), output, "None");
  }
  const images = readdirSync(output).filter((name) => name.endsWith(".nii.gz"));
  expect(images).toEqual([
    "Mouse_12_s7_FLASH.nii.gz",
    "Mouse_12_s8_2_FLASH.nii.gz",
    "Mouse_13_s7_FLASH.nii.gz",
    "Mouse_13_s8_2_FLASH.nii.gz",
  ]);
});

it("says why a batch can't begin", async () => {
  const file = join(folder, "file");
  writeFileSync(file, "");
  const study = join(folder, "study1");
  expect(await readMultiple(study, file, "RAS")).toEqual([
    false,
    ` cannot write to ${file}. It is not a directory\n`,
    [],
  ]);
  // The output folder is still empty, so it also serves as a study without images. Both problems
  // come back as a result instead of a rejected promise.
  expect(await readMultiple(output, output, "RAS")).toEqual([false, "no files found", []]);
});

it("averages the images of each tag, and registers one average to the other", async () => {
  /** A ball beside the centre, moved along x. */
  const ball = async (name: string, moved: number, value: number) => {
    const image = new QivWebImage();
    image.createImage({ type: "short", dimensions: [24, 24, 24], spacing: [1, 1, 1] });
    // The index i counts along with x as the fastest coordinate, as the voxels are stored. The
    // ball has a different width along each axis, so turning it changes the image.
    for (let i = 0, z = 0; z < 24; z++)
      for (let y = 0; y < 24; y++)
        for (let x = 0; x < 24; x++, i++)
          image.voxels[i] = value * Math.exp(-(((x - 11 - moved) / 5) ** 2 + ((y - 10) / 6) ** 2 + ((z - 13) / 4) ** 2)); // prettier-ignore
    await image.save(join(output, name));
  };
  await ball("a.nii.gz", 0, 1000);
  await ball("b.nii.gz", 2, 1000);
  await ball("c.nii.gz", -2, 1000);
  // One path is absolute and the others are relative. These start from the folder of the prefix,
  // which is the output folder.
  const job = [
    { name: "a", filename: "a.nii.gz", details: "", tag: "3DAnatomical" },
    { name: "b", filename: join(output, "b.nii.gz"), details: "", tag: "3DAnatomical" },
    { name: "c", filename: "c.nii.gz", details: "", tag: "2DAnatomical" },
  ];
  const prefix = join(output, "result");
  const { objlist, outnamelist, names } = await misacUtil.createAverageAnatomical(job, prefix);
  expect(names).toEqual(["Average3D", "Average2D", "Map3Dto2D"]);
  expect(outnamelist).toEqual([
    `${prefix}_average_3danatomical.nii.gz`,
    `${prefix}_average_2danatomical.nii.gz`,
    `${prefix}_3danat_2danat.matr`,
  ]);
  const mean = objlist[0] as QivWebImage;
  // Brought together, two balls are as bright as one; side by side they would not be.
  expect(mean.voxels[11 + 24 * (10 + 24 * 13)]).toBeGreaterThan(970);
  const place = [0, 0, 0];
  // transformPoint writes its result into the second argument. The transformation leads from the
  // 3D average to the 2D one, whose ball has its centre at x = 11 - 2 = 9.
  (objlist[2] as QivWebBaseTransformation).transformPoint([11, 10, 13], place);
  expect(place[0]).toBeCloseTo(9, 0);
  // The 3D average is made first, so an empty job fails with the name of its tag.
  await expect(misacUtil.createAverageAnatomical([], prefix)).rejects.toThrow("3DAnatomical");
});
