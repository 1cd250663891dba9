import type { Platform } from "./types.js";

export const platform: Platform = {
  environment: "node",
  local: null,
  dialogs: null,
  filedownload: null,
  preferences: null,
  imagepath: () => "",
};
