import type { SystemDescription } from "./types.js";

/** Browsers also name the browsers on which they are based, so the first match counts. */
const browsers = { Electron: "Electron", Edg: "Edge", OPR: "Opera", Firefox: "Firefox", Chrome: "Chrome", Version: "Safari" }; // prettier-ignore

const systems = {
  Android: "Android",
  "iPhone|iPad": "iOS",
  Windows: "Windows",
  "Mac OS X": "macOS",
  CrOS: "Chrome OS",
  Linux: "Linux",
};

export function describeBrowser(userAgent: string): SystemDescription {
  const system = Object.entries(systems).find(([sign]) => new RegExp(sign).test(userAgent));
  const versions = Object.entries(browsers).map(([sign, name]) => ({
    name,
    version: new RegExp(`${sign}/([\\d.]+)`).exec(userAgent)?.[1],
  }));
  const browser = versions.find(({ version }) => version);
  const has64Bits = /x86_64|x64|Win64|WOW64|amd64|aarch64|arm64|Mac OS X/i.test(userAgent);
  return {
    os: system?.[1] ?? "unknown",
    arch: has64Bits ? 64 : 32,
    browser: browser?.name ?? "unknown",
    date: new Date(),
    browserversion: browser?.version ?? "",
  };
}
