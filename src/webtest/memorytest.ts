/** Shows whether the processing library still computes as it should when its memory is full. */
import { html } from "lit-html";
import * as webutil from "../coreweb/qiv_webutil.js";
import { QivWebImage } from "../dataobjects/qivweb_image.js";
import { dovozavadi_wrapper } from "../wasm/dovozavadi_wrapper.js";
import { deserializeAndDeleteObject, serializeObject } from "../wasm/qiv_wrapperutils.js";
import { disableServer, getDataFolder, startReport } from "./moduletests.js";

const cycles = 22;
const blocksPerCycle = 100;
/** Milliseconds before each cycle, in which the page can show the progress. */
const pause = 10;

/** Standard deviation of a Gaussian that is one voxel wide at half of its height. */
const sigmaOfWidth = 0.4247;
const sigma = 5 * sigmaOfWidth;
const smoothing = { sigmas: [sigma, sigma, sigma], inmm: false, radiusfactor: 1.5 };

async function loadImage(name: string): Promise<QivWebImage> {
  const image = new QivWebImage();
  await image.load(name, "None");
  return image;
}

/**
 * Fills the library's memory to just under 2 GB with copies of one image, and smooths one of them.
 * The memory stays full until the page is loaded again.
 */
export async function run_memory_test(): Promise<void> {
  disableServer();
  const folder = `${getDataFolder()}testdata/`;
  const ready = Promise.all([
    dovozavadi_wrapper.reinitialize(),
    loadImage(`${folder}thr.nii.gz`),
    loadImage(`${folder}thr_sm.nii.gz`),
  ]);
  const write = startReport();
  write(html`
    <h3>Memory Torture Test of the Processing Library</h3>
    <p>
      This test tries to bring the library's memory to just under 2 GB. It allocates much memory
      without releasing any of it.
    </p>
  `);
  const [library, input, reference] = await ready;
  const getSize = () => library.memory.buffer.byteLength / 2 ** 20;
  write(html`
    <p>Images Loaded</p>
    <hr />
    <h3>Running Test</h3>
  `);
  let block = 0;
  for (let cycle = 1; cycle <= cycles; cycle++) {
    await new Promise((resolve) => setTimeout(resolve, pause));
    block = serializeObject(library, input, "qivImage");
    for (let i = 1; i < blocksPerCycle; i++) serializeObject(library, input, "qivImage");
    write(html`<div>${cycle}. Memory size = ${getSize()} MB. Last pointer=${block}.</div>`);
  }
  write(html`<p>Memory size (end) =${getSize()} MB</p>`);

  const smoothed = library.call("gaussianSmoothImageWASM", block, JSON.stringify(smoothing), 0);
  write(html`<p>Memory size (after smoothing) =${getSize()} MB. Result pointer=${smoothed}.</p>`);
  const output = deserializeAndDeleteObject(library, smoothed, "qivImage", input) as QivWebImage;
  const error = output.maxabsdiff(reference);
  console.log("Final error < 2.0 =", error);
  write(html`
    <p>Final error &lt; 2.0 = ${error}</p>
    <p>
      <strong>
        <a href=${webutil.getWebPageURL()}>Reload this page</a> before running any other tests.
      </strong>
    </p>
  `);
}
