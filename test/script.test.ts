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
  await result.load(join(folder, "brain__sm__thr.nii.gz"));
  expect(result.hasSameSizeAndOrientation(template)).toBe(true);
  const { srow_x, srow_y, srow_z } = template.getHeader().struct;
  expect(result.getHeader().struct).toMatchObject({ srow_x, srow_y, srow_z });
  const steps = result.getCommentList().flatMap((comment) => {
    const { ModuleOutput } = comment as Record<string, { parameters?: object }>;
    return ModuleOutput ? [Object.keys(ModuleOutput.parameters!)[0]] : [];
  });
  expect(steps).toEqual(["sigma", "low", "threshold"]);
});
