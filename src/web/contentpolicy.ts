import { buildSettings } from "../core/buildsettings.js";

/**
 * What a page may load and run. Pages show scans of patients, and in the desktop program they reach
 * the disk. So they run only code that comes with the program, and no scripts or styles that are
 * written into the page. Data may come from any address that the user gives.
 */
export const contentPolicy = [
  "default-src 'none'",
  "script-src 'self' 'wasm-unsafe-eval'",
  "style-src 'self'",
  "img-src 'self' data: blob:",
  "font-src 'self' data:",
  "connect-src 'self' http: https: ws: wss: data: blob:",
  "worker-src 'self'",
  "manifest-src 'self'",
  "base-uri 'none'",
  "form-action 'none'",
];

/**
 * Hosts of the cloud drives, by the name of the key that each drive needs. Their scripts load when
 * a user picks a file there.
 */
const driveHosts: Record<string, { script: string; frames: string[] }> = {
  DropboxAppKey: { script: "https://www.dropbox.com", frames: ["https://www.dropbox.com"] },
  GoogleDriveKey: {
    script: "https://apis.google.com",
    frames: [
      "https://accounts.google.com",
      "https://content.googleapis.com",
      "https://docs.google.com",
    ],
  },
  OneDriveKey: { script: "https://js.live.net", frames: [] },
};

/**
 * The policy of pages on the web, for an installation with these keys of cloud drives and this
 * address of a video player.
 */
export function webPolicy(
  keys: Record<string, string>,
  player = buildSettings.introduction,
): string[] {
  const drives = Object.keys(driveHosts).filter((key) => keys[key]);
  const hosts = drives.map((key) => driveHosts[key]);
  const frames = hosts.flatMap((host) => host.frames);
  if (player) frames.push(new URL(player).origin);
  return [
    ...contentPolicy.map((rule) =>
      rule.startsWith("script-src") ? [rule, ...hosts.map(({ script }) => script)].join(" ") : rule,
    ),
    ...(frames.length > 0 ? [`frame-src ${frames.join(" ")}`] : []),
  ];
}
