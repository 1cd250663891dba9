import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { build } from "vite";
import { afterAll, expect, it, vi } from "vitest";
import { QivWebImage } from "../src/dataobjects/qivweb_image.js";

const folder = mkdtempSync(join(tmpdir(), "script-"));
afterAll(() => rmSync(folder, { recursive: true }));

const script = `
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
  const configFile = join(import.meta.dirname, "../vite.node.config.ts");
  await build({ configFile, logLevel: "error", build: { outDir: join(folder, "library") } });
  writeFileSync(join(folder, "script.mjs"), script);
  execFileSync(process.execPath, ["script.mjs"], { cwd: folder });

  vi.spyOn(console, "log").mockImplementation(() => {});
  const [template, result] = [new QivWebImage(), new QivWebImage()];
  await template.load(join(folder, "library/images/MNI_T1_2mm_stripped_ras.nii.gz"));
  await result.load(join(folder, "brain__sm__thr__rsp.nii.gz"));
  expect(result.getDimensions()).toEqual([46, 55, 46, 1, 1]);
  // Voxels twice as wide, the first of them in its old place.
  const rows = (image: QivWebImage, width: number) => {
    const { srow_x, srow_y, srow_z } = image.getHeader().struct;
    return [srow_x, srow_y, srow_z].map(([x, y, z, at]) => [width * x, width * y, width * z, at]);
  };
  expect(rows(result, 1)).toEqual(rows(template, 2));
  const steps = result.getCommentList().flatMap((comment) => {
    const { ModuleOutput } = comment as Record<string, { parameters?: object }>;
    return ModuleOutput ? [Object.keys(ModuleOutput.parameters!)[0]] : [];
  });
  expect(steps).toEqual(["sigma", "low", "threshold", "xsp"]);
});
