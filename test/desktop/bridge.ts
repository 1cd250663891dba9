import type { DesktopBridge } from "../../src/core/platform/types.js";
import { createBridge, mayHaveBridge, type BridgeParts } from "../../src/web/desktop/pagebridge.js";
import { connect } from "./pagemachine.js";

/** Objects that Node lends to each page of a window. */
export type LentParts = Omit<BridgeParts, "load">;

/** Gives a page of the desktop what Electron's preload script gives it. */
export function install(pagesAddress: string, machineAddress: string): void {
  if (!mayHaveBridge(window, pagesAddress)) return;
  const parts = connect(machineAddress) as LentParts;
  const load = (name: string) => {
    throw new Error(`${name} is not installed`);
  };
  const bridge: DesktopBridge = createBridge({ ...parts, load });
  Object.assign(globalThis, { QIVDESKTOP: bridge });
}
