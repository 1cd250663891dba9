import type { Browser } from "playwright-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import type { QivWebDataObject } from "../src/dataobjects/qivweb_dataobject.js";
import type { BaseModule, NamedObjects } from "../src/modules/framework/basemodule.js";
import { launchBrowser, moduleUrl, openPage, pageUrl } from "./browser.js";

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());

const urls = {
  moduleworker: moduleUrl("src/modules/background/moduleworker.ts"),
  moduleindex: moduleUrl("src/modules/moduleindex.ts"),
  image: moduleUrl("src/dataobjects/qivweb_image.ts"),
  transformations: moduleUrl("src/dataobjects/qiv_transformationutil.ts"),
  matrix: moduleUrl("src/dataobjects/qivweb_matrix.ts"),
  collection: moduleUrl("src/dataobjects/qivweb_dataobjectcollection.ts"),
};

it("runs every module in the background as on the page", async () => {
  const { page } = await openPage(browser);
  await page.addScriptTag({ url: pageUrl("wasm/dovozavadi_wasm.js") });
  const results = await page.evaluate(async (urls) => {
    const { ModuleWorker } = await import(urls.moduleworker);
    const { getModule, getModuleNames } = await import(urls.moduleindex);
    const { QivWebImage } = await import(urls.image);
    const input = new QivWebImage();
    input.createImage({ type: "short", dimensions: [16, 14, 12], orientation: "LPS" });
    input.voxels.forEach((_: number, i: number) => (input.voxels[i] = (i * 37) % 1001));
    input.setFilename("/data/brain.nii.gz");

    const identity = (await import(urls.transformations)).createLinearTransformation();
    const { QivWebMatrix } = await import(urls.matrix);
    const { QivWebDataObjectCollection } = await import(urls.collection);
    const motion = new QivWebDataObjectCollection();
    motion.addItem(identity, { frame: 0 });
    const courses = Array.from({ length: 20 }, (_, t) => [Math.sin(t), Math.cos(2 * t), t % 3]);
    const objects: Record<string, QivWebDataObject> = {
      image: input,
      matrix: new QivWebMatrix("matrix", courses),
      collection: motion,
    };

    const worker = new ModuleWorker();
    const describe = (outputs: NamedObjects) =>
      Object.entries(outputs).map(([name, output]) => [
        name,
        output?.computeHash(),
        output?.getDescription(),
      ]);
    const run = async (name: string) => {
      const module = getModule(name) as BaseModule;
      const { inputs: items } = module.getDescription();
      const inputs = Object.fromEntries(
        items.flatMap(({ varname, type }) =>
          type === "vector" ? [] : [[varname, objects[type] ?? identity]],
        ),
      );
      const reason = (error: Error) => error.message;
      const inWorker = await worker.executeModule(name, inputs).then(describe, reason);
      const onPage = await module.execute(inputs).then(() => describe(module.outputs), reason);
      return { name, inWorker, onPage };
    };
    // These read their templates or models from beside the page.
    const atHome = ["qualitymeasures", "defaceimage", "nnrecon"];
    const names = getModuleNames().filter((name: string) => !atHome.includes(name));
    return Promise.all(names.map(run));
  }, urls);
  expect(results.map(({ name, inWorker }) => [name, inWorker])).toEqual(
    results.map(({ name, onPage }) => [name, onPage]),
  );
  const smoothed = results.find(({ name }) => name === "smoothimage")?.inWorker;
  expect(smoothed[0][2]).toContain("/data/brain__sm.nii.gz dim=16,14,12,1,1");
});

const dyingWorker = `onmessage = ({ data }) => {
  if (data === "initialize") postMessage("initialized");
  else throw new Error("Out of memory");
}`;

it.each([
  { what: "dies", file: /webworkermain/, body: dyingWorker, reason: "stopped. Uncaught Error: Out of memory" }, // prettier-ignore
  { what: "doesn't load", file: /webworkermain/, body: "no script", reason: "stopped." },
  { what: "can't start the library", file: /dovozavadi_wasm/, body: "", reason: "does not start." },
])("fails every job of a worker that $what, and starts another", async ({ file, body, reason }) => {
  const { page } = await openPage(browser);
  await page.route(file, (route) => route.fulfill({ contentType: "text/javascript", body }));
  const worker = await page.evaluateHandle(async (urls) => {
    const { ModuleWorker } = await import(urls.moduleworker);
    return new ModuleWorker() as {
      executeModule(name: string, inputs: object): Promise<object>;
    };
  }, urls);
  const run = () =>
    worker.evaluate((worker) => {
      const jobs = ["smoothImage", "nothing"].map((name) =>
        worker.executeModule(name, {}).catch((error: Error) => error.message),
      );
      return Promise.all(jobs);
    });
  expect(await run()).toEqual([expect.stringContaining(reason), expect.stringContaining(reason)]);
  await page.unroute(file);
  expect(await run()).toEqual(["No/empty Input Image specified.", "There is no module nothing."]);
});
