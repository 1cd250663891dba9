/** The runtime for neural networks. It is large, so pages load it only with the first network. */
import "@tensorflow/tfjs-backend-cpu";
import "@tensorflow/tfjs-backend-webgl";
import { enableProdMode, setBackend } from "@tensorflow/tfjs-core";
import { hidesCanvases } from "../../core/canvasnoise.js";

export { loadGraphModel } from "@tensorflow/tfjs-converter";
export { fill, getBackend, memory, ready, tensor, tidy } from "@tensorflow/tfjs-core";

// Without this the runtime advertises itself in the log.
enableProdMode();
// Results of the graphics processor are read from a canvas, which some browsers falsify.
if (hidesCanvases()) void setBackend("cpu");
