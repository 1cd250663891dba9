/** What networks run on. It is large, and loaded with the first of them. */
import "@tensorflow/tfjs-backend-cpu";
import "@tensorflow/tfjs-backend-webgl";
import { enableProdMode, setBackend } from "@tensorflow/tfjs-core";
import { hidesCanvases } from "../../core/canvasnoise.js";

export { loadGraphModel } from "@tensorflow/tfjs-converter";
export { fill, getBackend, memory, ready, tensor, tidy } from "@tensorflow/tfjs-core";

// It would advertise itself in the log.
enableProdMode();
// What the graphics processor computes is read from a canvas.
if (hidesCanvases()) void setBackend("cpu");
