/** Which applications the launcher offers, and how it opens them. */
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

/** The launcher was installed by the browser and has a window of its own. */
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
