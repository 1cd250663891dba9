import child_process from "node:child_process";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { fileURLToPath } from "node:url";
import zlib from "node:zlib";
import { streamingCodec } from "./codec.js";
import { localMachine } from "./localmachine.js";
import type { Platform } from "./types.js";

const programFolder = path.dirname(fileURLToPath(import.meta.url));

/**
 * The folder of the images. It lies beside a bundle or its folder, or beside the rooms of the
 * sources.
 */
function imagepath(): string {
  console.log("Dirname=", programFolder);
  const folders = ["images", "../../images", "../images"].map((name) =>
    path.resolve(programFolder, name),
  );
  return folders.find((folder) => fs.existsSync(folder)) ?? folders[2];
}

/** The user's name. Containers may run under a user number without a name. */
function userName(): string {
  try {
    return os.userInfo().username;
  } catch {
    return "";
  }
}

export const platform: Platform = {
  environment: "node",
  local: localMachine({ fs, path, os, zlib, child_process }),
  dialogs: null,
  shell: null,
  codec: streamingCodec,
  filedownload: null,
  preferences: null,
  imagepath,
  programFolder,
  systeminfo: () => ({
    os: os.platform(),
    arch: os.arch(),
    hostname: os.hostname(),
    user: userName(),
    date: new Date(),
    nodeversion: process.version,
  }),
  caller: () => ["node"],
};
