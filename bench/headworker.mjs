/** Measures pairs of heads in a separate process, one after the other. */
import { runnerImport } from "vite";

const { module } = await runnerImport(`${import.meta.dirname}/headpairs.ts`);
process.on("message", async (pair) => process.send(await module.measurePair(pair)));
