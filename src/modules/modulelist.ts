/** Every module, under its key in `moduleindex`. */
export { SmoothImageModule as smoothimage } from "./smoothimage.js";
