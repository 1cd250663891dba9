/*
 * Builds the library for Node into a temporary folder, then runs small scripts against it in a
 * separate Node process. The scripts leave files and printed lines, which the tests compare with
 * expected values or with the same work done in the test's own process. One build serves all
 * tests, and they share the folder, so data files need names that don't clash.
 */
import { execFile } from "node:child_process";
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { build } from "vite";
import { afterAll, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { QivWebDataObjectCollection } from "../src/dataobjects/qivweb_dataobjectcollection.js";
import { QivWebImage } from "../src/dataobjects/qivweb_image.js";
import type { QivWebLinearTransformation } from "../src/dataobjects/qivweb_lineartransformation.js";
import { createLinearTransformation } from "../src/dataobjects/qiv_transformationutil.js";
import { QivWebMatrix } from "../src/dataobjects/qivweb_matrix.js";
import { getModule } from "../src/modules/moduleindex.js";
import { startFileServer } from "./fileserver.js";
import { sampleImage } from "./sampleimage.js";

const folder = mkdtempSync(join(tmpdir(), "script-"));
afterAll(() => rmSync(folder, { recursive: true }));

beforeAll(async () => {
  const configFile = join(import.meta.dirname, "../vite.node.config.ts");
  await build({ configFile, logLevel: "error", build: { outDir: join(folder, "library") } });
});
// Silences modules that run in the test's own process. What a script prints comes from the child
// process through stdout, so it still reaches the checks.
beforeEach(() => {
  vi.spyOn(console, "log").mockImplementation(() => {});
});

/**
 * Writes over the same script.mjs on each call, so two calls must not overlap. An exit code other
 * than 0 rejects the promise, so an uncaught error in a script fails its test.
 */
async function runScript(text: string): Promise<string> {
  writeFileSync(join(folder, "script.mjs"), text);
  const { stdout } = await promisify(execFile)(process.execPath, ["script.mjs"], { cwd: folder });
  return stdout;
}

const steps = `
import { createModule, genericio, loadObject } from "./library/qivaraweb.mjs";

let image = await loadObject(genericio.getimagepath() + "/MNI_T1_2mm_stripped_ras.nii.gz");
image.setFilename("brain.nii.gz");
const steps = {
  smoothImage: { sigma: 3 },
  thresholdImage: { low: 60, high: 255 },
  clusterThreshold: { threshold: 60, size: 50 },
  resampleImage: { xsp: 4, ysp: 4, zsp: 4 },
};
for (const [name, parameters] of Object.entries(steps)) {
  const module = createModule(name);
  await module.execute({ input: image }, parameters);
  image = module.getOutputObject();
}
await image.save(image.getFilename());
`;

it("gives scripts in Node all that they need in one folder", async () => {
  await runScript(steps);
  // Other people's software may only be passed on with its licences.
  expect(readFileSync(join(folder, "library/licences.txt"), "utf8")).toContain("## ml-matrix");
  const [template, result] = [new QivWebImage(), new QivWebImage()];
  await template.load(join(folder, "library/images/MNI_T1_2mm_stripped_ras.nii.gz"));
  await result.load(join(folder, "brain__sm__thr__rsp.nii.gz"));
  expect(result.getDimensions()).toEqual([46, 55, 46, 1, 1]);
  // Voxels twice as wide, the first of them in its old place.
  const rows = (image: QivWebImage, width: number) => {
    // Each row holds the factors for i, j and k, then the offset of the first voxel. Only the
    // factors are scaled: with a width of 2, a row [2, 0, 0, -90] becomes [4, 0, 0, -90].
    const { srow_x, srow_y, srow_z } = image.getHeader().struct;
    return [srow_x, srow_y, srow_z].map(([x, y, z, at]) => [width * x, width * y, width * z, at]);
  };
  expect(rows(result, 1)).toEqual(rows(template, 2));
  // Comments without a ModuleOutput give an empty list, which flatMap drops. The others give the
  // name of their first parameter, so the result shows which steps ran, and in what order.
  const known = result.getCommentList().flatMap((comment) => {
    const { ModuleOutput } = comment as Record<string, { parameters?: object }>;
    return ModuleOutput ? [Object.keys(ModuleOutput.parameters!)[0]] : [];
  });
  expect(known).toEqual(["sigma", "low", "threshold", "xsp"]);
});

const motionCorrection = `
import { createModule, loadObject } from "./library/qivaraweb.mjs";

const target = await loadObject("moving.nii.gz");
const module = createModule("motionCorrection");
await module.execute({ reference: target, target });
await module.getOutputObject().save("moves.json");
await module.getOutputObject("resliced").save("still.nii.gz");
`;

it("corrects a series for motion on all cores as on one, also across a blank frame", async () => {
  const blank = 6;
  const target = sampleImage(
    (i, j, k, t) => {
      // The blob's centre lies at i = 7 + 0.3t, j = 8, k = 6 - 0.1t. The factors 1, 0.7 and 1.3
      // give it a different width along each axis, so that it isn't a plain ball.
      const squares = [i - 7 - 0.3 * t, 0.7 * (j - 8), 1.3 * (k - 6 + 0.1 * t)].map((x) => x ** 2);
      return t === blank ? 0 : 1000 * Math.exp(-0.06 * (squares[0] + squares[1] + squares[2]));
    },
    { dimensions: [16, 18, 13, 11], spacing: [4, 4, 4], type: "float" },
  );
  await target.save(join(folder, "moving.nii.gz"));
  expect(await runScript(motionCorrection)).toContain(`Frame ${blank} is blank`);

  const module = getModule("motionCorrection")!;
  await module.execute({ reference: target, target });
  const onAll = new QivWebDataObjectCollection();
  await onAll.load(join(folder, "moves.json"));
  const [found, wanted] = [onAll, module.getOutputObject() as QivWebDataObjectCollection].map(
    (motion) => motion.getItems().map(({ data }) => (data as QivWebLinearTransformation).getMatrix()), // prettier-ignore
  );
  expect(found).toEqual(wanted);
  // A blank frame has nothing to align, so it takes over the matrix of the frame before it: frame
  // 6 has that of frame 5.
  expect(found[blank]).toEqual(found[blank - 1]);
  // By frame 10 the blob has moved 0.3 * 10 = 3 voxels of 4 mm, so the shift along x should be
  // near 12 mm.
  expect(found[10][0][3]).toBeGreaterThan(10);
  const still = new QivWebImage();
  await still.load(join(folder, "still.nii.gz"));
  expect(still.voxels).toEqual((module.getOutputObject("resliced") as QivWebImage).voxels);
});

it("knows files by their names, says which module is meant, and reaches jobs and servers", async () => {
  const series = sampleImage((i, j, k) => 9 * i + j * k, { dimensions: [9, 8, 7, 2] });
  await series.save(join(folder, "epi.nii.gz"));
  const entry = { name: "EPI", filename: "epi.nii.gz", details: "", tag: "EPI" };
  const job = JSON.stringify({ qivformat: "ParavisionJob", job: [entry] });
  writeFileSync(join(folder, "job.json"), job);
  writeFileSync(join(folder, "design.csv"), "1, 2, 3\n4, 5, 6");
  writeFileSync(join(folder, "motion.txt"), "0.1  0.2\n0.3  0.4\n0.5  0.6\n");
  // This file and turn.matr share an ending but hold different types, and the descriptions
  // expected below tell them apart.
  await new QivWebMatrix("matrix", [[7, 8]]).save(join(folder, "series.matr"));
  await createLinearTransformation().save(join(folder, "turn.matr"));
  const server = await startFileServer(folder, { password: "secret" });
  // The script lies outside the project, where the bare name "ws" would not be found, so it gets
  // the resolved address. The server must already run, as its port is part of the text, and it is
  // stopped even when the script fails.
  const said = await runScript(`
    import WebSocket from ${JSON.stringify(import.meta.resolve("ws"))};
    import * as library from "./library/qivaraweb.mjs";
    const { createModule, listModules, loadObject, misacUtil, QivFileServerClient } = library;

    for (const name of ["design.csv", "motion.txt", "series.matr", "turn.matr"])
      console.log((await loadObject(name)).getDescription());
    console.log(createModule("smoothimages"), listModules().butterworthFilter.parameters.type);
    console.log(await misacUtil.mainFunction("job.json", "still", "motion"));
    const client = new QivFileServerClient(WebSocket);
    await client.authenticate("secret", "localhost:${server.port}");
    console.log("Served", await client.getServerBaseDirectory());
    client.closeConnection();
  `).finally(() => server.stop());
  for (const expected of [
    "Matrix: [2*3]",
    "Matrix: [3*2]",
    "Matrix: [1*2]",
    "1.000 0.000 0.000 0.000; 0.000 1.000",
    "There is no module smoothimages. The nearest is smoothImage",
    "null band (low, band, high)",
    "Done motion",
    `Served ${folder}`,
  ])
    expect(said).toContain(expected);
  // The job must have written its result, not just printed "Done". The name starts with the
  // "still" given in the call.
  expect(existsSync(join(folder, "still_epi.nii_mot.nii.gz"))).toBe(true);
});
