/*
 * Runs a tiny network in the page through the nnrecon module, twice directly and once through the
 * page's workers, and compares the three outputs with a sum worked out by hand. The model's files
 * are answered from memory by a route, which must be in place before the module first asks for
 * them.
 */
import { expect, it } from "vitest";
import {
  expectErrors,
  hideCanvases,
  moduleUrl,
  openPage,
  pageUrl,
  startBrowser,
} from "./browser.js";
import { tinyModel } from "./tinymodel.js";

const browser = await startBrowser();

const urls = {
  pageworkers: moduleUrl("src/modules/background/pageworkers.ts"),
  moduleindex: moduleUrl("src/modules/moduleindex.ts"),
  image: moduleUrl("src/dataobjects/qivweb_image.ts"),
};

it.each([
  [
    "runs a network from beside the page, there once more and in the background, and asks no other host",
  ],
  ["runs it as well where the browser hides what the graphics processor computes", hideCanvases],
])("%s", async (_, prepare?: typeof hideCanvases) => {
  expectErrors(/404.*weights_manifest/);
  const page = await openPage(browser);
  await prepare?.(page);
  const requests: string[] = [];
  page.on("request", (request) => requests.push(request.url()));
  const files = tinyModel({ size: 16, slices: 1, kernel: [0, 0, 0, 1, 2, 0, 0, 0, 0] });
  // The part of the path after "/tiny/" is looked up in files. A missing name gets the 404 that is
  // announced to expectErrors above.
  await page.route("**/models/tiny/**", (route) => {
    const [, name] = new URL(route.request().url()).pathname.split("/tiny/");
    const body = files[name];
    return body === undefined ? route.fulfill({ status: 404 }) : route.fulfill({ body });
  });
  await page.addScriptTag({ url: pageUrl("wasm/dovozavadi_wasm.js") });
  const results = await page.evaluate(async (urls) => {
    const { getModule } = await import(urls.moduleindex);
    const { createPageWorkers } = await import(urls.pageworkers);
    const { QivWebImage } = await import(urls.image);
    const input = new QivWebImage();
    input.createImage({ type: "uchar", dimensions: [20, 18, 2] });
    input.voxels.forEach((_: number, i: number) => (input.voxels[i] = i % 101));
    const module = getModule("nnrecon");
    const parameters = { modelname: "models/tiny", batchsize: 40 };
    await module.execute({ input }, parameters);
    const first = module.getOutputObject();
    await module.execute({ input }, parameters);
    const { output } = await createPageWorkers().executeModule("nnrecon", { input }, parameters);
    return [first, module.getOutputObject(), output].map(({ voxels }) => [...voxels]);
  }, urls);
  // The kernel doubles a voxel and adds its left neighbour, which is 0 in the first column. So n =
  // 5 gives 10 + 4 = 14, n = 20 gives 40, and n = 99 gives 198 + 98 = 296, cut to 255.
  const expected = Array.from({ length: 20 * 18 * 2 }, (_, n) =>
    Math.min(2 * (n % 101) + (n % 20 === 0 ? 0 : (n - 1) % 101), 255),
  );
  expect(results).toEqual([expected, expected, expected]);
  const hosts = new Set(requests.map((address) => new URL(address).host));
  expect([...hosts]).toEqual([new URL(pageUrl("")).host]);
});
