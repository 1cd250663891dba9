/** What networks run on. It is large, and loaded with the first of them. */
import "@tensorflow/tfjs-backend-cpu";
import "@tensorflow/tfjs-backend-webgl";
import { enableProdMode } from "@tensorflow/tfjs-core";

export { loadGraphModel } from "@tensorflow/tfjs-converter";
export { fill, getBackend, memory, ready, tensor, tidy } from "@tensorflow/tfjs-core";

// It would advertise itself in the log.
enableProdMode();
