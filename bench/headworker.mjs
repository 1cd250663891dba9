/** Measures pairs of heads, one after the other, in a process of its own. */
import { runnerImport } from "vite";

const { module } = await runnerImport(`${import.meta.dirname}/headpairs.ts`);
process.on("message", async (pair) => process.send(await module.measurePair(pair)));
