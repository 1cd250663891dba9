/** Lists the applications that the launcher offers, and opens them. */
import list from "../../images/tools.json";
import { createWindowFeatures } from "./windowfeatures.js";
import type { ApplicationEntry } from "../applicationlist.js";

export interface ApplicationLink extends ApplicationEntry {
  key: string;
  address: string;
}

const tools: Record<string, ApplicationEntry> = list.tools;

export function listApplications(isDesktop: boolean, entries = tools): ApplicationLink[] {
  return Object.entries(entries)
    .filter(([, { hide, desktoponly }]) => !hide && (isDesktop || !desktoponly))
    .map(([key, entry]) => {
      const address = entry.url.startsWith("http") ? entry.url : `./${entry.url}.html`;
      return { ...entry, key, address };
    });
}

/** Whether the browser has installed the launcher, which then has a window of its own. */
export function isInstalled(): boolean {
  const isStandalone = (navigator as { standalone?: boolean }).standalone === true;
  return isStandalone || matchMedia("(display-mode: standalone)").matches;
}

export function openApplication(application: ApplicationLink): void {
  const { key, address } = application;
  if (isInstalled()) {
    const features = createWindowFeatures(application, devicePixelRatio || 1);
    window.open(address, `Qivara Web ${key}`, features);
  } else {
    window.open(address, "_blank");
  }
}
