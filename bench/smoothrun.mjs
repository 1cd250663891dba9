/** Smooths a run like a script. Prints the size of the run and the memory used, in megabytes. */
import { createModule, QivWebImage } from "../build/node/qivaraweb.mjs";

const megabytes = (bytes) => Math.round(bytes / 2 ** 20);
const before = process.resourceUsage().maxRSS / 2 ** 10;
const input = new QivWebImage();
input.createImage({ type: "float", dimensions: [100, 100, 60], numframes: 150 });
input.voxels.forEach((_, i, voxels) => (voxels[i] = (i * 7919) % 1000));
const { log } = console;
console.log = () => {};
await createModule("smoothImage").execute({ input }, { sigma: 3 });
const used = process.resourceUsage().maxRSS / 2 ** 10 - before;
log(JSON.stringify([megabytes(input.voxels.byteLength), Math.round(used)]));
