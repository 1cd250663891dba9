function canDraw(context: "webgl" | "webgl2"): boolean {
  try {
    return document.createElement("canvas").getContext(context) !== null;
  } catch {
    return false;
  }
}

/** Whether the page can draw with the graphics processor. */
export const WEBGL = {
  isWebGLAvailable: () => canDraw("webgl"),
  isWebGL2Available: () => canDraw("webgl2"),
};
