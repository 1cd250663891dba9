/*
 * Checks that modules give the same results in a web worker as on the page, that a worker shares
 * out its own tasks, and that jobs fail cleanly when a worker breaks down. The functions given to
 * evaluate run in the browser, where they import the source modules through the addresses in urls.
 * Outputs are reduced to hashes, descriptions or error messages before they return to the test.
 * The browser is shared, while each test opens its own page.
 */
import { expect, it } from "vitest";
import type { QivWebDataObject } from "../src/dataobjects/qivweb_dataobject.js";
import type { BaseModule, NamedObjects } from "../src/modules/framework/basemodule.js";
import { expectErrors, moduleUrl, openPage, pageUrl, startBrowser } from "./browser.js";

const browser = await startBrowser();

/**
 * Passed to evaluate as an argument, because code that runs in the browser cannot see variables of
 * this file.
 */
const urls = {
  pageworkers: moduleUrl("src/modules/background/pageworkers.ts"),
  moduleindex: moduleUrl("src/modules/moduleindex.ts"),
  image: moduleUrl("src/dataobjects/qivweb_image.ts"),
  tasks: moduleUrl("src/modules/framework/tasks.ts"),
  transformations: moduleUrl("src/dataobjects/qiv_transformationutil.ts"),
  matrix: moduleUrl("src/dataobjects/qivweb_matrix.ts"),
  collection: moduleUrl("src/dataobjects/qivweb_dataobjectcollection.ts"),
};

it("runs every module in the background as on the page", async () => {
  // The networks have no model here.
  expectErrors(/404.*model.json/);
  const page = await openPage(browser);
  await page.addScriptTag({ url: pageUrl("wasm/dovozavadi_wasm.js") });
  const results = await page.evaluate(async (urls) => {
    const { createPageWorkers } = await import(urls.pageworkers);
    const { getModule, getModuleNames } = await import(urls.moduleindex);
    const { QivWebImage } = await import(urls.image);
    const input = new QivWebImage();
    input.createImage({ type: "short", dimensions: [16, 14, 12], orientation: "LPS" });
    // Fills the image with varied but repeatable values from 0 to 1000; voxel 28, for instance,
    // gets 1036 % 1001 = 35.
    input.voxels.forEach((_: number, i: number) => (input.voxels[i] = (i * 37) % 1001));
    input.setFilename("/data/brain.nii.gz");

    const identity = (await import(urls.transformations)).createLinearTransformation();
    const { QivWebMatrix } = await import(urls.matrix);
    const { QivWebDataObjectCollection } = await import(urls.collection);
    const motion = new QivWebDataObjectCollection();
    motion.addItem(identity, { frame: 0 });
    const courses = Array.from({ length: 20 }, (_, t) => [Math.sin(t), Math.cos(2 * t), t % 3]);
    // Inputs are looked up by their type. A type that is missing here gets the identity
    // transformation in run.
    const objects: Record<string, QivWebDataObject> = {
      image: input,
      matrix: new QivWebMatrix("matrix", courses),
      collection: motion,
    };

    const workers = createPageWorkers();
    // Workers send small outputs before large ones.
    const describe = (outputs: NamedObjects) =>
      Object.keys(outputs)
        .sort()
        .map((name) => [name, outputs[name]?.computeHash(), outputs[name]?.getDescription()]);
    const run = async (name: string) => {
      const module = getModule(name) as BaseModule;
      const { inputs: items } = module.getDescription();
      const inputs = Object.fromEntries(
        items.flatMap(({ varname, type }) =>
          type === "vector" ? [] : [[varname, objects[type] ?? identity]],
        ),
      );
      // A failure becomes its message and is compared like a result, so a module that cannot
      // handle these inputs must fail for the same reason in both places.
      const reason = (error: Error) => error.message;
      const inWorker = await workers.executeModule(name, inputs).then(describe, reason);
      const onPage = await module
        .execute(inputs)
        .then(() => describe(module.getOutputObjects()), reason);
      return { name, inWorker, onPage };
    };
    // All modules start together, so the workers have many jobs at once. Within one module the
    // page takes its turn after the worker.
    return Promise.all(getModuleNames().map(run));
  }, urls);
  // The name stands beside each result, so that a difference shows which module it comes from.
  expect(results.map(({ name, inWorker }) => [name, inWorker])).toEqual(
    results.map(({ name, onPage }) => [name, onPage]),
  );
  // Two equal failures would satisfy the comparison above. This makes sure that at least one
  // module produced an image, named after its input.
  const smoothed = results.find(({ name }) => name === "smoothimage")?.inWorker;
  expect(smoothed[0][2]).toContain("/data/brain__sm.nii.gz dim=16,14,12,1,1");
});

