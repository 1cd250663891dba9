import { createRequire } from "node:module";
import path from "node:path";
import type { DesktopBridge } from "../../core/platform/types.js";

/**
 * Loads packages from this folder only. By default Node would also search all folders above, where
 * other users of the machine may put programs.
 */
export function packageLoader(folder: string): (name: string) => unknown {
  const load = createRequire(path.join(folder, "package.json"));
  return (name) => load(path.join(folder, name));
}

/**
 * Finds the runtime for neural networks among the packages that somebody has put beside the
 * program, and takes the fastest one that loads. It never throws, since pages have a runtime of
 * their own.
 */
export function networkLoader(load: (name: string) => unknown): DesktopBridge["loadnn"] {
  const loads = (name: string, kind: string) => {
    try {
      load(name);
      return true;
    } catch (error) {
      console.log(`Failed to load ${kind} version ${String(error)}`);
      return false;
    }
  };
  return (mode) => {
    let nn: unknown;
    try {
      nn = load("@tensorflow/tfjs");
    } catch {
      console.log("---- No runtime for neural networks is installed beside the program");
      return { nn: null, name: "" };
    }
    // These packages add themselves to the runtime when they are loaded.
    if (mode > 1 && loads("@tensorflow/tfjs-node-gpu", "gpu")) return { nn, name: "desktop gpu" };
    if (mode > 0 && loads("@tensorflow/tfjs-node", "cpu")) {
      console.log("Loaded the cpu version");
      return { nn, name: "desktop cpu" };
    }
    if (mode > 0) console.log("---- No native modules for neural networks are available");
    return { nn, name: "desktop browser" };
  };
}