it("spreads the parts of a worker's job over the cores", async () => {
  const page = await openPage(browser);
  await page.evaluate(async (urls) => {
    const { createPageWorkers } = await import(urls.pageworkers);
    const workers = createPageWorkers();
    // This job fails for want of an input, which does not matter: it is only there to get the
    // worker started.
    await workers.executeModule("smoothImage", {}).catch(() => {});
  }, urls);
  // Pages also have workers for packed files.
  const moduleWorkers = () => page.workers().filter((worker) => /webworkermain/.test(worker.url()));
  const [worker] = moduleWorkers();
  // The test runner rewrites dynamic imports in this file into calls of this function, which has
  // to exist in the worker for the next step. The final 0 is there because a function cannot be
  // returned from evaluate.
  await worker.evaluate("globalThis.__vite_ssr_dynamic_import__ = (url) => import(url); 0");
  // Not awaited yet, as the extra workers can be seen only while the tasks are running.
  const task = worker.evaluate(async (urls) => {
    const { runTasks } = await import(urls.tasks);
    const { getModule } = await import(urls.moduleindex);
    const { QivWebImage } = await import(urls.image);
    const makeTask = (value: number) => {
      const input = new QivWebImage();
      input.createImage({ type: "short", dimensions: [64, 64, 64] });
      // Smoothing a constant image leaves its center at the same value, so the result tells which
      // task it belongs to.
      input.voxels.fill(value);
      return { module: getModule("smoothImage"), inputs: { input }, parameters: { sigma: 2 } };
    };
    const values: number[] = [];
    await runTasks(12, makeTask, ({ output }: { output: typeof QivWebImage }, i: number) => {
      // Stored by index, since tasks need not finish in the order in which they were started.
      values[i] = Math.round(output.getVoxel([32, 32, 32]));
    });
    // The same task without its input; one failure has to reject the whole call with the reason of
    // the module.
    const failure = (index: number) => ({ ...makeTask(index), inputs: {} });
    const reason = await runTasks(9, failure, () => {}).catch((error: Error) => error.message);
    return [...values, reason];
  }, urls);
  // More than the first worker and one helper.
  await expect.poll(() => moduleWorkers().length).toBeGreaterThan(2);
  expect(await task).toEqual([...Array(12).keys(), "No/empty Input Image specified."]);
  // The helpers are gone after the work, even though the second call failed, and the first worker
  // remains.
  await expect.poll(() => moduleWorkers().length).toBe(1);
});

/**
 * Script of a worker that starts properly and ends at its first job. It holds a lock under its own
 * name with a promise that never settles, so the browser releases the lock only when the worker
 * ends. After close() the page receives no event from the worker, which leaves the lock as the
 * sign of its end.
 */
const dyingWorker = (end: string) => `
  navigator.locks.request(name, () => new Promise(() => {}));
  onmessage = ({ data }) => {
    if (data === "initialize") postMessage("initialized");
    else if (data.modulename) ${end};
  }`;

it.each([
  { what: "ends without a word", file: /webworkermain/, body: dyingWorker("close()"), reason: "stopped." }, // prettier-ignore
  { what: "dies", file: /webworkermain/, body: dyingWorker('throw new Error("Out of memory")'), reason: "stopped. Uncaught Error: Out of memory" }, // prettier-ignore
  { what: "doesn't load", file: /webworkermain/, body: "no script", reason: "stopped." },
  { what: "can't start the library", file: /dovozavadi_wasm/, body: "", reason: "does not start." },
])("fails every job of a worker that $what, and starts another", async ({ file, body, reason }) => {
  const page = await openPage(browser);
  // In place before the workers are created, so that the first request already gets the
  // substitute.
  await page.route(file, (route) => route.fulfill({ contentType: "text/javascript", body }));
  // A handle keeps the object in the page, so that both runs below use the same workers.
  const worker = await page.evaluateHandle(async (urls) => {
    const { createPageWorkers } = await import(urls.pageworkers);
    return createPageWorkers() as {
      executeModule(name: string, inputs: object): Promise<object>;
    };
  }, urls);
  const run = () =>
    worker.evaluate((worker) => {
      // Two jobs are sent at once, so the one that did not bring the worker down must fail with it
      // as well.
      const jobs = ["smoothImage", "nothing"].map((name) =>
        worker.executeModule(name, {}).catch((error: Error) => error.message),
      );
      return Promise.all(jobs);
    });
  expect(await run()).toEqual([expect.stringContaining(reason), expect.stringContaining(reason)]);
  await page.unroute(file);
  // These are the ordinary answers to a missing input and an unknown module. They can come only
  // from a worker that loaded properly after the substitute was removed.
  expect(await run()).toEqual(["No/empty Input Image specified.", "There is no module nothing."]);
});
